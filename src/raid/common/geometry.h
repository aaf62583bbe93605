// Where a unit's blocks lie. Pure functions of the unit's record, which the levels, the bypass, the
// rebuild and the layout map share. A "position" is an index into the unit's drive_map.
#pragma once

#include <cstdint>
#include <iterator>

#include "src/ris/logical_cfg.h"

// What a level is, whether or not this build has an engine for it.
struct level_facts {
  uint8_t parity_strips;  // of each row
  bool mirrored;          // every block, or every row, is there twice or more
  uint8_t fewest_drives;
  raid_level one_copy;  // the level of a single copy; of any other level, itself
};
inline constexpr level_facts level_table[] = {
    {0, false, 1, raid_0},  // raid_0
    {1, false, 3, raid_4},  // raid_4
    {0, true, 2, raid_0},   // raid_mirror
    {1, false, 3, raid_5},  // raid_5
    {1, true, 6, raid_5},   // raid_5_1
    {2, false, 4, raid_6},  // raid_6
    {0, true, 3, raid_0},   // raid_n_way_mirror
};
constexpr level_facts facts_of(uint32_t level) {
  return level < std::size(level_table) ? level_table[level] : level_facts{};
}
constexpr bool is_parity_level(uint32_t level) { return facts_of(level).parity_strips != 0; }
constexpr bool is_mirror_level(uint32_t level) {
  return facts_of(level).mirrored && !is_parity_level(level);
}

// The place of one block of a striped unit, before any parity is rotated in.
struct stripe_location {
  uint64_t row;            // counted within its parity group
  uint64_t member_offset;  // from offset_to_data; the same on every member of the row
  uint32_t group;
  uint32_t column;  // of the data; for RAID 0 and the first copy of a mirror also the position
  uint32_t strip_offset;
};
stripe_location raid_locate_block(const logical_cfg& unit, uint64_t block);

// The position, within its group, of the row's first parity strip. Locks up for a level without.
uint32_t get_parity_drive_index(const logical_cfg& unit, uint64_t row);
// The position, within its group, of a data column, in a row whose parity is at that position.
uint32_t raid5_data_member_index(const logical_cfg& unit, uint32_t column,
                                 uint32_t parity_position);
// The position of the member that holds the block, at any striped level; of a mirror's first copy.
uint32_t raid_data_position(const logical_cfg& unit, const stripe_location& location);

// The unit's blocks at the same strip of all members: a row of every parity group.
uint32_t raid_blocks_per_member_row(const logical_cfg& unit);

constexpr uint64_t no_unit_block = UINT64_MAX;
// The first unit block of the member block's row; no_unit_block in front of the unit's data.
uint64_t raid_drive_lba_to_row_lba(uint64_t member_block, const logical_cfg& unit);

struct unit_range {
  uint64_t start;
  uint32_t length;
};
// The range to lock so that no write reaches these blocks of the member at `position`. For a single
// block of a unit without parity it is just that block: raid_reverse_map relies on it.
unit_range raid_member_lba_adjust(const logical_cfg& unit, uint32_t position, uint64_t member_block,
                                  uint32_t count);

// The sixteenths of the unit that the range touches, a bit for each.
uint16_t raid_region_mask(const logical_cfg& unit, uint64_t block, uint64_t block_count);

// The blocks in one such sixteenth: a power of two, so the unit may end before the last of them.
uint64_t raid_region_blocks(const logical_cfg& unit);

// The blocks that so many unit blocks take up on each member; the last row may be a short one.
uint64_t raid_blocks_per_member(uint64_t unit_blocks, uint32_t data_drives, uint32_t strip_size);

// Blocks of a row with its parity strips; 0 for a level without parity, all ones for unknown ones.
uint32_t raid_full_stripe_blocks(uint32_t level, uint32_t blocks_per_row, uint32_t drives_per_group,
                                 uint32_t data_drives, uint32_t strip_size);
