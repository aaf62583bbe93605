// What the levels with redundancy have in common when they recover and check.
#pragma once

#include <cstdint>

#include "src/raid/common/pieces.h"
#include "src/raid/common/raid_methods.h"
#include "src/raid/common/row_copy.h"

// For a failed write: the redundancy has its data, so it is done once its drive is failed.
void recover_redundant_write(preq_struct& failed, const logical_cfg& unit, bool& redundant_write);

// Sends reads that the ERROR task has prepared in its own requests for the sake of `failed`, and
// waits for them. For one that times out it finds the cause, and maybe its data.
void run_recovery_reads(const request_chain& reads, const preq_struct& failed, uint32_t unit_number,
                        logical_cfg& unit);

inline bool in_member_extent(const logical_cfg& unit, uint64_t block) {
  return block - unit.offset_to_data < unit.blocks_per_drive;
}
// Reads the block into the recovery buffer from the member that `drive` stands in for, or from the
// drive that stands in for it. False: there is no such drive with good data, or the read failed.
bool read_block_from_twin(const logical_cfg& unit, uint32_t position, uint32_t drive,
                          uint64_t block);

// From so many clean operations in a row on, an initialisation compares before it writes.
constexpr uint32_t clean_results_to_compare = 100;
constexpr uint32_t most_inconsistency_reports = 10;  // until a pass finds none

// One range of the surface analysis. In an asynchronous check each sub-operation is either run or
// skipped: the surface analysis waits for all of them.
struct range_check {
  uint32_t unit_number;
  logical_cfg& unit;
  uint64_t block;  // of the members
  uint32_t count;
  check_timing timing;

  bool waits() const { return timing == check_timing::synchronous; }
  bool initialised() const;
  uint32_t clean_results() const;  // in a row, up to now
  // Without the blocks that lie beyond the unit's end, for a range that begins at this unit block.
  range_check clipped(uint64_t unit_block) const;
  // Returns row_result_bits.
  uint32_t run(uint32_t target, uint32_t source, row_mode mode) const;
  void skip(uint32_t sub_operations) const;
  // Notes and logs blocks that could not be read, if the result tells of any.
  void report_unreadable(uint32_t result) const;
};
