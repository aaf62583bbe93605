// The debug commands of the group "phy".
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/phy/checks.h"
#include "src/drive/common/phy/settings.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/phy_settings.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"

namespace {

// The adapters negotiate their rates themselves: the commands that set rates have nothing to do.
void cli_set_extreme_rates(uint32_t, char**) {
  if (!cli_refused_in_forced_context()) debug_printf(0, "Done, %s\n", "success");
}

void cli_set_rates(uint32_t argc, char** argv) {
  constexpr uint32_t most_arguments = 3;
  if (argc == 0) {
    debug_printf(0, "   Usage: phy set_rates <rate> [external(1|0)] [internal(1|0)]\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  for (const char* text : std::span(argv, std::min(argc, most_arguments))) cli_parse_number(text);
  debug_printf(0, "Done, %s\n", "success");
}

void cli_set_default_rates(uint32_t, char**) {
  if (!cli_refused_in_forced_context())
    log_pass_fail(0, "Set all connector SAS phy rates default\n");
}

void cli_test_error(uint32_t argc, char** argv) {
  if (argc != 2 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage: phy test_error <expander idx> <phy #>\n");
    return;
  }
  const uint64_t device = cli_parse_number(argv[0]);
  const uint64_t phy = cli_parse_number(argv[1]);
  stack_lock_guard lock;
  if (phy > device_phy_limit || device == device_not_found || device >= device_count) {
    debug_printf(0, "Invalid expander and/or phy\n");
  } else if (const auto expander = static_cast<uint32_t>(device); is_expander(expander)) {
    expander_flag_box_phy_error(expander);
  } else {
    log_error("invalid expander index - check 'show devices' output for valid indices.\n");
  }
}

void print_saved_phy_map() {
  const local_nvram_phy_map saved = local_nvram_image.phy_map;
  debug_printf(0, "Phy map is%s saved for reboots\n", saved.use_map_on_boot ? "" : " not");
  debug_printf(0, "Enable Map:0x%x\n", uint32_t{saved.enable_map});
}

void cli_enable_map(uint32_t argc, char** argv) {
  if (argc == 1 && cli_are_numbers(argc, argv)) {
    phy_enable_sas_phys(static_cast<uint32_t>(cli_parse_number(argv[0])));
  } else {
    debug_printf(0, "   Usage: phy enable_map <value>\n");
  }
  print_saved_phy_map();
}

enum class phy_wish : uint8_t { off, on };

void switch_phy(uint64_t logical, phy_wish wish) {
  if (logical >= hw_board.number_of_phys) {
    log_error("Phy number is invalid! (must be 0-%u)\n", hw_board.number_of_phys - 1);
    return;
  }
  stack_lock_guard lock;
  if (!devices_enabled) {
    log_alert("Changing phy settings at user's request despite persistent setting being set\n");
  }
  const uint32_t phy = hw_board.phy_map[logical];
  const uint32_t bit = phy < 32 ? 1u << phy : 0;
  const uint32_t enabled = pal_roots[0].PhyEnable;
  if (wish == phy_wish::on && enabled & bit) {
    log_info("Ignoring request to enable SAS phy  %u.  It is already on!\n", phy);
  } else if (wish == phy_wish::off && !(enabled & bit)) {
    log_info("Ignoring request to disable SAS phy  %u.  It is already off!\n", phy);
  } else {
    phy_enable_sas_phys(enabled ^ bit);
  }
}

void cli_enable_index(uint32_t argc, char** argv) {
  if (argc != 2 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage: phy enable_index <phy> <0/1>\n");
    return;
  }
  const uint64_t logical = cli_parse_number(argv[0]);
  switch_phy(logical, cli_parse_number(argv[1]) ? phy_wish::on : phy_wish::off);
  print_saved_phy_map();
}

void cli_check_errors(uint32_t, char**) {
  if (cli_refused_in_forced_context()) return;
  check_phy_errors();
  debug_printf(0, "Phy errors checked for all devices (see errors above)\n");
}

void cli_show_bandwidth(uint32_t, char**) {
  debug_printf(0, "Useful SAS Phy bandwidth = %uMB/s\n", phy_useful_bandwidth());
  debug_printf(0, "Max SAS Phy bandwidth = %uMB/s\n", phy_maximum_bandwidth());
}

template <void (*display)()>
void without_arguments(uint32_t, char**) {
  display();
}

constexpr cli_cmd_entry commands[] = {
    {"phy", nullptr, "set_rates", cli_set_rates, "Change SAS phy rates"},
    {"phy", nullptr, "set_rates_min", cli_set_extreme_rates,
     "Change SAS phy rates to their min setting"},
    {"phy", nullptr, "set_rates_max", cli_set_extreme_rates,
     "Change SAS phy rates to their max setting"},
    {"phy", nullptr, "set_rates_default", cli_set_default_rates,
     "Change connector SAS phy rates to their default setting"},
    {"phy", nullptr, "test_error", cli_test_error, "Injects a fake expander phy link error"},
    {"phy", nullptr, "enable_map", cli_enable_map, "Enable/Disable a phy map"},
    {"phy", nullptr, "enable_index", cli_enable_index, "Enable/Disable a phy index"},
    {"phy", nullptr, "show_info", phy_show_info, "Show phy info"},
    {"phy", nullptr, "throttled", without_arguments<phy_show_throttling>, "Are phys throttled?"},
    {"phy", nullptr, "check_errors", cli_check_errors, "Check the errors for all phys"},
    {"phy", nullptr, "lengths_table", without_arguments<show_phy_settings_id_lengths_table>,
     "Show the Phy settings ID lengths table"},
    {"phy", nullptr, "analog_index", without_arguments<phy_show_analog_indexes>,
     "Show the phy analog setting index for connectors"},
    {"phy", nullptr, "setting_table", without_arguments<phy_show_setting_table>,
     "Show the Phy settings table"},
    {"phy", nullptr, "show_bandwidth", cli_show_bandwidth,
     "Show the useful and max SAS Phy bandwidth"},
};

}  // namespace

void phy_cli_init() { cli_register_commands(commands); }
