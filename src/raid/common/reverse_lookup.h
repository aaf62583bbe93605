// From a block of a drive to the unit that uses it.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h

struct drive_block_owner {
  logical_cfg* layout;  // null when no unit uses the block, and while it is being moved
  uint32_t unit_number;
  bool being_moved;  // by the transformation of that unit
};
drive_block_owner find_volume_by_drive_lba(uint32_t drive, uint64_t block);

void raid_reverse_lookup_print(uint32_t drive, uint64_t block);
// "test mapper": from unit to drives, and back.
void cli_test_mapper(uint32_t argc, char** argv);
