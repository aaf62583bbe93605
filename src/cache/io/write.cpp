// Host writes. A posted write is copied into write lines, which the FLUSH task writes later. Any
// other goes through to the drives once the cache has nothing newer or older of its blocks.
#include "src/base/management_codes.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/io/roads.h"
#include "src/cache/io/transfer.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/allocation.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/raid/common/geometry.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t large_sequential_write = 64;  // blocks
constexpr uint32_t large_random_write = 128;

bool option(cache_cfg_flag flag) { return global_ris->ctlr.cache.cache_cfg_flags & flag; }

bool unit_may_post(const cache_unit& cached, const logical_cfg& unit) {
  if (cache.dont_post_bits || (cached.solid_state && !cached.parity_unit)) return false;
  if (!ris_snapshot_is_saved(cache.first_snapshot_with_sizes)) return false;
  const uint8_t state = unit.volume_state;
  return state == volume_OK || state == volume_DEGRADED || state == volume_NEEDS_REBUILD ||
         state == volume_REBUILDING;
}

// The trend tends to 1024 times the share of sequential writes.
bool note_sequential(const lreq_struct& request, cache_unit& cached) {
  const bool sequential =
      request.block == cached.next_write_lba ||
      (request.cache_tag != 0 && cache_find_line(request.unit, request.cache_tag - 1) != no_line);
  cached.active = 1;
  cached.seq_w_trend = cached.seq_w_trend - cached.seq_w_trend / 128 + (sequential ? 8 : 0);
  return sequential;
}

// The host keeps all drives busy by itself: a copy would only cost time.
bool streams_past_cache(const lreq_struct& request, const cache_unit& cached,
                        const logical_cfg& unit) {
  if (request.block_count < large_sequential_write || request.block != cached.next_write_lba ||
      option(cache_cfg_no_sequential_write_bypass)) {
    return false;
  }
  if (!cached.seq_bypass_ok && !(cache.Qboundry_override && !cached.parity_unit)) return false;
  return uint64_t{averaged_host_queue_depth()} * request.block_count >
         uint64_t{global_ris->array.logical_drive_count} * unit.strip_size *
             unit.primary_drive_count;
}

struct write_decision {
  bool posts;
  bool sequential;
};

write_decision decide(const lreq_struct& request, const logical_cfg& unit) {
  cache_unit& cached = cache.unit[request.unit];
  write_decision decision = {};
  if (request.command == BMIC_WRITE && unit_may_post(cached, unit)) {
    decision.sequential = note_sequential(request, cached);
    decision.posts = option(cache_cfg_post_only_sequential_writes)
                         ? decision.sequential
                         : !streams_past_cache(request, cached, unit);
  }
  if (!(request.request_type & req_cache_retry)) {
    cached.next_write_lba = request.block + request.block_count;
  }
  return decision;
}

// A write that goes through doesn't wait for fills: it has them leave its blocks invalid.
uint8_t write_through(lreq_struct& request) {
  count_write_through(request);
  return cache_discard_range(request, clean_copy::invalidate) ? uint8_t{cache_passes}
                                                              : uint8_t{failed_write_through};
}

// Newcomers don't overtake those who wait, nor take more than their unit's share when lines are
// short.
bool may_take_write_lines(const lreq_struct& request) {
  const cache_unit& cached = cache.unit[request.unit];
  return request.request_type & req_cache_retry ||
         (cache.available_write_lines >= cache.num_write_cache_lines / 2 &&
          cache.retries_queued[wait_for_space] == 0) ||
         (cached.write_retry_q.empty() && cached.dirty_lines() <= cache.vol_max_write_cache_lines);
}

bool get_write_lines(lreq_struct& request) {
  const uint32_t count = request.line_count;
  return cache_count_write_lines(request, count) == count ||
         (may_take_write_lines(request) && cache_make_room(request, count, line_kind::write));
}

uint8_t write_without_room(lreq_struct& request, bool sequential) {
  const bool large_and_random = cache.unit[request.unit].seq_bypass_ok && !sequential &&
                                request.block_count > large_random_write &&
                                !option(cache_cfg_no_sequential_write_bypass);
  if (!large_and_random && !option(cache_cfg_write_through_when_full)) {
    park_cache_request(request, wait_for_space);
    return cache_keeps_request;
  }
  const obstacle found = find_unwritten_data(request, extent::blocks);
  if (found == obstacle::none) return write_through(request);
  return wait_or_fail(request, found, failed_write_without_room);
}

// Writes that meet flushes raise the penalty that turns the unit's partial-write mode off.
obstacle find_closed_line(lreq_struct& request, const logical_cfg& unit) {
  if (!is_parity_level(unit.fault_tolerance_mode) && !cache.flush_read_requests_pending) {
    return obstacle::none;
  }
  cache_unit& cached = cache.unit[request.unit];
  for (const uint32_t line : lines_of(request)) {
    if (!(cache.line_usage[line] & F_Lock)) continue;
    if (cached.disable_DPW < 16 * cached.dpw_step) cached.disable_DPW += cached.dpw_step;
    if (!(cache.line_table[line].flags & NoNewWrt)) continue;
    request.cache_line_waiting = line;
    return obstacle::flush;
  }
  if (cached.disable_DPW != 0) cached.disable_DPW--;
  return obstacle::none;
}

void queue_as_dirty(uint32_t line) {
  const cache_line_entry& entry = cache.line_table[line];
  uint8_t& usage = cache.line_usage[line];
  if (usage & Dirty_) {
    if (entry.dq_prev != line) dirtyq_append_simple(line);
    return;
  }
  cache_status_lines[line].tag = entry.tag;
  uint32_t& lines_like_it = usage & Stuck_ ? cache.lines_perm_locked : cache.available_write_lines;
  require(lines_like_it != 0, LOCKUP_REQ_NEGATIVE_CURRENT_COUNT);
  lines_like_it--;
  usage = (usage & ~Stuck_) | Dirty_;
  dirtyq_append_simple(line);
}

// The end of the transfer records the dirty blocks, and only then is the host answered.
void cache_mark_dirty(const lreq_struct& request) {
  const uint32_t now = OS_timestamp();
  for (uint32_t i = 0; i < request.line_count; i++) {
    const uint32_t line = request.cache_index_list[i];
    const uint32_t blocks = request_blocks(request, i);
    cache_line_entry& entry = cache.line_table[line];
    if (cache.line_usage[line] & F_Lock && entry.D_bits & blocks) entry.ND_bits |= blocks;
    entry.V_bits |= blocks;
    entry.D_bits |= blocks;
    entry.I_bits &= ~blocks;
    entry.flags &= ~FSkipped;
    entry.dirty_time = now;
    queue_as_dirty(line);
  }
  set_cache_flags(cache_valid);
  cache.unit[request.unit].last_dirty_time = now;
}

uint8_t post(lreq_struct& request, const logical_cfg& unit, bool sequential) {
  for (const uint32_t line : lines_of(request)) cache.line_table[line].seq_write = sequential;
  request.first_line_index = request.cache_index_list[0];
  cache_begin_transfer(request);
  const bool moved = cache_transfer_data(request, transfer_direction::to_cache);
  if (cache_memory_failed()) {
    complete_cache_dma(request);
    cache_catastrophic_failure();
    return unit.volume_state == volume_FAILED ? uint8_t{failed_post_memory}
                                              : write_through(request);
  }
  if (!moved) {
    drop_clean_cache_blocks(request);
    return cache_finished;
  }
  // Only now: while the data moved, the FLUSH task may have found nothing dirty and disarmed.
  if (!data_preservation_armed) cache_arm_data_preservation();
  cache_mark_dirty(request);
  if (IoPathVars.pms_running) pms_write_posted(request.unit);
  if (cache.available_write_lines < cache.num_write_cache_lines / 2) wake_idle_flush_task();
  return cache_finished;
}

uint8_t try_to_post(lreq_struct& request, const logical_cfg& unit, bool sequential) {
  const uint32_t count = request.line_count;
  cache_lookup_lines(request, 0, count);
  const bool misses = cache_count_real_lines(request, count) == 0;
  const bool bypasses =
      misses && count > cache.big_block_bypass_limit && !cache.unit[request.unit].parity_unit;
  const obstacle incoming = find_incoming_data(request);
  const bool has_lines = !bypasses && incoming == obstacle::none && get_write_lines(request);
  cache_unlock_lines(request, count);

  if (bypasses) return write_through(request);
  if (incoming != obstacle::none) return wait_or_fail(request, incoming, 0);
  if (!has_lines) return write_without_room(request, sequential);
  const obstacle closed = find_closed_line(request, unit);
  if (closed != obstacle::none) return wait_or_fail(request, closed, 0);
  return post(request, unit, sequential);
}

}  // namespace

uint8_t cache_write(lreq_struct& request, const logical_cfg& unit) {
  const write_decision decision = decide(request, unit);
  return decision.posts ? try_to_post(request, unit, decision.sequential) : write_through(request);
}
