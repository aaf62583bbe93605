// Which unit the surface analysis takes next.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/surface/steps.h"
#include "src/drive/common/monitoring.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"

uint8_t allow_continuous_surface_scan;

namespace {

// `current_pass` counts the searches since the start of the stack, and then alternates between the
// last two.
enum search_round : uint8_t {
  round_of_initialisations = 0,
  round_of_first_passes = 1,
  round_periodic = 2,
  round_periodic_too = 3,
};

// A bit for each drive that holds the unit's data now.
uint32_t working_drives(const logical_cfg& unit) {
  uint32_t drives = 0;
  for (const uint16_t member : unit.members()) {
    if (member >= MAX_BMIC_DRIVES) continue;
    const uint32_t drive = ris_drive_for(member);
    if (drive < MAX_BMIC_DRIVES) drives |= 1u << drive;
  }
  return drives;
}

uint32_t media_error_sum(const logical_cfg& unit) {
  uint32_t sum = 0;
  for (const uint32_t drive : set_bits(working_drives(unit))) {
    for (const uint32_t counter :
         {mp_reallocated_sectors, mp_media_failures, mp_marked_bad_blocks}) {
      sum += mp_get_counter(drive, counter, mp_copy::current);
    }
  }
  return sum;
}

bool media_look_suspect(const logical_cfg& unit, const surface_unit_record& scan) {
  for (const uint32_t drive : set_bits(working_drives(unit))) {
    const uint64_t end = unit.offset_to_data + unit.blocks_per_drive;
    if (media_error_first_in(drive, unit.offset_to_data, end)) return true;
  }
  return media_error_sum(unit) != scan.media_errors_when_started;
}

uint32_t drives_of_running_units() {
  uint32_t drives = 0;
  for (const uint32_t number : set_bits(running_units_locked())) {
    if (ris_unit(number).volume_state != volume_UNUSED) drives |= working_drives(ris_unit(number));
  }
  return drives;
}

// A pass that a restart has interrupted goes on at once: its hours have begun anew with it.
bool periodic_pass_is_due(const logical_cfg& unit) {
  return unit.surface.scan_interval_countdown < 1 || blocks_scanned(unit) != 0;
}

bool wants_another_pass(const logical_cfg& unit, const surface_unit_record& scan) {
  if (allow_continuous_surface_scan) return true;
  const bool due =
      periodic_pass_is_due(unit) ||
      (!mix_is_solid_state(unit.drive_type_mix_allowance) && media_look_suspect(unit, scan));
  if (!due || sa.current_pass == round_of_initialisations) return false;
  return sa.current_pass != round_of_first_passes || !scan.scanned_since_reset;
}

// The last pass has left rows behind that couldn't be read. Another one follows, but first the
// other units get several times as long as it took: it would have their passes begin anew.
bool rests_before_next_attempt(const logical_cfg& unit, const surface_unit_record& scan,
                               uint32_t now) {
  constexpr uint32_t shortest_rest = 600;  // seconds
  const surface_record& surface = unit.surface;
  return surface.status & surface_unrecoverable_this_pass && !(surface.control & surface_restart) &&
         surface.block == unit.offset_to_data &&
         (now - scan.last_pass_completion_time) / ticks_per_second <
             std::max(3 * surface.pass_time, shortest_rest);
}

bool is_open_to_scans(const logical_cfg& unit) {
  return !(unit.miscellaneous_unit_flags & unit_not_served) && can_be_scanned(unit) &&
         !unit.surface.waiting_for_first_write && !(unit.surface.control & surface_never_scan);
}

bool surface_unit_eligible(uint32_t number, uint32_t now) {
  const logical_cfg& unit = ris_unit(number);
  const surface_record& surface = unit.surface;
  const surface_unit_record& scan = sa.vol[number];
  if (!is_open_to_scans(unit)) return false;
  // The end of an operation from before a stop must not count for the next pass.
  if (scan.running || scan.non_blocking_outstanding) return false;

  if (needs_initialisation(unit)) return !rests_before_next_attempt(unit, scan, now);
  const bool repairs_to_confirm = surface.status & surface_inconsistent &&
                                  is_parity_level(unit.fault_tolerance_mode) &&
                                  !(surface.control & surface_no_repair_once_initialised);
  return repairs_to_confirm || wants_another_pass(unit, scan);
}

bool is_more_urgent(uint32_t unit, uint32_t than, uint32_t now) {
  if (than == no_unit_to_scan) return true;
  if (needs_initialisation(ris_unit(than))) return false;
  return needs_initialisation(ris_unit(unit)) ||
         now - sa.vol[unit].last_pass_start_time > now - sa.vol[than].last_pass_start_time;
}

uint64_t find_eligible_units(uint32_t now) {
  uint64_t eligible = 0;
  for (uint32_t step = 1; step <= unit_count; step++) {
    const uint32_t unit = (sa.last_unit_started + step) % unit_count;
    if (unit == 0) {
      sa.current_pass = sa.current_pass == round_periodic_too
                            ? uint8_t{round_periodic}
                            : static_cast<uint8_t>(sa.current_pass + 1);
    }
    if (surface_unit_eligible(unit, now)) eligible |= uint64_t{1} << unit;
  }
  return eligible;
}

uint32_t most_urgent_of(uint64_t units, uint32_t now) {
  uint32_t best = no_unit_to_scan;
  for (uint32_t step = 1; step <= unit_count; step++) {
    const uint32_t unit = (sa.last_unit_started + step) % unit_count;
    if (units >> unit & 1 && is_more_urgent(unit, best, now)) best = unit;
  }
  return best;
}

// No two units are scanned at once that share drives. Nor does one overtake a more urgent one that
// waits for such drives: two neighbours could take turns and hold it up for ever.
uint32_t search_locked(uint32_t now) {
  REQUIRE_STACK_LOCK();
  uint64_t eligible = find_eligible_units(now);
  uint32_t taken_drives = drives_of_running_units();
  while (eligible) {
    const uint32_t unit = most_urgent_of(eligible, now);
    const uint32_t drives = working_drives(ris_unit(unit));
    if (!(drives & taken_drives)) return unit;
    taken_drives |= drives;
    eligible &= ~(uint64_t{1} << unit);
  }
  return no_unit_to_scan;
}

void schedule_pass_after_this_one(uint32_t number) {
  const int64_t hours = surface_unit_scan_period_hours(number);
  if (!global_ris) return;
  surface_record& surface = ris_unit(number).surface;
  surface.scan_interval_countdown = static_cast<int32_t>(
      std::min<int64_t>(surface.scan_interval_countdown + hours, surface.scan_interval));
}

}  // namespace

bool needs_initialisation(const logical_cfg& unit) {
  return !(unit.surface.control & surface_no_repair) &&
         !(unit.surface.status & surface_initialised);
}

uint64_t blocks_scanned(const logical_cfg& unit) {
  const uint64_t done = unit.surface.block - unit.offset_to_data;
  return done < unit.blocks_per_drive ? done : 0;
}

uint8_t percent_scanned(const logical_cfg& unit) {
  const uint64_t done = blocks_scanned(unit);
  return done ? static_cast<uint8_t>(done * 100 / unit.blocks_per_drive) : 0;
}

bool can_be_scanned(const logical_cfg& unit) {
  if (unit.volume_state != volume_OK || unit.fault_tolerance_mode == raid_0 ||
      !raid_methods_of(unit).check_range) {
    return false;
  }
  // A scan writes to one drive for each member. Where two serve, the other one would miss that, and
  // may go on alone later.
  return std::ranges::none_of(
      unit.members(), [&unit](uint16_t member) { return service_of(unit, member).both_serve(); });
}

bool surface_pass_is_due() {
  stack_lock_guard lock;
  for (uint32_t number = 0; global_ris && number < unit_count; number++) {
    const logical_cfg& unit = ris_unit(number);
    if (is_open_to_scans(unit) && periodic_pass_is_due(unit)) return true;
  }
  return false;
}

uint32_t surface_pick_next_unit(uint32_t now) {
  constexpr uint32_t checkpoints_per_pass = 50;
  stack_lock_guard lock;
  const uint32_t number = global_ris ? search_locked(now) : no_unit_to_scan;
  if (number == no_unit_to_scan) return number;

  const logical_cfg& unit = ris_unit(number);
  surface_unit_record& scan = sa.vol[number];
  scan.scanned_since_reset = 1;
  scan.last_pass_start_time = now;
  scan.media_errors_when_started = media_error_sum(unit);
  scan.direction_up = 1;
  scan.block_counter = scan.blocks_left_to_save_ris = unit.blocks_per_drive / checkpoints_per_pass;
  std::ranges::fill(sa.current_block, 0);
  if (unit.surface.block == unit.offset_to_data) schedule_pass_after_this_one(number);
  return number;
}
