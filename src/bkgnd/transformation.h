// Units whose data moves to a new layout.
//
// No command starts a transformation, but an image may bring one along. The unit moves from its old
// layout to the new one, an iteration at a time, through a buffer in the cache's preserved memory.
// A record beside it says how far it is, and is stored before host writes may touch what was moved.
// A host request goes by the layout that holds its blocks, and waits while they move. Without
// preserved memory a queued unit stays in its old layout, and one that was half moved is failed.
// One that lacks drives waits for them, however many starts that takes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"

struct logical_cfg;
struct lreq_struct;

// The transformation that runs while IoPathVars.expand_running is set. The cache's memory keeps a
// copy of it.
struct expand_record {
  uint8_t unit;
  uint8_t direction_up;
  uint8_t running;
  uint8_t step;  // of the current iteration: 0 to be read, 1 to be written, 2 done
  // A block of the buffer, counted from 1; 0: none. The block itself names the unreadable one
  // before it in the same way.
  uint32_t last_unreadable_block;
  uint64_t current_block;
  uint64_t current_ending_block;
  uint32_t count;
  uint64_t blocks_left_to_expand;
  uint32_t iteration_block_count;
  uint64_t total_blocks;
  uint64_t starting_block;
  uint64_t buffer = UINT64_MAX;  // in the write cache's memory; all ones: none
  uint32_t buffer_size_in_512_blocks;
  uint32_t expand_backup_drive;
  uint32_t expand_backup_checksum;
  uint32_t backup_in_drive;
  uint32_t global_config_sig;
  uint32_t update_counter;
  uint32_t checksum;
};
static_assert(offsetof(expand_record, current_block) == 8);
static_assert(offsetof(expand_record, buffer) == 64);
static_assert(offsetof(expand_record, checksum) == 96);
static_assert(sizeof(expand_record) == 104);
constexpr uint32_t expand_record_sum = 0x12345678;  // of its words, when it is intact
FIELD_TABLE(expand_record, FIELD(unit), FIELD(direction_up), FIELD(running), FIELD(step),
            FIELD(last_unreadable_block), FIELD(current_block), FIELD(current_ending_block),
            FIELD(count), FIELD(blocks_left_to_expand), FIELD(iteration_block_count),
            FIELD(total_blocks), FIELD(starting_block), FIELD(buffer),
            FIELD(buffer_size_in_512_blocks), FIELD(expand_backup_drive),
            FIELD(expand_backup_checksum), FIELD(backup_in_drive), FIELD(global_config_sig),
            FIELD(update_counter), FIELD(checksum));
extern expand_record xp;  // written under the stack lock, as the following three

enum expand_disable_bit : uint8_t {
  expand_nothing_queued = 0x01,
  expand_memory_invalid = 0x04,
  expand_cache_blocks = 0x08,
  expand_buffer_too_small = 0x10,  // always, on a board without preserved memory
  expand_backup_unconfirmed = 0x20,
  expand_backup_not_ready = 0x40,
};
extern uint8_t expand_disable_code;  // expand_disable_bit; 0: it may run
extern uint8_t expand_suspend_code;  // stays 0: no cache of ours asks for a suspension
extern interlocked<uint8_t>
    expand_step_forced;  // a host request waits for blocks that are being moved

// One step of the running transformation, or the first one of the next.
void expand_step();
// At the start: goes on with one that the last power loss interrupted, or fails its unit.
void expand_resume();

enum expand_end_reason : uint8_t {
  expand_ended_well = 0,
  expand_ended_without_memory = 1,  // nothing has preserved its record
  expand_ended_by_foreign_record = 2,
  expand_ended_by_failure = 3,
  expand_ended_by_config_change = 4,
};
// Takes the unit out of the expansion queue, if it is there.
void expand_end(uint32_t unit, expand_end_reason reason);

// The unit waits for a transformation or goes through one.
bool expand_unit_is_queued(uint32_t unit);
// The unit's transformation has begun.
bool expand_unit_is_half_moved(uint32_t unit);
// The unit's transformation has begun, and some blocks are still in the old layout alone.
bool expand_needs_old_layout(uint32_t unit);
// The unit that goes through one has failed. Its drives may come back, so the record and the old
// layout stay until the host accepts or deletes the unit.
bool expand_waits_for_drives();
// The blocks that move together: whole rows of the new layout.
uint64_t expand_iteration_size(const logical_cfg& old_layout, const logical_cfg& new_layout);
// The cache or its backup power stands in the way of a transformation.
bool expand_cache_blockers();
// Also sets IoPathVars.expand_needed. If the backup power is away before a queued transformation
// has begun, its buffer goes back to the cache.
void expand_update_disable_code();
// Takes the transfer buffer from the cache, or gives it back, as expand_disable_code asks. One that
// belongs to a configuration which isn't here stays until the host makes a new one, or sets the
// cache.
void expand_check_buffer();
// Stores the record where it survives a power loss.
void expand_checkpoint();

// The layout that holds the request's blocks now. Waits while they are being moved; null when that
// wait would not end. A request that gets the old layout is listed (req_listed), and its blocks
// don't move until expand_request_done.
logical_cfg* logical_request_to_logical_data(lreq_struct& request);
// Takes a request with req_listed off the list of those that use the old layout.
void expand_request_done(lreq_struct& request);

extern lreq_struct* expand_lreq;  // reserved for the transformation
