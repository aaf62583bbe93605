// Gives lines to requests, under the stack lock. Only cache_remove_damaged_lines may wait.
#pragma once

#include <cstdint>

struct lreq_struct;

enum class line_kind : uint8_t {
  read,    // any real line will do
  write,   // only lines of the write region
  marker,  // virtual lines
};

// Completes the first `count` entries of the request's list, which it has looked up, with lines of
// this kind, all Locked. False, and the list is as before, when there aren't enough, or when a line
// of another kind, which would have to make way, is in use.
bool cache_make_room(lreq_struct& request, uint32_t count, line_kind kind);
// A virtual line for a line number that the cache doesn't know, or no_line.
uint32_t cache_add_marker(uint32_t unit, uint64_t number);

// Takes the lines with memory errors out of use for good. May leave the stack lock.
void cache_remove_damaged_lines();

// Read lines and virtual lines each have a list by their last use.
void cache_init_lru_lists();
