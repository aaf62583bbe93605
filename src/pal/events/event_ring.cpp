#include "src/pal/events/event_ring.h"

#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/connector_mode.h"
#include "src/encl/common/hot_plug.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/events/broadcasts.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

event_group pal_events;

namespace {

constexpr uint32_t ring_size = 1024;
constexpr uint32_t filter_passes_bae = 0x1;  // in SplEventFilter

// All guarded by the stack lock.
PALMGR_EVT* PALEvtBuff;
uint32_t read_index;
uint32_t write_index;
bool event_task_runs;
uint32_t pending_hot_removals;

constexpr uint32_t following(uint32_t index) { return (index + 1) % ring_size; }

void wake_event_task() {
  stack_lock_pause outside;
  OS_event_flags_set(&pal_events, event_pal, event_set);
}

// `waiting_path` learns where its arrival waits.
void queue(const PALMGR_EVT& event, PAL_DEVICE_PATH* waiting_path = nullptr) {
  require(following(write_index) != read_index, LOCKUP_PAL_EVENT_OVERFLOW);
  const bool was_empty = write_index == read_index;
  PALMGR_EVT& slot = PALEvtBuff[write_index];
  slot = event;
  slot.device = nullptr;  // the descriptor was its poster's own
  if (waiting_path) waiting_path->EvtPtr = &slot;
  write_index = following(write_index);
  if (was_empty) wake_event_task();
}

void post_arrival(PALMGR_EVT& event) {
  const uint32_t index = PAL_MGR_AddDevice(*event.device);
  if (index >= sgpio_device) return;
  PAL_DEVICE_INFO& device = pal_device(index);
  // A discovery sets the device up, without an event, unless the device has to wait for the removal
  // of the drive before it.
  if (!pal_discovery_done() && !device.PersistPosBusy) return;
  if (device.PathsPresent > 1) {
    PALMGR.Flags |= manager_check_redundant_paths;
    event.type = pal_event_new_path;
    return queue(event);
  }
  device.Flags |= device_awaits_event_task;
  queue(event, &device_path(index));
}

// A chattering plug would otherwise fill the ring while the task waits for some drive. The oldest
// event stays, since the task may have it in hand, and so does one that holds host I/O.
void drop_discarded_newest_events() {
  while (write_index != read_index) {
    const uint32_t newest = (write_index + ring_size - 1) % ring_size;
    if (newest == read_index || PALEvtBuff[newest].status != pal_event_discarded) return;
    write_index = newest;
  }
}

// The task has not seen the device yet, and now never needs to. A command that is on its way to the
// device may still use the handle, though; then the task deals with both events.
bool may_cancel_arrival(uint32_t index, uint32_t path) {
  return device_path(index, path).EvtPtr && drive_requests_counted(index) == 0;
}

void cancel_arrival(const PALMGR_EVT& removal, uint32_t index, uint32_t number) {
  PAL_DEVICE_PATH& path = device_path(index, number);
  PAL_ROOT* const root = path.PALRootPtr;
  std::exchange(path.EvtPtr, nullptr)->status |= pal_event_discarded;
  drop_discarded_newest_events();
  PAL_MGR_RemovePath(index, number, vacated_entry::remembers_device);
  root->RemoveHandle(root, removal.handle);
}

void freeze_drives_behind(uint32_t expander, uint64_t handle) {
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    const uint32_t child = device_behind(expander, phy);
    if (child >= last_management_device) continue;
    const PAL_DEVICE_INFO& device = pal_device(child);
    const PAL_DEVICE_PATH& path = device_path(child);
    if (device.Flags & device_takes_scsi && !is_management_type(device.DeviceType) &&
        path.ParentHandle == handle) {
      PAL_API_DeviceIoFreeze(path.RootIndex, path.Handle, DevState::IO_FREEZE_BY_PALMGR);
    }
  }
}

void post_lost_path(PALMGR_EVT& event, uint32_t index, uint32_t path) {
  if (is_expander(index)) freeze_drives_behind(index, event.handle);
  encl_fill_event_box_bay(event);
  PAL_MGR_RemovePath(index, path, vacated_entry::remembers_device);
  event.type = pal_event_path_lost;
  queue(event);
}

bool has_failed_in_unit(uint32_t drive, uint32_t unit) {
  return ris_unit(unit).drive_state[drive] == drive_failed &&
         (!ris_drive_is_old_member(drive, unit) ||
          ris_previous_unit(unit).drive_state[drive] == drive_failed);
}

// The host's I/O to the units that use the drive waits until the task has taken it out of them.
void hold_host_io(PALMGR_EVT& removal, uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_configured(drive, unit) && !has_failed_in_unit(drive, unit))
      units_held_by_removals |= uint64_t{1} << unit;
  }
  if (event_task_runs) {
    IoPathVars.driver_disabled = 1;
    leave_new_drive_for_later();
  }
  pending_hot_removals++;
  removal.status |= pal_event_holds_host_io;
}

void post_removal(PALMGR_EVT& event, uint32_t index, uint32_t path) {
  if (index == device_not_found) return;
  if (may_cancel_arrival(index, path)) return cancel_arrival(event, index, path);
  if (pal_device(index).PathsPresent > 1) return post_lost_path(event, index, path);
  if (!disable_hotplug_events) hold_host_io(event, index);
  unfreeze_device(index);
  queue(event);
}

}  // namespace

void create_event_ring() {
  read_index = write_index = pending_hot_removals = 0;
  PALEvtBuff = static_cast<PALMGR_EVT*>(
      PAL_CO_AllocMemory(pal_general_pool, ring_size * sizeof(PALMGR_EVT)));
  if (PALEvtBuff) return;
  debug_printf(0, " PALEvtBuff == NULL\n");
  lock_up(LOCKUP_NULL_PAL_PTR, {"PAL_MGR_Init", "palmgr", 242});
}

PALMGR_EVT event_of_device(pal_event_type type, uint32_t device) {
  const PAL_DEVICE_PATH& path = device_path(device);
  return {.type = type, .root_index = path.RootIndex, .handle = path.Handle};
}

void PAL_MGR_SetEvent(const PALMGR_EVT& posted) {
  PALMGR_EVT event = posted;
  event.status = 0;
  stack_lock_guard lock;
  uint32_t index = PAL_API_DevHandleToIndex(event.handle, event.root_index);
  if (index != device_not_found) io_freeze_timer_tick(index);
  // The tick may have left the lock.
  const uint32_t path = PAL_API_DevHandleToPath(event.handle, event.root_index, &index);

  switch (event.type) {
    case pal_event_arrival:
      return post_arrival(event);
    case pal_event_removal:
      return post_removal(event, index, path);
    case pal_event_freeze:
      return PAL_API_DeviceIoFreeze(event.root_index, event.handle, DevState::IO_FREEZE_BY_PL_REQ);
    case pal_event_unfreeze:
      return PAL_API_DeviceIoUnfreeze(event.root_index, event.handle);
    case pal_event_bae:
      if (PALMGR.SplEventFilter & filter_passes_bae) queue(event);
      return;
    case pal_event_rf_mode:
      if (is_expander(index)) PAL_API_ExpanderRfMode(event, index);
      if (broadcasts_are_reported()) queue(event);
      return;
    default:
      if (!is_controller_event(event.type) || in_switch_mode()) queue(event);
  }
}

void postpone_arrival(uint32_t device) {
  stack_lock_guard lock;
  if (device_is(device, DevState::HOT_REMOVED)) return;  // its own removal waits already
  pal_device(device).Flags |= device_awaits_event_task;
  queue(event_of_device(pal_event_arrival, device), &device_path(device));
}

void set_event_task_running(bool running) {
  stack_lock_guard lock;
  event_task_runs = running;
}

bool event_task_is_running() { return event_task_runs; }

void pause_event_task() { set_event_task_running(false); }

void resume_event_task() {
  set_event_task_running(true);
  wake_event_task();
}

bool removals_hold_host_io() { return pending_hot_removals != 0; }

PALMGR_EVT* oldest_event() { return read_index == write_index ? nullptr : &PALEvtBuff[read_index]; }

void retire_oldest_event() {
  uint32_t root_index;
  {
    stack_lock_guard lock;
    const PALMGR_EVT& event = PALEvtBuff[read_index];
    read_index = following(read_index);
    if (!(event.status & pal_event_holds_host_io)) return;
    if (--pending_hot_removals != 0) return;
    units_held_by_removals = 0;
    wake_flushes();
    if (!IoPathVars.driver_disabled.exchange(0)) return;
    root_index = event.root_index;
  }
  restart_port_queues(root_index);
}

void discard_waiting_plug_events() {
  for (uint32_t i = read_index; i != write_index; i = following(i)) {
    PALMGR_EVT& event = PALEvtBuff[i];
    if (event.type != pal_event_arrival && event.type != pal_event_removal) continue;
    event.status |= pal_event_discarded;
    if (event.type == pal_event_removal) abandon_removal(event);
  }
}

void abandon_removal(const PALMGR_EVT& removal) {
  const uint32_t index = PAL_API_DevHandleToIndex(removal.handle, removal.root_index);
  if (index != device_not_found) pal_device(index).Flags |= device_path_hot_removed;
}
