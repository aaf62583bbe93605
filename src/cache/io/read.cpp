// Host reads. A hit is copied from its lines. A miss goes to the drives and leaves virtual lines
// behind, the one after its last line included; each read that meets such a line raises the
// stream's depth, and from cached_stream_depth on the stream's reads fill real lines.
#include <algorithm>

#include "src/bmic/performance_statistics.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/io/roads.h"
#include "src/cache/io/transfer.h"
#include "src/cache/lines/allocation.h"
#include "src/cache/state/memory_map.h"
#include "src/core/queues/drive_queue.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t longest_extended_read = 512;  // blocks
constexpr uint32_t light_host_load = 4;          // commands
constexpr uint32_t most_fills_pending = 4;

// Idle members may all be parity drives, so it takes one more than there are of those. With 1
// parity drive in each of 2 groups, two idle members prove nothing and the third returns true.
bool has_idle_data_drives(const logical_cfg& unit) {
  const uint32_t parity_drives = uint32_t{unit.parity_drive_count} * unit.num_parity_groups;
  uint32_t idle = 0;
  for (const uint32_t member : unit.members()) {
    const uint32_t drive = ris_drive_for(member);
    // The range check comes first because the drive number indexes drive_queues. A member whose
    // number is out of range counts as busy.
    idle += drive < MAX_BMIC_DRIVES && drive_queues[drive].queued == 0;
    if (idle > parity_drives) return true;
  }
  return false;
}

// The lookup then covers the line behind the request, too.
bool watches_for_stream(const lreq_struct& request, const logical_cfg& unit) {
  // A read of exactly 512 blocks still qualifies; one of 513 doesn't.
  if (!cache_has(cache_read_configured) || request.block_count > longest_extended_read ||
      IoPathVars.active_write_thru_cache_vol != 0) {
    return false;
  }
  // Units that aren't solid state pass at once. For the others the load is checked before the
  // drives, so that the loop over the members runs only when it has to decide.
  return !cache.unit[request.unit].solid_state || IoPathVars.cmds <= light_host_load ||
         has_idle_data_drives(unit);
}

// A fill may have failed on a block that the host never asked for: its retry is a plain read.
bool may_fill(const lreq_struct& request, uint32_t listed) {
  // A list longer than the request is how the answer of watches_for_stream gets here: a read of 3
  // lines has 4 listed if it is watched, and 3 if not.
  return listed > request.line_count && !(request.request_type & req_repeated) &&
         cache.read_ahead_requests_pending <= most_fills_pending;
}

// Returns how many lines are listed afterwards.
uint32_t park_behind(lreq_struct& request, const logical_cfg& unit, obstacle found,
                     uint32_t listed) {
  // The caller has found a fill or a transfer, never a stuck line, so wait_or_fail parks the
  // request and its failure code of 0 goes unused. The request can still be read after parking
  // because the stack lock is held throughout.
  if (cache_has(cache_read_configured)) cache_mark_next_line(request);
  wait_or_fail(request, found, 0);
  if (found != obstacle::fill) return listed;
  if (cache_count_real_lines(request, request.line_count) < request.line_count) {
    if (may_fill(request, listed)) cache_read_missing_lines(request, unit);
    return listed;
  }
  // Here the request's own lines are all real. Read-ahead starts only if what isn't valid yet is
  // already being filled. It may lengthen the list, and the caller has to unlock by the count
  // returned.
  const bool all_on_its_way = cache_range_valid(request, fills::count);
  return all_on_its_way ? cache_read_ahead(request, unit, listed) : listed;
}

uint8_t serve_hit(lreq_struct& request, const logical_cfg& unit) {
  if (IoPathVars.pms_running) pms_cache_hit(request.unit);
  cache_begin_transfer(request);
  cache_transfer_data(request, transfer_direction::to_host);
  if (!cache_memory_failed()) return cache_finished;

  // The caller ends a transfer only for cache_finished. This path returns something else, so it
  // ends the transfer itself.
  complete_cache_dma(request);
  cache_catastrophic_failure();
  if (unit.volume_state == volume_FAILED) return failed_hit_memory;
  // With clean_copy::keep this only waits until the drives have the blocks. The request can then
  // be read from them instead of from the failed memory; a stuck line makes that impossible.
  return cache_discard_range(request, clean_copy::keep) ? uint8_t{cache_passes}
                                                        : uint8_t{failed_after_hit};
}

bool meets_cached_stream(const lreq_struct& request, uint32_t listed) {
  const uint32_t* list = request.cache_index_list;
  return std::any_of(list, list + listed, [](uint32_t line) {
    return line != no_line && cache.line_table[line].LC >= cached_stream_depth;
  });
}

// `found` is the count from before the markers were made. If it is 0, no earlier read led here and
// the new markers keep their first depth. Room comes first because raising the depth indexes the
// line table with all listed entries, which a no_line would break.
uint8_t leave_markers(lreq_struct& request, uint32_t listed, uint32_t found) {
  if (!cache_make_room(request, listed, line_kind::marker)) return failed_no_virtual_line;
  if (found != 0) cache_raise_stream_depth(request, listed);
  return cache_passes;
}

// The order of the cases matters: a read that may not fill goes to the drives before streams are
// considered. With 4 lines listed and 2 of them real, two write lines send it to the drives, but a
// read line among them leads to a fill.
uint8_t serve_miss(lreq_struct& request, const logical_cfg& unit, uint32_t listed, uint32_t found) {
  if (IoPathVars.pms_running) pms_cache_miss(request.unit);
  const uint32_t real = cache_count_real_lines(request, listed);
  uint8_t result;
  if (!may_fill(request, listed)) {
    result = go_to_drives(request, failed_plain_miss);
  } else if (real == 0 && !meets_cached_stream(request, listed)) {
    result = leave_markers(request, listed, found);
  } else if (real != 0 && real == cache_count_write_lines(request, listed)) {
    result = go_to_drives(request, failed_miss_in_write_lines);
  } else {
    // This returns directly because cache_fill_lines unlocks the lines itself; the other branches
    // share the unlock below.
    return cache_fill_lines(request, unit, listed);
  }
  cache_unlock_lines(request, listed);
  return result;
}

}  // namespace

uint8_t cache_read(lreq_struct& request, const logical_cfg& unit) {
  const uint32_t own = request.line_count;
  // The bool adds 0 or 1, so a watched read also looks up the line behind it.
  const uint32_t listed = own + watches_for_stream(request, unit);
  const uint32_t found = cache_lookup_lines(request, 0, listed);
  if (const obstacle busy = find_incoming_data(request); busy != obstacle::none) {
    cache_unlock_lines(request, park_behind(request, unit, busy, listed));
    return cache_keeps_request;
  }
  // Counting comes first: cache_range_valid indexes the line table without a check, so it must not
  // see a no_line. Nothing is in flight at this point, so only valid blocks count.
  if (cache_count_real_lines(request, own) < own ||
      !cache_range_valid(request, fills::dont_count)) {
    return serve_miss(request, unit, listed, found);
  }
  // The lines are unlocked before the hit is served, since its failure path calls
  // cache_discard_range, which requires that none is Locked.
  cache_unlock_lines(request, listed);
  return serve_hit(request, unit);
}
