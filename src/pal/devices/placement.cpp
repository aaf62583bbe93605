#include "src/pal/devices/placement.h"

#include <algorithm>

#include "src/bkgnd/pause.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/devices/phys.h"

namespace {

using enum known_device;

constexpr device_placement no_room = {device_placement::no_room};

bool is_free(uint32_t index) { return !pal_device(index).DevPresStatus; }

device_placement as_further_path(uint32_t index, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  PAL_MGR_AddPath(index, descriptor);
  return {device_placement::done, index};
}

// While events are held back nobody would clear the old entry, so the device continues in it.
device_placement with_new_handle(uint32_t index, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  device_path(index).Handle = descriptor.Handle;
  return {device_placement::done, index};
}

// An entry that last held a management device stays reserved for it as long as there are others.
uint32_t find_management_entry() {
  for (const bool take_reserved : {false, true}) {
    for (uint32_t index = last_management_device; index > PALMGR.MaxDriveIndex; index--) {
      if (is_free(index) && (take_reserved || !is_management_type(pal_device(index).DeviceType))) {
        return index;
      }
    }
  }
  return device_not_found;
}

device_placement place_management_device(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  const bool expander = descriptor.DeviceType == device_EXP;
  device_placement place = {device_placement::new_entry};
  place.flags = expander ? device_bidirectional_sg : device_takes_scsi;
  if (expander) PALMGR.AddnlFlags |= addnl_flag_expander_seen;

  uint32_t known = device_not_found;
  switch (pal_find_known_device(descriptor, &known)) {
    case present:
      return as_further_path(known, descriptor);
    case absent:
      place.index = known;
      place.flags |= device_in_assigned_position;
      break;
    case being_removed:
      if (disable_hotplug_events) return with_new_handle(known, descriptor);
      place.previous = known;
      [[fallthrough]];
    case no:
      place.index = find_management_entry();
  }
  if (place.index == device_not_found || place.index <= PALMGR.MaxDriveIndex ||
      place.index < PALMGR.ExpInfoStartIndex) {
    return no_room;
  }
  PALMGR.MgmtDevEndIndex = std::min(PALMGR.MgmtDevEndIndex, place.index);
  return place;
}

uint32_t find_direct_slot(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  const uint32_t phys = PAL_API_DeviceCtlrPhyMap(descriptor);
  const uint32_t reserved = PAL_API_IsExternal(descriptor) ? PALMGR.OE_RsvdIntIndexMap : 0;
  for (uint32_t slot = 0; slot < PALMGR.MaxDirectAttachDevices; slot++) {
    if (phys >> phy_of_slot(slot) & 1 && !(reserved >> slot & 1)) return slot;
  }
  return device_not_found;
}

// The second port of a drive in a backplane with two paths.
bool is_second_port(const PAL_DEVICE_DESCRIPTOR& descriptor, uint32_t slot) {
  return descriptor.DeviceType == device_SAS && drive_params[slot].i2c_multipath_bp == 1 &&
         slot % 2 == 1;
}

device_placement place_direct_drive(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  device_placement place = {.outcome = device_placement::new_entry,
                            .flags = device_on_controller_phy | device_takes_scsi};
  const uint32_t slot = find_direct_slot(descriptor);
  if (slot == device_not_found) return place;
  if (!is_free(slot)) {
    place.previous = slot;
    return place;
  }
  if (is_second_port(descriptor, slot)) return {device_placement::done};
  place.index = slot;
  place.flags |= device_in_assigned_position;
  return place;
}

uint32_t index_assigned_by_parent(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  const PAL_EXP_INFO& parent = expander_info(descriptor.ParentDevIndex);
  for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
    const uint32_t index = parent.AssignedPhytoIndex[phy];
    if (has_phy(descriptor.ParentPhyMap, phy) && index < PALMGR.MaxDrivesOnCtlr) return index;
  }
  return device_not_found;
}

uint32_t successor_of(uint32_t index) {
  const bool replaced =
      index < device_count && pal_device(index).Flags & device_has_temporary_entry;
  return replaced ? pal_device(index).TempIndex : index;
}

bool has_same_path(const PAL_DEVICE_INFO& device, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  for (const uint32_t number : present_paths(device)) {
    const PAL_DEVICE_PATH& path = device.Path[number];
    if (path.CtlrPhyMap == PAL_API_DeviceCtlrPhyMap(descriptor) &&
        successor_of(path.ParentDevIndex) == descriptor.ParentDevIndex) {
      return true;
    }
  }
  return false;
}

// The free entry that had the drive's address before a rescan, or device_not_found.
uint32_t index_before_rescan(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  for (uint32_t index = PALMGR.PersistentEntries; index < PALMGR.MgmtDevEndIndex; index++) {
    const auto& paths = pal_device(index).Path;
    if (descriptor.WWN != 0 && is_free(index) &&
        std::ranges::count(paths, descriptor.WWN, &PAL_DEVICE_PATH::WWN) != 0) {
      return index;
    }
  }
  return device_not_found;
}

device_placement place_expander_drive(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  device_placement place = {.outcome = device_placement::new_entry, .flags = device_takes_scsi};
  if (descriptor.ParentDevIndex > last_management_device) return place;
  if (pal_device(descriptor.ParentDevIndex).Flags & device_on_board_expander) {
    place.flags |= device_on_board_expander_phy;
  }
  uint32_t index = device_not_found;
  // The address comes first: two expanders may not be known to share a box yet, and a drive must
  // not get an index from each.
  if (pal_find_known_device(descriptor, &index) != present) {
    if (!pal_discovery_done()) {
      index = index_before_rescan(descriptor);
    } else if (!(PALMGR.Flags & manager_zoning_reported)) {
      index = index_assigned_by_parent(descriptor);
    }
  }
  if (index == device_not_found) return place;
  if (is_free(index)) {
    place.index = index;
    place.flags |= device_in_assigned_position;
    return place;
  }
  if (disable_hotplug_events) {
    aio_mark_handles_changed(index);
    return with_new_handle(index, descriptor);
  }
  const uint32_t successor = successor_of(index);
  if (device_is(index, DevState::HOT_REMOVED) && successor != index && !is_free(successor)) {
    return as_further_path(successor, descriptor);
  }
  if (!has_same_path(pal_device(index), descriptor)) return as_further_path(index, descriptor);
  place.previous = index;
  return place;
}

// Entries that no drive has had come first, since the drives of the others may return.
uint32_t find_drive_entry() {
  uint32_t best = device_not_found;
  uint32_t least_used = UINT32_MAX;
  for (uint32_t index = PALMGR.PersistentEntries; index < PALMGR.MgmtDevEndIndex; index++) {
    if (!is_free(index)) continue;
    const bool had_address = std::ranges::any_of(
        pal_device(index).Path, [](const PAL_DEVICE_PATH& path) { return path.WWN != 0; });
    const uint32_t use = drive_params[index].phys_bay_in_box != no_bay ? 2 : had_address;
    if (use >= least_used) continue;
    least_used = use;
    best = index;
  }
  return best;
}

device_placement place_drive(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  device_placement place =
      descriptor.NumHops == 1 ? place_direct_drive(descriptor) : place_expander_drive(descriptor);
  if (place.outcome != device_placement::new_entry) return place;
  if (place.index == device_not_found) place.index = find_drive_entry();
  if (place.index == device_not_found) return no_room;
  if (!pal_discovery_done()) return place;
  if (place.index >= PALMGR.MgmtDevEndIndex || place.index >= PALMGR.MaxDrivesOnCtlr)
    return no_room;
  PALMGR.MaxDriveIndex = std::max<uint32_t>(PALMGR.MaxDriveIndex, place.index);
  return place;
}

}  // namespace

device_placement place_device(const PAL_DEVICE_DESCRIPTOR& descriptor) {
  if (descriptor.DeviceType == device_SGPIO) return {device_placement::new_entry, sgpio_device};
  return is_management_type(descriptor.DeviceType) ? place_management_device(descriptor)
                                                   : place_drive(descriptor);
}
