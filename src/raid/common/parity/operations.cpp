/*
 * Translates between the blocks of a RAID 5 unit and those of its member drives, and ties the
 * folder's functions together in one constant method table. The forward map cuts a range at strip
 * ends and gathers what it touches on each drive, parity included; the reverse map starts from a
 * drive position and tells data from parity. Both take the parity's place from
 * get_parity_drive_index, so a change of layout has to reach both.
 */
#include "src/raid/common/parity/operations.h"

#include <algorithm>

#include "src/raid/common/striping.h"

namespace {

raid_drive_extents* raid5_map_range(const logical_cfg& unit, uint64_t block, uint32_t count) {
  raid_drive_extents* const extents = alloc_drive_extents();
  for (uint32_t done = 0, piece; done < count; done += piece) {
    const stripe_location at = raid_locate_block(unit, block + done);
    const uint64_t member_block = unit.offset_to_data + at.member_offset;
    piece = std::min(count - done, unit.strip_size - at.strip_offset);

    const uint16_t data = unit.drive_map[raid_data_position(unit, at)];
    if (extents->count[data] == 0) extents->block[data] = member_block;
    extents->count[data] += piece;

    const uint16_t parity = unit.drive_map[at.group * unit.drives_per_parity_group +
                                           get_parity_drive_index(unit, at.row)];
    // A second piece in a row starts at another strip offset, so the parity extent grows to the
    // whole strip. With strips of 128, blocks 100 to 149 touch parity blocks 100 to 127 and 0 to
    // 21, recorded as 0 to 127.
    const bool touched = extents->count[parity] != 0;
    extents->block[parity] = touched ? member_block - at.strip_offset : member_block;
    extents->count[parity] = touched ? unit.strip_size : piece;
  }
  return extents;
}

reverse_map_result raid5_reverse_map(const logical_cfg& unit, uint32_t position,
                                     uint64_t member_block, uint64_t& unit_block) {
  if (position >= unit.physical_drive_count || member_block < unit.offset_to_data) {
    return reverse_map_result::unmapped;
  }
  const uint64_t offset = member_block - unit.offset_to_data;
  const uint32_t group = position / unit.drives_per_parity_group;
  const uint32_t in_group = position % unit.drives_per_parity_group;
  const uint32_t parity = get_parity_drive_index(unit, offset / unit.strip_size);
  unit_block = raid_drive_lba_to_row_lba(member_block, unit);
  for (uint32_t column = 0; column < unit.primary_drive_count; column++) {
    if (raid5_data_member_index(unit, column, parity) != in_group) continue;
    unit_block += group * unit.blocks_per_row + column * unit.strip_size + offset % unit.strip_size;
    // The last row may reach past the end of the unit; such blocks belong to no unit address.
    return unit_block < unit.blocks_on_volume ? reverse_map_result::data
                                              : reverse_map_result::unmapped;
  }
  // No data column sits at this position, so it holds the row's parity.
  return reverse_map_result::p_parity;
}

uint32_t raid5_check_sub_operations(const logical_cfg& unit, uint32_t* buffers) {
  if (buffers) *buffers = unit.drives_per_parity_group + 1u;
  return unit.num_parity_groups;
}

}  // namespace

constexpr raid_methods raid5_methods = {
    .map_range = raid5_map_range,
    .submit = raid5_submit,
    .volume_status = raid5_volume_status,
    .recover_read = raid5_recover_read,
    .regenerate_sector = regen_sector_parity,
    .choose_rebuild_drives = raid5_choose_rebuild_drives,
    .rebuild_step = raid5_rebuild_step,
    .check_range = raid5_check_range,
    .drive_loss_tolerated = raid5_drive_loss_tolerated,
    .reverse_map = raid5_reverse_map,
    .check_sub_operations = raid5_check_sub_operations,
    .has_redundancy = [] { return true; },
};
