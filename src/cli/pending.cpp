// Answers for what isn't built yet.
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"

void cli_register_command(const char*, const char*, const char*, cli_handler, const char*) {}

volatile uint8_t cli_abort_output;
