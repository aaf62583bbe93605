// How a box's IO modules reach its drives. Declared in ses_boxes.h and sep_setup.h.
#include <algorithm>
#include <bit>
#include <iterator>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/expanders.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_setup.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/devices/expanders.h"

namespace {

uint32_t first_path_of(uint32_t device) {
  const uint32_t path = std::countr_zero(pal_device(device).PathPresentMap);
  return std::min(path, device_path_count);
}

uint32_t hops_on(uint32_t expander, uint32_t path) {
  return pal_device(expander).Path[path].NumHops;
}

bool is_attached_to(uint32_t device, uint32_t expander) {
  const PAL_DEVICE_INFO& info = pal_device(expander);
  const uint32_t phys = std::min<uint32_t>(info.NumPhys, device_phy_limit);
  return std::count(info.PhytoIndex, info.PhytoIndex + phys, device) != 0;
}

// The one next to the controller.
uint32_t first_expander_of(const SAS_ENCLOSURE_DATA& box, uint32_t expander) {
  for (const uint32_t other : box.expanders()) {
    if (!is_attached_to(expander, other)) continue;
    const uint32_t path = first_path_of(expander);
    if (path == device_path_count) {
      debug_printf(0, "\npath too large, cur_index=D%03u, PathPresentMap=0x%x, phy=%u\n\n",
                   expander, pal_device(expander).PathPresentMap, lowest_parent_phy(expander));
      break;
    }
    if (hops_on(other, path) < hops_on(expander, path)) expander = other;
  }
  return expander;
}

// Outwards from the controller.
void list_expanders_behind(const SAS_ENCLOSURE_DATA& box, io_module_record& module) {
  uint16_t* const list = module.module_exp_dev_index;
  uint32_t count = 1;
  for (uint32_t i = 0; i < count; i++) {
    const uint32_t path = first_path_of(list[i]);
    if (path == device_path_count) {
      debug_printf(0, "\npath too large\n\n");
      continue;
    }
    for (const uint16_t other : box.expanders()) {
      if (count == std::size(module.module_exp_dev_index)) return;
      if (std::count(list, list + count, other) || !is_attached_to(other, list[i]) ||
          hops_on(other, path) <= hops_on(list[i], path))
        continue;
      list[count++] = other;
    }
  }
}

void encl_ses_build_expander_path(uint32_t index) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t number = 0; number < io_modules_per_box; number++) {
    if (!(box.io_module_present_map >> number & 1)) continue;
    io_module_record& module = box.io_module[number];
    std::ranges::fill(module.module_exp_dev_index, 0);
    if (!is_expander(module.parent_dev_index)) continue;
    module.module_exp_dev_index[0] =
        static_cast<uint16_t>(first_expander_of(box, module.parent_dev_index));
    list_expanders_behind(box, module);
  }
}

// The drive indexes that an expander has for its bays.
struct drive_range {
  uint32_t first = MAX_BMIC_DRIVES;
  uint32_t phy = 0;
  uint32_t count = 0;
};

drive_range range_of(uint32_t expander) {
  if (pal_device(expander).DevPresStatus != 1) return {};
  const PAL_EXP_INFO& info = expander_info(expander);
  for (uint32_t phy = 0; info.NumPersistEntries && phy < device_phy_limit; phy++) {
    if (info.AssignedPhytoIndex[phy] < drive_index_end())
      return {info.AssignedPhytoIndex[phy], phy, info.NumPersistEntries};
  }
  return {};
}

// All bays of such a box hang on one module, and their indexes follow each other.
drive_range range_of_fan_out_box(const SAS_ENCLOSURE_DATA& box) {
  drive_range whole;
  if (box.active_io_module >= no_io_module) return whole;
  for (const uint16_t expander : box.io_module[box.active_io_module].module_exp_dev_index) {
    const drive_range part = expander ? range_of(expander) : drive_range{};
    if (part.count == 0) continue;
    if (whole.count == 0) {
      whole = part;
    } else if (part.first == whole.first + whole.count) {
      whole.count += part.count;
    } else if (part.first + part.count == whole.first) {
      whole = {part.first, part.phy, whole.count + part.count};
    } else {
      return {};
    }
  }
  return whole;
}

// Two expanders that lead to the same bays count once.
drive_range range_of_usual_box(const SAS_ENCLOSURE_DATA& box) {
  drive_range whole;
  uint32_t counted = 0;  // a bit for each expander
  for (const uint16_t expander : box.expanders()) {
    const drive_range part = range_of(expander);
    if (part.count == 0) continue;
    if (part.first < whole.first) whole = {part.first, part.phy, whole.count};
    const uint32_t partner = find_expander_in_same_box(expander);
    if (partner >= device_not_found || !(counted >> partner & 1)) whole.count += part.count;
    counted |= 1u << expander;
  }
  return whole;
}

}  // namespace

void encl_compute_box_drive_range(uint32_t index) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.present) return;
  const auto expanders = box.expanders();
  const bool fans_out = std::any_of(expanders.begin(), expanders.end(), [](uint32_t expander) {
    return pal_device(expander).DevPresStatus == 1 &&
           expander_info(expander).Flags & expander_in_fan_out_box;
  });
  const drive_range range = fans_out ? range_of_fan_out_box(box) : range_of_usual_box(box);
  box.num_drive_entries = static_cast<uint8_t>(std::min<uint32_t>(range.count, UINT8_MAX));
  box.starting_drive_index = static_cast<uint8_t>(range.count ? range.first : 0);
  box.starting_drive_phy_index = static_cast<uint8_t>(range.phy);
}

void encl_ses_map_box(uint32_t index) {
  stack_lock_guard lock;
  encl_ses_build_expander_path(index);
  encl_update_drive_bay_info(index);
  encl_compute_box_drive_range(index);
}
