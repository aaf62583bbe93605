// The drive index of each phy of an expander, and how it outlasts the expander's absence.
#include <algorithm>
#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/expanders.h"
#include "src/pal/devices/expanders.h"

failed_expander PAL_FEI[64];

namespace {

uint32_t expanders_saved;  // guarded by the stack lock

bool is_valid(const failed_expander& record) { return record.Flags & failed_expander_valid; }

// The record of the expander itself, or else that of its predecessor in the same box.
failed_expander* find_record(uint32_t index) {
  const uint64_t box_id = expander_info(index).BoxID;
  failed_expander* same_box = nullptr;
  for (failed_expander& record : PAL_FEI) {
    if (!is_valid(record)) continue;
    if (record.WWN == device_path(index, 0).WWN) return &record;
    if (box_id && record.BoxID == box_id) same_box = &record;
  }
  return same_box;
}

bool is_taken(uint16_t index) {
  return index < PALMGR.MgmtDevEndIndex && pal_device(index).DevPresStatus &&
         !device_is(index, DevState::HOT_REMOVED | DevState::FAILED);
}

uint32_t find_partner(uint32_t index) {
  const uint32_t partner = find_expander_in_same_box(index);
  // Discovery maps from the highest index down: a lower one has no map yet.
  return pal_discovery_done() || partner > index ? partner : device_not_found;
}

// What the expander had before it failed, if that can be used. A record serves only once.
const failed_expander* recall(uint32_t index) {
  failed_expander* const record = pal_discovery_done() ? find_record(index) : nullptr;
  if (!record) return nullptr;
  record->Flags &= ~failed_expander_valid;
  PAL_EXP_INFO& block = expander_info(index);
  if (record->Flags & failed_expander_wrong_box_id) {
    block.Flags |= expander_wrong_box_id;
    block.BoxID = record->BoxID;
  }
  if (find_partner(index) != device_not_found ||
      std::ranges::any_of(record->AssignedPhytoIndex, is_taken)) {
    return nullptr;
  }
  block.Flags |= EIF_PREV_FAILED_EXP_FOUND;
  block.DefaultBoxIndex = record->DefaultBoxIndex;
  if (record->Flags & failed_expander_in_fan_out_box) block.Flags |= expander_in_fan_out_box;
  return record;
}

bool is_persistent_phy(const PAL_EXP_INFO& block, uint32_t phy) {
  return is_mezzanine_drive_phy(block, phy) || is_drive_phy(block, phy);
}

bool has_persistent_phy(uint32_t index) {
  for (uint32_t phy = 0; phy < pal_device(index).NumPhys; phy++) {
    if (is_persistent_phy(expander_info(index), phy)) return true;
  }
  return false;
}

bool keeps_no_map(uint32_t index) {
  return pal_device(index).Flags & (device_fan_out_expander | device_no_routable_phys);
}

void check_routable_phys(uint32_t index, uint32_t partner) {
  PAL_EXP_INFO& block = expander_info(index);
  if (!has_persistent_phy(index)) {
    if (block.Flags & expander_in_fan_out_box) {
      pal_device(index).Flags |= device_no_routable_phys;
      return;
    }
    debug_printf(
        0, "Expander D%03u reports no Routable phys, all phys will be marked as persistent.\n",
        index);
    block.Flags |= expander_no_drive_phys;
  }
  if (partner == device_not_found) return;
  const bool has_none = block.Flags & expander_no_drive_phys;
  if (has_none == bool(expander_info(partner).Flags & expander_no_drive_phys)) return;
  log_error(
      "Expander D%03u reports %sroutable phys and mirror Expander D%03u reports %sroutable phys\n",
      index, has_none ? "no " : "", partner, has_none ? "" : "no ");
}

// Drives without a map may have settled where new indexes would come from.
void skip_present_drives(PAL_EXP_INFO& block) {
  for (uint32_t index = PALMGR.PersistentEntries; index < PALMGR.MgmtDevEndIndex; index++) {
    if (!pal_device(index).DevPresStatus) continue;
    PALMGR.PersistentEntries = index + 1;
    block.PersistentEntries_not_updated = 0;
  }
}

uint16_t take_new_index(PAL_EXP_INFO& block) {
  if (pal_discovery_done()) skip_present_drives(block);
  if (PALMGR.PersistentEntries >= PALMGR.MgmtDevEndIndex) {
    debug_printf(0, "Drive Indices overflow!!\n");
    return attached_nothing;
  }
  block.PersistentEntries_not_updated = 0;
  return PALMGR.PersistentEntries++;
}

void map_phys(uint32_t index, uint32_t partner, const failed_expander* record) {
  PAL_EXP_INFO& block = expander_info(index);
  uint32_t persistent_phys = 0;
  for (uint32_t phy = 0; phy < pal_device(index).NumPhys; phy++) {
    if (!is_persistent_phy(block, phy)) continue;
    uint16_t& drive = block.AssignedPhytoIndex[phy];
    if (partner != device_not_found) {
      drive = expander_info(partner).AssignedPhytoIndex[phy];
    } else if (record) {
      const bool in_order = record->Flags & failed_expander_indexes_in_order;
      drive = record->AssignedPhytoIndex[in_order ? persistent_phys : phy];
    } else {
      drive = take_new_index(block);
    }
    persistent_phys++;
    block.NumPersistEntries += drive != attached_nothing;
  }
}

}  // namespace

void PAL_MGR_AssignPersistentMap(uint32_t index) {
  PAL_EXP_INFO& block = expander_info(index);
  const failed_expander* const record = recall(index);
  const uint32_t partner = find_partner(index);
  block.PersistentEntries_not_updated = 1;
  block.NumPersistEntries = 0;
  std::ranges::fill(block.AssignedPhytoIndex, attached_nothing);
  if (!keeps_no_map(index) && !(PALMGR.Flags & manager_zoning_reported)) {
    check_routable_phys(index, partner);
  }
  if (!keeps_no_map(index)) map_phys(index, partner, record);
}

void PAL_API_SaveFailedExpanderInfo(uint32_t index) {
  stack_lock_guard lock;
  failed_expander* record = std::ranges::find_if_not(PAL_FEI, is_valid);
  if (record == std::end(PAL_FEI)) {
    record = std::ranges::min_element(PAL_FEI, {}, &failed_expander::UpdateCntr);
  }
  const PAL_EXP_INFO& block = expander_info(index);
  record->WWN = device_path(index, 0).WWN;
  record->BoxID = block.BoxID;
  record->DefaultBoxIndex = block.DefaultBoxIndex;
  memcpy(record->AssignedPhytoIndex, block.AssignedPhytoIndex, sizeof block.AssignedPhytoIndex);
  record->UpdateCntr = expanders_saved++;
  record->Flags = failed_expander_valid;
  if (block.Flags & expander_in_fan_out_box) record->Flags |= failed_expander_in_fan_out_box;
  if (block.Flags & expander_wrong_box_id) record->Flags |= failed_expander_wrong_box_id;
}
