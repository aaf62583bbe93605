// The course of a rebuild: its start, its steps, its checkpoints and its end.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild/steps.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/drive/common/write_cache.h"
#include "src/event/event_log.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

rebuild_record rebuild_state;
logical_cfg* rebuild_cfg;
bool rebuild_target_lost;
bool rebuild_position_is_stored;

namespace {

constexpr uint32_t step_budget = 200;            // ticks
constexpr uint32_t checkpoint_interval = 60000;  // ticks since the last save of any kind

// The last rebuilt unit, and the save that tells the drives. Guarded by the stack lock.
uint32_t last_rebuilt_unit;
uint32_t save_of_outcome;

uint32_t rebuilt_unit() { return rebuild_state.rebuild_unit; }
uint16_t target() { return rebuild_state.drive_rebuilding; }

void set_stripe_lock_unit(int32_t unit) { IoPathVars.background_stripe_lock_unit = unit; }

void set_unit_state_locked(uint8_t state) {
  REQUIRE_STACK_LOCK();
  ris_set_volume_state(rebuilt_unit(), state);
  if (rebuild_cfg != &ris_unit(rebuilt_unit())) rebuild_cfg->volume_state = state;
}

// False: the unit was being rebuilt already, or its target is lost.
bool announce_start() {
  {
    stack_lock_guard lock;
    if (rebuild_cfg->volume_state != volume_NEEDS_REBUILD || rebuild_target_lost) return false;
    set_unit_state_locked(volume_REBUILDING);
  }
  debug_printf(0, "Starting rebuild U%02u D%03u ibc=%u\n", rebuilt_unit(), target(),
               rebuild_state.count);
  save_ris();
  return true;
}

void stop_locked() {
  REQUIRE_STACK_LOCK();
  rebuild_state.big_blocks_left_to_rebuild = 0;
  IoPathVars.rebuild_running = 0;
}

bool is_resumable() {
  return ris_drive_cfg_flags() & drive_cfg_write_caches_on || !drive_cache_is_on(target());
}

bool flush_target() { return !command_failed(drive_synchronize_cache(target())); }

void make_checkpoint() {
  const bool resumable = is_resumable();
  rebuild_show_progress();
  const bool on_medium = flush_target();
  stack_lock_guard lock;
  const bool valid = resumable && on_medium && !rebuild_target_lost;
  if (global_ris) rebuild_checkpoint() = valid ? rebuild_state : rebuild_record{};
}

bool blocks_are_left() {
  stack_lock_guard lock;
  return rebuild_state.big_blocks_left_to_rebuild != 0;
}

void put_target_in_service_locked() {
  REQUIRE_STACK_LOCK();
  logical_cfg& unit = ris_unit(rebuilt_unit());
  {
    const stack_lock_kept at_once;
    if (rebuild_cfg->unit_flags & unit_rebuild_skipped_blocks) {
      // The zones that were skipped have no redundancy yet.
      surface_initialise_anew(unit);
      surface_initialise_anew(*rebuild_cfg);  // a queued unit is served in its old layout
    }
    unit.drive_state[target()] = rebuild_cfg->drive_state[target()] = drive_good;
    last_rebuilt_unit = rebuilt_unit();
    save_of_outcome = ris_next_snapshot();
  }
  ris_evaluate_unit(rebuilt_unit(), host_paths::reevaluate);
  if (in_manual_mode() && unit.volume_state == volume_REBUILDING) {
    ris_set_volume_state(rebuilt_unit(), volume_NEEDS_REBUILD);
  }
}

bool has_served_out(uint32_t member) {
  stack_lock_guard lock;
  // Without a prediction it is a member that came back, or a new one, while the spare was built.
  return drive_params[member].predictive_failure_logged &&
         rebuild_cfg->drive_state[member] != drive_failed && ris_drive_has_no_good_role(member);
}

// A member that predicted its failure has served until now, and goes when no unit needs it.
void retire_ailing_drives() {
  const uint16_t replaced = rebuild_state.spare_replaced_drive;
  if (!rebuild_state.spare_building) {
    if (ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures &&
        drive_params[target()].predictive_failure_logged) {
      request_spare_activation(rebuilt_unit());
    }
  } else if (has_served_out(replaced)) {
    mp_save_drive_log(replaced);
    if (has_served_out(replaced)) fail_device(replaced, nullptr, failure_predictive);
  }
}

void note_read_error_locked() {
  REQUIRE_STACK_LOCK();
  const uint16_t source = rebuild_state.source_drive;
  rebuild_cfg->unit_flags |= unit_rebuild_read_error;
  if (source == no_rebuild_drive || rebuild_cfg->drive_state[source] == drive_good) {
    rebuild_failed_drives |= 1u << target();
  }
  set_unit_state_locked(volume_NEEDS_REBUILD);
  ris_evaluate_unit(rebuilt_unit(), host_paths::reevaluate);
}

// Changes the image in one go. Returns the status: a drive may have gone at the last moment.
uint32_t record_outcome(uint32_t status) {
  stack_lock_guard lock;
  if (rebuild_must_be_abandoned()) status = row_drive_unusable;
  if (status == row_drive_unusable && !drive_params[target()].drive_present &&
      rebuild_cfg->volume_state == volume_DEGRADED) {
    status = row_write_failed;
  }
  debug_printf(0, "Ending rebuild U%02u D%03u status=0x%X\n", rebuilt_unit(), target(), status);
  stop_locked();
  if (in_manual_mode()) manual_rebuild_forced = 0;
  rebuild_checkpoint() = {};
  rebuild_cfg->spare_status &= ~(spare_being_built | spare_being_built_for_predictive_failure);
  switch (status) {
    case 0:
      put_target_in_service_locked();
      break;
    case row_read_failed:
      note_read_error_locked();
      break;
    case row_write_failed:
      rebuild_cfg->unit_flags |= unit_rebuild_write_error;
      break;
    case row_drive_unusable:
      ris_evaluate_unit(rebuilt_unit(), host_paths::reevaluate);
      break;
    default:
      lock_up(LOCKUP_REQ_INVALID_REBUILD_STATE);
  }
  return status;
}

void act_on_outcome(uint32_t status) {
  if (status == 0) {
    surface_update_unit_scan_period(rebuilt_unit());
    mp_increment_counter(target(), mp_rebuilds);
    retire_ailing_drives();
  } else if (status == row_read_failed) {
    _log_event(event_rebuild_read_error, {rebuilt_unit(), target(), rebuild_state.read_err_drive});
  } else if (status == row_write_failed) {
    mp_increment_counter(target(), mp_recovers_write_failed);
    _log_event(event_rebuild_write_error, {rebuilt_unit(), target(), target()});
    if (drive_params[target()].drive_present) fail_device(target(), nullptr, failure_rebuild_write);
  }
}

void ask_for_next_manual_rebuild() {
  stack_lock_guard lock;
  rebuild_needed = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_unit(unit).volume_state == volume_NEEDS_REBUILD) rebuild_needed = 1;
  }
}

void end_rebuild(uint32_t status) {
  // No image may call the target good while its data is only in the drive's cache.
  if (status == 0 && !flush_target()) status = row_write_failed;
  // Nor may host writes that come meanwhile stay there: with no blocks left, the cache goes off.
  if (status == 0) drive_set_write_cache(target());
  act_on_outcome(record_outcome(status));
  if (drive_params[target()].drive_present) drive_set_write_cache(target());
  {
    stack_lock_guard lock;
    rebuild_state.drive_rebuilding = no_rebuild_drive;
  }
  rebuild_apply_priority();
  save_ris();
  drive_led_request_update(every_drive);
  if (in_manual_mode()) ask_for_next_manual_rebuild();
}

// False: there is no rebuild to go on with.
bool find_or_continue_rebuild() {
  if (IoPathVars.rebuild_running && !global_ris) {
    stack_lock_guard lock;
    stop_locked();
    rebuild_apply_priority();
  }
  const bool is_new = !IoPathVars.rebuild_running;
  if (is_new) rebuild_pick_next();
  if (!IoPathVars.rebuild_running) {
    stack_lock_guard lock;
    set_stripe_lock_unit(-1);
    rebuild_failed_drives = 0;
    return false;
  }
  {
    stack_lock_guard lock;
    rebuild_cfg = &rebuild_layout_of(rebuilt_unit());
  }
  return announce_start() || is_new ? rebuild_prepare_drives() : true;
}

// The target's cache speeds the rebuild up, and goes on once no drive has the position any more.
void withdraw_stored_position() {
  constexpr uint32_t caches_are_set = drive_cfg_write_caches_on | drive_cfg_write_caches_off;
  if (ris_drive_cfg_flags() & caches_are_set) return;
  {
    stack_lock_guard lock;
    if (!global_ris) return;
    rebuild_checkpoint() = {};
    const uint32_t snapshot = ris_next_snapshot();
    save_ris();
    if (!ris_snapshot_is_saved(snapshot)) return;
    rebuild_position_is_stored = false;
  }
  drive_set_write_cache(target());
}

}  // namespace

bool rebuild_prepare_drives() {
  if (!rebuild_apply_priority()) {
    stack_lock_guard lock;
    rebuild_needed = 1;
    stop_locked();
    return false;
  }
  drive_led_request_update(target());
  set_stripe_lock_unit(static_cast<int32_t>(rebuilt_unit()));
  drive_set_write_cache(target());
  return true;
}

void rebuild() {
  if (!find_or_continue_rebuild()) return;
  if (rebuild_position_is_stored) withdraw_stored_position();
  const uint32_t start = OS_time_get();
  do {
    const uint32_t status = rebuild_sub_step();
    if (status != 0 || !blocks_are_left()) return end_rebuild(status);
  } while (rebuild_window_is_open() && OS_time_get() - start <= step_budget);
  if (OS_time_get() - ris_last_save_time < checkpoint_interval) return;
  make_checkpoint();
  save_ris();
}

void rebuild_keep_position() {
  if (!IoPathVars.rebuild_running) return;
  const bool on_medium = flush_target();
  {
    stack_lock_guard lock;
    rebuild_position_is_stored = true;
  }
  drive_set_write_cache(target());
  if (on_medium) make_checkpoint();
}

bool rebuild_may_use_cache_locked(uint32_t drive) {
  REQUIRE_STACK_LOCK();
  return IoPathVars.rebuild_running && rebuild_state.big_blocks_left_to_rebuild != 0 &&
         target() == drive && !rebuild_position_is_stored;
}

void rebuild_forget_drive_locked(uint32_t drive) {
  REQUIRE_STACK_LOCK();
  rebuild_failed_drives &= ~(1u << drive);  // its next rebuild is another one
  if (global_ris && rebuild_checkpoint().drive_rebuilding == drive) rebuild_checkpoint() = {};
  if (!IoPathVars.rebuild_running || drive != target()) return;
  rebuild_target_lost = true;
  // The settings of the drive's cache and of its LED depend on this count.
  rebuild_state.big_blocks_left_to_rebuild = 0;
}

bool rebuild_is_unsaved_locked(uint32_t unit) {
  REQUIRE_STACK_LOCK();
  return unit == last_rebuilt_unit && !ris_snapshot_is_saved(save_of_outcome);
}

bool rebuild_is_past_locked(const logical_cfg& unit, uint32_t drive, uint32_t member,
                            uint64_t first, uint32_t count) {
  REQUIRE_STACK_LOCK();
  const rebuild_record& state = rebuild_state;
  return IoPathVars.rebuild_running && !rebuild_target_lost && drive == state.drive_rebuilding &&
         &unit == &rebuild_layout_of(state.rebuild_unit) &&
         (!state.spare_building || member == state.spare_replaced_drive) &&
         first + count <= state.large_current_block;
}

void rebuild_show_progress() {
  if (!IoPathVars.rebuild_running) return;
  const uint64_t left = rebuild_state.big_blocks_left_to_rebuild;
  const uint64_t total = std::max<uint64_t>(rebuild_cfg->blocks_per_drive, 1);
  const auto per_mille = static_cast<uint32_t>(1000 - left * 1000 / total);
  debug_printf(0, "Rebuild U%02u D%03u: 0x%llX blks left, %u.%1u%% done (will %s if reset)\n",
               rebuilt_unit(), target(), left, per_mille / 10, per_mille % 10,
               is_resumable() ? "continue" : "START OVER");
}
