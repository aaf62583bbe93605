// The steps of the load that bring the adopted image in line with the drives that are really there.
// They run in this order, under the stack lock.
#pragma once

#include <cstdint>
#include <span>

#include "src/pal/device_info.h"
#include "src/ris/load/drive_ris_data.h"

// What a drive is to the adopted image.
enum class drive_standing : uint8_t {
  free,          // it may be overwritten
  holds_data,    // it holds what the image says of it
  brings_units,  // it has data only of units that this load takes over, or back into service
  to_keep,       // it may have data that no other drive has
};

// What the steps of one load share.
struct config_load {
  std::span<drive_ris_data> drives;
  bool ris_update_needed = false;
  bool ris_load_aborted = false;  // nothing may be saved, and no spare put in
  uint32_t replaced_boxes = 0;    // a bit for each
  // The index that each drive had in the image before follow_moved_drives, or no_such_drive.
  uint16_t index_in_image[MAX_BMIC_DRIVES] = {};
  drive_standing standing[MAX_BMIC_DRIVES] = {};
  uint64_t merged_units = 0;  // those that this load takes over, or back into service
  uint32_t latest_save = 0;   // of copies that lost the vote: the next save must count as later
  uint64_t units_to_evaluate = 0;

  bool holds_data(uint32_t drive) const { return standing[drive] == drive_standing::holds_data; }
  // The image's, or those that it has brought along.
  bool has_units_data(uint32_t drive) const {
    return holds_data(drive) || standing[drive] == drive_standing::brings_units;
  }
};

// Keeps the numbers and drive indexes of configured boxes that are missing free for them.
void make_room_for_missing_boxes(config_load& load, const ris_metadata& winner);
// Fills index_in_image, and finds the drives that hold the image's data; changes nothing in it.
void locate_drives_in_image(config_load& load, const ris_metadata& winner);
// Renumbers the image's drives to where they are now.
void follow_moved_drives(config_load& load);
// Takes over the units of copies that lost the vote, if all their members are there, and has failed
// units served again whose newest data has come back.
void merge_branched_units(config_load& load, const ris_metadata& winner);
void handle_spare_movement(config_load& load);
// Finds members that are gone, and new drives in their places.
void handle_missing_drives(config_load& load);
void fail_unfit_replacements(config_load& load);
// True when the image's table of boxes has changed.
bool update_box_table(const config_load& load);
