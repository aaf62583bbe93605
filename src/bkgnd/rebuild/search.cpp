// Which drive is rebuilt next, and from where on.
#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild/steps.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/memory.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"

interlocked<uint8_t> rebuild_needed;
uint32_t rebuild_units_to_check;
interlocked<uint8_t> manual_rebuild_forced;
uint32_t rebuild_failed_drives;

namespace {

bool awaits_rebuild(const logical_cfg& unit) {
  return unit.volume_state == volume_NEEDS_REBUILD || unit.volume_state == volume_REBUILDING;
}

bool checkpoint_is_pending() {
  const rebuild_record& saved = rebuild_checkpoint();
  return saved.big_blocks_left_to_rebuild != 0 && saved.rebuild_unit < unit_count &&
         awaits_rebuild(ris_unit(saved.rebuild_unit));
}

// Host writes skip a drive whose rebuild isn't running, so a checkpoint that isn't resumed is
// stale.
void drop_checkpoint_locked() {
  REQUIRE_STACK_LOCK();
  if (rebuild_checkpoint().big_blocks_left_to_rebuild != 0) ris_save_pending = 1;
  rebuild_checkpoint() = {};
}

// A rotating disk seeks for each transfer when it also serves the host, and a large one costs it
// little more. On a solid-state disk the host's commands would wait for longer than they take.
uint32_t largest_transfer() {
  constexpr uint32_t on_rotating_disks = 2048;  // blocks
  return drive_is_ssd(rebuild_state.drive_rebuilding) ? small_rebuild_transfer : on_rotating_disks;
}

// Leaves the drives in rebuild_state, and the unit's layout in rebuild_cfg.
bool choose_drives_locked(uint32_t number) {
  REQUIRE_STACK_LOCK();
  rebuild_state.drive_rebuilding = no_rebuild_drive;
  if (expand_unit_is_half_moved(number)) return false;  // no layout has all of its blocks
  rebuild_cfg = &rebuild_layout_of(number);
  logical_cfg& unit = *rebuild_cfg;
  if (!awaits_rebuild(unit) || unit.miscellaneous_unit_flags & unit_not_served) return false;
  if (const auto choose = raid_methods_of(unit).choose_rebuild_drives) choose(unit);
  return rebuild_state.drive_rebuilding != no_rebuild_drive;
}

void set_running_locked(uint64_t first_block) {
  REQUIRE_STACK_LOCK();
  const logical_cfg& unit = *rebuild_cfg;
  rebuild_state.large_current_block = first_block;
  rebuild_state.big_blocks_left_to_rebuild =
      unit.offset_to_data + unit.blocks_per_drive - first_block;
  rebuild_state.count = rebuild_transfer_blocks();
  rebuild_state.hot_plugs = drive_params[rebuild_state.drive_rebuilding].hot_plugs;
  rebuild_state.start_time = OS_time_get();
  rebuild_target_lost = false;
  IoPathVars.rebuild_running = 1;
}

void begin_rebuild_locked() {
  REQUIRE_STACK_LOCK();
  logical_cfg& unit = *rebuild_cfg;
  if (rebuild_state.spare_building) {
    unit.spare_status |= spare_being_built;
    if (unit.drive_state[rebuild_state.spare_replaced_drive] != drive_failed) {
      unit.spare_status |= spare_being_built_for_predictive_failure;
    }
  }
  unit.unit_flags &=
      ~(unit_rebuild_read_error | unit_rebuild_write_error | unit_rebuild_skipped_blocks);
  drop_checkpoint_locked();
  rebuild_position_is_stored = false;
  rebuild_state.just_check = 1;
  set_running_locked(unit.offset_to_data);
}

bool has_rebuilding_drive(const logical_cfg& unit) {
  return std::ranges::any_of(unit.members(), [&unit](uint16_t member) {
    return unit.drive_state[member] == drive_rebuilding ||
           unit.drive_state[ris_drive_for(member)] == drive_rebuilding;
  });
}

void find_units_to_rebuild_locked() {
  REQUIRE_STACK_LOCK();
  for (uint32_t number = 0; number < unit_count; number++) {
    logical_cfg& unit = ris_unit(number);
    if (unit.volume_state == volume_REBUILDING) unit.volume_state = volume_NEEDS_REBUILD;
    if (unit.volume_state == volume_OK && has_rebuilding_drive(unit)) {
      ris_set_volume_state(number, volume_NEEDS_REBUILD);
    }
    if (unit.volume_state == volume_NEEDS_REBUILD) rebuild_needed = 1;
  }
}

// The record comes from the drives. Only its position is taken over, and only if it lies in the
// unit's area on the very drive that would be rebuilt now anyway.
bool resume_from_checkpoint_locked() {
  REQUIRE_STACK_LOCK();
  const rebuild_record saved = rebuild_checkpoint();
  if (!checkpoint_is_pending() || expand_unit_is_queued(saved.rebuild_unit)) return false;
  const logical_cfg& unit = ris_unit(saved.rebuild_unit);
  // A host write that was faster than this task has made its parity without the target's blocks. In
  // the zones that were skipped they don't fit.
  if (IoPathVars.first_write_occurred && unit.unit_flags & unit_rebuild_skipped_blocks)
    return false;
  const uint64_t done = saved.large_current_block - unit.offset_to_data;
  if (done >= unit.blocks_per_drive ||
      saved.big_blocks_left_to_rebuild != unit.blocks_per_drive - done) {
    return false;
  }
  if (!choose_drives_locked(saved.rebuild_unit) ||
      rebuild_state.drive_rebuilding != saved.drive_rebuilding) {
    return false;
  }
  // What nobody has written may differ from one source to the next, and the parity counts as right
  // when the target's data is to come from that.
  if (rebuild_state.source_drive != saved.source_drive) return false;
  rebuild_state.rebuild_unit = saved.rebuild_unit;
  rebuild_state.just_check = saved.just_check != 0;
  rebuild_state.consistency_counter = saved.consistency_counter;
  rebuild_cfg->volume_state = volume_REBUILDING;
  rebuild_position_is_stored = true;
  set_running_locked(saved.large_current_block);
  return true;
}

}  // namespace

logical_cfg& rebuild_layout_of(uint32_t unit) {
  const bool queued = IoPathVars.expand_needed && expand_unit_is_queued(unit);
  return queued ? ris_previous_unit(unit) : ris_unit(unit);
}

rebuild_record& rebuild_checkpoint() { return global_ris->array.rebuild[0]; }

uint32_t rebuild_transfer_blocks() {
  const logical_cfg& unit = *rebuild_cfg;
  const uint32_t strip = unit.strip_size;
  const uint32_t largest = largest_transfer();
  const uint32_t memory = max_bkgnd_transfer_blocks();
  const auto fits = [&](uint32_t blocks) {
    if (unit.fault_tolerance_mode == raid_6) return false;
    return is_parity_level(unit.fault_tolerance_mode) ? blocks * unit.primary_drive_count < memory
                                                      : blocks <= memory;
  };
  uint32_t count = strip;
  while (count < largest && fits(count + strip)) count += strip;
  count = std::min(count, largest);
  if (count <= memory) return count;
  count = memory;
  while (strip % count != 0) count--;
  return count;
}

bool rebuild_may_choose(const logical_cfg& unit, uint32_t drive) {
  return unit.drive_state[drive] == drive_rebuilding && !(rebuild_failed_drives >> drive & 1);
}

void rebuild_consider(uint32_t member) {
  rebuild_state.main_drive = static_cast<uint16_t>(member);
  rebuild_state.spare_drive = static_cast<uint16_t>(ris_drive_for(member));
}

void rebuild_choose(uint32_t target, uint32_t member, uint32_t source) {
  rebuild_state.drive_rebuilding = static_cast<uint16_t>(target);
  rebuild_state.source_drive = static_cast<uint16_t>(source);
  rebuild_state.spare_building = target != member;
  rebuild_state.spare_replaced_drive = static_cast<uint16_t>(member);
}

void rebuild_pick_next() {
  stack_lock_guard lock;
  if (!global_ris) {
    rebuild_needed = 0;
    rebuild_units_to_check = 0;
    return;
  }
  if (in_manual_mode() && !manual_rebuild_forced && !checkpoint_is_pending()) return;
  if (rebuild_needed.exchange(0)) rebuild_units_to_check = unit_count;
  for (; rebuild_units_to_check != 0; rebuild_units_to_check--) {
    if (choose_drives_locked(rebuild_state.rebuild_unit)) return begin_rebuild_locked();
    rebuild_failed_drives = 0;
    rebuild_state.rebuild_unit = (rebuild_state.rebuild_unit + 1) % unit_count;
  }
}

void rebuild_resume() {
  {
    stack_lock_guard lock;
    rebuild_units_to_check = 0;
    rebuild_state = {};
    if (!global_ris) return;
    find_units_to_rebuild_locked();
    if (!resume_from_checkpoint_locked()) return drop_checkpoint_locked();
    debug_printf(0, "Resuming rebuild of U%02u D%03u, 0x%llX blocks remaining.\n",
                 rebuild_state.rebuild_unit, rebuild_state.drive_rebuilding,
                 rebuild_state.big_blocks_left_to_rebuild);
  }
  rebuild_prepare_drives();
}

handler_result bmic_start_rebuild(lreq_struct& request) {
  {
    stack_lock_guard lock;
    if (!in_manual_mode()) {
      rebuild_needed = 1;
    } else if (rebuild_needed) {
      manual_rebuild_forced = 1;
    }
  }
  return good(request);
}
