// Reads go to one copy, writes to all of them under a stripe lock.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/core/scatter_gather.h"
#include "src/raid/common/mirror/operations.h"
#include "src/raid/common/raid1.h"
#include "src/raid/common/striping.h"
#include "src/resource/memory.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

bool finish_read(const striped_request& io, const raid_stripe_map_entry& entry, preq_struct& read) {
  read.drive = raid1_select_read_drive(entry.column, entry.member_offset, entry.blocks, io.unit);
  raid_set_physical_buffer(read, entry, io.unit);
  return true;
}

bool finish_write(const striped_request& io, const raid_stripe_map_entry& entry,
                  preq_struct& write) {
  // The drive is not set here, but the list must be in place before the clones are made: they take
  // over the transfer they find in the write.
  raid_set_physical_buffer(write, entry, io.unit);
  raid1_clone_write_request(write, false, io.unit, entry.column);
  return true;
}

// All copies are written from one snapshot: they agree even if the host changes its buffer.
bool finish_buffered_write(const striped_request& io, const raid_stripe_map_entry& entry,
                           preq_struct& write) {
  xrram_node* node;
  // Each copy of the write holds this memory, hence one holder for each request of the entry.
  uint8_t* const data = take_buffer(io.request, entry.blocks, &node, io.requests_per_entry);
  const uint32_t other_columns = io.unit.blocks_per_row - io.unit.strip_size;
  uint32_t status = 0;
  // In the request, an entry's strips lie a row apart. With strips of 128 blocks and rows of 384,
  // an entry of 300 blocks at offset 0 whose first piece has 100 copies 100 from 0, 128 from 356
  // and 72 from 740. Then nothing is left, so the piece is 0 and the loop ends.
  for (uint32_t done = 0, from = entry.buffer_offset, piece = entry.first_piece_blocks; piece;) {
    status |= copy_sg_data(io.request, data + uint64_t{done} * block_size, piece * block_size,
                           from * block_size, copy_from_list);
    done += piece;
    from += piece + other_columns;
    piece = std::min<uint32_t>(entry.blocks - done, io.unit.strip_size);
  }
  use_buffer(write, data, node);
  raid1_clone_write_request(write, false, io.unit, entry.column);
  return status == 0;
}

// A short read of more than a row is split, so that each copy can serve a part of it.
uint32_t first_read_chunk(const logical_cfg& unit, uint32_t count) {
  if (count > first_chunk_limit) return first_chunk_limit;
  // Below the limit, 300 blocks on rows of 256 with two copies give a first chunk of 150. The
  // lower bound of 1 is for a count smaller than the number of copies.
  return count > unit.blocks_per_row ? std::max(count / copy_count(unit), 1u) : count;
}

void share_long_list(preq_struct& clone) {
  physical_transfer& transfer = clone.transfer;
  if (transfer.sg_count <= preq_sg_elements) return;
  // The clone points to the same long list as the request it was copied from, so it counts as one
  // more user. The platform's list is not shared: each clone gets its own.
  OS_atomic_increment(&transfer.sg_ptr->shares);
  transfer.PAL_sg_ptr = __mem_alloc(SHRAM, true, platform_sg_list_size(transfer.sg_count));
}

}  // namespace

void raid1_submit(lreq_struct& request, logical_cfg& unit) {
  if (request.command == BMIC_READ) {
    return submit_striped({.request = request,
                           .unit = unit,
                           .order = read_order(request),
                           .first_chunk = first_read_chunk(unit, request.block_count),
                           .requests_per_entry = 1,
                           .finish = finish_read});
  }
  const bool buffered = request.request_type & req_host_addresses &&
                        global_ris->ctlr.misc_cfg_flags & misc_cfg_buffer_mirror_writes;
  submit_striped({.request = request,
                  .unit = unit,
                  .order = order_for(request, stripe_order::hold_lock),
                  .first_chunk = std::min(request.block_count, first_chunk_limit),
                  .requests_per_entry = copy_count(unit),
                  .finish = buffered ? finish_buffered_write : finish_write});
}

preq_struct* raid1_clone_write_request(preq_struct& write, bool ordered, const logical_cfg& unit,
                                       uint32_t column) {
  preq_struct* last = &write;
  // Copies of a column lie primary_drive_count positions apart: with three data columns and nine
  // drives, column 1 is cloned to positions 4 and 7. The write itself keeps the drive it came
  // with.
  for (uint32_t position = column + unit.primary_drive_count; position < unit.physical_drive_count;
       position += unit.primary_drive_count) {
    preq_struct& clone = *preq_alloc();
    copy_physical(clone, *last);
    clone.drive = clone.actual_drive = unit.drive_map[position];
    clone.sequence = ordered ? &clone : nullptr;
    share_long_list(clone);
    last = last->next_request = &clone;
  }
  return last;
}
