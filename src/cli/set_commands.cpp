#include "src/cli/set_commands.h"

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/cli/command_groups.h"
#include "src/cli/globals.h"
#include "src/scsi_targets/controller/logical_luns.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr cli_cmd_entry set_commands[] = {
    {"set", nullptr, "global", cli_set_global, "Usage: set global <variable_name> <#>"},
    {"set", nullptr, "elevate_background", cli_set_elevate_background, "Elevates Background"},
    {"set", nullptr, "ciss_rpl_dbg", cli_set_ciss_rpl_dbg,
     "show the report physical lun debug verbosity"},
    {"set", nullptr, "rll_dbg", cli_set_rll_dbg, "show the report logical lun debug verbosity"},
    {"set", nullptr, "gas_gauge_timer", cli_set_gas_gauge_timer,
     "Usage: set gas_gauge_timer <# minutes>"},
    {"set", nullptr, "platform_id", cli_set_platform_id, "Change Platform ID"},
};

}  // namespace

void cli_set_register() { cli_register_commands(set_commands); }
