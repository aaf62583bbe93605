// Mirrors: RAID 1, 1+0 and N-way. Copy k of column c is drive_map[c + k * primary_drive_count].
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;  // src/resource/preq.h

// The member whose copy serves a read. `member_offset` counts from offset_to_data.
uint16_t raid1_select_read_drive(uint32_t column, uint64_t member_offset, uint32_t count,
                                 const logical_cfg& unit);

// Puts a copy of the write behind it for each further copy of the column; may wait for the pools.
// With `ordered` each is its own sequence, and so pays one unlock. Returns the last of them.
preq_struct* raid1_clone_write_request(preq_struct& write, bool ordered, const logical_cfg& unit,
                                       uint32_t column);
