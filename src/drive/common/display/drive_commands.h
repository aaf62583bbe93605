// The debug commands of the group "drive".
#pragma once

#include <cstdint>

void drive_cli_register();

// MAX_BMIC_DRIVES or more: of every drive that is present or configured.
void drive_print_error_log(uint32_t drive);
void drive_show_temp(uint32_t argc, char** argv);
