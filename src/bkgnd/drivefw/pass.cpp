#include "src/bkgnd/drivefw/pass.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t no_unit = unit_count;
constexpr uint32_t most_idle_rounds = 100;
// A flash is not broken off for others, but a command that keeps failing must not hold them up for
// as long as its list says.
constexpr uint32_t longest_delay_by_retries = 120 * ticks_per_second;

bool memory_shortage_reported;  // only the background task uses it

uint32_t drives_with_jobs(const ddff_pass& pass) {
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (pass.jobs[drive]) drives |= 1u << drive;
  }
  return drives;
}

// Those that wait or are being flashed.
uint32_t drives_of_unit(const ddff_pass& pass, uint32_t unit) {
  uint32_t drives = 0;
  for (const uint32_t drive : set_bits(pass.waiting | drives_with_jobs(pass))) {
    const uint64_t units = pass.units_of_drive[drive];
    if (unit == no_unit ? units == 0 : has_bit(units, unit)) drives |= 1u << drive;
  }
  return drives;
}

// Of `units` the one with the most drives in the pass, which will take longest; no_unit after them.
uint32_t take_largest_unit(const ddff_pass& pass, uint64_t& units) {
  uint32_t largest = no_unit;
  int most = -1;
  for (const uint32_t unit : set_bits(units)) {
    const int count = std::popcount(drives_of_unit(pass, unit));
    if (count <= most) continue;
    most = count;
    largest = unit;
  }
  if (largest != no_unit) units &= ~(uint64_t{1} << largest);
  return largest;
}

bool units_can_spare(const ddff_pass& pass, uint32_t drive) {
  stack_lock_guard lock;
  if (!(ddff_state & ddff_redundancy_aware)) return true;
  if (!ddff_redundancy_is_whole(drive)) return false;
  for (const uint32_t unit : set_bits(pass.units_of_drive[drive])) {
    const logical_cfg& cfg = ris_unit(unit);
    if (cfg.fault_tolerance_mode == raid_0) continue;  // there is no redundancy to keep
    const int most = cfg.fault_tolerance_mode == raid_6 ? cfg.parity_drive_count : 1;
    if (std::popcount(drives_of_unit(pass, unit) & drives_with_jobs(pass)) >= most) return false;
  }
  return true;
}

void ddff_remove_drive(ddff_pass& pass, uint32_t drive) { pass.waiting &= ~(1u << drive); }

void report_memory_shortage() {
  if (std::exchange(memory_shortage_reported, true)) return;
  debug_printf(0, "DDFF failed to have enough memory\n");
  mem_show_pool_info();
}

ddff_start_result try_to_start(ddff_pass& pass, uint32_t drive, uint32_t unit,
                               ddff_header_buffer& buffer) {
  const ddff_start_result result =
      ddff_flash_drive(drive, unit, buffer, pass.models, pass.jobs[drive]);
  if (result == ddff_start_result::out_of_memory) {
    report_memory_shortage();
  } else {
    ddff_remove_drive(pass, drive);
  }
  return result;
}

// True when it has started one.
bool ddff_select_and_start_drive(ddff_pass& pass, ddff_header_buffer& buffer) {
  pass.waiting &= ddff_eligible_drives();
  uint64_t units = 0;
  for (const uint32_t drive : set_bits(pass.waiting)) units |= pass.units_of_drive[drive];

  for (uint32_t unit = 0; unit != no_unit;) {
    unit = take_largest_unit(pass, units);
    for (const uint32_t drive : set_bits(drives_of_unit(pass, unit) & pass.waiting)) {
      if (!units_can_spare(pass, drive)) continue;
      if (try_to_start(pass, drive, unit, buffer) == ddff_start_result::started) return true;
      if (ddff_state & ddff_postponed) return false;
    }
  }
  return false;
}

// True when any of them got on.
bool step_jobs(ddff_pass& pass, ddff_retries retries, ddff_header_buffer& buffer) {
  bool stepped = false;
  for (const uint32_t drive : set_bits(drives_with_jobs(pass))) {
    ddff_job*& job = pass.jobs[drive];
    if (job->finished()) {
      ddff_end_job(std::exchange(job, nullptr), buffer);
      ddff_done_drives |= 1u << drive;
    } else if (ddff_job_is_due(*job)) {
      ddff_execute_command(*job, retries, buffer);
    } else {
      continue;
    }
    stepped = true;
  }
  return stepped;
}

}  // namespace

void ddff_flash_pass(ddff_pass& pass, ddff_header_buffer& buffer) {
  uint32_t idle_rounds = 0;
  uint32_t nobody_waited = OS_time_get();
  while (true) {
    if (ddff_must_make_way()) {
      ddff_state |= ddff_postponed;
    } else {
      nobody_waited = OS_time_get();
    }
    const bool is_in_the_way = OS_time_get() - nobody_waited > longest_delay_by_retries;
    const bool may_start = pass.waiting && !(ddff_state & ddff_postponed);
    if (!may_start && !drives_with_jobs(pass)) break;

    if (may_start && ddff_select_and_start_drive(pass, buffer)) idle_rounds = 0;
    if (pass.waiting && !drives_with_jobs(pass) && ++idle_rounds == most_idle_rounds) {
      debug_printf(
          0, "Aborting flashing drives (could not find suitable drive, memory, and/or data)\n");
      ddff_state |= ddff_postponed;
    }
    const auto retries = is_in_the_way ? ddff_retries::none : ddff_retries::as_listed;
    if (!step_jobs(pass, retries, buffer)) sleep_ticks(1);
  }
  for (ddff_model& model : pass.models) model.unload();
}
