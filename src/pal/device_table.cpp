#include "src/pal/device_table.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/events/event_ring.h"
#include "src/tasks/runtime/lockup.h"

pal_manager PALMGR;

namespace {

constexpr uint32_t fixed_indexes = 4;  // the last four belong to no management device

void allocate_expander_blocks() {
  const uint32_t count = (device_count - PALMGR.MaxDirectAttachDevices) * PALMGR.MgmtDevRatioNum /
                             PALMGR.MgmtDevRatioDen +
                         1;
  PALMGR.NumExpStructs = count;
  PALMGR.ExpInfoStartIndex = device_count - count;
  debug_printf(0, "%s: NumMgmtDevices=%u MgmtDeviceStartIndex=%u\n\n", "PAL_MGR_Init",
               count - fixed_indexes, PALMGR.ExpInfoStartIndex);
  auto* const blocks = static_cast<PAL_EXP_INFO*>(
      PAL_CO_AllocMemory(pal_general_pool, (count + 1) * sizeof(PAL_EXP_INFO)));
  require(blocks, LOCKUP_NULL_PAL_PTR, {"PAL_MGR_Init", "palmgr", __LINE__});
  for (uint32_t index = 0; index < device_count; index++) {
    const uint32_t first = PALMGR.ExpInfoStartIndex;
    PALMGR.ExpInfo[index] = &blocks[index < first ? count : index - first];
  }
}

struct abandoned_handle {
  PAL_ROOT* root;  // null: the entry has none
  uint64_t handle;
};
using abandoned_handles = std::array<abandoned_handle, sgpio_device + 1>;

// A removal that came while events were held back has left its handle to us. All others stay with
// their adapters, which report them again.
abandoned_handles find_abandoned_handles() {
  abandoned_handles found = {};
  for (uint32_t index = 0; index < found.size(); index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (!device.DevPresStatus || !(device.Flags & device_path_hot_removed)) continue;
    found[index] = {device_path(index).PALRootPtr, device_path(index).Handle};
  }
  return found;
}

// The expanders' maps go with the table, and no configuration is loaded after a rescan. So the
// entry keeps its drive's addresses, by which the scan gives the drive the same index again.
void clear_but_for_drive_addresses(PAL_DEVICE_INFO& device) {
  uint64_t addresses[device_path_count] = {};
  if (!is_management_type(device.DeviceType)) {
    std::ranges::transform(device.Path, addresses, &PAL_DEVICE_PATH::WWN);
  }
  memset(&device, 0, sizeof device);
  for (uint32_t path = 0; path < device_path_count; path++) device.Path[path].WWN = addresses[path];
}

// Until the table is empty, the lock isn't left: a drive that arrived meanwhile would be entered as
// the successor of the one before it, and its event would outlast the scan, which finds it, too.
abandoned_handles empty_table() {
  const stack_lock_kept at_once;
  // First, so that a request that finds its path gone also finds that a scan is to come.
  PALMGR.Flags = 0;
  PALMGR.DevCount = PALMGR.POSTCompletedDevIndices = 0;
  memset(PAL_FEI, 0, sizeof PAL_FEI);
  if (!PALMGR.PALDeviceInfo) return {};
  discard_waiting_plug_events();
  const abandoned_handles abandoned = find_abandoned_handles();
  for (uint32_t index = 0; index < controller_device; index++) {
    clear_but_for_drive_addresses(pal_device(index));
  }
  return abandoned;
}

void forget_devices() {
  stack_lock_guard lock;
  for (const auto& [root, handle] : empty_table()) {
    if (root) root->RemoveHandle(root, handle);
  }
}

}  // namespace

void PAL_MGR_Init(const pal_manager_configuration& configuration) {
  PALMGR.MgmtDevRatioNum = configuration.management_ratio_numerator;
  PALMGR.MgmtDevRatioDen = configuration.management_ratio_denominator;
  PALMGR.MaxDrivesOnCtlr = configuration.drive_count;
  if (PALMGR.MaxDrivesOnCtlr > MAX_BMIC_DRIVES) {
    lock_up(LOCKUP_PAL_MAX_BMIC_DRIVES_TOO_SMALL, {"PAL_MGR_Init", "palmgr", 183},
            "PALMGR.MaxDrivesOnCtlr <= MAX_BMIC_DRIVES");
  }
  const uint32_t direct = configuration.direct_attached_count;
  PALMGR.MaxDirectAttachDevices = PALMGR.PersistentEntries = direct;
  PALMGR.MaxDriveIndex = direct ? direct - 1 : 0;
  PALMGR.PALRootCount = configuration.root_count;
  PALMGR.NextBoxIndex = hw_board.internal_signal_group_count;
  PALMGR.MgmtDevEndIndex = last_management_device;
  PALMGR.IoFreezeOutstanding = 0;
  if (PALMGR.InitCount == 0) {
    allocate_expander_blocks();
    create_event_ring();
  }
  memset(PALMGR.ExpInfo[PALMGR.ExpInfoStartIndex], 0,
         (PALMGR.NumExpStructs + 1) * sizeof(PAL_EXP_INFO));
  if (PALMGR.InitCount++ != 0) forget_devices();
}

uint32_t PAL_API_DevHandleToPath(uint64_t handle, uint32_t root_index, uint32_t* found) {
  *found = device_not_found;
  if (handle == no_handle) return device_path_count;
  stack_lock_guard lock;
  for (uint32_t index = 0; index <= sgpio_device; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (!device.DevPresStatus) continue;
    for (const uint32_t path : present_paths(device)) {
      if (device.Path[path].Handle != handle || device.Path[path].RootIndex != root_index) continue;
      *found = index;
      return path;
    }
  }
  return device_path_count;
}

uint32_t PAL_API_DevHandleToIndex(uint64_t handle, uint32_t root_index) {
  uint32_t device;
  PAL_API_DevHandleToPath(handle, root_index, &device);
  return device;
}

// Submitters read the state without the lock.
void PAL_API_SetDeviceState(uint32_t device, uint32_t bits) {
  if (device > sgpio_device) return;
  stack_lock_guard lock;
  pal_device(device).DevState |= bits;
}

void PAL_API_ClearDeviceState(uint32_t device, uint32_t bits) {
  if (device > sgpio_device) return;
  stack_lock_guard lock;
  pal_device(device).DevState &= ~bits;
}
