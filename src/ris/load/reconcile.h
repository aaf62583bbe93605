// The steps of the load that bring the adopted image in line with the drives that are really there.
// They run in this order, under the stack lock.
#pragma once

#include <cstdint>
#include <span>

#include "src/pal/device_info.h"
#include "src/ris/load/drive_ris_data.h"

// What the steps of one load share.
struct config_load {
  std::span<drive_ris_data> drives;
  bool ris_update_needed = false;
  bool ris_load_aborted = false;  // nothing may be saved, and no spare put in
  uint32_t replaced_boxes = 0;    // a bit for each
  // The index under which the adopted image knows each drive, or no_such_drive.
  uint16_t index_in_image[MAX_BMIC_DRIVES] = {};
  // They hold what the adopted image says of them: they carry it, or an interrupted save has missed
  // them.
  uint32_t drives_with_its_data = 0;
  // They have a part of a unit which the adopted image lacks: nothing is written there.
  uint32_t drives_to_keep = 0;
  uint64_t merged_units = 0;  // whose records came from a copy that lost the vote
  uint64_t units_to_evaluate = 0;
};

// Keeps the numbers and drive indexes of configured boxes that are missing free for them.
void make_room_for_missing_boxes(config_load& load);
// Fills index_in_image and drives_with_its_data; changes nothing in the image.
void locate_drives_in_image(config_load& load, const ris_metadata& winner);
// Renumbers the image's drives to where they are now.
void follow_moved_drives(config_load& load);
// Takes over the units of copies that lost the vote, if all their members are there.
void merge_branched_units(config_load& load, const ris_metadata& winner);
void handle_spare_movement(config_load& load);
// Finds members that are gone, and new drives in their places.
void handle_missing_drives(config_load& load);
void fail_unfit_replacements(config_load& load);
// True when the image's table of boxes has changed.
bool update_box_table(const config_load& load);
