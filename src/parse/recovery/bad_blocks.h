// Blocks of a drive during a recovery, and blocks that are made unreadable on purpose.
// Statuses are those of `driver_status`: below FATAL_ERROR is success.
#pragma once

#include <cstdint>

#include "src/core/internal/internal_command.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct lreq_struct;  // src/resource/lreq.h
struct preq_struct;  // src/resource/preq.h

// In bytes.
uint32_t drive_block_size(uint32_t drive);

// Blocks of a drive.
struct block_run {
  uint64_t first;
  uint32_t count;

  uint64_t end() const { return first + count; }
  bool contains(uint64_t block) const { return block - first < count; }
  bool overlaps(const block_run& other) const { return first < other.end() && other.first < end(); }
  bool contains(const block_run& other) const {
    return first <= other.first && other.end() <= end();
  }
};
// What the drive reads and writes as one: a damaged one may take no write that leaves a part out.
block_run physical_block_of(uint32_t drive, uint64_t block);
// A unit begins with a physical block, but may end within one.
block_run without_blocks_behind(const logical_cfg& unit, block_run run);
// The run, widened to whole physical blocks as far as they are the unit's.
block_run with_whole_physical_blocks(uint32_t drive, block_run run, const logical_cfg& unit);
// False if the physical block begins outside of the unit, or if its part behind the unit's end is
// in use.
bool may_be_written_whole(uint32_t drive, const block_run& physical, const logical_cfg& unit);
// The blocks that a READ or a WRITE asks for.
block_run blocks_of(const preq_struct& request);

// A READ or a WRITE of `length` bytes, in the short form where that reaches.
internal_command_desc drive_read_command(uint32_t drive, uint64_t block, void* buffer,
                                         uint32_t length);
internal_command_desc drive_write_command(uint32_t drive, uint64_t block, void* buffer,
                                          uint32_t length);

// With the ERROR task's own requests, in up to three attempts. After a time-out it searches the run
// for the bad block, as find_time_out_cause does, and lists that. `member[0]` is overwritten then.
uint8_t drive_read_run(uint32_t drive, block_run run, void* buffer);

// One block between the drive and `recovery().buffer`, in the same way; what is XORed comes by way
// of `recovery().area`. A write that has timed out gets three more attempts.
enum class block_read : uint8_t { into_buffer, xor_into_buffer };
uint8_t drive_read_block(uint32_t drive, uint64_t block, block_read how = block_read::into_buffer);
uint8_t drive_write_block(uint32_t drive, uint64_t block);

// Makes reads of the block fail until it is written again, and lists it as a media error. Drives
// that cannot be told so get `length` bytes from `offset` inverted under the old check bytes
// (0: a length and an offset of our choice). Waits; uses the physical request embedded in `owner`.
uint8_t mark_bad_permanently(uint32_t drive, uint64_t block, uint32_t length, uint32_t offset,
                             lreq_struct& owner);

// For a write that has failed at a lost block: writes each physical block by itself. False: the
// drive doesn't take one, though it isn't the lost one and the drive names no bad block there.
bool write_without_bad_blocks(const preq_struct& write);

constexpr uint32_t any_drive_of_sequence = 32;
// Whether one of the data writes chained from `first` carries the block, and at which address of
// its scatter-gather list (0 if none does). Locks up if it meets a parity write.
bool is_block_in_write_sequence(uint32_t drive, uint64_t block, const preq_struct* first,
                                uint64_t& address);

void cli_test_mark_ure(uint32_t argc, char** argv);
