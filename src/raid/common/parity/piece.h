// A RAID 5 request is served piece by piece; no piece leaves its row.
#pragma once

#include <cstdint>

#include "src/raid/common/pieces.h"

// What holds for the whole request.
struct raid5_plan {
  lreq_struct& request;  // may be gone once its last piece is started
  const logical_cfg& unit;
  piece_counter pieces;
  uint32_t rmw_threshold;  // blocks up to which a write may update the old parity; 0: never
};

// Where the request stands: the next piece begins here.
struct raid5_piece {
  raid5_piece(raid5_plan& plan, uint32_t done);

  uint16_t data_drive(uint32_t data_column) const;
  uint32_t offset_in_row() const { return column * unit.strip_size + strip_offset; }
  // The request's blocks from here to the end of the strip, or of the row.
  uint32_t blocks_in_strip() const;
  uint32_t blocks_in_row() const;
  unit_range whole_row() const { return {block - offset_in_row(), unit.blocks_per_row}; }

  // A request for blocks of a drive's strip in this row.
  preq_struct& take(uint8_t command, uint32_t drive, uint32_t offset, uint32_t count,
                    unit_range range) const;
  // Before the requests of a piece of `blocks` are started.
  void announce(uint32_t requests, uint32_t blocks) const {
    plan.pieces.announce(requests, buffer_offset + blocks);
  }

  raid5_plan& plan;
  const logical_cfg& unit;
  uint64_t block;          // of the unit
  uint32_t buffer_offset;  // blocks of the request before this piece
  uint32_t remaining;
  uint64_t row;
  uint32_t group;
  uint32_t column;
  uint32_t strip_offset;
  uint32_t parity_position;
  uint16_t parity_drive;
};

// The old parity fits the rest of its row. Parity that is made from it, or from what it gives for
// another member, carries over whatever is wrong with it.
bool raid5_parity_is_trusted(const lreq_struct& request, const logical_cfg& unit);
// The unit counts on the member's data: it is good, or the diagnostics say to use it all the same.
bool raid5_member_serves(const logical_cfg& unit, uint32_t member);

// Writes the piece and the parity that follows from it. Returns the blocks that it has taken on.
uint32_t raid5_parity_write(const raid5_piece& piece);
