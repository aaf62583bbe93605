// The lines of one request, in its cache_index_list. The caller holds the stack lock.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "src/cache/cache.h"

// The request's own lines; the list may go on with lines behind them.
inline std::span<const uint32_t> lines_of(const lreq_struct& request) {
  return {request.cache_index_list, request.line_count};
}
// The blocks that the request has in its line at this position.
inline uint32_t request_blocks(const lreq_struct& request, uint32_t position) {
  const uint32_t first = position == 0 ? request.first_offset : 0;
  const uint32_t left = request.first_offset + request.block_count - position * blocks_per_line;
  return block_mask(first, std::min(left, blocks_per_line) - first);
}

// Lists the cached line, or no_line, at each of these positions, and marks it Locked. Returns how
// many it found.
uint32_t cache_lookup_lines(lreq_struct& request, uint32_t first, uint32_t count);
void cache_unlock_lines(const lreq_struct& request, uint32_t count);
void cache_lock_fill(const lreq_struct& request);

// How many of the list's first `count` lines are real, and how many of them are write lines.
uint32_t cache_count_real_lines(const lreq_struct& request, uint32_t count);
uint32_t cache_count_write_lines(const lreq_struct& request, uint32_t count);

// For a request whose lines are all real: every block is valid, or else on its way.
enum class fills : uint8_t { dont_count, count };
bool cache_range_valid(const lreq_struct& request, fills in_flight);
// Gives the first `count` lines one more than the highest stream depth among them.
void cache_raise_stream_depth(const lreq_struct& request, uint32_t count);

// What keeps a request from going on.
enum class obstacle : uint8_t {
  flush = wait_for_flush,
  fill = wait_for_fill,
  transfer = wait_for_transfer,
  stuck_line,
  none,
};
// These look at the request's real lines, and note the line in its cache_line_waiting.
// Data is on its way into a line.
obstacle find_incoming_data(lreq_struct& request);
// The drives lack data that the cache has: of the request's blocks, or anywhere in its lines. Stuck
// lines that can be flushed again become dirty.
enum class extent : uint8_t { blocks, whole_lines };
obstacle find_unwritten_data(lreq_struct& request, extent range);
// The cache_result for it: none goes on to the drives, a stuck line fails, all else is parked.
uint8_t wait_or_fail(lreq_struct& request, obstacle found, uint8_t failure);

// Waits until the drives have all of the request's blocks; for PARSE. It leaves the stack lock, so
// it finds the lines itself, and none may be Locked. False when a stuck line prevents it.
enum class clean_copy : uint8_t { keep, invalidate };
bool cache_discard_range(const lreq_struct& request, clean_copy what_then);
