// Units whose data moves to a new layout.
#pragma once

#include <cstddef>
#include <cstdint>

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
static_assert(offsetof(expand_record, buffer) == 64);
static_assert(offsetof(expand_record, checksum) == 96);
static_assert(sizeof(expand_record) == 104);
FIELD_TABLE(expand_record, FIELD(unit), FIELD(direction_up), FIELD(running), FIELD(step),
            FIELD(current_block), FIELD(current_ending_block), FIELD(count),
            FIELD(blocks_left_to_expand), FIELD(iteration_block_count), FIELD(total_blocks),
            FIELD(starting_block), FIELD(buffer), FIELD(buffer_size_in_512_blocks),
            FIELD(expand_backup_drive), FIELD(expand_backup_checksum), FIELD(backup_in_drive),
            FIELD(global_config_sig), FIELD(update_counter), FIELD(checksum));
extern expand_record xp;

extern uint8_t expand_disable_code;  // why none may start; 0: it may
void expand_update_disable_code();
extern uint8_t expand_suspend_code;
extern uint8_t expand_step_forced;  // a host request waits for blocks that are being moved

// One step of the running transformation, or the start of the next one.
void expand_step();

// The unit waits for a transformation or goes through one.
bool expand_unit_is_queued(uint32_t unit);
// Takes the unit out of the expansion queue, if it is there.
constexpr uint32_t expand_ended_by_config_change = 4;
void expand_end(uint32_t unit, uint32_t reason);
// The cache or its backup power stands in the way of a transformation.
bool expand_cache_blockers();
// The layout that holds the request's blocks now. Waits while they are being moved.
logical_cfg* logical_request_to_logical_data(lreq_struct& request);
// Goes on with a transformation that the last power loss interrupted.
void expand_resume();
// Takes a completed request off the list of those that use the old layout.
void expand_request_done(lreq_struct& request);

extern lreq_struct* expand_lreq;  // reserved for the transformation
