// Boxes and bays.
#pragma once

// Finds the enclosures again, after the hardware layer was started again.
void encl_init();
// Boxes with and without redundant modules must not be cabled together.
void encl_check_redundant_cabling();
void encl_cli_register();
