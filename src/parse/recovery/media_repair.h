// The repair of a block that a member drive cannot read: its data is taken from the unit's
// redundancy, and written back. Before a REASSIGN BLOCKS it is saved on the drive; `remap` of the
// configuration image follows each step then, so that a start after a power cut can finish it.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;  // src/resource/preq.h

enum class repair_result : uint8_t {
  repaired = 0,
  data_lost = 1,  // the drive is not to blame for more than the block
  failed = 2,     // the drive does not take the repair
  postponed,      // somebody writes to the rest of the physical block
};

// Makes the request's sense data name the first unreadable block. When that can't be found, they
// keep the block that the drive named, which may be a good one; false when it named none.
bool find_first_unrecovered_lba(preq_struct& request);

// After `repaired` a write has yet to be sent again: the repair doesn't store its data.
repair_result recover_media_error(uint32_t drive, uint64_t block, preq_struct& request,
                                  uint32_t unit, logical_cfg& cfg);

// Carries out the repair that `remap` describes; the configuration load resumes one with it.
// `opcode` is that of the command that failed; further bad blocks must lie in `first` to `last`.
repair_result pblock_regen(uint8_t opcode, uint32_t unit, logical_cfg& cfg, uint64_t first,
                           uint64_t last, uint32_t parity_group);

// For a failed read before a parity write. If any such read met a medium error, the write goes on,
// and its parity is made block by block. Otherwise the whole write is tried again.
void handle_ure_overwrite(preq_struct& request);
