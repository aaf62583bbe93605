// Debug commands that the rooms register at start, by group word and optional subgroup word.
#pragma once

#include <cstdint>

// The arguments are the words after the command; they stay valid until the handler returns.
using cli_handler = void (*)(uint32_t argc, char** argv);

// All texts must be constants: the entry only points to them.
void cli_register_command(const char* group, const char* subgroup, const char* command,
                          cli_handler handler, const char* help);
