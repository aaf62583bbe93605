#include "src/raid/common/mirror/operations.h"

#include "src/raid/common/striping.h"

namespace {

uint32_t raid1_check_sub_operations(const logical_cfg& unit, uint32_t* buffers) {
  if (buffers) *buffers = 3;  // two copies and their XOR
  return (copy_count(unit) - 1) * unit.primary_drive_count;
}

}  // namespace

constexpr raid_methods raid1_methods = {
    .map_range = raid_map_range,
    .submit = raid1_submit,
    .volume_status = raid1_volume_status,
    .recover_read = raid1_recover_read,
    .regenerate_sector = raid1_regenerate_sector,
    .choose_rebuild_drives = raid1_choose_rebuild_drives,
    .rebuild_step = raid1_rebuild_step,
    .check_range = raid1_check_range,
    .drive_loss_tolerated = raid1_drive_loss_tolerated,
    .reverse_map = raid_reverse_map,
    .check_sub_operations = raid1_check_sub_operations,
    .has_redundancy = [] { return true; },
};
