#include "src/pal/devices/expanders.h"

#include <algorithm>
#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/expanders.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/paths.h"

namespace {

// The drives of the internal connectors keep the indexes they would have without the expander.
void map_on_board_expander(uint32_t index) {
  pal_device(index).Flags |= device_on_board_expander;
  PALMGR.OECfg.DevIndex = index;
  PAL_EXP_INFO& block = expander_info(index);
  uint32_t first_drive = 0;
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++) {
    const board_connector& connector = hw_board.internal_connector[i];
    const uint32_t phys = connector.logical_phy_map;
    uint32_t drive = first_drive;
    first_drive += std::popcount(phys);
    if (connector.paired_onboard_expander_id != hw_board.onboard_expanders[0].id) continue;
    for (uint32_t phy = 0; phy < PALMGR.MaxDirectAttachDevices; phy++) {
      if (!(phys >> phy & 1)) continue;
      block.AssignedPhytoIndex[phy] = drive++;
      block.NumPersistEntries++;
    }
  }
}

void compare_box_id_with_parent(uint32_t index, uint32_t parent) {
  constexpr uint32_t doubts_children = expander_adjust_child_box_id | expander_box_id_recorded;
  if (expander_shares_parent_box_id(index)) {
    expander_apply_board_flags(index);
  } else if (expander_info(parent).Flags & doubts_children) {
    smp_expander_reread_identity(index);
  }
}

bool gets_no_box(const PAL_DEVICE_INFO& expander) {
  constexpr uint8_t on_board_expander_has_box = 0x01;
  if (expander.Flags & device_fan_out_expander) return true;
  return expander.Flags & device_on_board_expander &&
         !(hw_board.onboard_expanders[0].config & on_board_expander_has_box);
}

// The box of another expander in the same enclosure, or expander_without_box.
uint8_t box_of_neighbour(uint32_t index) {
  const uint64_t box_id = expander_info(index).BoxID;
  if (!box_id) return expander_without_box;
  bool shared = false;
  for (uint32_t other = PALMGR.MgmtDevEndIndex; other <= last_management_device; other++) {
    const PAL_EXP_INFO& block = expander_info(other);
    if (other == index || !pal_device(other).DevPresStatus || !is_expander(other) ||
        block.BoxID != box_id) {
      continue;
    }
    if (block.DefaultBoxIndex != expander_without_box) return block.DefaultBoxIndex;
    shared = true;
  }
  const uint32_t partner = shared ? device_not_found : find_expander_in_same_box(index);
  if (partner == device_not_found || !expander_info(partner).BoxID) return expander_without_box;
  return expander_info(partner).DefaultBoxIndex;
}

uint8_t take_new_box(uint32_t index) {
  if (pal_device(index).Flags & device_unsupported_upstream) {
    debug_printf(0, "Unsupported upstream connection on Expander D%03u\n", index);
  }
  if (PALMGR.NextBoxIndex < expander_without_box) return PALMGR.NextBoxIndex++;
  log_error("Exceeded number of supported enclosures!!\n");
  return expander_without_box;
}

// Removes a backplane that is in the box already.
uint8_t box_of_internal_connector(uint32_t index) {
  const uint32_t phys = device_path(index).CtlrPhyMap;
  for (uint32_t i = 0; i < hw_board.internal_connector_count; i++) {
    if (!(board_physical_phys(hw_board.internal_connector[i]) & phys)) continue;
    const uint8_t box = hw_board.internal_connector[i].index;
    if (box >= expander_without_box) break;
    if (encl_is_sideband_box(box)) {
      log_error(
          "Controller doesn't support hot plugging internal connectors, D%03u, box=%u, "
          "phy_map=0x%08x\n",
          index, box, phys);
      debug_printf(0, "box=%u is already present so removing before assigning it again\n", box);
      encl_ses_remove_sep(box, device_count);
    }
    return box;
  }
  return expander_without_box;
}

}  // namespace

bool is_mezzanine_drive_phy(const PAL_EXP_INFO& expander, uint32_t phy) {
  const uint8_t type = expander.Conn_ID[phy].PhyConnType;
  return hw_board.is_lorvik_mezz && (type == 0 || is_drive_connector(type));
}

bool is_drive_phy(const PAL_EXP_INFO& expander, uint32_t phy) {
  const uint8_t route = expander.PhyRouteAttr[phy], type = expander.Conn_ID[phy].PhyConnType;
  if (route != route_direct && route != route_table) return false;
  const bool external_connector = type >= 1 && type <= 7;
  return is_drive_connector(type) ||
         (expander.Flags & expander_no_drive_phys && !external_connector);
}

uint32_t device_behind(uint32_t expander, uint32_t phy) {
  const uint32_t index = pal_device(expander).PhytoIndex[phy];
  return index < device_not_found && pal_device(index).DevPresStatus ? index : device_not_found;
}

void fill_expander_block(uint32_t index, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  PAL_EXP_INFO& block = expander_info(index);
  memset(&block, 0, sizeof block);
  block.DefaultBoxIndex = expander_without_box;
  for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
    block.PhyRouteAttr[phy] = descriptor.PhyRouteAttr[phy];
    block.Conn_ID[phy].PhyConnType = descriptor.ConnType[phy];
    block.Conn_ID[phy].DeviceSlotNum = descriptor.DeviceSlotNum[phy];
    block.AssignedPhytoIndex[phy] = pal_device(index).PhytoIndex[phy] = attached_nothing;
  }
  if (PAL_API_FindOnBoardExpander(descriptor.ParentPhyMap[0], descriptor.NumHops) == 0) {
    map_on_board_expander(index);
  }
}

void assign_expander_box_id(uint32_t index, const PAL_DEVICE_DESCRIPTOR& descriptor) {
  PAL_EXP_INFO& block = expander_info(index);
  block.BoxID = descriptor.BoxID;
  if (!block.BoxID) debug_printf(0, "%s: D%03u BoxID=0x%016llx\n", __func__, index, block.BoxID);
  block.Flags |= expander_check_child_box_id | expander_box_id_recorded;
  if (startup_discovery_done && descriptor.ParentDevIndex < device_not_found) {
    compare_box_id_with_parent(index, descriptor.ParentDevIndex);
  }
  if (block.BoxID) return;
  block.BoxID = PAL_API_SasAddressBase(descriptor.WWN, descriptor.NumPhys);
  if (block.BoxID) block.Flags |= expander_box_id_generated;
}

void PAL_API_AssignExpanderBoxIndex(uint32_t index) {
  stack_lock_guard lock;
  PAL_EXP_INFO& block = expander_info(index);
  const PAL_DEVICE_INFO& expander = pal_device(index);
  if (block.Flags & EIF_PREV_FAILED_EXP_FOUND) {
    block.Flags &= ~EIF_PREV_FAILED_EXP_FOUND;
    return;
  }
  if (gets_no_box(expander)) return;
  block.DefaultBoxIndex = box_of_neighbour(index);
  if (block.DefaultBoxIndex != expander_without_box) return;
  const bool internal =
      device_path(index).ParentDevIndex == attached_controller && !expander.External;
  block.DefaultBoxIndex = internal ? box_of_internal_connector(index) : take_new_box(index);
}

uint64_t PAL_API_SasAddressBase(uint64_t address, uint32_t phy_count) {
  if (phy_count >= device_phy_limit) return 0;
  uint64_t span = std::max(2u, std::bit_ceil(phy_count + 1));
  if (span >= 32) span *= 2;
  return __builtin_bswap64(address) & ~(span - 1);
}
