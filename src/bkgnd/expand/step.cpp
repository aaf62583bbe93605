// The life of a transformation: its start, its steps, its end, and its return after a restart.
#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "project_ostrel/locks.h"
#include "src/bkgnd/expand/steps.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/event/event_log.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/raid/common/geometry.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"

namespace {

void set_running_locked(bool running) {
  REQUIRE_STACK_LOCK();
  IoPathVars.expand_running = running;
  global_ris->array.expand_running = running;
  IoPathVars.background_stripe_lock_unit = running ? int32_t{xp.unit} : -1;
}

bool old_members_are_at_rest_locked(uint32_t unit) {
  REQUIRE_STACK_LOCK();
  const logical_cfg& old_layout = ris_previous_unit(unit);
  return std::ranges::all_of(old_layout.members(), [&old_layout](uint32_t member) {
    const uint32_t drive = ris_drive_for(member);
    const bool spare_is_leaving = drive != member && old_layout.drive_state[member] == drive_good;
    return !spare_is_leaving && drive < MAX_BMIC_DRIVES && drive_params[drive].drive_present &&
           drive_queues[drive].outstanding == 0;
  });
}

bool has_no_parity(const logical_cfg& layout) {
  return layout.fault_tolerance_mode == raid_0 || is_mirror_level(layout.fault_tolerance_mode);
}

// All that has no say in where a block lies is taken over before the comparison.
bool layouts_are_identical_locked(const logical_cfg& old_layout, const logical_cfg& now) {
  REQUIRE_STACK_LOCK();
  static constinit logical_cfg old = {};  // too large for the stack
  memcpy(&old, &old_layout, sizeof old);
  old.unit_flags = now.unit_flags.number();
  old.additional_information = now.additional_information;
  old.bios_disable = now.bios_disable.number();
  old.spare_status ^= (old.spare_status ^ now.spare_status) & spare_available;
  std::ranges::copy(now.replaced_marked_ok_map, old.replaced_marked_ok_map);
  old.operating_system = now.operating_system;
  old.no_access_yet_zones = now.no_access_yet_zones.number();
  old.no_write_yet_zones = now.no_write_yet_zones.number();
  old.blocks_on_volume = now.blocks_on_volume;
  old.blocks_per_drive = now.blocks_per_drive;
  std::ranges::copy(now.drive_parameter_table, old.drive_parameter_table);
  old.configuration_signature = now.configuration_signature;
  old.surface = now.surface;
  std::ranges::copy(now.scratch_pad, old.scratch_pad);
  if (has_no_parity(old) && has_no_parity(now)) {
    old.backed_out_write_drives = now.backed_out_write_drives;
    old.parity_distribution_mode = now.parity_distribution_mode;
    old.parity_shift_factor = now.parity_shift_factor;
    old.num_parity_groups = now.num_parity_groups;
    old.drives_per_parity_group = now.drives_per_parity_group;
    if (old.primary_drive_count == 1 && now.primary_drive_count == 1) {
      old.strip_size = now.strip_size;
      old.blocks_per_row = now.blocks_per_row;
    }
  }
  return memcmp(&old, &now, sizeof old) == 0;
}

void expand_recompute_zones(const logical_cfg& old_layout, logical_cfg& layout) {
  const uint32_t last_zone = raid_region_mask(layout, layout.blocks_on_volume - 1, 1);
  layout.no_access_yet_zones = layout.no_write_yet_zones = static_cast<uint16_t>(2 * last_zone - 1);
  const logical_cfg& smaller =
      old_layout.blocks_on_volume < layout.blocks_on_volume ? old_layout : layout;
  for (uint64_t block = 0; block < smaller.blocks_on_volume; block += raid_region_blocks(smaller)) {
    const uint16_t old_zone = raid_region_mask(old_layout, block, 1);
    const auto others = static_cast<uint16_t>(~raid_region_mask(layout, block, 1));
    const bool written = !(old_layout.no_write_yet_zones & old_zone);
    if (written || !(old_layout.no_access_yet_zones & old_zone))
      layout.no_access_yet_zones &= others;
    if (written) layout.no_write_yet_zones &= others;
  }
}

void take_zones_over(const logical_cfg& old_layout, logical_cfg& layout) {
  if (std::bit_width(old_layout.blocks_on_volume) != std::bit_width(layout.blocks_on_volume)) {
    return expand_recompute_zones(old_layout, layout);
  }
  layout.no_access_yet_zones = old_layout.no_access_yet_zones.number();
  layout.no_write_yet_zones = old_layout.no_write_yet_zones.number();
}

// Downward the remainder comes first, so that every iteration begins at a row of the new layout.
void place_first_iteration() {
  const uint32_t size = xp.iteration_block_count;
  if (size >= xp.total_blocks) xp.direction_up = 1;
  xp.starting_block = xp.direction_up ? 0 : (xp.total_blocks - 1) / size * size;
  xp.count = static_cast<uint32_t>(std::min<uint64_t>(size, xp.total_blocks - xp.starting_block));
  xp.current_block = xp.starting_block;
  xp.current_ending_block = xp.starting_block + xp.count - 1;
  xp.step = expand_to_read;
}

void expand_start_locked() {
  REQUIRE_STACK_LOCK();
  const uint8_t unit = expand_first_queued_unit();
  const logical_cfg& old_layout = ris_previous_unit(unit);
  logical_cfg& layout = ris_unit(unit);
  xp.unit = unit;
  xp.iteration_block_count = static_cast<uint32_t>(expand_iteration_size(old_layout, layout));
  xp.direction_up = global_ris->array.logical[unit].expand.direction_up;
  xp.total_blocks = std::min(old_layout.blocks_on_volume, layout.blocks_on_volume);
  xp.blocks_left_to_expand = xp.total_blocks;
  xp.backup_in_drive = 0;
  if (layouts_are_identical_locked(old_layout, layout)) {
    xp.blocks_left_to_expand = 0;
    take_zones_over(old_layout, layout);
  }
  layout.unit_flags &= ~unit_transformation_skipped_zones;
  place_first_iteration();
  forget_rebuild_of_unit(unit);

  set_running_locked(true);
  cache_arm_data_preservation();
  expand_checkpoint();
  array_synchronize_member_caches(unit);
  _log_event(event_unit_state_changed,
             {unit, volume_NEEDS_EXPAND, volume_EXPANDING, layout.spare_status});
  save_ris();
  ris_print_units(unit);
  drive_led_request_update(every_drive);
}

bool start_next_transformation() {
  stack_lock_guard lock;
  if (!global_ris || global_ris->array.expand_unit_count == 0) return false;
  expand_update_disable_code();
  expand_check_buffer();
  if (expand_disable_code) return false;
  if (expand_buffer_is_ready() && old_members_are_at_rest_locked(expand_first_queued_unit())) {
    expand_start_locked();
    return true;
  }
  sleep_ticks(1);
  return false;
}

void fail_unit(uint32_t unit, expand_end_reason reason) {
  stack_lock_guard lock;
  map_add(global_ris->array.expand_failure_map, unit);
  ris_set_volume_state(unit, volume_FAILED);
  expand_end(unit, reason);
}

// Every row that was moved has been written with its redundancy.
void complete_unit(uint32_t unit) {
  expand_clear_tail();
  stack_lock_guard lock;
  const logical_cfg& old_layout = ris_previous_unit(unit);
  logical_cfg& layout = ris_unit(unit);
  const bool has_moved = xp.count == 0;  // between identical layouts the first iteration remains
  if (old_layout.blocks_on_volume >= layout.blocks_on_volume && has_moved &&
      !(layout.unit_flags & unit_transformation_skipped_zones)) {
    layout.surface.status |= surface_initialised;
  }
  ris_evaluate_unit(unit, host_paths::reevaluate);
  expand_end(unit, expand_ended_well);
}

void finish(uint32_t unit, uint8_t status) {
  if (command_failed(status)) {
    fail_unit(unit, expand_ended_by_failure);
  } else {
    complete_unit(unit);
  }
  stack_lock_guard lock;
  if (ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures) {
    request_spare_activation(unit);
  }
  if (!IoPathVars.expand_needed) rebuild_needed = 1;
  drive_led_request_update(every_drive);
}

void leave_queue_locked(uint32_t unit, expand_end_reason reason) {
  REQUIRE_STACK_LOCK();
  ris_array& array = global_ris->array;
  const auto queue = std::span(array.expand_unit_queue).first(array.expand_unit_count);
  array.expand_unit_count -= static_cast<uint8_t>(std::ranges::remove(queue, unit).size());
  array.logical[unit].expand.expand_failure_reason = reason;
  ris_previous_unit(unit).volume_state = volume_UNUSED;
  array.logical[unit].logical_old_cfg_index = no_old_cfg;
}

// The image goes first: while it says that one runs, the next start needs the record.
void stop_running_locked(uint32_t unit, expand_end_reason reason) {
  REQUIRE_STACK_LOCK();
  set_running_locked(false);
  expand_suspend_code = 0;
  ris_hold_writes_until_saved(unit);  // a restart before that clears the unit's tail again
  save_ris();
  array_synchronize_member_caches(unit);
  xp.step = expand_to_read;
  expand_checkpoint();
  drive_led_request_update(every_drive);
  if (reason == expand_ended_well) {
    quorm_queue_text_event(text_event_transformation, text_event_informational, "%s ended on U%02u",
                           "Transformation", unit);
  } else {
    quorm_queue_text_event(text_event_transformation, text_event_critical,
                           "%s failed on U%02u, reason=%u", "Transformation", unit,
                           uint32_t{reason});
  }
}

// Units that were made on blocks which a transformation had yet to vacate.
void open_waiting_units_locked() {
  REQUIRE_STACK_LOCK();
  bool changed = false;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    auto& state = ris_unit(unit).volume_state;
    if (state != volume_NOT_AVAILABLE && state != volume_RPI_PENDING) continue;
    if (ris_unit_overlaps_expanding_unit(unit)) continue;
    state = volume_NOT_AVAILABLE;
    ris_evaluate_unit(unit, host_paths::leave);
    changed = true;
  }
  if (changed) save_ris();
}

// The record comes from memory that has been without its usual power.
bool record_describes_move_of(uint32_t unit) {
  const logical_cfg& old_layout = ris_previous_unit(unit);
  return xp.running && xp.unit == unit && xp.step <= expand_moved && !xp.backup_in_drive &&
         xp.iteration_block_count == expand_iteration_size(old_layout, ris_unit(unit)) &&
         xp.total_blocks ==
             std::min(old_layout.blocks_on_volume, ris_unit(unit).blocks_on_volume) &&
         xp.blocks_left_to_expand <= xp.total_blocks && xp.count <= xp.iteration_block_count &&
         xp.iteration_block_count <= xp.buffer_size_in_512_blocks;
}

// A change of the configuration gives its signature to the memory's header, to the image and to the
// record, in this order. The power may have gone in between.
bool record_is_ours() {
  return xp.global_config_sig == global_ris->array.configuration_signature ||
         cache_data_matches_config();
}

void resume_or_fail_locked(uint32_t unit) {
  REQUIRE_STACK_LOCK();
  if (!record_is_ours()) return fail_unit(unit, expand_ended_by_foreign_record);
  if (!expand_buffer_was_preserved()) return fail_unit(unit, expand_ended_without_memory);
  if (!record_describes_move_of(unit)) return fail_unit(unit, expand_ended_by_foreign_record);
  cache.wrong_configuration_signature = 0;
  cache_store_config_signature();
  IoPathVars.expand_needed = 1;
  set_running_locked(true);
  cache_arm_data_preservation();
  array_synchronize_member_caches(unit);
  debug_printf(0, "Resuming U%02u transformation at LBA 0x%llX (step %u)\n", unit, xp.current_block,
               xp.step);
}

}  // namespace

void expand_step() {
  if (!IoPathVars.expand_running && !start_next_transformation()) return;
  cache_arm_data_preservation();
  if (stack_lock_guard lock; expand_disable_code || !data_preservation_armed) return sleep_ticks(1);

  if (expand_waits_for_drives()) return sleep_ticks(1);
  const uint8_t status = expand_transfer();
  if (expand_waits_for_drives()) return;
  if (command_failed(status) || xp.blocks_left_to_expand == 0) finish(xp.unit, status);
}

bool expand_waits_for_drives() {
  if (!IoPathVars.expand_running) return false;
  stack_lock_guard lock;
  return global_ris && ris_unit(xp.unit).volume_state == volume_FAILED;
}

void expand_end(uint32_t unit, expand_end_reason reason) {
  stack_lock_guard lock;
  if (!expand_unit_is_queued(unit)) return;
  const bool was_running = global_ris->array.expand_running && expand_first_queued_unit() == unit;
  const uint32_t drives = ris_unit_drive_bitmap(unit);
  leave_queue_locked(unit, reason);
  const logical_cfg& layout = ris_unit(unit);
  _log_event(event_unit_state_changed, {unit, was_running ? volume_EXPANDING : volume_NEEDS_EXPAND,
                                        layout.volume_state, layout.spare_status});
  if (was_running) stop_running_locked(unit, reason);
  open_waiting_units_locked();
  // While the image can't be saved, the one on the drives still needs them all.
  if (!IoPathVars.abnormal_volume_state) ris_clear_unconfigured_drives(drives);
  expand_update_disable_code();
  expand_check_buffer();
  aio_reevaluate_paths();
  debug_printf(0, "U%02u %s ended, reason=0x%02X\n", unit, "Transformation", uint32_t{reason});
}

void expand_resume() {
  stack_lock_guard lock;
  if (global_ris && global_ris->array.expand_unit_count == 0) global_ris->array.expand_running = 0;
  if (global_ris && global_ris->array.expand_running)
    resume_or_fail_locked(expand_first_queued_unit());
  if (!IoPathVars.expand_running) {
    xp.step = expand_to_read;
    if (!expand_buffer_was_preserved()) expand_forget_buffer();
  }
  expand_checkpoint();
  expand_update_disable_code();
  expand_check_buffer();
}
