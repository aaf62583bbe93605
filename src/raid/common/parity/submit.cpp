// RAID 5 requests, and the pieces of them that change no parity.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/raid/common/members.h"
#include "src/raid/common/parity/operations.h"
#include "src/raid/common/parity/piece.h"
#include "src/raid/common/raid5.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

uint32_t parity_mapper_requests;
uint32_t parity_degraded_row_reads;

namespace {

// The row of each unit's latest piece. Only a hint, so any task writes it without a lock.
interlocked<uint64_t> raid5_last_row[unit_count] = {};

uint32_t rmw_threshold(const lreq_struct& request, const logical_cfg& unit) {
  if (request.command != BMIC_WRITE || !raid5_parity_is_trusted(request, unit)) return 0;
  if (unit.drives_per_parity_group < 2 * unit.parity_drive_count + 2) return 0;
  // Rotating drives still have the rest of a row in their caches when it is written again.
  if (!mix_is_solid_state(unit.drive_type_mix_allowance) &&
      raid_locate_block(unit, request.block).row == raid5_last_row[request.unit]) {
    return 0;
  }
  const uint32_t strips =
      unit.backed_out_write_drives ? unit.backed_out_write_drives : unit.primary_drive_count / 2;
  return strips * unit.strip_size;
}

// For a request that is served by redundancy, or writes without any.
void note_degraded_service(lreq_struct& request) {
  stack_lock_guard lock;
  if (!request.failed()) request.status |= NON_FATAL_ERROR;
}

// The piece's part of its strip, straight between the drive and the request's list.
preq_struct& take_direct(const raid5_piece& piece, unit_range range) {
  preq_struct& physical = piece.take(piece.plan.request.command, piece.data_drive(piece.column),
                                     piece.strip_offset, piece.blocks_in_strip(), range);
  use_logical_list(physical, piece.buffer_offset);
  return physical;
}

uint32_t read_directly(const raid5_piece& piece) {
  const uint32_t count = piece.blocks_in_strip();
  request_chain chain;
  chain.append(take_direct(piece, {piece.block, count}));
  piece.announce(1, count);
  start_chain(chain, read_order(piece.plan.request));
  return count;
}

// Locks the whole row, as a write with parity does. A read that began while another drive was lost
// may still be computing one of the row's blocks from all others.
uint32_t write_without_parity(const raid5_piece& piece) {
  const uint32_t count = piece.blocks_in_row();
  note_degraded_service(piece.plan.request);
  request_chain chain;
  for (uint32_t done = 0; done < count;) {
    const raid5_piece strip(piece.plan, piece.buffer_offset + done);
    chain.append(take_direct(strip, piece.whole_row()));
    done += strip.blocks_in_strip();
  }
  piece.announce(chain.length, count);
  start_chain(chain, order_for(piece.plan.request, stripe_order::hold_lock));
  return count;
}

// A read that needs the data of a lost column.
struct regeneration {
  uint32_t lost_column;
  uint32_t strip_offset;  // of the blocks that are read from every other strip
  uint32_t count;
  uint32_t deliver_from;  // in the columns' blocks, laid one behind the other
  uint32_t deliver_count;
  unit_range range;
};

// The reads hold a lock on their range whatever else runs: a write between them would spoil their
// XOR.
uint32_t read_by_regeneration(const raid5_piece& piece, const regeneration& read) {
  lreq_struct& request = piece.plan.request;
  const uint32_t columns = piece.unit.primary_drive_count;
  note_degraded_service(request);

  xrram_node* node;
  uint8_t* const strips = take_buffer(request, read.count * (columns + 1), &node, 1);
  const auto strip = [&](uint32_t column) { return strips + column * read.count * block_size; };
  zero_blocks(strip(read.lost_column), read.count);

  preq_struct& delivery = piece.take(BMIC_READ, piece.data_drive(read.lost_column),
                                     read.strip_offset, read.deliver_count, read.range);
  delivery.operation_type = HOST_BUFFER_OPERATION;
  delivery.sequence_count = columns;
  delivery.transfer.sg_offset = piece.buffer_offset * block_size;
  use_buffer(delivery, strips + read.deliver_from * block_size, node);

  request_chain reads;
  for (uint32_t column = 0; column <= columns; column++) {
    if (column == read.lost_column) continue;
    const uint16_t drive = column == columns ? piece.parity_drive : piece.data_drive(column);
    preq_struct& physical = piece.take(BMIC_READ, drive, read.strip_offset, read.count, read.range);
    use_buffer(physical, strip(column), nullptr);
    xor_on_completion(physical, strip(read.lost_column));
    physical.sequence = &delivery;
    reads.append(physical);
  }
  request_chain afterwards;
  afterwards.append(delivery);
  piece.announce(columns + 1, read.deliver_count);
  start_chain(*reads.first, afterwards, order_for(request, stripe_order::hold_lock));
  return read.deliver_count;
}

constexpr uint32_t no_column = no_position;

// The row's only column without a good drive.
uint32_t raid5_find_failed_column(const raid5_piece& piece) {
  uint32_t found = no_column;
  for (uint32_t column = 0; column < piece.unit.primary_drive_count; column++) {
    if (service_of(piece.unit, piece.data_drive(column)).has_data()) continue;
    if (found != no_column) return no_column;
    found = column;
  }
  return found;
}

// When the whole strip of the lost column is wanted, all others are read anyway: these reads then
// serve the rest of the row as well. Returns no_column when that is not so.
uint32_t column_for_row_read(const raid5_piece& piece) {
  const logical_cfg& unit = piece.unit;
  if (unit.volume_state == volume_OK || piece.remaining <= unit.strip_size) return no_column;
  if (!(global_ris->ctlr.misc_cfg_flags & misc_cfg_degraded_whole_row_reads)) return no_column;
  const uint32_t lost = raid5_find_failed_column(piece);
  const uint32_t start = piece.offset_in_row();
  const bool wanted = lost != no_column && start <= lost * unit.strip_size &&
                      start + piece.blocks_in_row() >= (lost + 1) * unit.strip_size;
  return wanted ? lost : no_column;
}

uint32_t read_piece(const raid5_piece& piece) {
  if (const uint32_t lost = column_for_row_read(piece); lost != no_column) {
    OS_atomic_increment(&parity_degraded_row_reads);
    return read_by_regeneration(piece, {.lost_column = lost,
                                        .strip_offset = 0,
                                        .count = piece.unit.strip_size,
                                        .deliver_from = piece.offset_in_row(),
                                        .deliver_count = piece.blocks_in_row(),
                                        .range = piece.whole_row()});
  }
  if (raid5_member_serves(piece.unit, piece.data_drive(piece.column))) {
    return read_directly(piece);
  }
  const uint32_t count = piece.blocks_in_strip();
  return read_by_regeneration(piece, {.lost_column = piece.column,
                                      .strip_offset = piece.strip_offset,
                                      .count = count,
                                      .deliver_from = piece.column * count,
                                      .deliver_count = count,
                                      .range = {piece.block, count}});
}

uint32_t write_piece(const raid5_piece& piece) {
  const logical_cfg& unit = piece.unit;
  const bool parity_is_lost =
      unit.volume_state == volume_DEGRADED && !raid5_member_serves(unit, piece.parity_drive) &&
      service_of(unit, piece.parity_drive).substitute_state() == drive_failed;
  return parity_is_lost ? write_without_parity(piece) : raid5_parity_write(piece);
}

}  // namespace

raid5_piece::raid5_piece(raid5_plan& whole, uint32_t done)
    : plan(whole),
      unit(whole.unit),
      block(whole.request.block + done),
      buffer_offset(done),
      remaining(whole.request.block_count - done) {
  const stripe_location location = raid_locate_block(unit, block);
  row = location.row;
  group = location.group;
  column = location.column;
  strip_offset = location.strip_offset;
  parity_position = get_parity_drive_index(unit, row);
  parity_drive = unit.drive_map[group * unit.drives_per_parity_group + parity_position];
}

uint16_t raid5_piece::data_drive(uint32_t data_column) const {
  return unit.drive_map[group * unit.drives_per_parity_group +
                        raid5_data_member_index(unit, data_column, parity_position)];
}

uint32_t raid5_piece::blocks_in_strip() const {
  return std::min(remaining, unit.strip_size - strip_offset);
}

uint32_t raid5_piece::blocks_in_row() const {
  return std::min(remaining, unit.blocks_per_row - offset_in_row());
}

preq_struct& raid5_piece::take(uint8_t command, uint32_t drive, uint32_t offset, uint32_t count,
                               unit_range range) const {
  preq_struct& physical = take_physical(plan.request);
  address_physical(physical, command, drive, unit.offset_to_data + row * unit.strip_size + offset,
                   count);
  set_stripe_range(physical, range);
  physical.parity_drive = parity_drive;
  physical.parity_group_number = static_cast<uint8_t>(group);
  physical.unrotated_drive_index = static_cast<uint16_t>(column);
  return physical;
}

bool raid5_parity_is_trusted(const lreq_struct& request, const logical_cfg& unit) {
  // The zones that a rebuild has skipped hold on its target what another drive left there. This
  // comes first: a unit with such zones turns OK only after its parity counts as not initialised.
  if (unit.volume_state != volume_OK && unit.unit_flags & unit_rebuild_skipped_blocks) return false;
  if (request.request_type & (req_transformation | req_repeated)) return false;
  return unit.surface.status & surface_initialised && !cache_power_up_flush();
}

bool raid5_member_serves(const logical_cfg& unit, uint32_t member) {
  return unit.volume_state == volume_OK || IoPathVars.diags_options & diags_use_unusable_members ||
         service_of(unit, member).has_data();
}

void raid5_submit(lreq_struct& request, logical_cfg& unit) {
  OS_atomic_increment(&parity_mapper_requests);
  raid5_plan plan = {request, unit, piece_counter(request), rmw_threshold(request, unit)};
  const auto serve = request.command == BMIC_READ ? read_piece : write_piece;
  for (uint32_t done = plan.pieces.begin(); !plan.pieces.complete();) {
    const raid5_piece piece(plan, done);
    raid5_last_row[request.unit] = piece.row;
    done += serve(piece);
  }
}
