// Striping without parity, as RAID 0 and the mirrors do it: a request is cut into chunks, and each
// chunk into one contiguous range for every data column that it touches.
#pragma once

#include <cstdint>

#include "src/raid/common/pieces.h"
#include "src/raid/common/raid_methods.h"

struct raid_stripe_map_entry {
  uint64_t member_offset;  // from offset_to_data
  uint32_t column;
  uint32_t blocks;
  uint32_t buffer_offset;       // of its first block in the request's data, in blocks
  uint32_t first_piece_blocks;  // these lie together there; the rest follows strip by strip
};

struct raid_stripe_map {
  raid_stripe_map(const logical_cfg& unit, uint64_t block, uint32_t count, uint32_t buffer_offset);
  std::span<const raid_stripe_map_entry> used() const { return {entries, entry_count}; }

  uint32_t entry_count = 0;
  bool single_row = true;
  raid_stripe_map_entry entries[MAX_BMIC_DRIVES];
};

constexpr uint32_t first_chunk_limit = 256;  // blocks

struct striped_request {
  lreq_struct& request;
  const logical_cfg& unit;
  stripe_order order;
  uint32_t first_chunk;
  uint32_t requests_per_entry;
  // Gets a request addressed to the column's first copy, gives it its data, and may redirect it or
  // chain copies to it. False: the data could not be had.
  bool (*finish)(const striped_request& io, const raid_stripe_map_entry& entry,
                 preq_struct& physical);
};
void submit_striped(const striped_request& io);

// Points the request at the entry's strips in the logical request's list.
void raid_set_physical_buffer(preq_struct& physical, const raid_stripe_map_entry& entry,
                              const logical_cfg& unit);

raid_drive_extents* alloc_drive_extents();
raid_drive_extents* raid_map_range(const logical_cfg& unit, uint64_t block, uint32_t count);
reverse_map_result raid_reverse_map(const logical_cfg& unit, uint32_t position,
                                    uint64_t member_block, uint64_t& unit_block);
