// Debug commands: the outstanding functions, and resets on demand.
#include <algorithm>
#include <cstring>

#include "src/bmic/fault_injection.h"
#include "src/cli/command_groups.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/display/device_display.h"
#include "src/pal/device_table.h"
#include "src/task_management/tmf_list.h"

namespace {

constexpr uint32_t all_drives = MAX_BMIC_DRIVES;

void reset_and_report(uint32_t drive) {
  const tmf_result result = host_device_reset(nullptr, drive, the_active_path);
  debug_printf(0, "Reset status=%s for D%03u\n", tmf_result_name(result), drive);
}

void reset_now(uint32_t chosen) {
  show_phy_link_rates();
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (chosen == all_drives ? tmf_drive_present(drive) : drive == chosen) reset_and_report(drive);
  }
  debug_printf(0, "Done\n");
}

void reset_regularly(uint32_t chosen, uint32_t seconds) {
  constexpr uint32_t first_delay = 30;
  debug_printf(0, "  Device Reset for D%03u with interval %u seconds\n", chosen, seconds);
  stack_lock_guard lock;
  fault_parameters.error_types = inject_device_resets;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (chosen == all_drives || drive == chosen) fault_parameters.select(drive);
  }
  fault_timer = {.armed = 1, .time_to_first_error = first_delay, .time_between_errors = seconds};
}

void stop_regular_resets() {
  stack_lock_guard lock;
  fault_timer = {};
  std::ranges::fill(fault_parameters.drive_bitmap, 0);
  debug_printf(0, "Done\n");
}

void test_reset(uint32_t argc, char** argv) {
  constexpr uint32_t last_drive_of_bitmap = 127;
  const auto first_is = [&](const char* word) { return argc > 0 && strcmp(argv[0], word) == 0; };
  if (first_is("stop")) return stop_regular_resets();
  const auto drive = first_is("all_drives") ? all_drives : cli_named_number(argc, argv, "drive=");
  const auto given_interval = cli_named_number(argc, argv, "interval=");
  const uint32_t interval = given_interval.value_or(0);
  if (!drive || (argc > 1 && !given_interval)) {
    debug_printf(0, "   Usage:  test reset stop\n");
    debug_printf(0, "   Usage:  test reset drive=<bmic drive #> [interval=<# in seconds>]\n");
    debug_printf(0, "   Usage:  test reset all_drives [interval=<# in seconds>]\n");
  } else if (interval && *drive > last_drive_of_bitmap) {
    debug_printf(0, "%s: D%03u isn't supported\n", "test_reset_device_interval", *drive);
  } else if (*drive > all_drives) {
    debug_printf(0, "  D%03u does not exist\n", *drive);
  } else if (interval) {
    reset_regularly(*drive, interval);
  } else {
    reset_now(*drive);
  }
}

constexpr cli_cmd_entry commands[] = {
    {"show", nullptr, "task_management_list", tmf_list_show,
     "Show list of outstanding task management requests"},
    {"test", nullptr, "reset", test_reset, "Reset a drive"},
    {"test", nullptr, "task_management", [](uint32_t, char**) { debug_printf(0, "Not supported"); },
     "Set the testing parameters for task management"},
};

}  // namespace

void tmf_cli_register() { cli_register_commands(commands); }
