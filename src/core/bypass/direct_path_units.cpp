// The direct path to units. A unit is configured for it, then allowed while it is healthy, and then
// enabled if all units on its drives are allowed and none is cached.
#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/bypass.h"
#include "src/core/bypass/direct_path_state.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/queues/schedule.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/alloc_waiters.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_list.h"

uint8_t aio_unit_allowed[unit_count];
interlocked<uint8_t> aio_unit_enabled[unit_count] = {};
uint8_t aio_unit_handles_changed[unit_count];

namespace {

set_bits units_of_configuration() { return global_ris ? existing_units() : set_bits(0); }

uint32_t drives_of(uint32_t unit) {
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    drives |= uint32_t{ris_drive_is_new_or_old_member(drive, unit)} << drive;
  }
  return drives;
}

// The unit itself is among them.
uint64_t units_sharing(uint32_t unit, uint32_t member) {
  uint64_t units = uint64_t{1} << unit;
  if (member >= MAX_BMIC_DRIVES) return units;
  for (const uint32_t other : units_of_configuration()) {
    if (ris_drive_is_new_or_old_member(member, other) ||
        ris_drive_is_new_or_old_member(ris_drive_for(member), other)) {
      units |= uint64_t{1} << other;
    }
  }
  return units;
}

bool is_cached(uint32_t unit) {
  const ris_ctlr_cache& cache = global_ris->ctlr.cache;
  return cache.cache_status & cache_status_configured &&
         !has_bit(cache.logical_drive_disable_map[unit / 32], unit % 32);
}

bool sharing_units_agree(uint32_t unit) {
  for (const uint32_t member : ris_unit(unit).members()) {
    for (const uint32_t other : set_bits(units_sharing(unit, member))) {
      if (!aio_unit_allowed[other]) return false;
      if (!is_cached(other)) continue;
      log_info("Rejecting AIO enable for U%02u. Caching is enabled for U%02u on D%03u\n", unit,
               other, member);
      return false;
    }
  }
  return true;
}

// Writes on the direct path pass nobody who would note their zones, so all zones count as written.
// A rebuild after a power cut must know that, or it would skip them.
void give_up_zone_tracking(uint32_t number) {
  logical_cfg& unit = ris_unit(number);
  if (unit.fault_tolerance_mode != raid_0 && unit.fault_tolerance_mode != raid_mirror) return;
  if (unit.no_write_yet_zones != 0) ris_hold_writes_until_saved(number);
  unit.no_access_yet_zones = 0;
  unit.no_write_yet_zones = 0;
}

uint32_t drives_with_bypass_commands(uint32_t unit) {
  uint32_t drives = 0;
  spin_guard lock(outstanding_physicals_lock);
  for (const preq_struct& request : IoPathVars.outstanding_physicals) {
    if (is_bypass(request) && request.bypass_unit == unit) drives |= 1u << request.actual_drive;
  }
  return drives;
}

// The commands that we would wait for may need some tasks to end: host I/O is held, for one, until
// PAL_EVENT has dealt with a removal. These tasks only fail drives, and what changes a layout
// afterwards does its own waiting.
bool may_wait_for_commands() {
  const uint32_t task = current_task();
  return !has_own_memory(task) && task != task_CMPLT && task != task_HEARTBEAT &&
         task != task_external;
}

// Only the direct path's own commands are waited for: under load a drive always has others.
void drain_unit(uint32_t unit) {
  if (bypass_is_idle(unit) || !may_wait_for_commands()) return;
  const uint32_t start = OS_time_get();
  while (!bypass_is_idle(unit)) {
    if (OS_time_get() - start > aio_drain_ticks) {
      for (const uint32_t drive : set_bits(drives_with_bypass_commands(unit))) {
        aio_reset_stuck_drive(drive);
      }
      return;
    }
    sleep_ticks(1);
  }
}

// True: it was enabled.
bool close_unit(uint32_t unit) {
  const bool was_enabled = aio_unit_enabled[unit];
  if (was_enabled) {
    aio_unit_enabled[unit] = 0;
    bypass_withdraw_unit(unit);
  }
  drain_unit(unit);
  return was_enabled;
}

// True: it wasn't enabled.
bool open_unit(uint32_t unit) {
  if (aio_unit_enabled[unit]) return false;
  give_up_zone_tracking(unit);
  aio_unit_enabled[unit] = 1;
  return true;
}

void aio_apply_unit_enable(uint32_t unit, bool enable) {
  bool changed = enable ? open_unit(unit) : close_unit(unit);
  for (const uint32_t drive : set_bits(drives_of(unit))) {
    if (pal_device(drive).DevPresStatus != 1) continue;
    changed |= aio_mark_drive_access(drive, enable);
    if (monitor_aio_qdepth) request_queue_depth_update(drive);
  }
  if (changed) aio_notify_host(aio_change::unit_enable);
}

uint64_t units_sharing_any(uint32_t unit, const logical_cfg& layout) {
  uint64_t units = 0;
  for (const uint32_t member : layout.members()) units |= units_sharing(unit, member);
  return units;
}

// The others keep their permission.
void aio_disable_sharing_units(uint32_t unit) {
  uint64_t units = uint64_t{1} << unit | units_sharing_any(unit, ris_unit(unit));
  if (expand_unit_is_queued(unit)) units |= units_sharing_any(unit, ris_previous_unit(unit));
  aio_unit_allowed[unit] = 0;
  for (const uint32_t other : set_bits(units)) {
    if (other == unit || aio_unit_allowed[other]) aio_set_unit_enable(other, false);
  }
}

void allow_unit(uint32_t unit, bool allow) {
  stack_lock_guard lock;
  if (!global_ris) return;
  if (!allow) return aio_disable_sharing_units(unit);
  if (aio_unit_allowed[unit] && aio_unit_enabled[unit]) return;
  aio_unit_allowed[unit] = 1;
  aio_set_unit_enable(unit, true);
  give_up_zone_tracking(unit);
  if (aio_unit_configured(unit)) aio_notify_host(aio_change::other);
}

}  // namespace

bool host_supports_aio() {
  const auto supports = IoPathVars.transport.supports_direct_path;
  return supports && supports();
}

void aio_notify_host(aio_change change) {
  const auto value = static_cast<uint32_t>(change);
  if (IoPathVars.transport.notify && host_supports_aio()) IoPathVars.transport.notify(value);
  if (ciss_rpl_verbosity != 0) {
    debug_printf(0, "AIO: host event notify %08X (caller=0x%08X)\n", value == 0 ? 1 : 0, 0);
  }
}

bool aio_unit_exists(uint32_t unit) {
  return global_ris && unit < unit_count && ris_unit(unit).volume_state != volume_UNUSED;
}

bool aio_unit_configured(uint32_t unit) {
  return aio_unit_exists(unit) && ris_unit(unit).more_unit_flags & unit_direct_path_allowed;
}

void aio_set_unit_enable(uint32_t unit, bool enable) {
  stack_lock_guard lock;
  const bool handles_changed = std::exchange(aio_unit_handles_changed[unit], 0);
  if (!enable) return aio_apply_unit_enable(unit, false);
  if (aio_unit_enabled[unit] && !handles_changed) return;
  if (aio_unit_exists(unit) && sharing_units_agree(unit)) aio_apply_unit_enable(unit, true);
}

void aio_allow_units(uint32_t wanted, bool allow) {
  stack_lock_guard lock;
  for (const uint32_t unit : units_of_configuration()) {
    if (wanted == any_unit || wanted == unit) allow_unit(unit, allow);
  }
}

void aio_reevaluate_unit(uint32_t number) {
  stack_lock_guard lock;
  if (!aio_unit_exists(number)) {
    aio_unit_allowed[number] = 0;
    close_unit(number);
    return;
  }
  const logical_cfg& unit = ris_unit(number);
  allow_unit(number, aio_unit_configured(number) && unit.volume_state == volume_OK &&
                         !(unit.unit_encryption_flags & unit_encrypted) &&
                         !expand_unit_is_queued(number) &&
                         !(IoPathVars.diags_options & diags_no_direct_path));
}

void aio_host_reevaluate(uint32_t wanted) {
  if (!global_ris || !host_supports_aio() || IoPathVars.sas_io_is_halted) return;
  if (wanted != any_unit) return aio_reevaluate_unit(wanted);
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) aio_reevaluate_unit(unit);
  // A unit was refused if it shares a drive with a later one that had no permission yet.
  for (const uint32_t unit : units_of_configuration()) {
    if (aio_unit_allowed[unit] && !is_cached(unit)) aio_set_unit_enable(unit, true);
  }
}

void aio_reevaluate_paths() {
  if (!IoPathVars.connectors_all_hba) aio_host_reevaluate(any_unit);
  aio_update_hba_drives();
}

void aio_forget_units() {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    aio_unit_allowed[unit] = 0;
    close_unit(unit);
  }
}

void aio_disable_all_paths() {
  if (!IoPathVars.connectors_all_hba) aio_allow_units(any_unit, false);
  aio_disable_hba_drives();
}

bool aio_drive_path_allowed(uint32_t drive) {
  if (drive_params[drive].accel_io_path_enabled) return true;
  if (drive_is_host_side(drive)) return aio_drive_eligible(drive);
  for (const uint32_t unit : units_of_configuration()) {
    if (aio_unit_enabled[unit] && ris_drive_is_member(drive, unit)) return true;
  }
  return false;
}

void aio_mark_handles_changed(uint32_t drive) {
  stack_lock_guard lock;
  for (const uint32_t unit : units_of_configuration()) {
    if (aio_unit_enabled[unit] && ris_drive_is_member(drive, unit))
      aio_unit_handles_changed[unit] = 1;
  }
}

void aio_quiesce_unit(uint32_t unit) {
  log_info("quiescing AIO for logical unit U%02u\n", unit);
  for (const uint32_t drive : set_bits(drives_of(unit))) {
    if (drive_params[drive].drive_present) aio_mark_drive_access(drive, true);
  }
}
