#include "src/pal/devices/phys.h"

#include "src/cli/print/field_printer.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/event_task.h"

namespace {

constexpr uint32_t phys_per_group = 8;

constexpr uint32_t phys_of_group(uint32_t group) { return 0xFFu << group * phys_per_group; }

uint32_t first_group_of(uint32_t controller_phys) {
  uint32_t group = 0;
  while (group < no_phy_group && !(controller_phys & phys_of_group(group))) group++;
  return group;
}

// The rate at the parent's end of the path's link, or null.
const uint8_t* parent_link_rate(const PAL_DEVICE_PATH& path) {
  if (path.NumHops == 1) {
    for (uint32_t slot = 0; slot < controller_phy_limit; slot++) {
      const uint32_t phy = phy_of_slot(slot);
      if (phy < controller_phy_limit && path.CtlrPhyMap >> phy & 1) {
        return &PALMGR.PhyNegLinkRate[phy];
      }
    }
  } else if (path.ParentDevIndex < device_not_found) {
    for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
      if (has_phy(path.ParentPhyMap, phy)) return &pal_device(path.ParentDevIndex).NegLinkRate[phy];
    }
  }
  return nullptr;
}

uint32_t device_on_phy(uint32_t phy) {
  if (pal_device(phy).Flags & device_has_temporary_entry) return pal_device(phy).TempIndex;
  for (uint32_t slot = 0; slot < PALMGR.MaxDirectAttachDevices; slot++) {
    if (phy_of_slot(slot) == phy) return slot;
  }
  return device_not_found;
}

bool has_group_to_itself(uint32_t expander, uint32_t group) {
  for (uint32_t other = PALMGR.MgmtDevEndIndex; other <= last_management_device; other++) {
    if (other != expander && pal_device(other).DevPresStatus && is_expander(other) &&
        PAL_API_ExpanderPhyGroup(other) == group) {
      return false;
    }
  }
  return true;
}

void report_expander_link(uint32_t expander, const controller_phy_status& status) {
  const uint32_t group = PAL_API_ExpanderPhyGroup(expander);
  if (group == no_phy_group || !has_group_to_itself(expander, group)) return;
  if (status.rate & link_rate_negotiated) {
    PAL_API_PostPhyStatusEvent(expander, status.phy, phy_link_up, status.attached_handle);
  } else if (!(PALMGR.CtlrPhyActiveMap & phys_of_group(group))) {
    PAL_API_PostPhyStatusEvent(expander, status.phy, phy_link_down, no_handle);
  }
}

uint64_t handle_on_controller_phy(uint32_t phy) {
  constexpr uint32_t last_phy = 32;
  if (phy > last_phy) return no_handle;
  for (uint32_t index = 0; index <= last_management_device; index++) {
    const PAL_DEVICE_PATH& path = device_path(index);
    if (pal_device(index).DevPresStatus && path.ParentDevIndex == attached_controller &&
        path.NumHops < 2 && has_phy(path.ParentPhyMap, phy)) {
      return path.Handle;
    }
  }
  return no_handle;
}

uint64_t handle_on_expander_phy(const PAL_DEVICE_INFO& expander, uint32_t phy) {
  const uint32_t index = expander.PhytoIndex[phy];
  if (index == attached_controller) return handle_of_controller;
  if (index > last_management_device) {
    return expander.NegLinkRate[phy] & link_rate_negotiated ? handle_of_unknown_device : no_handle;
  }
  if (is_expander(index)) return device_path(index, 0).Handle;
  for (const PAL_DEVICE_PATH& path : pal_device(index).Path) {
    if (path.ParentHandle == expander.Path[0].Handle) return path.Handle;
  }
  return no_handle;
}

// The change takes the link down, which the drives see as a reset.
void hold_drives_on(uint32_t phys) {
  constexpr uint32_t longest_wait = 300;  // ticks
  for (uint32_t index = 0; index <= sgpio_device; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (!(phys >> index & 1) || !device.DevPresStatus || !is_drive_type(device.DeviceType) ||
        device_is(index, DevState::FAILED)) {
      continue;
    }
    for (uint32_t tick = 0; tick < longest_wait && device_is(index, DevState::UNDER_RESET);
         tick++) {
      sleep_ticks(1);
    }
    PAL_API_ClearDeviceState(index, DevState::TO_RESET);
    note_reset_start(index, device.ActivePath);
    have_write_cache_checked(index);
  }
}

void mark_upstream_phys_changed(uint32_t phys) {
  for (uint32_t index = PALMGR.MgmtDevEndIndex; index <= last_management_device; index++) {
    const PAL_DEVICE_INFO& expander = pal_device(index);
    const PAL_DEVICE_PATH& path = device_path(index);
    if (!expander.DevPresStatus || !is_expander(index) || path.NumHops != 1 ||
        !(path.CtlrPhyMap & phys)) {
      continue;
    }
    for (uint32_t phy = 0; phy < expander.NumPhys; phy++) {
      if (expander.PhytoIndex[phy] == attached_controller) {
        add_phy(expander_info(index).PhyStsChgdMap, phy);
      }
    }
  }
}

}  // namespace

const char* phy_rate_name(const void* rate, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"Disabled", link_rate_disabled}, {"1.5GB/s", link_rate_1_5}, {"3GB/s", link_rate_3},
      {"6GB/s", link_rate_6},           {"12GB/s", link_rate_12},
  };
  return cli_code_name(names, rate, size);
}

uint32_t phy_of_slot(uint32_t slot) {
  return slot < hw_board.number_of_phys ? hw_board.phy_map[slot] : slot;
}

void PAL_API_UpdateLinkRates(uint32_t index) {
  PAL_DEVICE_INFO& device = pal_device(index);
  if (!is_drive_type(device.DeviceType) && device.DeviceType != device_SES) return;
  for (const uint32_t number : present_paths(device)) {
    const PAL_DEVICE_PATH& path = device.Path[number];
    const uint32_t phy = std::countr_zero(path.DevPhyMap[0]);
    const uint8_t* const rate = parent_link_rate(path);
    if (phy < 2 && rate) device.NegLinkRate[phy] = *rate;
  }
}

void PAL_API_UpdateCtlrPhyStatus(uint32_t root_index, const controller_phy_status& status) {
  if (root_index >= PALMGR.PALRootCount || status.phy >= controller_phy_limit) return;
  stack_lock_guard lock;
  const uint32_t phy = status.phy + controller_phy_limit * root_index;
  PALMGR.PhyNegLinkRate[phy] = status.rate;
  if (status.rate & link_rate_negotiated) {
    PALMGR.CtlrPhyActiveMap |= 1u << phy;
    PALMGR.PALRootPtr[root_index]->PhyStsChgdMap |= 1u << phy;
  } else {
    PALMGR.CtlrPhyActiveMap &= ~(1u << phy);
  }
  const uint32_t device = device_on_phy(phy);
  if (device == device_not_found) return;
  PAL_API_UpdateLinkRates(device);
  const uint32_t attached = PAL_API_DevHandleToIndex(status.attached_handle, root_index);
  if (is_expander(attached)) report_expander_link(attached, status);
}

void PAL_API_PostPhyStatusEvent(uint32_t device, uint32_t phy, phy_link_status status,
                                uint64_t attached_handle) {
  stack_lock_guard lock;
  PALMGR_EVT event = event_of_device(pal_event_phy_status, device);
  event.detail.phy = {
      .phy = static_cast<uint8_t>(phy), .status = status, .attached_handle = attached_handle};
  PAL_MGR_SetEvent(event);
}

uint32_t PAL_API_ExpanderPhyGroup(uint32_t expander) {
  for (const uint32_t number : present_paths(pal_device(expander))) {
    const PAL_DEVICE_PATH& path = device_path(expander, number);
    const uint32_t group = first_group_of(path.CtlrPhyMap);
    if (path.NumHops < 2 && group != no_phy_group) return group;
  }
  return no_phy_group;
}

void PAL_API_NarrowExpanderPhyMap(PAL_DEVICE_INFO& expander) {
  if (expander.DeviceType != device_EXP) return;
  for (const uint32_t number : present_paths(expander)) {
    uint32_t& phys = expander.Path[number].CtlrPhyMap;
    const uint32_t group = first_group_of(phys);
    if (group == no_phy_group) continue;
    const uint32_t linked = PALMGR.CtlrPhyActiveMap & phys_of_group(group);
    phys = linked ? linked : 0x0Fu << group * phys_per_group;
  }
}

uint64_t PAL_API_GetAttachedDeviceHandle(uint32_t index, uint32_t phy, uint32_t number) {
  stack_lock_guard lock;
  if (index == attached_controller) return handle_on_controller_phy(phy);
  if (index > last_management_device || phy >= pal_device(index).NumPhys) return no_handle;
  if (is_expander(index)) return handle_on_expander_phy(pal_device(index), phy);
  if (number >= device_path_count) return no_handle;
  const PAL_DEVICE_PATH& path = device_path(index, number);
  if (path.ParentDevIndex == attached_controller) return handle_of_controller;
  return path.ParentDevIndex > last_management_device ? no_handle : path.ParentHandle;
}

uint32_t PAL_API_SetAdapterPhy(const adapter_phy_request& request) {
  stack_lock_guard lock;
  PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  // The virtual root changes nothing and so reports nothing: its drives would wait in vain.
  if (!root || root->Protocol == protocol_virtual) return pal_invalid;
  if (root->PhySettingPendingMap & request.phy_map) return pal_resource_busy;
  if (request.flags & phy_request_only_without_link && PALMGR.CtlrPhyActiveMap & request.phy_map) {
    return pal_invalid;
  }
  if (pal_discovery_done()) hold_drives_on(request.phy_map);
  mark_upstream_phys_changed(request.phy_map);
  root->PhySettingPendingMap |= request.phy_map;
  root->PALSetAdapterPhy(0, &request);
  return pal_success;
}
