#include "tests/support/test_image.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/tasks/io_path.h"

namespace {

uint8_t data_drives(raid_level level, size_t members, uint8_t copies) {
  if (level == raid_0) return static_cast<uint8_t>(members);
  if (level == raid_mirror || level == raid_n_way_mirror)
    return static_cast<uint8_t>(members / copies);
  return static_cast<uint8_t>(members - 1);
}

}  // namespace

TestImage::TestImage() : image_(std::make_unique<ris_metadata>()) {
  std::ranges::copy(ris_signature, image_->header.header.signature);
  image_->header.header.version = ris_version;
  image_->header.offset_to_crc = sizeof(ris_drive_header);
  std::iota(std::begin(image_->disk.global_spare_map), std::end(image_->disk.global_spare_map), 0);
  for (ris_logical& entry : image_->array.logical) {
    entry.cfg.volume_state = volume_UNUSED;
    entry.logical_old_cfg_index = no_old_cfg;
  }
  for (logical_cfg& old : image_->array.logical_old_cfg) old.volume_state = volume_UNUSED;
  IoPathVars.connectors_all_raid = 1;
  ris_set_live_image(image_.get());
}

TestImage::~TestImage() { ris_set_live_image(nullptr); }

logical_cfg& TestImage::add_unit(uint32_t number, raid_level level,
                                 const std::vector<uint16_t>& members,
                                 const test_unit_options& options) {
  logical_cfg& unit = image_->array.logical[number].cfg;
  unit = {};
  unit.fault_tolerance_mode = level;
  unit.data_distribution_mode = distribution_striped;
  unit.physical_drive_count = unit.drives_per_parity_group = static_cast<uint8_t>(members.size());
  unit.primary_drive_count = data_drives(level, members.size(), options.copies);
  unit.parity_drive_count = unit.physical_drive_count - unit.primary_drive_count;
  unit.num_parity_groups = 1;
  if (level == raid_mirror || level == raid_n_way_mirror) unit.raid1 = options.copies;
  std::ranges::fill(unit.drive_map, no_such_drive);
  std::ranges::copy(members, unit.drive_map);
  for (const uint16_t spare : options.spares) map_add(unit.spare_assignment_map, spare);
  if (!options.spares.empty()) unit.spare_status = spare_assigned;

  unit.strip_size = options.strip;
  unit.parity_shift_factor = static_cast<uint8_t>(std::countr_zero(options.strip));
  unit.blocks_per_row = options.strip * unit.primary_drive_count;
  unit.offset_to_data = options.offset;
  unit.blocks_per_drive = options.blocks_per_drive;
  unit.blocks_on_volume = options.blocks_per_drive * unit.primary_drive_count;

  ris_array& array = image_->array;
  ++array.logical_drive_count;
  array.last_unit_in_use = std::max(array.last_unit_in_use, static_cast<uint8_t>(number));
  ris_group_arrays();
  return unit;
}
