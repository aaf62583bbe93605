#include "src/ris/commands/drive_order.h"

#include <algorithm>
#include <array>

#include "src/drive/common/drive_params.h"
#include "src/raid/common/geometry.h"
#include "src/ris/logical_cfg.h"

namespace {

constexpr uint32_t bucket_count = 17;  // the last one is for drives in no known box

using drive_order = std::array<uint16_t, MAX_BMIC_DRIVES>;

drive_order order_of(const logical_cfg& unit) {
  drive_order order = {};
  std::ranges::copy(unit.members(), order.begin());
  return order;
}

uint32_t bucket_of(uint16_t drive) {
  return std::min<uint32_t>(drive_params[drive].box_index, bucket_count - 1);
}

struct box_spread {
  uint32_t boxes = 0;
  uint32_t fewest_drives = 0;
};

// Box by box, those with fewer drives first.
box_spread group_by_box(logical_cfg& unit) {
  const drive_order before = order_of(unit);
  const uint32_t count = unit.physical_drive_count;
  uint32_t sizes[bucket_count] = {};
  for (const uint16_t drive : unit.members()) sizes[bucket_of(drive)]++;

  box_spread spread;
  uint16_t* next = unit.drive_map;
  for (uint32_t size = 1; size <= count; size++) {
    for (uint32_t bucket = 0; bucket < bucket_count; bucket++) {
      if (sizes[bucket] != size) continue;
      if (spread.boxes++ == 0) spread.fewest_drives = size;
      next = std::copy_if(before.begin(), before.begin() + count, next,
                          [bucket](uint16_t drive) { return bucket_of(drive) == bucket; });
    }
  }
  std::fill(next, unit.drive_map + MAX_BMIC_DRIVES, no_such_drive);
  return spread;
}

// Spreads the drives of each box over the groups, so that a lost box takes few drives from each.
// The unit can only survive that if the parity of all groups together replaces at least the
// smallest box. If it can't, the drives stay box by box, unless an average box has few drives.
void deal_to_parity_groups(logical_cfg& unit, box_spread spread) {
  const uint32_t groups = unit.num_parity_groups;
  const bool box_can_be_lost = unit.parity_drive_count * groups >= spread.fewest_drives;
  const bool boxes_are_small = groups >= 2 && unit.physical_drive_count / spread.boxes / 2 < groups;
  if (!box_can_be_lost && !boxes_are_small) return;
  const drive_order before = order_of(unit);
  for (uint32_t i = 0; i < groups * unit.drives_per_parity_group; i++) {
    unit.drive_map[i % groups * unit.drives_per_parity_group + i / groups] = before[i];
  }
}

void put_solid_state_first(logical_cfg& unit) {
  const drive_order before = order_of(unit);
  const auto end = before.begin() + unit.physical_drive_count;
  uint16_t* const rotating = std::copy_if(before.begin(), end, unit.drive_map, drive_is_ssd);
  std::remove_copy_if(before.begin(), end, rotating, drive_is_ssd);
}

}  // namespace

void reorder_drive_map(logical_cfg& unit) {
  if (unit.physical_drive_count == 0) return;
  const box_spread spread = group_by_box(unit);
  if (unit.data_distribution_mode == distribution_parity_groups) {
    deal_to_parity_groups(unit, spread);
  }
  if (is_mirror_level(unit.fault_tolerance_mode) && unit.more_unit_flags & unit_hybrid_mirror) {
    put_solid_state_first(unit);
  }
}
