// The rates of a drive's links, and their limits. Declared in drive_params.h.
#include <algorithm>
#include <cstring>

#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/resource/memory.h"
#include "src/resource/shram.h"

namespace {

constexpr uint32_t phys_in_entry = 2;

// The byte of which one half is the phy's limit, or null.
uint8_t* limit_byte(uint32_t drive, uint32_t phy) {
  if (drive >= MAX_BMIC_DRIVES) return nullptr;
  drive_params_entry& entry = drive_params[drive];
  if (phy < phys_in_entry) return &entry.max_link_rate;
  const uint32_t at = (phy - phys_in_entry) / 2;
  if (phy >= pal_device(drive).NumPhys || at >= entry.max_link_rate_bytes) return nullptr;
  return &entry.max_link_rate_ptr[at];
}

uint32_t limit_shift(uint32_t phy) { return phy % 2 * 4; }

uint32_t phy_count(const PAL_DEVICE_INFO& device) {
  return std::min<uint32_t>(device.NumPhys, device_phy_limit);
}

// 0 after an error.
uint8_t phy_rate_get_max_upstream_for_expander(uint32_t expander) {
  constexpr const char* name = "phy_rate_get_max_upstream_for_expander";
  const PAL_DEVICE_INFO& device = pal_device(expander);
  if (expander > last_management_device || device.ActivePath >= device_path_count) {
    log_error("%s: invalid input - expander_idx:%u, ActivePath:%u\n", name, expander,
              device.ActivePath);
    return 0;
  }
  const uint32_t parent = device_path(expander).ParentDevIndex;
  for (uint32_t phy = 0; phy < phy_count(device); phy++) {
    const uint8_t route = expander_info(expander).PhyRouteAttr[phy];
    const bool leads_up = route == route_subtractive || route == route_table ||
                          (route == route_direct && parent == attached_controller);
    if (device.PhytoIndex[phy] == parent && leads_up)
      return device.NegLinkRate[phy] & link_rate_mask;
  }
  log_error("%s: upward phy rate not found, expander_idx:%u, parent_idx:%u\n", name, expander,
            parent);
  return 0;
}

constexpr const char* intermediate_rate_name = "drive_get_intermediate_phy_rate";

uint8_t rate_of_backplane(uint32_t drive) {
  const uint32_t box = drive_params[drive].box_index;
  if (box >= box_count) return hw_board.max_sas_link_rate;
  if (sas_enclosure[box].present) return sas_enclosure[box].i2c_box_phy_rate;
  log_error("%s: D%03u's enclosure (%u) is not present.\n", intermediate_rate_name, drive, box);
  return 0;
}

bool is_part_of_controller(uint32_t device) {
  return device >= device_not_found ||
         (hw_board.number_of_onboard_expander && device == PALMGR.OECfg.DevIndex);
}

uint8_t lowest_rate_through_expanders(uint32_t drive) {
  constexpr uint32_t most_hops = 16;
  const PAL_DEVICE_PATH& path = device_path(drive);
  uint8_t lowest = hw_board.max_sas_link_rate;
  uint32_t expander = path.ParentDevIndex;
  for (uint32_t steps = 0; !is_part_of_controller(expander); steps++) {
    if (steps == std::min<uint32_t>(path.NumHops, most_hops)) {
      log_error("%s: D%03u, expander_idx:D%03u, NumHops=%u loop cnt=%u\n", intermediate_rate_name,
                drive, expander, path.NumHops, steps);
      return 0;
    }
    if (pal_device(expander).DevPresStatus != 1) {
      log_error("%s: D%03u, expander_idx:D%03u, DevPresStatus:%u\n", intermediate_rate_name, drive,
                expander, pal_device(expander).DevPresStatus);
      return 0;
    }
    const uint8_t rate = phy_rate_get_max_upstream_for_expander(expander);
    if (!rate) return 0;
    if (rate >= link_rate_1_5) lowest = std::min(lowest, rate);
    expander = device_path(expander).ParentDevIndex;
  }
  return lowest;
}

}  // namespace

uint8_t drive_get_phy_rate_limit(uint32_t drive, uint32_t phy) {
  const uint8_t* const limits = limit_byte(drive, phy);
  if (const uint8_t limit = limits ? *limits >> limit_shift(phy) & link_rate_mask : 0) return limit;
  if (drive >= device_not_found || phy >= phy_count(pal_device(drive))) return 0;
  return pal_device(drive).NegLinkRate[phy] & link_rate_mask;
}

void drive_set_phy_rate_limit(uint32_t drive, uint32_t phy, uint8_t rate) {
  uint8_t* const limits = limit_byte(drive, phy);
  if (!limits) return;
  const uint32_t shift = limit_shift(phy);
  *limits = static_cast<uint8_t>((*limits & ~(link_rate_mask << shift)) | (rate & link_rate_mask)
                                                                              << shift);
}

void drive_allocate_max_rates(uint32_t drive, uint32_t phys) {
  if (drive >= MAX_BMIC_DRIVES || phys <= phys_in_entry) return;
  drive_params_entry& entry = drive_params[drive];
  const uint32_t size = (phys - 1) / 2;
  if (size <= entry.max_link_rate_bytes) return;
  auto* const limits =
      static_cast<uint8_t*>(phys <= device_phy_limit ? SHRAM_Alloc_No_Wait(size) : nullptr);
  if (!limits) {
    log_error("%s: could not allocate max_link_rate_ptr\n", "drive_allocate_max_rates");
    return;
  }
  memset(limits, 0, size);
  if (entry.max_link_rate_ptr) {  // the device has more phys than it said before
    memcpy(limits, entry.max_link_rate_ptr, entry.max_link_rate_bytes);
    __mem_free(SHRAM, entry.max_link_rate_ptr);
  }
  entry.max_link_rate_ptr = limits;
  entry.max_link_rate_bytes = static_cast<uint8_t>(size);
}

uint8_t drive_get_link_rate(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return 0;
  if (drive_is_direct_attached(drive)) {
    const uint32_t phy = drive_first_ctlr_phy(drive);
    return phy < controller_phy_limit ? PALMGR.PhyNegLinkRate[phy] & link_rate_mask : 0;
  }
  const uint32_t parent = device_path(drive).ParentDevIndex;
  if (parent < PALMGR.MgmtDevEndIndex || parent >= device_not_found) return 0;
  const PAL_DEVICE_INFO& expander = pal_device(parent);
  for (uint32_t phy = 0; phy < phy_count(expander); phy++) {
    if (expander.PhytoIndex[phy] == drive) return expander.NegLinkRate[phy] & link_rate_mask;
  }
  return 0;
}

uint8_t drive_get_intermediate_phy_rate(uint32_t drive) {
  const uint32_t path = drive < device_count ? pal_device(drive).ActivePath : device_path_count;
  if (drive >= PALMGR.MaxDrivesOnCtlr || path >= device_path_count) {
    log_error("%s: invalid input - D%03u, ActivePath:%u\n", intermediate_rate_name, drive, path);
    return 0;
  }
  if (!drive_params[drive].drive_present) {
    log_error("%s: D%03u is not present.\n", intermediate_rate_name, drive);
    return 0;
  }
  return drive_is_direct_attached(drive) ? rate_of_backplane(drive)
                                         : lowest_rate_through_expanders(drive);
}
