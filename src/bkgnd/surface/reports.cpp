// What the surface analysis tells the log and the debug command line.
#include <bit>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/scheduler.h"
#include "src/bkgnd/surface/commands.h"
#include "src/bkgnd/surface/steps.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/event/event_log.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t days_per_week = 7;

uint32_t passes_at_last_report[unit_count];  // only the BKGND task touches it

void report_passes(uint32_t number, surface_record& surface) {
  _log_event(event_scan_pass_count, {number, surface.passes});
  if (std::exchange(surface.days_since_last_sa_pass, 0) >= days_per_week) {
    debug_printf(0, "Logical drive U%02u has completed a surface analysis pass.\n", number);
  }
}

void count_day_without_pass(uint32_t number, uint8_t& days) {
  constexpr uint8_t whole_weeks_again = 245;
  days = days == UINT8_MAX ? whole_weeks_again : static_cast<uint8_t>(days + 1);
  if (days % days_per_week != 0) return;
  debug_printf(0, "Logical drive U%02u has not completed a Surface Analysis pass in %u days.\n",
               number, days);
}

void show_progress(uint32_t number) {
  constexpr uint32_t blocks_per_mib = 2048, blocks_per_gib = 1024 * blocks_per_mib;
  const logical_cfg& unit = ris_unit(number);
  debug_printf(0, "  unit                     = U%02u %s\n", number,
               unit.surface.status & surface_initialised ? "" : "(init)");
  debug_printf(0, "    surface.block          = 0x%llX = %03u%% of %u GiB\n", unit.surface.block,
               percent_scanned(unit),
               static_cast<uint32_t>(unit.blocks_on_volume / blocks_per_gib));
  const uint32_t seconds = (OS_time_get() - sa.vol[number].time) / ticks_per_second;
  if (seconds == 0 || unit.strip_size == 0) return;
  const uint64_t rate = blocks_scanned(unit) / seconds;
  debug_printf(0, "    avg rate               = %5u MiB/sec\n",
               static_cast<uint32_t>(rate * unit.blocks_per_row / unit.strip_size *
                                     unit.num_parity_groups / blocks_per_mib));
  if (rate == 0) return;
  debug_printf(0, "    est time remaining     = %u minutes\n",
               static_cast<uint32_t>((unit.blocks_per_drive - blocks_scanned(unit)) / rate / 60));
}

void surface_show(uint32_t, char**) {
  debug_printf(0, "sa:\n");
  cli_print_record(sa);
}

void surface_cli_continuous_scan(uint32_t argc, char** argv) {
  if (argc == 0 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage: set continuous_scan <0/1>\n");
    debug_printf(0, "   Current value is: %u\n", allow_continuous_surface_scan);
    return;
  }
  allow_continuous_surface_scan = cli_parse_number(argv[0]) != 0;
  debug_printf(0, " Setting Continuous Scan to %s\n",
               allow_continuous_surface_scan ? "true" : "false");
}

std::optional<uint64_t> parse_scan_hour(const char* text) {
  static constexpr struct {
    const char* name;
    uint32_t seconds;
  } lengths[] = {
      {"default", longest_scan_hour}, {"hour", longest_scan_hour}, {"minute", 60}, {"second", 1}};
  for (const auto& length : lengths) {
    if (strcmp(text, length.name) == 0) return length.seconds;
  }
  return cli_try_parse_number(text);
}

void surface_cli_scan_period(uint32_t argc, char** argv) {
  if (const auto seconds = argc != 0 ? parse_scan_hour(argv[0]) : std::nullopt) {
    if (!cli_refused_in_forced_context()) surface_keep_scan_period(*seconds);
    return;
  }
  debug_printf(
      0, "   Usage: set surface_scan_period [default|hour|minute|second|<value in seconds>]\n");
  debug_printf(0, "   Current value is: %u\n", surface_scan_hour_seconds());
  debug_printf(0,
               "   Value is the number of 'seconds per hour' to be used in calculating when the "
               "next surface scan runs\n");
  debug_printf(0,
               "   Value will be persistent across reboots, and therefore need to be reset to "
               "default when finished testing\n");
}

constexpr cli_cmd_entry commands[] = {
    {"set", nullptr, "continuous_scan", surface_cli_continuous_scan,
     "Usage: set continuous_scan <0/1>"},
    {"set", nullptr, "surface_scan_period", surface_cli_scan_period,
     "Usage: set surface_scan_period [hour|minute|second|<value in seconds>]"},
    {"show", nullptr, "surface_scan_progress", surface_show, "Show global surface scan progress"},
};

}  // namespace

void surface_daily_report() {
  stack_lock_guard lock;
  if (!global_ris || IoPathVars.abnormal_volume_state) return;
  for (uint32_t number = 0; number < unit_count; number++) {
    logical_cfg& unit = ris_unit(number);
    const bool scanned = unit.volume_state == volume_OK && unit.fault_tolerance_mode != raid_0;
    const uint32_t passes = scanned ? unit.surface.passes : 0;
    if (passes > std::exchange(passes_at_last_report[number], passes)) {
      report_passes(number, unit.surface);
    } else if (scanned) {
      count_day_without_pass(number, unit.surface.days_since_last_sa_pass);
    }
  }
}

void surface_info_show() {
  stack_lock_guard lock;
  const uint64_t running = running_units_locked();
  debug_printf(0, "\n  sa_safe_to_run/num running        = %u, %u\n", sa_safe_to_run,
               std::popcount(running));
  debug_printf(0, "  allow_continuous_surface_scan     = %u\n", allow_continuous_surface_scan);
  if (!global_ris) return;
  debug_printf(0, "  scan limit (current/default/max)  = %2u / %2u / %2u\n",
               global_ris->ctlr.parallel_surface_scan_limit, usual_parallel_scans,
               most_parallel_scans);
  const uint32_t delay = ris_surface_time_delay();
  debug_printf(0, "  surface_delay                     = %u.%u seconds\n", delay / 10, delay % 10);
  for (const uint32_t unit : set_bits(running)) show_progress(unit);
}

void surface_cli_register() { cli_register_commands(commands); }
