// The first words of the debug command line.
#pragma once

#include <cstdint>

// Runs the command that the first word names.
void cli_run_command(uint32_t count, char** words);
