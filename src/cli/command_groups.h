// Debug commands that the rooms register at start, by group word and optional subgroup word.
#pragma once

#include <cstddef>
#include <cstdint>

struct mem_pool;

// The arguments are the words after the command; they stay valid until the handler returns.
using cli_handler = void (*)(uint32_t argc, char** argv);

// All words are lower case, as the command line lowers what is typed.
struct cli_cmd_entry {
  const char* group;     // a first word of the command line
  const char* subgroup;  // or null
  const char* command;
  cli_handler handler;
  const char* help;
};
static_assert(sizeof(cli_cmd_entry) == 40);

extern mem_pool* cli_cmd_list;  // of cli_cmd_entry; null until the first registration

// All texts must be constants: the entry only points to them. Of two entries with the same words
// the later one runs.
void cli_register_command(const char* group, const char* subgroup, const char* command,
                          cli_handler handler, const char* help);
template <size_t count>
void cli_register_commands(const cli_cmd_entry (&rows)[count]) {
  for (const cli_cmd_entry& row : rows) {
    cli_register_command(row.group, row.subgroup, row.command, row.handler, row.help);
  }
}

// For commands that this system has nothing to do for.
inline void stub_return_zero(uint32_t, char**) {}

// Runs the command of the group that the words name, or lists what there is.
void cli_group_dispatch(const char* group, uint32_t argc, char** argv);
// Runs a command of the group, if there is one, with one argument at most.
void cli_run_group_command(const char* group, const char* command, char* argument = nullptr);

// Registers the commands of the command line itself and of the rooms that have no start-up of their
// own to do it.
void cli_register_all();
