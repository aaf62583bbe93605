// The debug commands of the group "drive".
#pragma once

#include <cstdint>

void drive_cli_register();

// MAX_BMIC_DRIVES or more: prints the logs of all drives that are present or configured.
void drive_print_error_log(uint32_t drive);
void drive_show_temp(uint32_t argc, char** argv);
