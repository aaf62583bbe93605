#include <algorithm>
#include <cstring>

#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/shram.h"
#include "src/ris/debug/debug_commands.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/drive_return.h"

namespace {

// UINT32_MAX, which no drive has, for a text that isn't a number or is too large.
uint32_t parse_drive(const char* text) {
  return static_cast<uint32_t>(
      std::min<uint64_t>(cli_try_parse_number(text).value_or(UINT32_MAX), UINT32_MAX));
}

bool may_run(uint32_t argc, char** argv, const char* usage) {
  if (argc > 0 && cli_try_parse_number(argv[0])) return !cli_refused_in_forced_context();
  debug_printf(0, "   Usage:  %s\n", usage);
  return false;
}

constexpr const char* verbose_failure_usage = "Usage: set verbose_failure <1|0>";

void cli_set_verbose_failure(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   %s\n", verbose_failure_usage);
    return;
  }
  verbose_failure = static_cast<uint8_t>(cli_parse_number(argv[0]));
  debug_printf(0, "Verbose drive failure logging %s (%u)\n", verbose_failure ? "ON" : "OFF",
               verbose_failure);
}

void cli_test_fail_drive(uint32_t argc, char** argv) {
  if (!may_run(argc, argv, "test fail_drive <drive number> <reason code>")) return;
  const std::optional<uint64_t> reason =
      argc > 1 ? cli_try_parse_number(argv[1]) : uint64_t{failure_debug_command};
  if (reason) fail_device(parse_drive(argv[0]), nullptr, static_cast<uint8_t>(*reason));
}

void cli_test_unfail_drive(uint32_t argc, char** argv) {
  if (may_run(argc, argv, "test unfail_drive <drive number>")) unfail_device(parse_drive(argv[0]));
}

void cli_test_force_rebuild(uint32_t argc, char** argv) {
  if (!may_run(argc, argv, "test force_rebuild <drive number>")) return;
  const uint32_t drive = parse_drive(argv[0]);
  if (!global_ris || drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) return;
  if (!force_rebuild_of_drive(drive)) {
    debug_printf(0, "Cannot force a rebuild for a LUN in an anomalous state\n");
  }
}

void print_probe(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  const bool failed_in_place =
      params.init_failure_reason != failure_none && params.init_failure_reason != failure_removed;
  if (drive >= device_not_found || !(drive_or_non_disk_present(drive) || failed_in_place)) return;

  constexpr uint32_t largest_block = 4096;
  void* buffer = SHRAM_Alloc(largest_block);
  const bool has_copy =
      drive_has_tessaro_metadata(drive, *get_thread_logical(), buffer, largest_block);
  SHRAM_Free(buffer);
  debug_printf(0, "D%03u  | %3s%s\n", drive, has_copy ? "yes" : "no",
               params.disk_RIS_read_success ? "" : " Failed to read");
}

void cli_test_has_ris(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  if (argc != 1) {
    debug_printf(0, "Usage: test has_ris <drive #>\n");
    return;
  }
  const bool all = std::strcmp(argv[0], "all") == 0;
  const uint32_t first = all ? 0 : parse_drive(argv[0]);
  if (!all && !drive_or_non_disk_present(first)) {
    debug_printf(0, "D%03u is not present\n", first);
    return;
  }
  debug_printf(0, "Drive | Has RIS?\n");
  const uint32_t end = all ? PALMGR.MaxDrivesOnCtlr : first + 1;
  for (uint32_t drive = first; drive < end; drive++) print_probe(drive);
}

constexpr cli_cmd_entry commands[] = {
    {"set", nullptr, "verbose_failure", cli_set_verbose_failure, verbose_failure_usage},
    {"test", nullptr, "fail_drive", cli_test_fail_drive, "Fail a drive"},
    {"test", nullptr, "unfail_drive", cli_test_unfail_drive, "Unfail a drive"},
    {"test", nullptr, "force_rebuild", cli_test_force_rebuild, "Force a rebuild of drive"},
    {"test", nullptr, "has_ris", cli_test_has_ris, "Does Drive have a RIS?"},
};

}  // namespace

void ris_register_drive_commands() { cli_register_commands(commands); }
