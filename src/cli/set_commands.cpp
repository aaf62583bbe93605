#include "src/cli/set_commands.h"

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/bmic/diagnostic_options.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/globals.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/scsi_targets/controller/logical_luns.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

void cli_set_diags_options(uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "   Usage:set diags_options <#>\n");
  } else if (cli_refused_in_forced_context()) {
    return;
  } else if (const std::optional<uint64_t> options = cli_try_parse_number(argv[0])) {
    set_diags_options(static_cast<uint32_t>(*options));
  }
  debug_printf(0, "   diags_options=0x%08X\n", IoPathVars.diags_options);
}

void cli_set_sas_req_fqm(uint32_t argc, char** argv) {
  const std::optional<uint64_t> mode =
      argc == 1 ? cli_try_parse_number(argv[0]) : std::optional<uint64_t>();
  if (cli_refused_in_forced_context()) return;
  if (!mode) {
    debug_printf(0, "   Usage: set sas_req_fqm <0: SQ, 1:MQ>\n");
    debug_printf(0, "   Current mode = %u\n", bootstrap_get_sas_req_fqm());
    return;
  }
  if (!bootstrap_set_sas_req_fqm(*mode != 0)) debug_printf(0, "   The mode is not saved\n");
}

constexpr cli_cmd_entry set_commands[] = {
    {"set", nullptr, "diags_options", cli_set_diags_options, "Usage: set diags_options <#>"},
    {"set", nullptr, "sas_req_fqm", cli_set_sas_req_fqm, "Usage: set sas_req_fqm <#>"},
    {"set", nullptr, "io_thread_type", stub_return_zero, "Adjust General RAID IO thread type"},
    {"set", nullptr, "global", cli_set_global, "Usage: set global <variable_name> <#>"},
    {"set", nullptr, "elevate_background", cli_set_elevate_background, "Elevates Background"},
    {"set", nullptr, "ciss_rpl_dbg", cli_set_ciss_rpl_dbg,
     "show the report physical lun debug verbosity"},
    {"set", nullptr, "rll_dbg", cli_set_rll_dbg, "show the report logical lun debug verbosity"},
    {"set", nullptr, "gas_gauge_timer", cli_set_gas_gauge_timer,
     "Usage: set gas_gauge_timer <# minutes>"},
    {"set", nullptr, "kivo", cli_set_kivo,
     "Set Kivo settings (add enable or disable to use default settings to disable)"},
    {"set", nullptr, "platform_id", cli_set_platform_id, "Change Platform ID"},
};

}  // namespace

void cli_set_register() { cli_register_commands(set_commands); }
