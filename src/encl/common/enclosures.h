// Boxes and bays.
#pragma once

// Finds the enclosures again, after the hardware layer was started again.
void encl_init();
void encl_cli_register();
