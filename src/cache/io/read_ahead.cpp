// A read that has to wait for a fill shows a reader who is faster than its drives: the cache then
// reads the lines that follow with a request of its own.
#include <algorithm>
#include <bit>

#include "src/base/management_codes.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/io/roads.h"
#include "src/cache/io/transfer.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/allocation.h"
#include "src/cache/lines/hash_sets.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t large_request_blocks = 512;
constexpr uint32_t lines_looked_behind = 2;
constexpr uint32_t lines_ahead_for_deep = 3;  // cached right behind the request
constexpr uint32_t deep_lines = 16;

// Line numbers. Empty: no read-ahead.
struct line_range {
  // Counted in lines from the start of the unit; times blocks_per_line it gives the block.
  uint64_t first;
  uint32_t count;
  bool deep;
};

// The lines must suffice for a full line list, and one request must remain free after the
// read-ahead has taken its own.
bool has_resources() {
  return cache.available_write_lines + cache.available_read_lines >= line_list_size &&
         lreq_free_count() >= 2;
}

// Counts the access. A large read has to come to its lines more than once.
bool lines_call_for_more(const lreq_struct& request) {
  // The caller guarantees that the lines are all real. A spent line ends the loop at once, so the
  // lines after it aren't counted.
  bool often_enough = true;
  for (uint32_t i = 0; i < request.line_count; i++) {
    cache_line_entry& entry = cache.line_table[request.cache_index_list[i]];
    if (entry.LC >= spent_stream_depth) return false;
    // An unaligned request shares its first line with the one before it, which has counted an
    // access there already.
    const uint32_t expected = i == 0 && request.first_offset != 0 ? 2 : 1;
    // The old count is compared, then raised. On an aligned large read the first visit sees 0 and
    // fails, and the second sees 1 and passes.
    if (entry.access_count++ < expected) often_enough = false;
  }
  return often_enough || request.block_count <= large_request_blocks;
}

// Counts without gaps: a missing or virtual line ends it, even if real ones follow.
uint32_t real_lines_behind(const lreq_struct& request, uint32_t listed) {
  uint32_t count = 0;
  while (count < lines_ahead_for_deep && request.line_count + count < listed &&
         is_real_line(request.cache_index_list[request.line_count + count])) {
    count++;
  }
  return count;
}

// The first group of 16 lines from `from` on that isn't there yet.
line_range deep_range(const lreq_struct& request, uint64_t from) {
  // A deep queue of sizeable reads suggests that the host reads ahead by itself, so the cache then
  // joins in only if the configuration flag asks for it.
  const bool host_reads_ahead = averaged_host_queue_depth() >= 7 && request.block_count >= 128;
  if (host_reads_ahead &&
      !(global_ris->ctlr.cache.cache_cfg_flags & cache_cfg_read_ahead_of_large_reads)) {
    return {};
  }
  // For 128 blocks bit_width gives 8, so up to 16 groups are tried. A small or busy cache lowers
  // that, down to 0, which yields an empty range.
  const uint32_t groups =
      std::min({2 * static_cast<uint32_t>(std::bit_width(request.block_count)),
                cache.num_read_cache_lines / 64, cache.available_read_lines / 32});
  uint64_t first = (from + deep_lines - 1) / deep_lines * deep_lines;
  for (uint32_t group = 0; group < groups; group++, first += deep_lines) {
    // Only the first line of a group is looked up, and it stands for all 16.
    if (!is_real_line(cache_find_line(request.unit, first))) return {first, deep_lines, true};
  }
  return {};
}

// It ends with a strip where it can, so as not to move another drive for a few lines.
line_range near_range(const lreq_struct& request, const logical_cfg& unit, uint64_t from) {
  uint32_t count = std::min(4 * request.line_count, line_list_size);
  if (unit.strip_size > 2 * blocks_per_line) {
    const auto into_strip =
        static_cast<uint32_t>((from + count) % (unit.strip_size / blocks_per_line));
    if (into_strip < count) count -= into_strip;
  }
  return {from, count, false};
}

lreq_struct* make_request(uint8_t unit, line_range range) {
  lreq_struct* request = lreq_alloc_no_wait();
  if (!request) return nullptr;
  request->unit = unit;
  request->command = BMIC_READ;
  request->status = SMGR_OK;
  request->retry_count = 3;
  request->lreq_flags = 0;
  request->q_type = 0;
  request->fatal_phys_drive = 0xFF;
  request->med_err_retry_cnt = 0;
  request->request_type = req_unit | req_cache;
  request->volume_data = &ris_unit(unit);
  request->xrram_buffer_index = nullptr;
  // Pointing at itself marks the cache's own read; become_fill puts null here for a host's.
  request->cache_fill_req = request;
  request->block = range.first * blocks_per_line;
  request->block_count = range.count * blocks_per_line;
  // This needs block and block_count. As both are whole lines, first_offset becomes 0 and
  // line_count the range's count.
  compute_cache_line_span(*request);
  return request;
}

// True: the lines are the request's, and marked as being filled.
bool claim_lines(lreq_struct& ahead) {
  // The lookup marks the lines Locked, and they are unlocked on success and failure alike.
  cache_lookup_lines(ahead, 0, ahead.line_count);
  bool claimed = cache_make_room(ahead, ahead.line_count, line_kind::read) &&
                 find_unwritten_data(ahead, extent::whole_lines) == obstacle::none;
  if (claimed && find_incoming_data(ahead) != obstacle::none) {
    boost_flushes_under(ahead);
    claimed = false;
  }
  // R_Lock is set before Locked is dropped, so the lines are held without a gap until the fill
  // ends.
  if (claimed) cache_lock_fill(ahead);
  cache_unlock_lines(ahead, ahead.line_count);
  return claimed;
}

bool lies_within(const logical_cfg& unit, line_range range) {
  return (range.first + range.count) * blocks_per_line <= unit.blocks_on_volume;
}

// False: some of the lines can't be filled now.
bool start_read_ahead(uint8_t unit, line_range range) {
  lreq_struct* ahead = make_request(unit, range);
  if (!ahead) return false;
  // After this nothing can fail, so the pending count is raised only for a request that will be
  // queued.
  if (!claim_lines(*ahead)) {
    lreq_free(ahead);
    return false;
  }
  cache.read_ahead_requests_pending++;
  cache.deep_read_ahead_total += range.deep;
  // The line behind the range gets a stream's depth, so a reader who gets that far meets a fill
  // rather than a plain miss.
  cache_mark_next_line(*ahead);
  ahead->first_line_index = ahead->cache_index_list[0];
  cache_build_sg_list(*ahead, ahead->cache_index_list);
  if (IoPathVars.pms_running) pms_cache_filled(ahead->unit, ahead->block_count);
  queue_for_dispatch(ahead);
  return true;
}

}  // namespace

void cache_mark_next_line(const lreq_struct& request) {
  const uint64_t number = request.cache_tag + request.line_count;
  // A line that is known, real or virtual, keeps the depth it has.
  if (cache_find_line(request.unit, number) != no_line) return;
  const uint32_t line = cache_add_marker(request.unit, number);
  if (line != no_line) cache.line_table[line].LC = cached_stream_depth;
}

uint32_t cache_read_ahead(lreq_struct& request, const logical_cfg& unit, uint32_t listed) {
  // lines_call_for_more comes last because it counts an access, which should happen only when a
  // read-ahead is otherwise possible.
  if (!has_resources() || !cache_make_room(request, request.line_count, line_kind::read) ||
      !lines_call_for_more(request)) {
    return listed;
  }
  // A watched read of 4 lines has 5 listed and now gets 7, which makes the three lines behind it
  // that a deep range needs. An unwatched one gets only two and can't go deep.
  cache_lookup_lines(request, listed, lines_looked_behind);
  listed += lines_looked_behind;
  const uint32_t cached = real_lines_behind(request, listed);
  const uint64_t from = request.cache_tag + request.line_count + cached;
  const line_range range =
      cached == lines_ahead_for_deep ? deep_range(request, from) : near_range(request, unit, from);
  if (range.count != 0 && lies_within(unit, range) && start_read_ahead(request.unit, range)) {
    // Raised only after a start, so that a failed attempt can be repeated. Lines of depth 1 become
    // 2 and are spent: later reads of them start nothing.
    cache_raise_stream_depth(request, request.line_count);
  }
  return listed;
}

void cache_read_missing_lines(const lreq_struct& request, const logical_cfg& unit) {
  const std::span lines = lines_of(request);
  const auto before =
      static_cast<uint32_t>(std::ranges::find_if_not(lines, is_real_line) - lines.begin());
  const line_range rest = {request.cache_tag + before, request.line_count - before, false};
  if (has_resources() && lies_within(unit, rest)) start_read_ahead(request.unit, rest);
}
