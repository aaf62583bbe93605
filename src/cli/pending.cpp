// Answers for what isn't built yet.
#include "src/cli/command_groups.h"

void cli_register_command(const char*, const char*, const char*, cli_handler, const char*) {}
