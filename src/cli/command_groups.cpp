#include "src/cli/command_groups.h"

#include <atomic>
#include <cstring>

#include "project_ostrel/poison.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"

mem_pool* cli_cmd_list;

namespace {

constexpr uint32_t most_commands = 418;

std::atomic<const cli_cmd_entry*> newest;  // where a walk of the list begins

const cli_cmd_entry* older(const cli_cmd_entry* entry) {
  return static_cast<const cli_cmd_entry*>(
      mem_pool_next_in_use(cli_cmd_list, const_cast<cli_cmd_entry*>(entry)));
}

cli_cmd_entry* new_entry() {
  if (!cli_cmd_list) {
    cli_cmd_list = mem_pool_create("CLI Cmd List", 0, sizeof(cli_cmd_entry), most_commands);
    if (!cli_cmd_list) debug_printf(0, "Unable to alloc memory pool for CLI commands\n");
  }
  return cli_cmd_list ? static_cast<cli_cmd_entry*>(mem_pool_get(cli_cmd_list)) : nullptr;
}

bool in_subgroup(const cli_cmd_entry& entry, const char* group, const char* subgroup) {
  if (strcmp(entry.group, group) != 0) return false;
  if (!subgroup || !entry.subgroup) return subgroup == entry.subgroup;
  return strcmp(entry.subgroup, subgroup) == 0;
}

// With a null command the newest entry of the subgroup.
const cli_cmd_entry* find_command(const char* group, const char* subgroup, const char* command) {
  for (const cli_cmd_entry* entry = newest; entry; entry = older(entry)) {
    if (!in_subgroup(*entry, group, subgroup)) continue;
    if (!command || strcmp(entry->command, command) == 0) return entry;
  }
  return nullptr;
}

// A display shows a snapshot that may be torn. The report of a lock-up takes no locks, as one may
// be held for good.
void run(const cli_cmd_entry& entry, uint32_t argc, char** argv) {
  const torn_reads display;
  entry.handler(argc, argv);
}

void cli_list_group(const char* group) {
  debug_printf(0, "Available Commands:\n");
  for (const cli_cmd_entry* entry = newest; entry; entry = older(entry)) {
    if (strcmp(entry->group, group) != 0) continue;
    debug_printf(0, " %.16s ", entry->group);
    if (entry->subgroup) debug_printf(0, "%.16s ", entry->subgroup);
    debug_printf(0, "%.24s : %s\n", entry->command, entry->help);
  }
}

void cli_list_subgroup(const char* group, const char* subgroup) {
  if (!find_command(group, subgroup, nullptr)) return cli_list_group(group);
  debug_printf(0, "%s %s Commands:\n", group, subgroup);
  for (const cli_cmd_entry* entry = newest; entry; entry = older(entry)) {
    if (in_subgroup(*entry, group, subgroup)) {
      debug_printf(0, " %.16s : %s\n", entry->command, entry->help);
    }
  }
}

}  // namespace

void cli_register_command(const char* group, const char* subgroup, const char* command,
                          cli_handler handler, const char* help) {
  cli_cmd_entry* const entry = new_entry();
  if (!entry) {
    debug_printf(0, "Failed allocating cli meta struct for %s\n", command);
    return;
  }
  *entry = {group, subgroup, command, handler, help};
  newest = entry;
}

void cli_group_dispatch(const char* group, uint32_t argc, char** argv) {
  if (argc == 0) return cli_list_group(group);
  if (const cli_cmd_entry* entry = find_command(group, nullptr, argv[0])) {
    return run(*entry, argc - 1, argv + 1);
  }
  if (argc > 1) {
    if (const cli_cmd_entry* entry = find_command(group, argv[0], argv[1])) {
      return run(*entry, argc - 2, argv + 2);
    }
    debug_printf(0, "Unrecognized command %s\n", argv[1]);
  }
  cli_list_subgroup(group, argv[0]);
}

void cli_run_group_command(const char* group, const char* command, char* argument) {
  if (const cli_cmd_entry* entry = find_command(group, nullptr, command))
    run(*entry, argument ? 1 : 0, &argument);
}
