// The list of a physical request, made from that of its logical request.
#include <algorithm>

#include "src/core/scatter_gather.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/tasks/runtime/lockup.h"

void* bit_bucket_buffer;
uint8_t host_bit_bucket_write_seen;

namespace {

constexpr lockup_place list_too_short = {"build_sg", "scatter_gather", 537};
constexpr lockup_place second_chain = {"build_sg_chain", "scatter_gather", 398};

// What stays the same while one list is built.
struct sg_walk {
  const scatter_gather_element* end;  // of the logical list
  uint32_t strip_length;
  uint32_t skip;
  bool bus_addresses;
};

// Moves the cursor to the next stretch of data that lies within one element and one strip. At the
// list's end there is none.
void sg_cursor_advance(sg_cursor& cursor, const sg_walk& walk) {
  if (walk.skip != 0 && cursor.strip_left == 0) {
    cursor.offset += walk.skip;
    cursor.strip_left = walk.strip_length;
  }
  while (cursor.entry != walk.end && cursor.offset >= cursor.entry->length) {
    cursor.offset -= cursor.entry++->length;
  }
  if (cursor.entry == walk.end) return;

  const uint64_t address = cursor.entry->address;
  uint32_t piece = std::min(cursor.entry->length - cursor.offset, cursor.left);
  if (walk.skip != 0) {
    piece = std::min(piece, cursor.strip_left);
    cursor.strip_left -= piece;
  }
  cursor.piece_address = address == sg_no_memory ? address : address + cursor.offset;
  cursor.piece_left = piece;
  cursor.offset += piece;
  cursor.left -= piece;
}

// The bit bucket's address is of the same kind as all others, so `host_sg_flags` holds for it too.
scatter_gather_element sg_current_segment(sg_cursor& cursor, const sg_walk& walk) {
  scatter_gather_element segment = {cursor.piece_address, cursor.piece_left, 0};
  if (segment.address == sg_no_memory) {
    segment.address = walk.bus_addresses ? OS_virt_to_phys(bit_bucket_buffer)
                                         : reinterpret_cast<uint64_t>(bit_bucket_buffer);
    segment.length = std::min(cursor.piece_left, bit_bucket_size);
  }
  cursor.piece_left -= segment.length;
  return segment;
}

bool at_end(const sg_cursor& cursor) { return cursor.left == 0 && cursor.piece_left == 0; }

scatter_gather_element sg_next_segment(const preq_struct& request, sg_cursor& cursor,
                                       const sg_walk& walk) {
  if (cursor.piece_left == 0) sg_cursor_advance(cursor, walk);
  if (cursor.piece_left == 0) {
    preq_print("", request);
    lock_up(LOCKUP_SG_BAD_ELEMENT, list_too_short);
  }
  return sg_current_segment(cursor, walk);
}

// Most requests take all of a list with one element.
bool is_whole_element(const logical_transfer& source, const physical_transfer& wanted) {
  return source.sg_count == 1 && wanted.sg_offset == 0 &&
         source.sg[0].length == wanted.bytes_to_transfer && source.sg[0].address != sg_no_memory;
}

// Makes room for all the elements that are still to come.
scatter_gather_element* build_sg_chain(preq_struct& request, const sg_walk& walk) {
  physical_transfer& transfer = request.transfer;
  require(!transfer.sg_ptr && !transfer.PAL_sg_ptr, LOCKUP_SG_BAD_ELEMENT, second_chain);
  uint32_t count = 0;
  for (sg_cursor ahead = transfer.p; !at_end(ahead); count++) sg_next_segment(request, ahead, walk);

  transfer.PAL_sg_ptr = __mem_alloc(SHRAM, true, platform_sg_list_size(preq_sg_elements + count));
  transfer.sg_ptr = static_cast<shared_sg_list*>(
      __mem_alloc(LPRAM, true, sizeof(shared_sg_list) + count * sizeof(scatter_gather_element)));
  transfer.sg_ptr->shares = 0;
  return transfer.sg_ptr->elements;
}

}  // namespace

void build_sg(preq_struct& request, uint32_t first_piece, uint32_t strip_length, uint32_t skip) {
  physical_transfer& transfer = request.transfer;
  const logical_transfer& source = request.logical->transfer;
  if (skip == 0 && is_whole_element(source, transfer)) {
    transfer.sg[0] = {source.sg[0].address, source.sg[0].length, 0};
    transfer.sg_count = 1;
    return;
  }
  const sg_walk walk = {.end = source.sg + source.sg_count,
                        .strip_length = strip_length,
                        .skip = skip,
                        .bus_addresses = transfer.host_sg_flags != 0};
  transfer.p = {.entry = source.sg,
                .offset = transfer.sg_offset,
                .strip_left = first_piece,
                .left = transfer.bytes_to_transfer};

  scatter_gather_element* next = transfer.sg;
  uint32_t count = 0;
  for (; !at_end(transfer.p); count++) {
    if (count == preq_sg_elements) next = build_sg_chain(request, walk);
    *next++ = sg_next_segment(request, transfer.p, walk);
  }
  transfer.sg_count = count;
}

uint32_t platform_sg_list_size(uint32_t sg_count) {
  constexpr uint32_t header_size = 32;
  return (sg_count - preq_sg_elements) * sizeof(scatter_gather_element) + header_size;
}
