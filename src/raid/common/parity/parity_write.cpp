// Writes that make new parity. The parity buffer starts as the XOR of the new data; reads then XOR
// into it either the rest of the row (reconstruction) or the old data and the old parity
// (read-modify-write). When the last read is in, data and parity go out. One lock on the row covers
// all of it.
#include <algorithm>

#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/core/scatter_gather.h"
#include "src/raid/common/parity/piece.h"

namespace {

// Blocks [begin, end) of a strip.
struct strip_part {
  uint32_t begin;
  uint32_t end;
  uint32_t size() const { return end - begin; }
};

// The unit may end within its last row.
bool writes_whole_row(const raid5_piece& piece) {
  const uint64_t left = piece.unit.blocks_on_volume - piece.block;
  return piece.offset_in_row() == 0 &&
         piece.remaining >= std::min<uint64_t>(piece.unit.blocks_per_row, left);
}

bool modifies_old_parity(const raid5_piece& piece) {
  const uint32_t threshold = piece.plan.rmw_threshold;
  // The old parity may be wrong after a power cut, and such a write is to mend it.
  if (writes_whole_row(piece)) return false;
  if (threshold == 0 || !raid5_member_serves(piece.unit, piece.data_drive(piece.column)) ||
      !raid5_member_serves(piece.unit, piece.parity_drive)) {
    return false;
  }
  // What the request has already written to this row counts too.
  const uint32_t first_in_row =
      piece.offset_in_row() - std::min(piece.buffer_offset, piece.offset_in_row());
  return piece.remaining <= threshold || piece.unit.blocks_per_row - first_in_row <= threshold;
}

// True: one operation on whole strips writes all that the request has for this row. Else each strip
// gets an operation of its own, on just the blocks that are written.
bool takes_rest_of_row(const raid5_piece& piece) {
  const logical_cfg& unit = piece.unit;
  const uint32_t end = piece.strip_offset + piece.remaining;
  if (end <= unit.strip_size || piece.remaining < unit.strip_size / 4 ||
      piece.column + 1 == unit.primary_drive_count) {
    return false;
  }
  // The unwritten part of a lost strip would have to be regenerated first.
  const bool touches_lost_strip = !raid5_member_serves(unit, piece.data_drive(piece.column)) ||
                                  !raid5_member_serves(unit, piece.data_drive(piece.column + 1));
  const bool fills_row = piece.strip_offset == 0 && piece.remaining >= unit.blocks_per_row;
  return !touches_lost_strip || piece.plan.request.request_type & req_own_stripe_locks ||
         end > 2u * unit.strip_size || fills_row;
}

class parity_write {
 public:
  explicit parity_write(const raid5_piece& piece)
      : piece_(piece),
        request_(piece.plan.request),
        columns_(piece.unit.primary_drive_count),
        modifies_(modifies_old_parity(piece)),
        // The host's own lists cannot be XORed from, and may change under the drive's hands.
        from_list_(request_.request_type & req_partial_write &&
                   !(request_.request_type & req_host_addresses)) {
    if (takes_rest_of_row(piece)) {
      blocks_ = piece.blocks_in_row();
      range_ = {0, piece.unit.strip_size};
    } else {
      blocks_ = piece.blocks_in_strip();
      range_ = {piece.strip_offset, piece.strip_offset + blocks_};
    }
  }

  uint32_t run() {
    allocate();
    if (!(from_list_ ? seed_parity_from_list() : seed_parity_from_copy())) return give_up();
    const request_chain writes = build_writes();
    const request_chain reads = build_reads(*writes.first);
    writes.first->sequence_count = reads.length;
    piece_.announce(reads.length + writes.length, blocks_);
    start_chain(reads.first ? *reads.first : *writes.first, writes,
                order_for(request_, stripe_order::hold_lock));
    return blocks_;
  }

 private:
  // Empty for a column that gets no new data.
  strip_part written(uint32_t column) const {
    const uint32_t strip = piece_.unit.strip_size;
    const auto in_strip = [&](uint32_t offset) {
      return std::clamp(offset, column * strip, (column + 1) * strip) - column * strip;
    };
    return {in_strip(piece_.offset_in_row()), in_strip(piece_.offset_in_row() + blocks_)};
  }
  // Calls visit(column, its written part, the blocks of new data before it).
  template <class Visit>
  void for_each_written(Visit visit) const {
    for (uint32_t column = piece_.column, before = 0; before < blocks_; column++) {
      const strip_part part = written(column);
      visit(column, part, before);
      before += part.size();
    }
  }
  uint8_t* parity_at(strip_part part) const {
    return parity_ + (part.begin - range_.begin) * block_size;
  }
  bool covers_range(strip_part part) const { return part.size() == range_.size(); }

  // One block of memory holds the parity, the new data and what is read.
  void allocate() {
    const uint32_t copied = from_list_ ? 0 : blocks_;
    const uint32_t read = modifies_ ? range_.size() + blocks_ : columns_ * range_.size() - blocks_;
    uint32_t holders = 1;
    for_each_written([&](uint32_t, strip_part, uint32_t) { holders++; });
    parity_ = take_buffer(request_, range_.size() + copied + read, &node_, holders);
    new_data_ = parity_ + range_.size() * block_size;
    read_room_ = new_data_ + copied * block_size;
  }

  uint32_t fetch(void* to, uint32_t before, uint32_t count, uint32_t options) const {
    return copy_sg_data(request_, to, count * block_size,
                        (piece_.buffer_offset + before) * block_size, options);
  }

  // The strips that are written in full go into the parity in one pass.
  bool seed_parity_from_copy() const {
    if (fetch(new_data_, 0, blocks_, copy_from_list) != 0) return false;
    const void* whole[MAX_BMIC_DRIVES];
    uint32_t count = 0;
    for_each_written([&](uint32_t, strip_part part, uint32_t before) {
      if (covers_range(part)) whole[count++] = new_data_ + before * block_size;
    });
    if (count == 0) {
      zero_blocks(parity_, range_.size());
    } else {
      HalDmaSoftParity(parity_, {whole, count}, range_.size() * block_size);
    }
    for_each_written([&](uint32_t, strip_part part, uint32_t before) {
      if (covers_range(part)) return;
      HalDmaSoftXor(parity_at(part), new_data_ + before * block_size, part.size() * block_size);
    });
    return true;
  }

  bool seed_parity_from_list() const {
    const bool first_fills = covers_range(written(piece_.column));
    if (!first_fills) zero_blocks(parity_, range_.size());
    uint32_t status = 0;
    for_each_written([&](uint32_t, strip_part part, uint32_t before) {
      const uint32_t how = before == 0 && first_fills ? copy_from_list : copy_by_xor;
      status |= fetch(parity_at(part), before, part.size(), how);
    });
    return status == 0;
  }

  preq_struct& take(uint8_t command, uint32_t drive, strip_part part) const {
    return piece_.take(command, drive, part.begin, part.size(), piece_.whole_row());
  }

  // The parity comes last. Each write holds the memory, which so outlasts the reads.
  request_chain build_writes() const {
    request_chain writes;
    for_each_written([&](uint32_t column, strip_part part, uint32_t before) {
      preq_struct& write = take(BMIC_WRITE, piece_.data_drive(column), part);
      if (from_list_) {
        use_logical_list(write, piece_.buffer_offset + before);
        write.transfer.buffer_index = node_;
      } else {
        use_buffer(write, new_data_ + before * block_size, node_);
      }
      writes.append(write);
    });
    preq_struct& parity = take(BMIC_WRITE, piece_.parity_drive, range_);
    use_buffer(parity, parity_, node_);
    writes.append(parity);
    return writes;
  }

  request_chain build_reads(preq_struct& first_write) const {
    request_chain reads;
    uint8_t* room = read_room_;
    const auto read = [&](uint32_t drive, strip_part part) {
      if (part.size() == 0) return;
      preq_struct& physical = take(BMIC_READ, drive, part);
      use_buffer(physical, room, nullptr);
      xor_on_completion(physical, parity_at(part));
      physical.sequence = &first_write;
      reads.append(physical);
      room += part.size() * block_size;
    };
    if (modifies_) read(piece_.parity_drive, range_);
    for (uint32_t column = 0; column < columns_; column++) {
      const uint16_t drive = piece_.data_drive(column);
      const strip_part part = written(column);
      if (modifies_) {
        read(drive, part);
      } else if (part.size() == 0) {
        read(drive, range_);
      } else {
        read(drive, {range_.begin, part.begin});
        read(drive, {part.end, range_.end});
      }
    }
    return reads;
  }

  // The new data could not be had: the row stays as it is.
  uint32_t give_up() const {
    const request_chain writes = build_writes();
    piece_.announce(writes.length, blocks_);
    fail_chain(writes);
    return blocks_;
  }

  const raid5_piece& piece_;
  lreq_struct& request_;
  const uint32_t columns_;
  const bool modifies_;
  const bool from_list_;  // the drives get the data from the request's list, not from a copy
  uint32_t blocks_;       // of new data
  strip_part range_;      // of the parity that changes
  xrram_node* node_ = nullptr;
  uint8_t* parity_ = nullptr;
  uint8_t* new_data_ = nullptr;
  uint8_t* read_room_ = nullptr;
};

}  // namespace

uint32_t raid5_parity_write(const raid5_piece& piece) { return parity_write(piece).run(); }
