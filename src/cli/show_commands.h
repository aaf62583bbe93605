// The commands of the group "show" that show the debug command line's own state, and the group's
// registration.
#pragma once

#include <cstdint>

void cli_show_register();
void cli_show_sob_replay(uint32_t argc, char** argv);
