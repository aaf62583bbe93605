// The debug commands that show the image, change its settings, and fail drives by hand.
#pragma once

// Registers all of them.
void ris_cli_init();

void ris_register_setting_commands();
void ris_register_drive_commands();
void ris_register_driveid_commands();
