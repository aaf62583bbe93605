// An expander in RF mode is away for a while, for new firmware say. Under the stack lock.
#include "src/bmic/device_rescan.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/event_task.h"

using namespace DevState;

namespace {

// The maker's own enclosures can say that their drives stay reachable.
bool only_processors_go_away(uint32_t expander) {
  constexpr uint32_t capability_byte = 54 - offsetof(drive_inquiry, vendor_specific);
  constexpr uint8_t drives_stay = 0x80;
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    const uint32_t child = device_behind(expander, phy);
    if (child == device_not_found || pal_device(child).DeviceType != device_SES) continue;
    const drive_params_entry& processor = drive_params[child];
    return processor.krv_vendor_id &&
           processor.inquiry.vendor_specific[capability_byte] & drives_stay;
  }
  return false;
}

void for_each_affected_child(uint32_t expander, void (*action)(uint32_t expander, uint32_t child)) {
  const bool processors_only = only_processors_go_away(expander);
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    const uint32_t child = device_behind(expander, phy);
    if (child == device_not_found || is_expander(child)) continue;
    if (!processors_only || pal_device(child).DeviceType == device_SES) action(expander, child);
  }
}

void freeze_for_rf_mode(uint32_t index) {
  const PAL_DEVICE_PATH& path = device_path(index);
  PAL_API_DeviceIoFreeze(path.RootIndex, path.Handle, IO_FREEZE_EXP_RF_MODE);
}

void halt_child(uint32_t expander, uint32_t child) {
  // A path that is not in use is marked as well, so that nobody moves the child onto it.
  for (const uint32_t number : present_paths(pal_device(child))) {
    PAL_DEVICE_PATH& path = device_path(child, number);
    if (path.ParentDevIndex == expander) path.Flags |= path_parent_frozen;
  }
  if (device_path(child).ParentDevIndex != expander) return;
  if (pal_device(child).PathsPresent > 1) return PAL_API_DeviceSwapActivePath(child);
  debug_printf(0, "D%03u parent entering freeze - halting IO\n", child);
  freeze_for_rf_mode(child);
}

void resume_child(uint32_t expander, uint32_t child) {
  PAL_DEVICE_INFO& device = pal_device(child);
  for (const uint32_t number : present_paths(device)) {
    PAL_DEVICE_PATH& path = device.Path[number];
    if (path.ParentDevIndex != expander) continue;
    if (!(path.Flags & path_parent_frozen)) return;
    path.Flags &= ~path_parent_frozen;
    if (device.PathsPresent > 1 && number != device.ActivePath) PAL_API_DeviceSwapActivePath(child);
    // A drive with several paths is frozen, too, when all its parents were away.
    if (device.PathsPresent > 1 && !device_is(child, IO_FREEZE_EXP_RF_MODE)) return;
    debug_printf(0, "D%03u parent exiting freeze - resuming IO\n", child);
    return unfreeze_device(child);
  }
}

void enter_rf_mode(uint32_t expander) {
  debug_printf(0, "D%03u entering RF mode\n", expander);
  if (!in_switch_mode()) {
    debug_printf(0, "D%03u halting IO\n", expander);
    freeze_for_rf_mode(expander);
  }
  for_each_affected_child(expander, halt_child);
}

void exit_rf_mode(uint32_t expander) {
  debug_printf(0, "D%03u exiting RF mode\n", expander);
  if (!in_switch_mode()) {
    debug_printf(0, "D%03u resuming IO\n", expander);
    unfreeze_device(expander);
  }
  for_each_affected_child(expander, resume_child);
  PAL_API_SetDeviceState(expander, IO_FREEZE_EXP_RF_CMPLT);
  // We are on the adapter's thread, which can't wait for the expander's answers.
  PAL_MGR_SetEvent(event_of_device(pal_event_expander_back, expander));
}

// Expanders are entered from the highest index down, so a parent comes before its children.
void follow_downstream(uint32_t first, uint32_t parent_state, void (*change)(uint32_t expander)) {
  change(first);
  if (only_processors_go_away(first)) return;
  for (uint32_t index = last_management_device; index >= PALMGR.MgmtDevEndIndex; index--) {
    const uint32_t parent = device_path(index).ParentDevIndex;
    if (index != first && pal_device(index).DevPresStatus && is_expander(index) &&
        is_expander(parent) && device_is(parent, parent_state)) {
      change(index);
    }
  }
}

}  // namespace

void PAL_API_ExpanderRfMode(const PALMGR_EVT& event, uint32_t expander) {
  const bool start = event.detail.phy.flags & phy_event_start;
  if (event.detail.phy.phy != 0) {
    if (start) debug_printf(0, "D%03u had RF timeout\n", expander);
    return;
  }
  stack_lock_guard lock;
  if (start) return follow_downstream(expander, IO_FREEZE_EXP_RF_MODE, enter_rf_mode);
  follow_downstream(expander, IO_FREEZE_EXP_RF_CMPLT, exit_rf_mode);
  for (uint32_t index = PALMGR.MgmtDevEndIndex; index <= last_management_device; index++) {
    PAL_API_ClearDeviceState(index, IO_FREEZE_EXP_RF_CMPLT);
  }
}

void set_up_after_rf_mode(uint32_t expander) {
  stack_lock_guard lock;
  smp_expander_setup(expander);
  for (uint32_t index = last_management_device; index >= PALMGR.MgmtDevEndIndex; index--) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (device.DevPresStatus && device.DeviceType == device_SES &&
        device_path(index).ParentDevIndex == expander) {
      perform_device_rescan(index);
    }
  }
}
