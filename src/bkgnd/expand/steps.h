// What the sources of the transformation share.
#pragma once

#include <cstdint>

#include "src/bkgnd/transformation.h"

// `step` of the record.
enum expand_iteration_step : uint8_t { expand_to_read = 0, expand_to_write = 1, expand_moved = 2 };

uint8_t expand_first_queued_unit();

// The cache has left the memory, and the buffer has room for an iteration of the first queued unit.
bool expand_buffer_is_ready();
// After a start: the record's buffer is where it can be, and still holds what it did.
bool expand_buffer_was_preserved();
void expand_forget_buffer();  // in the record only
uint8_t* expand_buffer_memory();
// The running transformation makes no step now, and nobody can tell when it will.
bool expand_is_blocked();

// A request that was mapped with the old layout touches the current iteration.
bool expand_old_request_overlaps_locked();

// Moves one iteration, after skipping those that were never used. Returns a request's status; after
// a failure the iteration stays the current one.
uint8_t expand_transfer();
// What tools keep at the end of a disk must not seem to be there when a unit has grown.
void expand_clear_tail();
