#include "src/core/debug/request_commands.h"

#include <string_view>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/direct_path_control.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/passthru_error_info.h"
#include "src/tasks/io_path.h"

namespace {

void print_queue_depth_override() {
  debug_printf(0, "   max_drive_queue_depth=%u (uses default if set to 0 or %u)\n",
               local_nvram_image.max_drive_queue_depth, no_queue_depth_override);
  debug_printf(0,
               "   Override Qdepth limit is %s (allows the qdepth to increase above drive "
               "supported value)\n",
               IoPathVars.diags_options & diags_override_queue_depth ? "on" : "off");
}

void cli_show_max_drive_queue_depth(uint32_t, char**) { print_queue_depth_override(); }

void cli_set_max_drive_queue_depth(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage: set max_drive_queue_depth <#>\n");
    print_queue_depth_override();
    debug_printf(0,
                 "   To turn on override queue depth limit run 'set diags_options 0x04000000'\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto depth = static_cast<uint16_t>(cli_parse_number(argv[0]));
  local_nvram_image.max_drive_queue_depth = depth;
  save_local_nvram(local_nvram_image);
  {
    stack_lock_guard lock;
    update_all_drive_queue_depths();
    if (global_ris) {
      global_ris->ctlr.max_drive_queue_depth = depth;
      save_ris();
    }
  }
  print_queue_depth_override();
}

void print_spin_usage() {
  debug_printf(0, "  Usage: test spin up <drive>\n");
  debug_printf(0, "  Usage: test spin down <drive>\n");
}

uint32_t spin_down_directly(uint32_t drive) {
  lreq_struct* const logical = lreq_alloc();
  const uint32_t result = spin_down_drive(drive, logical);
  lreq_free(logical);
  return result;
}

void spin_one_drive(const char* word, uint64_t number) {
  const auto drive = static_cast<uint32_t>(number);
  if (number >= device_not_found || drive >= PALMGR.MaxDrivesOnCtlr ||
      !drive_or_non_disk_present(drive)) {
    debug_printf(0, "D%03u is an invalid drive to spin down\n", drive);
    return;
  }
  const std::string_view action = word;
  const bool up = action == "up";
  debug_printf(0, "Spinning %s D%03u\n", up ? "up" : "down", drive);
  const uint32_t result = action == "down_direct"
                              ? spin_down_directly(drive)
                              : spin_drive(drive, up ? spin_direction::up : spin_direction::down);
  debug_printf(0, "Done, status=%u\n", result);
}

void cli_test_spin(uint32_t argc, char** argv) {
  if (argc == 0) {
    print_spin_usage();
    debug_printf(0, "  Usage: test spin down_internal\n");
    debug_printf(0, "  Usage: test spin down_direct <drive>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;  // the heartbeat can't wait for a drive
  const std::string_view action = argv[0];
  if (action == "down_internal") {
    debug_printf(0, "Spinning down all internal drives.\n");
    spin_down_internal_drives_for_host();
  } else if (action != "up" && action != "down" && action != "down_direct") {
    debug_printf(0, "Unknown spin direction %s\n", argv[0]);
  } else if (argc < 2 || !cli_are_numbers(1, argv + 1)) {
    print_spin_usage();
  } else {
    spin_one_drive(argv[0], cli_parse_number(argv[1]));
  }
}

constexpr cli_cmd_entry commands[] = {
    {"set", nullptr, "verbose_tseer_output", cli_set_verbose_tseer_output,
     "Usage:set verbose_tseer_output <0/1>"},
    {"show", nullptr, "stripe_locks", cli_show_stripe_locks, "Show stripe locks"},
    {"show", nullptr, "aio_config", cli_show_aio_config,
     "Show the AIO config status for all drives and units"},
    {"test", nullptr, "aio", cli_test_aio, "Test Accelerated IO"},
    {"set", nullptr, "monitor_aio_qdepth", cli_set_monitor_aio_qdepth, "Update the AIO qdepth"},
    {"test", nullptr, "spin", cli_test_spin, "Test code to spin up or down drives"},
    {"set", nullptr, "max_drive_queue_depth", cli_set_max_drive_queue_depth,
     "Usage: set max_drive_queue_depth #"},
    {"show", nullptr, "max_drive_queue_depth", cli_show_max_drive_queue_depth,
     "Show max drive queue depth"},
};

}  // namespace

void request_core_cli_register() { cli_register_commands(commands); }
