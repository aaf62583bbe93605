#include "src/pal/event_task.h"

#include <array>
#include <optional>

#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/event/event_log.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/devices/phys.h"
#include "src/pal/events/broadcasts.h"
#include "src/pal/events/event_ring.h"
#include "src/resource/lreq.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/drive_return.h"
#include "src/task_management/task_management.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

lreq_struct* pal_event_lreq;

namespace {

bool task_is_at_work;  // guarded by the stack lock

// An event with the place that its handle has in the device table.
struct device_event : PALMGR_EVT {
  uint32_t index;
  uint32_t path;
  bool wanted;

  // Call it again after every wait: a rediscovery may have built the table anew. False: no entry
  // has the handle any more.
  bool locate() {
    path = PAL_API_DevHandleToPath(handle, root_index, &index);
    return index != device_not_found;
  }
};

void have_cabling_checked(uint8_t device_type) {
  if (is_management_type(device_type)) PALMGR.Flags |= manager_check_cabling;
}

// False when the device has gone meanwhile.
bool move_to_persistent_entry(device_event& event) {
  const uint32_t persistent = pal_device(event.index).PersistentIndex;
  if (const uint32_t requests = drive_requests_counted(persistent)) {
    debug_printf(0, "Waiting for %u outstanding req on D%03u to be aborted\n", requests,
                 persistent);
  }
  while (drive_requests_counted(persistent)) sleep_ticks(1);
  // Pulled again: a third device may have the entry by now.
  if (!event.locate() || device_is(event.index, DevState::HOT_REMOVED)) return false;
  if (pal_device(event.index).PersistPosBusy) {
    event.index = leave_temporary_entry(event.index, event.path);
  }
  return true;
}

void handle_arrival(device_event& event) {
  debug_printf(0, "PALMGR_EVT hotplug D%03u, p=%u, handle=0x%08X, type=0x%X\n", event.index,
               event.path, event.handle, event.type);
  stack_lock_guard lock;
  PAL_DEVICE_INFO& device = pal_device(event.index);
  const uint8_t type = device.DeviceType;
  device.Flags &= ~device_awaits_event_task;
  // The index may be marked as failed since a discovery didn't find its previous drive. That says
  // nothing about the newcomer.
  PAL_API_ClearDeviceState(event.index, DevState::FAILED);
  if (device.PathsPresent < 2 || !drive_or_non_disk_present(event.index)) {
    if (!event.locate() || (device.PersistPosBusy && !move_to_persistent_entry(event))) {
      debug_printf(0,
                   "PALMGR_EVT discarding hotplug, device with no path D%03u, p=%u, "
                   "handle=0x%08X, type=0x%X\n",
                   event.index, event.path, event.handle, event.type);
      return;
    }
    stack_lock_pause outside;
    encl_device_added(event.index);
  }
  have_cabling_checked(type);
  if (event.locate() && aio_drive_path_allowed(event.index)) aio_notify_host(aio_change::other);
}

void wait_until_idle(uint32_t index) {
  constexpr uint32_t longest_wait = 299;  // ticks
  constexpr uint32_t busy = DevState::UNDER_RESET | DevState::UNDER_ABORT_TASK_SET;
  for (uint32_t tick = 0;
       tick < longest_wait && (device_is(index, busy) || drive_requests_counted(index)); tick++) {
    sleep_ticks(1);
  }
}

// Whoever found the device still there has counted its request by now, and may use the handle until
// the request has ended.
void release_handle(const device_event& event) {
  while (drive_requests_counted(event.index) != 0) sleep_ticks(1);
  PAL_ROOT* const root = PALMGR.PALRootPtr[event.root_index];
  root->RemoveHandle(root, event.handle);
}

void handle_removal(device_event& event) {
  debug_printf(0, "PALMGR_EVT hot removal D%03u, p=%u, handle=0x%08X, type=0x%X\n", event.index,
               event.path, event.handle, event.type);
  encl_device_removed(event.index, event.path);
  wait_until_idle(event.index);
  {
    stack_lock_guard lock;
    if (!event.locate()) return;
    have_cabling_checked(pal_device(event.index).DeviceType);
    PAL_MGR_RemovePath(event.index, every_path, vacated_entry::remembers_device);
  }
  release_handle(event);
  if (!IoPathVars.connectors_all_raid) aio_notify_host(aio_change::other);
}

void handle_retry(const device_event& event) {
  stack_lock_guard lock;
  // A refused drive may hold other data, and waits to be plugged in again.
  const bool refused = drive_params[event.index].init_failure_reason == failure_wrong_replacement;
  if (refused || device_is(event.index, DevState::HOT_REMOVED)) return;
  if (unfail_device(event.index)) return;
  // The drive's motor may still be starting: it gets a second try, behind the events that wait.
  PALMGR_EVT again = event;
  if (again.detail.bytes[0]++ == 0) PAL_MGR_SetEvent(again);
}

void handle_failure(const device_event& event) {
  fail_device(event.index, nullptr, failure_reported_by_device_layer);
  // A reset that the host waits for will not be reported any more.
  tmf_device_complete(event.index, whole_device_tag, DevState::RESET_FAILED);
}

// The connector of an expander depends on whether its upstream port is four or eight phys wide.
void follow_port_width(uint32_t index, bool expected_wide) {
  PAL_DEVICE_INFO& expander = pal_device(index);
  uint32_t& flags = expander_info(index).Flags;
  PAL_API_NarrowExpanderPhyMap(expander);
  if (bool(flags & expander_x8_wide_port) == expected_wide ||
      encl_is_exp_x8_wide_port(expander) != expected_wide) {
    return;
  }
  flags ^= expander_x8_wide_port;
  PAL_MGR_UpdatePathConnector(index, 0);
  PAL_MGR_UpdateChildConnectors(index);
}

void handle_link_down(const device_event& event) {
  const uint32_t phy = event.detail.phy.phy;
  debug_printf(
      0,
      "PALMGR_EVT phy status update , LINK_DOWN D%03u, phy=%u, path%u, handle=0x%08X, type=0x%X\n",
      event.index, phy, event.path, event.handle, event.type);
  PAL_EXP_INFO& block = expander_info(event.index);
  if (phy < device_phy_limit && block.PhyRouteAttr[phy] != route_vacant) {
    add_phy(block.PhyDisableEvents, phy);
    block.PhyDisableEventsOccurred = 1;
    bkgnd_phy_event_flag = 1;
  }
  if (is_expander(event.index) && block.Flags & expander_x8_wide_port) {
    follow_port_width(event.index, false);
  }
}

void handle_link_up(const device_event& event) {
  const uint64_t attached = event.detail.phy.attached_handle;
  if (!is_expander(event.index) ||
      PAL_API_DevHandleToIndex(attached, event.root_index) != event.index) {
    return;
  }
  debug_printf(
      0,
      "PALMGR_EVT phy status update , LINK_UP D%03u, phy=%u, path=%u, handle=0x%08X, type=0x%X\n",
      event.index, event.detail.phy.phy, event.path, event.handle, event.type);
  follow_port_width(event.index, true);
}

void handle_phy_status(const device_event& event) {
  const uint16_t status = event.detail.phy.status;
  stack_lock_guard lock;
  if (status == phy_link_up) handle_link_up(event);
  if (status == phy_link_down && !device_is(event.index, DevState::HOT_REMOVED)) {
    handle_link_down(event);
  }
  _log_event(event_phy_changed(status),
             {drive_params[event.index].box_index, event.index, event.detail.phy.phy});
}

void handle(device_event& event) {
  if (is_broadcast(event.type)) return handle_broadcast(event);
  switch (event.type) {
    case pal_event_arrival:
      return handle_arrival(event);
    case pal_event_removal:
      return handle_removal(event);
    case pal_event_rescan: {
      PAL_ROOT* const root = PALMGR.PALRootPtr[event.root_index];
      root->ScanPort(root, event.root_index, PALMGR.PALRootPtr);
      return;
    }
    case pal_event_path_lost: {
      const auto& lost = event.detail.path_lost;
      return _log_event(event_redundant_path_removed,
                        {lost.device, 1, 1, lost.location, lost.path});
    }
    case pal_event_check_redundant_paths:
      return encl_fill_event_box_bay(event);  // it has the background check them
    case pal_event_device_failed:
      return handle_failure(event);
    case pal_event_unfreeze:
      return;  // done when the event was posted
    case pal_event_phy_status:
      return handle_phy_status(event);
    case pal_event_new_path:
      return encl_drive_slot_hotplug(event.index, hotplug_arrival);
    case pal_event_expander_back:
      return set_up_after_rf_mode(event.index);
    case pal_event_retry_drive:
      return handle_retry(event);
    default:
      debug_printf(0, "Unhandled PAL Event 0x%X\n", event.type);
  }
}

// Whoever holds events back looks for all devices afterwards.
void skip(const device_event& event) {
  if (disable_hotplug_events & hotplug_held_back) disable_hotplug_events |= hotplug_event_missed;
  if (event.type == pal_event_removal) abandon_removal(event);
}

std::optional<device_event> take_event() {
  stack_lock_guard lock;
  const PALMGR_EVT* const slot = oldest_event();
  if (!slot) return {};
  device_event event = {*slot};
  event.wanted = !(event.status & pal_event_discarded);
  if (event.locate()) {
    // From here on a removal no longer cancels the arrival.
    PALMGR_EVT*& arrival = device_path(event.index, event.path).EvtPtr;
    if (arrival == slot) arrival = nullptr;
  } else if (event.wanted && event.type != pal_event_path_lost && !is_broadcast(event.type)) {
    debug_printf(0, "PALMGR_EVT handle=0x%08X, type=0x%X invalid! Event discarded\n", event.handle,
                 event.type);
    event.wanted = false;
  }
  if (disable_hotplug_events) {
    skip(event);
    event.wanted = false;
  }
  return event;
}

void forget_what_came_together() {
  stack_lock_guard lock;
  for (uint32_t index = PALMGR.MgmtDevEndIndex; index <= last_management_device; index++) {
    expander_info(index).Flags &= ~expander_just_added;
  }
  if (PALMGR.Flags & manager_zoning_reported) zoning_index_map = 0;
}

void drain_ring() {
  while (auto event = take_event()) {
    pal_event_lreq->time_in_recovery = 0;  // it is never freed: each event begins anew
    if (event->wanted) handle(*event);
    retire_oldest_event();
  }
  forget_what_came_together();
}

// A drive whose removal was skipped may be back for the rescan, so its requests wait. But not for
// ever: the PARSE task may come to wait for them, and never reach the command that ends the hold.
// A drive whose write cache was on has lost what was in it, and is failed at once: after a restart
// its data would still be trusted.
// Returns the ticks until the next look.
uint32_t give_up_drives_that_stay_away() {
  constexpr uint32_t patience = 20 * ticks_per_second;  // as for the answer to a command
  static std::array<std::optional<uint32_t>, MAX_BMIC_DRIVES> awaited_since;

  stack_lock_guard lock;
  uint32_t next_look = no_time_limit;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const bool away =
        drive_params[drive].drive_present && pal_device(drive).Flags & device_path_hot_removed;
    std::optional<uint32_t>& since = awaited_since[drive];
    if (away) next_look = ticks_per_second;
    if (away && drive_cache_is_on(drive)) {
      fail_device(drive, nullptr, failure_removed);
    } else if (!away || drive_queues[drive].queued == 0) {
      since.reset();
    } else if (!since) {
      since = OS_time_get();
    } else if (OS_time_get() - *since >= patience) {
      fail_device(drive, nullptr, failure_removed);
    }
  }
  return next_look;
}

// Returns the ticks that the task may rest unless it is woken.
uint32_t work_unless_paused() {
  {
    stack_lock_guard lock;
    if (!event_task_is_running()) return no_time_limit;
    task_is_at_work = true;
  }
  drain_ring();
  const uint32_t rest = give_up_drives_that_stay_away();
  stack_lock_guard lock;
  task_is_at_work = false;
  return rest;
}

}  // namespace

bool pal_events_are_pending() {
  stack_lock_guard lock;
  // A removal holds the host's I/O shortly before its event waits.
  return oldest_event() || removals_hold_host_io() || task_is_at_work;
}

void PAL_MGR_EventTask(uintptr_t) {
  set_event_task_running(true);
  while (!task_should_exit()) {
    uint32_t seen;
    OS_event_flags_get(&pal_events, event_pal, event_wait_main, &seen, work_unless_paused());
  }
}
