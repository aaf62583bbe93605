#include "src/raid/common/geometry.h"

#include <algorithm>
#include <bit>

#include "src/tasks/runtime/lockup.h"

namespace {

// `parity_distribution_mode`
constexpr uint8_t parity_ascends = 0x01;       // else it descends from the last position
constexpr uint8_t data_follows_parity = 0x02;  // else the data keeps the members' order

constexpr uint32_t zone_bits = 4;  // sixteen zones
constexpr uint32_t last_zone = 15;
constexpr uint32_t first_unknown_level = 8;

uint32_t group_count(const logical_cfg& unit) {
  return std::max<uint32_t>(unit.num_parity_groups, 1);
}

uint32_t zone_shift(const logical_cfg& unit) {
  const auto width = static_cast<uint32_t>(std::bit_width(unit.blocks_on_volume));
  return std::max(width, zone_bits) - zone_bits;
}

}  // namespace

stripe_location raid_locate_block(const logical_cfg& unit, uint64_t block) {
  stripe_location location = {};
  location.row = block / unit.blocks_per_row;
  const auto in_row = static_cast<uint32_t>(block % unit.blocks_per_row);
  if (unit.num_parity_groups > 1) {
    location.group = static_cast<uint32_t>(location.row % unit.num_parity_groups);
    location.row /= unit.num_parity_groups;
  }
  location.column = in_row / unit.strip_size;
  location.strip_offset = in_row % unit.strip_size;
  location.member_offset = location.row * unit.strip_size + location.strip_offset;
  return location;
}

uint32_t get_parity_drive_index(const logical_cfg& unit, uint64_t row) {
  const uint32_t drives = unit.drives_per_parity_group;
  const uint32_t columns = unit.primary_drive_count;
  const uint64_t turn = unit.parity_shift_factor < 64 ? row >> unit.parity_shift_factor : 0;
  const bool ascends = unit.parity_distribution_mode & parity_ascends;
  const auto step = [turn](uint32_t period) { return static_cast<uint32_t>(turn % period); };
  switch (unit.fault_tolerance_mode) {
    case raid_4:
      return drives - 1;
    case raid_5:
      return ascends ? step(drives) : drives - 1 - step(drives);
    case raid_5_1:
      return ascends ? step(unit.physical_drive_count / 2)
                     : columns - step(unit.physical_drive_count / 2);
    case raid_6:
      return ascends ? step(drives) : drives - 1 - (step(drives) + drives - columns - 1) % drives;
    default:
      lock_up(LOCKUP_UNEXPECTED_PROGRAM_ERROR,
              {"get_parity_drive_index", "src/raid/common/parity", __LINE__});
  }
}

uint32_t raid5_data_member_index(const logical_cfg& unit, uint32_t column,
                                 uint32_t parity_position) {
  const uint32_t drives = unit.drives_per_parity_group;
  const uint32_t parity_strips = drives - unit.primary_drive_count;
  const uint32_t behind_parity = parity_position + parity_strips + column;
  if (unit.parity_distribution_mode & data_follows_parity) {
    return behind_parity < drives ? behind_parity : behind_parity - drives;
  }
  if (column >= parity_position) return column + parity_strips;
  const bool parity_wraps = parity_position + parity_strips > drives;
  return parity_wraps ? behind_parity - drives : column;
}

uint32_t raid_data_position(const logical_cfg& unit, const stripe_location& location) {
  if (!is_parity_level(unit.fault_tolerance_mode)) return location.column;
  const uint32_t parity = get_parity_drive_index(unit, location.row);
  return location.group * unit.drives_per_parity_group +
         raid5_data_member_index(unit, location.column, parity);
}

uint32_t raid_blocks_per_member_row(const logical_cfg& unit) {
  return unit.blocks_per_row * group_count(unit);
}

uint64_t raid_blocks_per_member(uint64_t unit_blocks, uint32_t data_drives, uint32_t strip_size) {
  const uint64_t row = uint64_t{data_drives} * strip_size;
  return unit_blocks / row * strip_size + std::min<uint64_t>(unit_blocks % row, strip_size);
}

uint64_t raid_drive_lba_to_row_lba(uint64_t member_block, const logical_cfg& unit) {
  if (member_block < unit.offset_to_data) return no_unit_block;
  const uint64_t row = (member_block - unit.offset_to_data) / unit.strip_size;
  return row * raid_blocks_per_member_row(unit);
}

unit_range raid_member_lba_adjust(const logical_cfg& unit, uint32_t position, uint64_t member_block,
                                  uint32_t count) {
  const uint64_t offset = member_block - unit.offset_to_data;
  const uint32_t column = position % unit.primary_drive_count;
  if (unit.data_distribution_mode == distribution_direct) {
    return {column * unit.blocks_per_drive + offset, count};
  }
  const bool parity = is_parity_level(unit.fault_tolerance_mode);
  const auto in_strip = static_cast<uint32_t>(offset % unit.strip_size);
  const uint32_t further_rows = (in_strip + count - 1) / unit.strip_size;
  uint64_t start = raid_drive_lba_to_row_lba(member_block, unit);
  if (!parity && further_rows == 0) return {start + column * unit.strip_size + in_strip, count};
  if (parity && unit.num_parity_groups > 1) {
    start += uint64_t{position / unit.drives_per_parity_group} * unit.blocks_per_row;
  }
  return {start, unit.blocks_per_row * (further_rows * group_count(unit) + 1)};
}

uint16_t raid_region_mask(const logical_cfg& unit, uint64_t block, uint64_t block_count) {
  const uint32_t shift = zone_shift(unit);
  const uint64_t first = block >> shift;
  const uint64_t last = std::min<uint64_t>((block + block_count - 1) >> shift, last_zone);
  if (block_count == 0 || first > last) return 0;
  return static_cast<uint16_t>((2u << last) - (1u << first));
}

uint64_t raid_region_blocks(const logical_cfg& unit) { return uint64_t{1} << zone_shift(unit); }

uint32_t raid_full_stripe_blocks(uint32_t level, uint32_t blocks_per_row, uint32_t drives_per_group,
                                 uint32_t data_drives, uint32_t strip_size) {
  if (level >= first_unknown_level) return UINT32_MAX;
  if (!is_parity_level(level)) return 0;
  return blocks_per_row + (drives_per_group - data_drives) * strip_size;
}
