#include "src/raid/common/striping.h"

#include <algorithm>

#include "src/base/block.h"
#include "src/resource/memory.h"

namespace {

constexpr uint32_t column_chunk_limit = 1024;  // blocks
constexpr uint32_t small_rest = 16;            // blocks that aren't worth a chunk of their own

// How many blocks the next chunk takes. After its first chunk, a long request goes on in chunks as
// long as a row, unless rows are very long.
uint32_t next_chunk(const logical_cfg& unit, uint32_t total, uint32_t previous, uint32_t rest) {
  const uint32_t columns = unit.primary_drive_count;
  if (rest <= previous) return rest;
  if (total <= first_chunk_limit) return rest - previous <= columns * small_rest ? rest : previous;
  if (previous >= unit.blocks_per_row) return previous;
  const uint32_t row = std::min(rest, unit.blocks_per_row);
  const uint32_t limit = columns * column_chunk_limit;
  return row > limit + small_rest ? limit : row;
}

// The entries become one chain, which takes its turn for `range` as a whole.
void issue_entries(const striped_request& io, std::span<const raid_stripe_map_entry> entries,
                   unit_range range) {
  request_chain chain;
  bool has_data = true;
  for (const raid_stripe_map_entry& entry : entries) {
    preq_struct& physical = take_physical(io.request);
    address_physical(physical, io.request.command, io.unit.drive_map[entry.column],
                     io.unit.offset_to_data + entry.member_offset, entry.blocks);
    set_stripe_range(physical, range);
    has_data &= io.finish(io, entry, physical);
    chain.append(physical);
  }
  has_data ? start_chain(chain, io.order) : fail_chain(chain);
}

// A request within one strip is one range of one member.
void submit_within_strip(const striped_request& io, const stripe_location& start) {
  const uint32_t count = io.request.block_count;
  const raid_stripe_map_entry entry = {start.member_offset, start.column, count, 0, count};
  piece_counter(io.request).announce(io.requests_per_entry, count);
  issue_entries(io, {&entry, 1}, {io.request.block, count});
}

// Within one row each column's range is one range of the unit too, and waits only for that.
void issue_chunk(const striped_request& io, const raid_stripe_map& map, unit_range chunk) {
  if (!map.single_row) return issue_entries(io, map.used(), chunk);
  uint64_t block = chunk.start;
  for (const raid_stripe_map_entry& entry : map.used()) {
    issue_entries(io, {&entry, 1}, {block, entry.blocks});
    block += entry.blocks;
  }
}

}  // namespace

raid_stripe_map::raid_stripe_map(const logical_cfg& unit, uint64_t block, uint32_t count,
                                 uint32_t buffer_offset) {
  const uint32_t columns = unit.primary_drive_count;
  const uint32_t strip = unit.strip_size;
  const stripe_location start = raid_locate_block(unit, block);
  const uint32_t first = columns == 1 ? count : std::min(count, strip - start.strip_offset);
  entries[entry_count++] = {start.member_offset, start.column, first, buffer_offset, first};

  uint64_t row_start = start.member_offset - start.strip_offset;
  uint32_t column = start.column;
  for (uint32_t done = first, strips = 1; done < count; strips++) {
    const uint32_t piece = std::min(count - done, strip);
    if (++column == columns) {
      column = 0;
      row_start += strip;
      single_row = false;
    }
    if (strips < columns) {
      entries[entry_count++] = {row_start, column, piece, buffer_offset + done, piece};
    } else {
      entries[strips % columns].blocks += piece;
    }
    done += piece;
  }
}

void submit_striped(const striped_request& io) {
  const stripe_location start = raid_locate_block(io.unit, io.request.block);
  const uint32_t left_in_strip = io.unit.strip_size - start.strip_offset;
  if (io.request.block_count <= std::min(left_in_strip, io.first_chunk) &&
      io.request.next_part == 0) {
    return submit_within_strip(io, start);
  }
  // The request may be gone once its last chunk is issued.
  const uint64_t block = io.request.block;
  const uint32_t total = io.request.block_count;
  piece_counter pieces(io.request);
  uint32_t done = pieces.begin();
  for (uint32_t chunk = std::min(io.first_chunk, total - done);;) {
    const raid_stripe_map map(io.unit, block + done, chunk, done);
    pieces.announce(map.entry_count * io.requests_per_entry, done + chunk);
    issue_chunk(io, map, {block + done, chunk});
    if (pieces.complete()) return;
    done += chunk;
    chunk = next_chunk(io.unit, total, chunk, total - done);
  }
}

void raid_set_physical_buffer(preq_struct& physical, const raid_stripe_map_entry& entry,
                              const logical_cfg& unit) {
  if (entry.blocks == entry.first_piece_blocks) {
    return use_logical_list(physical, entry.buffer_offset);
  }
  const uint32_t strip_bytes = unit.strip_size * block_size;
  use_logical_list(physical, entry.buffer_offset,
                   {entry.first_piece_blocks * block_size, strip_bytes,
                    strip_bytes * (unit.primary_drive_count - 1)});
}

raid_drive_extents* alloc_drive_extents() {
  auto* extents =
      static_cast<raid_drive_extents*>(__mem_alloc(LPRAM, true, sizeof(raid_drive_extents)));
  *extents = {};
  return extents;
}

raid_drive_extents* raid_map_range(const logical_cfg& unit, uint64_t block, uint32_t count) {
  raid_drive_extents* const extents = alloc_drive_extents();
  const raid_stripe_map map(unit, block, count, 0);
  for (const raid_stripe_map_entry& entry : map.used()) {
    for (uint32_t position = entry.column; position < unit.physical_drive_count;
         position += unit.primary_drive_count) {
      const uint16_t drive = unit.drive_map[position];
      extents->block[drive] = unit.offset_to_data + entry.member_offset;
      extents->count[drive] = entry.blocks;
    }
  }
  return extents;
}

reverse_map_result raid_reverse_map(const logical_cfg& unit, uint32_t position,
                                    uint64_t member_block, uint64_t& unit_block) {
  unit_block = raid_member_lba_adjust(unit, position, member_block, 1).start;
  return reverse_map_result::data;
}
