// A pass over a unit: its start, its operations and its end. The BKGND task starts one operation
// for each running unit; the completions move the position. After an operation that found anything
// wrong, one block is checked while the task waits, since only then can the RAID level repair it.
// So is each block that is known to be bad: the operations end in front of it.
#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/scheduler.h"
#include "src/bkgnd/surface/steps.h"
#include "src/event/event_log.h"
#include "src/raid/common/members.h"
#include "src/raid/common/redundancy.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

constinit surface_state sa = {};
interlocked<uint32_t> surface_operations_outstanding;

namespace {

uint32_t last_empty_search_time;  // only the BKGND task touches it
bool task_awaits_completion;      // guarded by the stack lock

void end_running_locked(uint32_t number) {
  REQUIRE_STACK_LOCK();
  ris_unit(number).surface.block = ris_unit(number).offset_to_data;
  sa.vol[number].running = 0;
  surface_balance_iteration_sizes_locked();
}

void surface_stop_unit_locked(uint32_t number) {
  REQUIRE_STACK_LOCK();
  if (sa.vol[number].running) end_running_locked(number);
}

void obey_restart_request_locked(logical_cfg& unit) {
  REQUIRE_STACK_LOCK();
  if (!(unit.surface.control & surface_restart)) return;
  unit.surface.control &= ~surface_restart;
  unit.surface.status &= ~surface_initialised;
  unit.surface.block = unit.offset_to_data;
}

// The unit's pass is still the one that was started. Much can happen during an operation.
bool pass_goes_on_locked(uint32_t number) {
  REQUIRE_STACK_LOCK();
  return global_ris && sa.vol[number].running && can_be_scanned(ris_unit(number)) &&
         !(ris_unit(number).surface.control & surface_restart);
}

void surface_start_unit(uint32_t number, uint32_t now) {
  stack_lock_guard lock;
  if (!global_ris || !can_be_scanned(ris_unit(number))) return;  // the choice waited for drives
  logical_cfg& unit = ris_unit(number);
  surface_unit_record& scan = sa.vol[number];
  sa.last_unit_started = static_cast<uint8_t>(number);
  obey_restart_request_locked(unit);

  sa.initialization_pass = needs_initialisation(unit);
  if (sa.initialization_pass) {
    for (const uint32_t other : set_bits(running_units_locked())) surface_stop_unit_locked(other);
  }
  scan.iteration_block_count = largest_iteration_size(unit);
  scan.check_operation_size = 0;
  scan.consistency_check_failed = 0;
  scan.consistency_counter = clean_results_to_compare;
  scan.time = now;
  scan.running = 1;
  surface_balance_iteration_sizes_locked();

  if (!(unit.surface.status & surface_inconsistent)) scan.inconsistency_event_count = 0;
  const bool is_resumed = unit.surface.block != unit.offset_to_data;
  if (!is_resumed) unit.surface.status &= ~surface_unrecoverable_this_pass;
  scan.starting_surface_status = unit.surface.status;
}

// These two may run in completion context, where nobody may wait: the background saves for them.

void surface_finish_pass_locked(uint32_t number) {
  REQUIRE_STACK_LOCK();
  logical_cfg& unit = ris_unit(number);
  surface_record& surface = unit.surface;
  surface_unit_record& scan = sa.vol[number];
  const uint32_t now = OS_time_get();
  surface.passes++;
  surface.resets = 0;
  surface.pass_time = (now - scan.time) / ticks_per_second;
  sa.last_scan_completion_time = scan.last_pass_completion_time = now;
  end_running_locked(number);

  if (!scan.consistency_check_failed) surface.status &= ~surface_inconsistent;
  if (surface.status & surface_unrecoverable_seen &&
      !(surface.status & surface_unrecoverable_this_pass)) {
    surface.status &= ~surface_unrecoverable_seen;
    _log_event(event_scan_pass_complete, {number});
  }
  if (needs_initialisation(unit) && !(surface.status & surface_unrecoverable_this_pass)) {
    surface.status = (surface.status & ~surface_migrated) | surface_initialised;
    ris_save_pending = 1;
    _log_event(event_parity_initialised, {number});
  }
}

void surface_advance_locked(uint32_t number, uint32_t count) {
  REQUIRE_STACK_LOCK();
  logical_cfg& unit = ris_unit(number);
  surface_unit_record& scan = sa.vol[number];
  unit.surface.block += count;
  if (scan.block_counter >= count) {
    scan.block_counter -= count;
  } else {
    scan.block_counter = scan.blocks_left_to_save_ris;
    if (sa.initialization_pass && ris_last_save_is_older_than(5 * ticks_per_minute)) {
      ris_save_pending = 1;
    }
  }
  if (unit.surface.block - unit.offset_to_data >= unit.blocks_per_drive) {
    surface_finish_pass_locked(number);
  }
}

struct operation {
  uint32_t unit;
  uint64_t block;
  uint32_t count;
  uint32_t piece;  // the blocks of each check but the last
  check_timing timing;
  decltype(raid_methods::check_range) check_range;

  uint32_t checks() const { return (count + piece - 1) / piece; }
  uint32_t run() const {
    uint32_t results = 0;
    for (uint32_t done = 0; done < count; done += piece) {
      results |= check_range(unit, block + done, std::min(piece, count - done), timing);
    }
    return results;
  }
};

// Up to the next boundary, counted from the start of the unit's area: a check never crosses a
// strip, where the parity changes its drive, or the end of the area.
uint32_t blocks_to_boundary(const logical_cfg& unit, uint64_t offset, uint32_t size) {
  const uint64_t in_strip = offset % unit.strip_size;
  return static_cast<uint32_t>(std::min(
      {size - in_strip % size, unit.strip_size - in_strip, unit.blocks_per_drive - offset}));
}

// Whole pieces may follow each other, since none of them crosses a strip.
uint32_t blocks_at_once_locked(const logical_cfg& unit, uint64_t offset, uint32_t whole) {
  REQUIRE_STACK_LOCK();
  const uint64_t left = (unit.blocks_per_drive - offset) / whole;
  if (left == 0 || offset % whole != 0 || unit.strip_size % whole != 0) {
    return blocks_to_boundary(unit, offset, whole);
  }
  return whole * static_cast<uint32_t>(std::min<uint64_t>(surface_pieces_at_once_locked(), left));
}

// Those in front of the first that is listed as bad: a drive may try for seconds to read it.
uint32_t blocks_to_bad_one(const logical_cfg& unit, uint64_t block, uint32_t count) {
  uint64_t end = block + count;
  for (const uint16_t member : unit.members()) {
    end = media_error_first_in(service_of(unit, member).reader(), block, end).value_or(end);
  }
  return static_cast<uint32_t>(end - block);
}

std::optional<operation> prepare_operation(uint32_t number, surface_step_size size) {
  stack_lock_guard lock;
  surface_unit_record& scan = sa.vol[number];
  if (!global_ris || !scan.running) return {};
  logical_cfg& unit = ris_unit(number);
  if (!pass_goes_on_locked(number)) {
    obey_restart_request_locked(unit);
    surface_stop_unit_locked(number);
    return {};
  }
  if (scan.non_blocking_outstanding) return {};

  uint64_t& block = unit.surface.block;
  if (block - unit.offset_to_data >= unit.blocks_per_drive) block = unit.offset_to_data;
  const uint64_t offset = block - unit.offset_to_data;
  if (offset % unit.strip_size == 0 && !scan.error_encountered) {
    surface_apply_iteration_size_locked(scan);
  }
  const raid_methods& level = raid_methods_of(unit);
  const uint32_t whole = scan.iteration_block_count;
  const uint32_t wanted = size == surface_step_size::many_pieces
                              ? blocks_at_once_locked(unit, offset, whole)
                              : blocks_to_boundary(unit, offset, whole);
  const uint32_t count = blocks_to_bad_one(unit, block, wanted);
  if (scan.error_encountered || !level.has_redundancy() || count == 0) {
    return operation{number, block, 1, 1, check_timing::synchronous, level.check_range};
  }
  const operation next = {number,           block, count, whole, check_timing::asynchronous,
                          level.check_range};
  scan.operation_end = block + count;
  scan.outstanding_sub_operations = next.checks() * level.check_sub_operations(unit, nullptr);
  scan.non_blocking_outstanding = 1;
  surface_operations_outstanding = surface_operations_outstanding + 1;
  return next;
}

void check_and_wait(const operation& check) {
  bool is_left_behind = false;
  if (check.run() == range_check_failed) {
    {
      stack_lock_guard lock;
      if (bkgnd_is_asked_to_pause()) return;
      if (!pass_goes_on_locked(check.unit)) return;
    }
    is_left_behind = check.run() == range_check_failed;
  }
  stack_lock_guard lock;
  sa.vol[check.unit].error_encountered = 0;
  if (!pass_goes_on_locked(check.unit)) return;
  if (is_left_behind) ris_unit(check.unit).surface.status |= surface_unrecoverable_this_pass;
  surface_advance_locked(check.unit, check.count);
}

bool may_start_another_unit(uint32_t now) {
  stack_lock_guard lock;
  if (!global_ris) return false;
  uint8_t& limit = global_ris->ctlr.parallel_surface_scan_limit;
  limit = valid_scan_limit(limit);
  const uint64_t running = running_units_locked();
  if (std::popcount(running) >= std::min(limit, global_ris->array.logical_drive_count)) {
    return false;
  }
  for (const uint32_t number : set_bits(running)) {
    if (needs_initialisation(ris_unit(number))) return false;
  }
  return now - last_empty_search_time > ticks_per_minute;
}

void start_another_unit(uint32_t now) {
  const uint32_t number = surface_pick_next_unit(now);
  if (number != no_unit_to_scan) return surface_start_unit(number, now);
  last_empty_search_time = now;
  stack_lock_guard lock;
  if (!running_units_locked()) sa.initialization_pass = 0;
}

// Returns the running units, once one of them has no operation in flight.
uint64_t await_a_ready_unit() {
  stack_lock_guard lock;
  const uint64_t running = running_units_locked();
  task_awaits_completion = running != 0;
  for (const uint32_t number : set_bits(running)) {
    if (!sa.vol[number].non_blocking_outstanding) task_awaits_completion = false;
  }
  while (task_awaits_completion) {
    stack_lock_pause outside;
    suspend_until_complete();
  }
  return running;
}

// What an operation in flight needs for its end stays.
void forget_unit_locked(surface_unit_record& scan) {
  REQUIRE_STACK_LOCK();
  scan = {.non_blocking_outstanding = scan.non_blocking_outstanding,
          .outstanding_sub_operations = scan.outstanding_sub_operations};
}

}  // namespace

uint64_t running_units_locked() {
  REQUIRE_STACK_LOCK();
  uint64_t running = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (sa.vol[unit].running) running |= uint64_t{1} << unit;
  }
  return running;
}

bool surface_is_running() {
  stack_lock_guard lock;
  return running_units_locked() != 0;
}

void surface_init() {
  stack_lock_guard lock;
  for (surface_unit_record& scan : sa.vol) forget_unit_locked(scan);
  std::ranges::fill(sa.drive_inconsistencies_repaired, 0);
  std::ranges::fill(sa.current_block, 0);
  sa.last_unit_started = sa.current_pass = 0;
  sa.current_max_mem_usage = sa.current_mem_deficit = 0;
  sa.initialization_pass = 1;
  sa.last_scan_completion_time = OS_time_get();
  sa_safe_to_run = 0;
}

void surface_reset_unit(uint32_t unit) {
  stack_lock_guard lock;
  if (global_ris) surface_stop_unit_locked(unit);
  forget_unit_locked(sa.vol[unit]);
}

void surface_initialise_anew(logical_cfg& unit) {
  unit.surface.control |= surface_restart;
  unit.surface.status &= ~surface_initialised;
  unit.surface.block = unit.offset_to_data;
}

void surface_step(uint32_t now, surface_step_size size) {
  if (may_start_another_unit(now)) start_another_unit(now);
  const uint64_t running = await_a_ready_unit();
  if (!running) return;
  for (const uint32_t number : set_bits(running)) {
    const std::optional<operation> check = prepare_operation(number, size);
    if (!check) continue;
    if (check->timing == check_timing::synchronous) {
      check_and_wait(*check);
    } else {
      check->run();
    }
  }
  if (ris_last_save_is_older_than(60 * ticks_per_minute)) save_ris();
}

void surface_request_complete(uint32_t unit) {
  {
    stack_lock_guard lock;
    surface_unit_record& scan = sa.vol[unit];
    require(scan.outstanding_sub_operations != 0, LOCKUP_UNEXPECTED_PROGRAM_ERROR);
    if (--scan.outstanding_sub_operations != 0) return;
    if (pass_goes_on_locked(unit)) {
      const uint64_t checked = scan.operation_end - ris_unit(unit).surface.block;
      surface_advance_locked(unit, static_cast<uint32_t>(checked));
    }
    scan.non_blocking_outstanding = 0;
    surface_operations_outstanding = surface_operations_outstanding - 1;
    if (!std::exchange(task_awaits_completion, false)) return;
  }
  wake_suspended_task(task_BKGND);
}
