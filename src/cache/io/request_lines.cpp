/*
 * Turns a request's block range into line numbers, lists the cached lines at those positions, and
 * answers questions about them from the shared line table and usage flags. A request first gets
 * its span, then its lookup, which marks lines Locked; the counting, validity and obstacle checks
 * read that list, and the unlock releases it. Obstacles are either handed to wait_or_fail, which
 * parks the request, or waited out inline by cache_discard_range. That last path ignores the list
 * and finds its lines afresh, because lines can change while it waits.
 */
#include "src/cache/io/request_lines.h"

#include <algorithm>

#include "src/cache/host_requests.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/lines/invalidation.h"

namespace {

constexpr uint32_t large_request_blocks = 512;

// A large request that isn't aligned shares its first lines with the one before it, which has
// raised them already.
uint32_t lines_shared_with_previous(const lreq_struct& request) {
  if (request.block_count <= large_request_blocks) return 0;
  // The second line counts as shared only for an unaligned request of at least 514 blocks and 3
  // lines.
  const bool second = request.block_count > large_request_blocks + 1 && request.first_offset != 0 &&
                      request.line_count >= 3;
  return second ? 2 : 1;
}

// The release isn't limited to this line, so the flag is read again to learn what became of it. A
// line that was released may now be dirty, so callers look for unwritten data afterwards.
bool stays_stuck(uint32_t line) {
  if (cache.line_usage[line] & Stuck_) release_stuck_cache_lines();
  return cache.line_usage[line] & Stuck_;
}

obstacle unwritten_data_in(uint32_t line, uint32_t blocks) {
  const cache_line_entry& entry = cache.line_table[line];
  // A transfer into the line outranks its dirty bits, and holds the request up whichever blocks it
  // concerns.
  if (cache.line_usage[line] & DMA_Wr) return obstacle::transfer;
  return entry.D_bits & blocks || entry.flags & FRd_Pend ? obstacle::flush : obstacle::none;
}

// A line under a fill stays in its set, or the fill would validate a line that nobody finds.
void invalidate_blocks(uint32_t line, uint32_t blocks) {
  cache_line_entry& entry = cache.line_table[line];
  entry.V_bits &= ~blocks;
  if (cache.line_usage[line] & R_Lock) {
    // The fill will set valid bits when it ends; ND_bits tells it which blocks to leave invalid.
    entry.ND_bits |= blocks;
  } else if (entry.V_bits == 0) {
    cache_move_line_to_set(line, no_set);
  }
}

bool discard_line(const lreq_struct& request, uint32_t position, clean_copy what_then) {
  // One release for a line that was stuck before, one for a flush that fails while we wait.
  for (uint32_t releases_left = 2;;) {
    // Looked up on each pass, since the wait below leaves the lock and the line may be gone or
    // replaced by then.
    const uint32_t line = cache_find_line(request.unit, request.cache_tag + position);
    if (!is_real_line(line)) return true;
    // Two releases are allowed. The counter goes from 2 to 1 to 0, and a line found stuck a third
    // time gives up without another release.
    if (cache.line_usage[line] & Stuck_ && (releases_left-- == 0 || stays_stuck(line)))
      return false;
    const uint32_t blocks = request_blocks(request, position);
    const obstacle found = unwritten_data_in(line, blocks);
    if (found == obstacle::none) {
      if (what_then == clean_copy::invalidate) invalidate_blocks(line, blocks);
      return true;
    }
    // A flush is hurried before the wait; a transfer is simply waited for. Both obstacles have the
    // values of their wait reasons, which makes the cast below valid.
    if (found == obstacle::flush) hurry_line_flush(request, line);
    cache_wait_inline(static_cast<wait_reason>(found), line);
  }
}

}  // namespace

uint32_t compute_cache_line_span(lreq_struct& request) {
  request.cache_tag = request.block / blocks_per_line;
  request.first_offset = request.block % blocks_per_line;
  request.set = tag_set(make_tag(request.unit, request.cache_tag));
  // Measured from the start of the first line and in 64 bits, so that the sum can't overflow. A
  // request of exactly blocks_per_line blocks at offset 1 touches two lines.
  const uint64_t end = uint64_t{request.first_offset} + request.block_count;
  request.line_count = static_cast<uint32_t>((end + blocks_per_line - 1) / blocks_per_line);
  return request.line_count;
}

// Starting at `first` lets a caller lengthen the list without repeating the earlier lookups. Gaps
// are stored as no_line, so positions still match line numbers.
uint32_t cache_lookup_lines(lreq_struct& request, uint32_t first, uint32_t count) {
  uint32_t found = 0;
  for (uint32_t i = first; i < first + count; i++) {
    const uint32_t line = cache_find_line(request.unit, request.cache_tag + i);
    request.cache_index_list[i] = line;
    if (line == no_line) continue;
    cache.line_usage[line] |= Locked;
    found++;
  }
  return found;
}

// Needs the full count that was looked up, or the lines at the end stay Locked. Locked is a single
// bit, so one call clears it however often it was set.
void cache_unlock_lines(const lreq_struct& request, uint32_t count) {
  for (const uint32_t line : std::span(request.cache_index_list, count)) {
    if (line != no_line) cache.line_usage[line] &= ~Locked;
  }
}

// There is no check for no_line, so room must have been made for all of the request's lines.
void cache_lock_fill(const lreq_struct& request) {
  for (const uint32_t line : lines_of(request)) cache.line_usage[line] |= R_Lock;
}

uint32_t cache_count_real_lines(const lreq_struct& request, uint32_t count) {
  const uint32_t* list = request.cache_index_list;
  return static_cast<uint32_t>(std::count_if(list, list + count, is_real_line));
}

uint32_t cache_count_write_lines(const lreq_struct& request, uint32_t count) {
  const uint32_t* list = request.cache_index_list;
  return static_cast<uint32_t>(std::count_if(list, list + count, is_write_line));
}

bool cache_range_valid(const lreq_struct& request, fills in_flight) {
  for (uint32_t i = 0; i < request.line_count; i++) {
    const uint32_t line = request.cache_index_list[i];
    // A line being filled passes without a look at its valid bits, which the fill has yet to set.
    if (in_flight == fills::count && cache.line_usage[line] & R_Lock) continue;
    if (request_blocks(request, i) & ~cache.line_table[line].V_bits) return false;
  }
  return true;
}

void cache_raise_stream_depth(const lreq_struct& request, uint32_t count) {
  const std::span<const uint32_t> lines(request.cache_index_list, count);
  const uint32_t shared = lines_shared_with_previous(request);
  uint32_t highest = 0;
  for (uint32_t i = 0; i < count; i++) {
    const uint32_t depth = cache.line_table[lines[i]].LC;
    // For a large request with two shared lines and depths 4, 4 and 3, the shared ones count as 3,
    // so all lines end at 4. Taken as they are, they would give 5 for a single step of the stream.
    // Depths up to 2 aren't lowered.
    highest = std::max(highest, i < shared && depth > 2 ? depth - 1 : depth);
  }
  for (const uint32_t line : lines) cache.line_table[line].LC = static_cast<uint8_t>(highest + 1);
}

obstacle find_incoming_data(lreq_struct& request) {
  for (const uint32_t line : lines_of(request)) {
    if (!is_real_line(line) || !(cache.line_usage[line] & (DMA_Wr | R_Lock))) continue;
    request.cache_line_waiting = line;
    // A line with both flags reports the transfer.
    return cache.line_usage[line] & DMA_Wr ? obstacle::transfer : obstacle::fill;
  }
  return obstacle::none;
}

obstacle find_unwritten_data(lreq_struct& request, extent range) {
  for (uint32_t i = 0; i < request.line_count; i++) {
    const uint32_t line = request.cache_index_list[i];
    if (!is_real_line(line)) continue;
    // Noted before the checks, because a parked request has to name the line it waits for. It also
    // changes when nothing is found.
    request.cache_line_waiting = line;
    if (stays_stuck(line)) return obstacle::stuck_line;
    // A fill overwrites whole lines, so dirty data outside the request's blocks would be lost,
    // too; a plain read only cares about its own blocks.
    const uint32_t blocks = range == extent::blocks ? request_blocks(request, i) : all_blocks;
    if (const obstacle found = unwritten_data_in(line, blocks); found != obstacle::none) {
      return found;
    }
  }
  return obstacle::none;
}

uint8_t wait_or_fail(lreq_struct& request, obstacle found, uint8_t failure) {
  if (found == obstacle::none) return cache_passes;
  if (found == obstacle::stuck_line) return failure;
  // Only flush, fill and transfer get here, and these share their values with wait_reason.
  park_cache_request(request, static_cast<wait_reason>(found));
  return cache_keeps_request;
}

// On false the lines before the stuck one may have been invalidated already; they aren't restored.
bool cache_discard_range(const lreq_struct& request, clean_copy what_then) {
  for (uint32_t i = 0; i < request.line_count; i++) {
    if (!discard_line(request, i, what_then)) return false;
  }
  return true;
}
