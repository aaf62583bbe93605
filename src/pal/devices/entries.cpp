/*
 * Fills, moves and empties the entries of the device table. A reported device first gets its
 * parent and a place, then an entry, and then a path; further paths join the same entry, and the
 * entry is vacated when its last path goes. A hot-added device may start in a temporary entry and
 * later be copied to the one it held before, after which the temporary one is vacated. The code
 * works on the shared table, the expander blocks and drive_params, so callers must hold the stack
 * lock. Presence, path maps and PALMGR.DevCount have to change together.
 */
#include "src/pal/devices/entries.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/devices/phys.h"
#include "src/pal/devices/placement.h"

// A bit for each index that a zoned drive may take over once its entry is free. trade_zoned_entry
// uses the bits up and adds new ones.
uint32_t zoning_index_map;

namespace {

// Grows with each filled entry and is stored as its UpdateCntr, so entries can be told apart by
// the order in which they were filled.
uint32_t entries_filled;  // guarded by the stack lock

// The parent is looked up by handle on the reporting root, so an expander must be in the table
// before the devices behind it. One hop means a phy of the controller, and no lookup is needed.
void find_parent(PAL_DEVICE_DESCRIPTOR& descriptor) {
  if (descriptor.NumHops == 1) {
    descriptor.ParentDevIndex = attached_controller;
    return;
  }
  uint32_t parent;
  const uint32_t path =
      PAL_API_DevHandleToPath(descriptor.ParentHandle, descriptor.PALRootPtr->RootIndex, &parent);
  // A failed lookup yields device_not_found, 29, which is still inside the table of 32, so
  // is_expander can test it. A parent that is no expander is treated as not found, too.
  descriptor.ParentDevIndex = is_expander(parent) ? parent : device_not_found;
  descriptor.ParentPath = is_expander(parent) ? path : device_path_count;
}

// The road of a command reads an entry without a lock once its state lets it: so that comes last.
void replace_entry(uint32_t index, const PAL_DEVICE_INFO& content) {
  // The entry is copied in two pieces around DevState. HOT_REMOVED goes in first and blocks new
  // requests while the bytes change; the real state is stored at the end. The content must not be
  // the entry itself, or its own state would be lost to HOT_REMOVED.
  constexpr size_t state = offsetof(PAL_DEVICE_INFO, DevState);
  constexpr size_t behind_state = state + sizeof content.DevState;
  auto* const to = reinterpret_cast<uint8_t*>(&pal_device(index));
  const auto* const from = reinterpret_cast<const uint8_t*>(&content);
  pal_device(index).DevState = DevState::HOT_REMOVED;
  memcpy(to, from, state);
  memcpy(to + behind_state, from + behind_state, sizeof content - behind_state);
  pal_device(index).DevState = uint32_t{content.DevState};
}

void fill_entry(const device_placement& place, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  constexpr uint32_t reported_flags = device_unsupported_upstream | device_fan_out_expander;
  PAL_DEVICE_INFO& device = pal_device(place.index);
  // Zeroes whatever the last device left, but for presence and a blocking state. That state is
  // lifted only at the end, when the entry has a usable path.
  replace_entry(place.index,
                {.DevPresStatus = 1, .DevState = interlocked<uint32_t>(DevState::HOT_REMOVED)});
  device.Flags = place.flags | (descriptor.Flags & reported_flags);
  device.External = PAL_API_IsExternal(descriptor);
  device.DeviceType = descriptor.DeviceType;
  // The per-phy arrays have 128 elements, so a report of 200 phys is cut to 128.
  device.NumPhys = std::min<uint16_t>(descriptor.NumPhys, device_phy_limit);
  memcpy(device.SATA_Signature, descriptor.SATA_Signature, sizeof device.SATA_Signature);
  memcpy(device.NegLinkRate, descriptor.NegLinkRate, sizeof device.NegLinkRate);
  // The expander's block must be filled before PAL_MGR_AddPath, which puts the box ID and the
  // wide-port flag in it.
  if (device.DeviceType == device_EXP) fill_expander_block(place.index, descriptor);
  // Links the two entries both ways. If a device last held 5 and now gets 20, entry 20 stores
  // PersistentIndex 5 and entry 5 stores TempIndex 20. vacate and leave_temporary_entry rely on
  // this link.
  if (place.previous != device_not_found) {
    device.PersistPosBusy = 1;
    device.PersistentIndex = place.previous;
    pal_device(place.previous).Flags |= device_has_temporary_entry;
    pal_device(place.previous).TempIndex = place.index;
  }
  PAL_MGR_AddPath(place.index, descriptor);
  device.Time = OS_time_get();
  device.UpdateCntr = ++entries_filled;
  PALMGR.DevCount++;
  PAL_API_ClearDeviceState(place.index, DevState::HOT_REMOVED);
}

// Runs before the path's bit is set in PathPresentMap, so a lookup doesn't meet a half-filled
// path. The slot may have been used before: the error counts in it stay, while the times of the
// last check start again from zero.
void fill_path(PAL_DEVICE_PATH& path, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  path.CtlrPhyMap = PAL_API_DeviceCtlrPhyMap(descriptor);
  path.NumHops = descriptor.NumHops;
  path.WWN = descriptor.WWN;
  path.PALRootPtr = descriptor.PALRootPtr;
  // Kept beside the pointer because a handle identifies a device only together with its root;
  // PAL_API_DevHandleToPath compares both.
  path.RootIndex = descriptor.PALRootPtr->RootIndex;
  memcpy(path.DevPhyMap, descriptor.DevPhyMap, sizeof path.DevPhyMap);
  memcpy(path.ParentPhyMap, descriptor.ParentPhyMap, sizeof path.ParentPhyMap);
  path.ParentHandle = descriptor.ParentHandle;
  path.ParentDevIndex = descriptor.ParentDevIndex;
  path.ParentPath = descriptor.ParentPath;
  path.ParentPhyRouteAttr = descriptor.ParentPhyRouteAttr;
  path.Handle = descriptor.Handle;
  path.EvtPtr = nullptr;
  path.Flags = 0;
  memset(path.LastErrorCheckTime, 0, sizeof path.LastErrorCheckTime);
}

// The parents' maps, the link rates and the connector.
void locate_path(uint32_t index, uint32_t path) {
  // The path number is handed to each step that needs one, because PAL_MGR_AddPath chooses the
  // active path only after this.
  PAL_DEVICE_INFO& device = pal_device(index);
  PAL_API_UpdateLinkRates(index);
  PAL_MGR_SetParentPhytoIndex(index, path);
  if (!(device.Flags & device_has_temporary_entry)) PAL_MGR_SetPhytoIndex(device, path);
  uint32_t on_board_expander;
  PAL_API_OnBoardExpanderOf(index, &on_board_expander, path);
  if (on_board_expander != device_not_found) {
    device.Path[path].Flags |= path_through_on_board_expander;
  }
  PAL_MGR_UpdatePathConnector(index, path);
}

void vacate(uint32_t index, vacated_entry what) {
  PAL_DEVICE_INFO& device = pal_device(index);
  device.DevPresStatus = 0;
  PALMGR.DevCount--;
  // The flag is dropped only if the older entry still names this one as its successor. If another
  // device has become the successor since, its link must survive.
  if (device.PersistPosBusy && pal_device(device.PersistentIndex).TempIndex == index) {
    pal_device(device.PersistentIndex).Flags &= ~device_has_temporary_entry;
  }
  // Otherwise the type and the addresses stay, so that the device can be recognised when it
  // returns. With not_attached they go, and the entry no longer matches anyone.
  if (what != vacated_entry::not_attached) return;
  device.DeviceType = device_NOT_ATTACHED;
  for (PAL_DEVICE_PATH& path : device.Path) path.WWN = 0;
}

// The first free entry, other than the device's own, whose last drive passes the test.
template <class Test>
uint32_t find_former_entry(uint32_t own, Test was_this_drive) {
  // This works because vacate leaves drive_params alone, so a free entry still describes its last
  // drive. The lowest matching index wins.
  for (uint32_t index = 0; index <= last_management_device; index++) {
    if (index != own && !pal_device(index).DevPresStatus && was_this_drive(drive_params[index])) {
      return index;
    }
  }
  return device_not_found;
}

// The bound in is_expander also rejects attached_controller, 0xFFFE, so a drive directly on the
// controller gives false.
bool parent_was_just_added(uint32_t index) {
  const uint32_t parent = device_path(index).ParentDevIndex;
  return is_expander(parent) && expander_info(parent).Flags & expander_just_added;
}

// Zoned drives come back on other phys, so they pass their entries on among each other.
uint32_t trade_zoned_entry(uint32_t index, uint32_t target) {
  // Takes the lowest candidate and drops its bit whether or not it is usable. With bits 2 and 4
  // set and entry 2 occupied, bit 2 is discarded and entry 4 becomes the target. A drive moving
  // there from index 9 then sets bit 9, as its entry is about to become free for the next drive.
  while (target == device_not_found && zoning_index_map != 0) {
    const uint32_t left = std::countr_zero(zoning_index_map);
    zoning_index_map &= ~(1u << left);
    if (!pal_device(left).DevPresStatus) target = left;
  }
  if (target != device_not_found) zoning_index_map |= 1u << index;
  return target;
}

uint32_t find_persistent_entry(uint32_t index) {
  const drive_params_entry& drive = drive_params[index];
  // A known bay decides alone: without a free entry for the same box and bay, the serial number
  // isn't tried. The serial number counts only for drives without a bay whose expander has just
  // been added, and an empty one matches nothing.
  if (drive.phys_bay_in_box != no_bay) {
    return find_former_entry(index, [&](const drive_params_entry& former) {
      return former.box_index == drive.box_index && former.phys_bay_in_box == drive.phys_bay_in_box;
    });
  }
  if (!drive.serial_number[0] || !parent_was_just_added(index)) return device_not_found;
  const uint32_t target = find_former_entry(index, [&](const drive_params_entry& former) {
    return memcmp(former.serial_number, drive.serial_number, sizeof drive.serial_number) == 0;
  });
  return PALMGR.Flags & manager_zoning_reported ? trade_zoned_entry(index, target) : target;
}

// The source must be vacated afterwards, since until then both entries are present with the same
// handles. The parents' maps are updated from the copy.
void copy_entry(uint32_t from, uint32_t to) {
  replace_entry(to, pal_device(from));
  PAL_MGR_SetParentPhytoIndex(to, every_path);
}

// The device's state, an I/O freeze for one, lives on in the copy.
void vacate_copied_entry(uint32_t index) {
  // The state is cleared first, or PAL_MGR_RemovePath would see IO_FREEZE and unfreeze a device
  // that lives on elsewhere. The flag goes for a similar reason: with it, the removal would update
  // the parents' maps again, which copy_entry has just set.
  PAL_API_ClearDeviceState(index, UINT32_MAX);
  pal_device(index).Flags &= ~device_has_temporary_entry;
  PAL_MGR_RemovePath(index, every_path, vacated_entry::not_attached);
}

void move_drive_params(uint32_t from, uint32_t to) {
  drive_params_entry& source = drive_params[from];
  drive_params_entry& target = drive_params[to];
  drive_params_clear_entry(to, entry_part::all);
  // The assignment below overwrites every field, so the target's ACL buffer is saved and put back.
  // Otherwise both entries would point to the source's buffer.
  void* const own_buffer = target.acl_buffer;
  target = source;
  target.acl_buffer = own_buffer;

  // The buffers are kept because the target now holds the same pointers; releasing them here would
  // take them from the moved drive.
  drive_params_clear_entry(from, entry_part::all, entry_buffers::keep);
  source.i2c_multipath_bp = target.i2c_multipath_bp;
  // A bay of a backplane belongs to its index, whoever sits in it.
  const bool keeps_bay = target.box_index < box_count && encl_is_sideband_box(target.box_index);
  source.box_index = keeps_bay ? target.box_index : box_not_yet_known;
  source.phys_bay_in_box = keeps_bay ? target.phys_bay_in_box : no_bay;
  source.ses_array_elem_index_1based =
      keeps_bay ? target.ses_array_elem_index_1based : no_ses_element;
}

// Expects the copy at the new index to be complete, as the children are found through its phys.
void adopt_children(uint32_t from, uint32_t to, uint32_t hops) {
  for (uint32_t phy = 0; phy < pal_device(to).NumPhys; phy++) {
    const uint32_t child = device_behind(to, phy);
    if (child == device_not_found) continue;
    for (const uint32_t number : present_paths(pal_device(child))) {
      PAL_DEVICE_PATH& path = device_path(child, number);
      // Only paths that lead down from the old entry are changed. For an expander at 1 hop, a
      // child's path with 2 hops qualifies, while one with 1 hop doesn't. A child met again on
      // another phy is skipped, because its parent is already the new entry.
      if (path.ParentDevIndex != from || path.NumHops <= hops) continue;
      path.ParentDevIndex = to;
      PAL_MGR_SetPhytoIndex(pal_device(child), number);
    }
  }
}

}  // namespace

uint32_t PAL_MGR_AddDevice(PAL_DEVICE_DESCRIPTOR& descriptor) {
  if (descriptor.DeviceType == device_PROTOCOL_ADAPTER) return device_not_found;
  // A device that arrives during a scan may be reported twice, the second time even after its end.
  const uint32_t known =
      PAL_API_DevHandleToIndex(descriptor.Handle, descriptor.PALRootPtr->RootIndex);
  if (known != device_not_found) return pal_discovery_done() ? device_not_found : known;
  // Must come before the placement and the path, which take the parent from the descriptor.
  find_parent(descriptor);
  const device_placement place = place_device(descriptor);
  // Only a new entry is filled here. For other outcomes the index from the placement is passed on
  // as it is.
  if (place.outcome == device_placement::new_entry) fill_entry(place, descriptor);
  if (place.outcome == device_placement::no_room) {
    debug_printf(0, "Dev Tbl OverFlow: New Device(dev_type=0x%X) dropped!\n",
                 descriptor.DeviceType);
    PALMGR.NumDevDropped++;
    PALMGR.Flags |= manager_table_overflow;
  }
  return place.index;
}

uint32_t PAL_MGR_AddPath(uint32_t index, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  PAL_DEVICE_INFO& device = pal_device(index);
  // Counts the set bits from the bottom up to the first gap: map 0101 gives path 1, and 1111 gives
  // 4, which is device_path_count and means that all paths are taken. The entry is then left
  // unchanged.
  const uint32_t path = std::countr_one(device.PathPresentMap);
  if (path >= device_path_count) {
    PALMGR.Flags |= manager_path_overflow;
    return device_path_count;
  }
  const bool expander = device.DeviceType == device_EXP;
  fill_path(device.Path[path], descriptor);
  if (expander) assign_expander_box_id(index, descriptor);
  aio_mark_handles_changed(index);
  device.PathPresentMap |= 1 << path;
  device.PathFailureMap &= ~(1 << path);
  device.PathsPresent++;
  locate_path(index, path);
  // The count was raised just above, so 1 means the first path. The persistent map is therefore
  // assigned once for an expander that arrives after discovery, and not again for its redundant
  // paths.
  if (expander && pal_discovery_done() && device.PathsPresent == 1) {
    PAL_MGR_AssignPersistentMap(index);
  }
  // The choice comes after the map bit and the location, so the new path can take part in it.
  PAL_API_SetDeviceActivePath(index);
  if (expander && encl_is_exp_x8_wide_port(device)) {
    expander_info(index).Flags |= expander_x8_wide_port;
  }
  return path;
}

void PAL_MGR_RemovePath(uint32_t index, uint32_t chosen, vacated_entry what) {
  PAL_DEVICE_INFO& device = pal_device(index);
  // Makes a repeated removal harmless; without it vacate would lower DevCount twice for one
  // device.
  if (!device.DevPresStatus) return;
  for (const uint32_t path : present_paths(device)) {
    if (chosen != every_path && chosen != path) continue;
    device.PathPresentMap &= ~(1 << path);
    device.PathFailureMap |= 1 << path;
    device.PathsPresent--;
    if (device.Flags & device_has_temporary_entry) PAL_MGR_SetParentPhytoIndex(index, path);
    // The root may free the handle now, while a stray request may still name this path.
    device.Path[path].Handle = no_handle;
  }
  // While a path remains, the device stays and only its active path is chosen anew. With the last
  // path gone, the caller's choice decides how much of the entry is remembered.
  if (device.PathsPresent) {
    PAL_API_SetDeviceActivePath(index);
  } else {
    vacate(index, what);
  }
  if (device_is(index, DevState::IO_FREEZE)) unfreeze_device(index);
}

// Returns the index at which the device now lives, which is the old one if it already has its
// assigned position or no former entry is found. Callers must go on with the result.
uint32_t PAL_MGR_MoveToPersistentEntry(uint32_t index) {
  if (pal_device(index).Flags & device_in_assigned_position) return index;
  const uint32_t target = find_persistent_entry(index);
  if (target == device_not_found) {
    // With zoning the parents' maps follow the drive, not the other way round.
    if (PALMGR.Flags & manager_zoning_reported && !hw_board.is_lorvik_mezz) {
      PAL_MGR_SetParentPhytoIndex(index, every_path);
    }
    return index;
  }
  // The target was free and so not counted, while vacating the source takes one off: a count of 8
  // goes to 9 and back to 8.
  PALMGR.DevCount++;
  PAL_MGR_MoveDeviceEntry(index, target);
  debug_printf(0, "Hot added D%03u (handle=0x%08X) moved to persistent entry D%03u\n", index,
               device_path(target).Handle, target);
  return target;
}

// Copies before it vacates, since the removal wipes the source's handles and addresses. It doesn't
// adjust DevCount for the target, so the caller must do that beforehand, and it carries no
// expander block.
void PAL_MGR_MoveDeviceEntry(uint32_t from, uint32_t to) {
  copy_entry(from, to);
  vacate_copied_entry(from);
  move_drive_params(from, to);
}

uint32_t leave_temporary_entry(uint32_t from, uint32_t arrival_path) {
  const uint32_t to = pal_device(from).PersistentIndex;
  debug_printf(0, "Hot-added device moved from pos D%03u to persistent pos D%03u\n", from, to);
  // If the old device is still present at the target, it is already counted, and vacating the
  // temporary entry leaves one count for the two.
  if (!pal_device(to).DevPresStatus) PALMGR.DevCount++;
  // Cleared before the copy, so the target doesn't inherit a link to itself and vacate finds no
  // link to undo.
  pal_device(from).PersistPosBusy = 0;
  copy_entry(from, to);
  if (is_expander(to)) {
    // The block belongs to the index and isn't part of the copied entry, so it is moved
    // separately. The children still name the old index as their parent and have to be redirected.
    expander_info(to) = expander_info(from);
    adopt_children(from, to, device_path(to, arrival_path).NumHops);
  }
  vacate_copied_entry(from);
  // Set after the copy, which overwrites the flags. From then on PAL_MGR_MoveToPersistentEntry
  // leaves the device where it is.
  pal_device(to).Flags |= device_in_assigned_position;
  return to;
}
