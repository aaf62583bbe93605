#include "src/cli/set_commands.h"

#include "src/cli/command_groups.h"
#include "src/cli/globals.h"
#include "src/tasks/task_table.h"

namespace {

constexpr cli_cmd_entry set_commands[] = {
    {"set", nullptr, "global", cli_set_global, "Usage: set global <variable_name> <#>"},
    {"set", nullptr, "elevate_background", cli_set_elevate_background, "Elevates Background"},
};

}  // namespace

void cli_set_register() { cli_register_commands(set_commands); }
