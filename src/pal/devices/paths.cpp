#include "src/pal/devices/paths.h"

#include <span>

#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/tasks/runtime/lockup.h"

namespace {

// Devices with several paths take turns, which spreads them. Guarded by the stack lock.
uint32_t last_chosen_path;

std::span<const onboard_expander> on_board_expanders() {
  return {hw_board.onboard_expanders, hw_board.number_of_onboard_expander};
}

std::span<const board_connector> connectors(bool external) {
  if (external) return {hw_board.external_connector, hw_board.external_connector_count};
  return {hw_board.internal_connector, hw_board.internal_connector_count};
}

uint32_t choose_among_paths(uint32_t index) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  uint32_t path = last_chosen_path;
  do {
    path = (path + 1) % device_path_count;
  } while (!has_path(device, path));
  if (has_path(device, device.ActivePath)) {
    path = connector_mode_check_path_change(index, path, device.ActivePath);
  }
  last_chosen_path = path;
  return path;
}

// A SATA drive serves one initiator port until it is reset.
void end_affiliation(uint32_t index) {
  const uint32_t status = PAL_API_ResetDevice(index, the_active_path);
  if (status == pal_success || status == pal_reset_busy) return;
  debug_printf(0, "SATA D%03u reset failed on affiliation change, cmds=%u, locking up\n", index,
               drive_queues[index].outstanding);
  lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_AFFIL_CHNG,
          {"PAL_API_SetDeviceActivePath", "palapi", 2560});
}

void activate_path(uint32_t index, uint32_t path) {
  pal_device(index).ActivePath = path;
  if (drive_or_non_disk_present(index) && aio_drive_path_allowed(index)) {
    aio_notify_host(aio_change::other);
  }
}

uint32_t external_controller_phys() {
  uint32_t phys = 0;
  for (const board_connector& connector : connectors(true)) {
    if (!is_on_board_expander_connector(connector)) phys |= board_physical_phys(connector);
  }
  return phys;
}

uint32_t all_board_phys() {
  uint32_t phys = 0;
  for (uint32_t slot = 0; slot < hw_board.number_of_phys; slot++) phys |= 1u << phy_of_slot(slot);
  return phys;
}

// The row of the connector, if the path has one.
const board_connector* find_connector(uint32_t index, uint32_t path) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  if (device.Flags & device_on_board_expander || device.DeviceType == device_SGPIO) return nullptr;
  uint32_t expander;
  const uint32_t expander_phys = PAL_API_OnBoardExpanderOf(index, &expander, path);
  const bool through_expander = expander != device_not_found;
  for (const board_connector& connector : connectors(device.External)) {
    if (is_on_board_expander_connector(connector) != through_expander) continue;
    if (through_expander ? connector.logical_phy_map & expander_phys
                         : board_physical_phys(connector) & device_path(index, path).CtlrPhyMap) {
      return &connector;
    }
  }
  return nullptr;
}

bool is_chosen(uint32_t chosen, uint32_t path) { return chosen == every_path || chosen == path; }

}  // namespace

void PAL_API_SetDeviceActivePath(uint32_t index) {
  PAL_DEVICE_INFO& device = pal_device(index);
  const uint32_t old_path = device.ActivePath;
  uint32_t path = 0;
  if (device.PathsPresent == 1) {
    path = std::countr_zero(device.PathPresentMap);
  } else if (device.PathsPresent > 1) {
    path = choose_among_paths(index);
    if (path != old_path && device.DeviceType == device_SATA && pal_discovery_done() &&
        has_path(device, old_path)) {
      end_affiliation(index);
    }
  }
  if (path != old_path) {
    debug_printf(0, "D%03u path changed from %u to %u\n", index, old_path, path);
    activate_path(index, path);
  }
  if (device_is(index, DevState::IO_FREEZE) &&
      !device_is(index, DevState::TO_RESET | DevState::UNDER_RESET)) {
    unfreeze_device(index);
  }
}

void PAL_API_DeviceSwapActivePath(uint32_t index) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  for (const uint32_t path : present_paths(device)) {
    if (path == device.ActivePath || device.Path[path].Flags & path_parent_frozen) continue;
    debug_printf(0, "PAL_API_DeviceSwapActivePath: D%03u active path changed from %u to %u\n",
                 index, device.ActivePath, path);
    return activate_path(index, path);
  }
  const PAL_DEVICE_PATH& active = device_path(index);
  PAL_API_DeviceIoFreeze(active.RootIndex, active.Handle, DevState::IO_FREEZE_EXP_RF_MODE);
}

uint32_t PAL_API_DeviceCtlrPhyMap(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  if (descriptor.NumHops == 1) {
    return descriptor.ParentPhyMap[0] << controller_phy_limit * descriptor.PALRootPtr->RootIndex;
  }
  if (descriptor.ParentDevIndex > sgpio_device) return 0;
  return device_path(descriptor.ParentDevIndex, descriptor.ParentPath).CtlrPhyMap;
}

bool PAL_API_IsExternal(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  if (descriptor.DeviceType == device_SGPIO) return false;
  const bool on_external_phys = PAL_API_DeviceCtlrPhyMap(descriptor) & external_controller_phys();
  if (descriptor.NumHops == 1) return on_external_phys;
  if (on_board_expanders().empty() || descriptor.NumHops > 2 || on_external_phys) {
    return descriptor.ParentDevIndex <= sgpio_device &&
           pal_device(descriptor.ParentDevIndex).External;
  }
  return descriptor.ParentPhyMap[0] & PALMGR.OECfg.ExtPhyMap;
}

bool is_on_board_expander_connector(const board_connector& connector) {
  for (const onboard_expander& expander : on_board_expanders()) {
    if (expander.id == connector.paired_onboard_expander_id) return true;
  }
  return false;
}

uint32_t PAL_API_FindOnBoardExpander(uint32_t parent_phys, uint32_t hops) {
  constexpr uint32_t none = 1;
  const uint32_t linked = std::popcount(PALMGR.CtlrPhyActiveMap & all_board_phys());
  if (hops != 1 || linked <= hw_board.number_of_phys / 2u) return none;
  const auto records = on_board_expanders();
  for (uint32_t record = 0; record < records.size(); record++) {
    if (!(records[record].phy_map & parent_phys)) continue;
    if (linked != hw_board.number_of_phys) {
      debug_printf(0, "\n*** CTRLR running with degraded onboard expander link ***\n");
      debug_printf(0,
                   "Expected controller ActivePhyMap 0x%X. Actual controller ActivePhyMap 0x%X\n",
                   uint32_t{records[0].phy_map}, PALMGR.CtlrPhyActiveMap);
    }
    return record;
  }
  return none;
}

uint32_t PAL_API_OnBoardExpanderOf(uint32_t index, uint32_t* expander, uint32_t number) {
  *expander = device_not_found;
  const PAL_DEVICE_PATH* path = &device_path(index, number);
  if (on_board_expanders().empty()) return 0;
  // Counting the hops ends the walk even in a table that has a loop.
  for (uint32_t hops = path->NumHops; hops > 1 && is_expander(path->ParentDevIndex); hops--) {
    const PAL_DEVICE_INFO& parent = pal_device(path->ParentDevIndex);
    if (parent.Flags & device_on_board_expander) {
      if (PALMGR.OECfg.DevIndex != path->ParentDevIndex) return 0;
      *expander = path->ParentDevIndex;
      return path->ParentPhyMap[0];
    }
    if (!has_path(parent, path->ParentPath)) return 0;
    path = &parent.Path[path->ParentPath];
    if (!(path->Flags & path_through_on_board_expander)) return 0;
  }
  return 0;
}

uint32_t PAL_API_PathConnector(uint32_t index, uint32_t path) {
  const board_connector* const connector = find_connector(index, path);
  if (!connector) return hw_board.internal_connector_count;
  return static_cast<uint32_t>(connector - connectors(pal_device(index).External).data());
}

void PAL_MGR_UpdatePathConnector(uint32_t index, uint32_t number) {
  const board_connector* const connector = find_connector(index, number);
  PAL_DEVICE_PATH& path = device_path(index, number);
  path.connector_number = PAL_API_PathConnector(index, number);
  path.ConnID = connector ? connector->index : board_no_connector;
}

void PAL_MGR_UpdateChildConnectors(uint32_t expander) {
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    const uint32_t child = device_behind(expander, phy);
    if (child == device_not_found || pal_device(child).PathsPresent != 1) continue;
    const uint32_t number = std::countr_zero(pal_device(child).PathPresentMap);
    PAL_DEVICE_PATH& path = device_path(child, number);
    if (path.ParentDevIndex != expander) continue;
    path.CtlrPhyMap = device_path(expander).CtlrPhyMap;
    PAL_MGR_UpdatePathConnector(child, number);
  }
}

void PAL_MGR_SetPhytoIndex(PAL_DEVICE_INFO& device, uint32_t chosen) {
  const uint32_t phy_count = device.DeviceType == device_SAS ? 2 : device.NumPhys;
  for (uint32_t number = 0; number < device_path_count; number++) {
    const PAL_DEVICE_PATH& path = device.Path[number];
    if (!is_chosen(chosen, number)) continue;
    for (uint32_t phy = 0; phy < phy_count; phy++) {
      if (!has_phy(path.DevPhyMap, phy)) continue;
      if (!has_path(device, number)) {
        device.PhytoIndex[phy] = attached_nothing;
      } else if (path.NumHops == 1) {
        device.PhytoIndex[phy] = attached_controller;
      } else if (path.ParentDevIndex < device_not_found) {
        device.PhytoIndex[phy] = path.ParentDevIndex;
      }
    }
  }
}

void PAL_MGR_SetParentPhytoIndex(uint32_t index, uint32_t chosen) {
  const PAL_DEVICE_INFO& device = pal_device(index);
  for (uint32_t number = 0; number < device_path_count; number++) {
    if (!is_chosen(chosen, number)) continue;
    const PAL_DEVICE_PATH& path = device.Path[number];
    const uint32_t parent = path.ParentDevIndex;
    if (parent > last_management_device || !is_expander(parent)) return;
    PAL_EXP_INFO& block = expander_info(parent);
    const bool present = device.DevPresStatus && has_path(device, number);
    for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
      if (!has_phy(path.ParentPhyMap, phy)) continue;
      pal_device(parent).PhytoIndex[phy] = present ? index : attached_nothing;
      if (present &&
          (block.PhyRouteAttr[phy] == route_direct || is_mezzanine_drive_phy(block, phy))) {
        block.AssignedPhytoIndex[phy] = index;
      }
    }
  }
}
