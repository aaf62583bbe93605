#include "src/cache/flush/selection.h"

#include <algorithm>

#include "src/cache/flush/dirty_queue.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/io_path.h"

uint64_t flush_cursor[unit_count];

namespace {

constexpr uint32_t saturated_drive_requests = 32;
constexpr uint32_t spans_kept_for_a_stream = 4;

uint32_t next_priority_line() {
  for (; cache.pfl_out != cache.pfl_in;
       cache.pfl_out = (cache.pfl_out + 1) % priority_flush_ring_size) {
    const uint32_t line = cache.priority_flush_line[cache.pfl_out];
    if ((cache.line_usage[line] & (Dirty_ | F_Lock)) != Dirty_) continue;
    if (!(cache.line_table[line].flags & Priority)) continue;
    // It stays at the head until a later call finds it under flush.
    if (!line_is_busy(line)) return line;
    cache.priority_flush_line_busy_total++;
    break;
  }
  return no_line;
}

// The stream that wrote the line has probably not finished its stripe.
bool is_young(const cache_unit& unit, const cache_line_entry& entry, uint32_t now) {
  return entry.seq_write && !flush_option(cache_cfg_flush_young_lines) &&
         now - entry.dirty_time < unit.acc_flush_lat * 2 / blocks_per_line;
}

bool checks_stripe_locks(const cache_unit& unit) {
  return flush_option(cache_cfg_abandon_flush_at_stripe_lock) ||
         (unit.parity_unit && !unit.solid_state && !flush_option(cache_cfg_no_stripe_lock_check));
}

bool flush_candidate_busy(const cache_unit& unit, uint32_t line, uint32_t now) {
  if (line_is_busy(line)) return true;
  if (unit.flush_reqs == 0) return false;
  const cache_line_entry& entry = cache.line_table[line];
  return is_young(unit, entry, now) ||
         (checks_stripe_locks(unit) && line_is_stripe_locked(entry.tag));
}

bool members_are_saturated(uint32_t number) {
  const auto members = ris_unit(number).members();
  return !members.empty() && std::ranges::all_of(members, [](uint32_t member) {
    const uint32_t drive = ris_drive_for(member);
    if (drive >= MAX_BMIC_DRIVES) return false;
    const drive_queue_struct& queue = drive_queues[drive];
    return queue.queued + queue.outstanding >= saturated_drive_requests;
  });
}

// The fuller the write region, the more flushes a unit may have in flight.
uint32_t flushes_allowed(const cache_unit& unit, bool hurried) {
  const uint32_t available = hurried || cache.shutdown_occurred ? 0 : cache.available_write_lines;
  const uint32_t level = available >> cache.flush_threshold_shift_factor;
  const flush_limit& limit = unit.flush_threshold[std::min(level, flush_threshold_levels - 1)];
  return IoPathVars.active_host_read_count ? limit.with_reads : limit.without_reads;
}

bool is_held_back(uint32_t number) {
  if (flush_option(cache_cfg_flush_only_for_space) && !requests_wait_for_space() &&
      !cache_has(cache_waiting_for_buffers) && !cache.shutdown_occurred) {
    return true;
  }
  const bool hurried = cache_power_up_flush() || cache.non_blocking_flush;
  if (!hurried && !flush_option(cache_cfg_flush_to_saturated_drives) &&
      members_are_saturated(number)) {
    return true;
  }
  const cache_unit& unit = cache.unit[number];
  const uint32_t dirty_read_lines = cache.num_read_cache_lines - cache.available_read_lines;
  return unit.flush_reqs > flushes_allowed(unit, hurried) &&
         cache.flush_requests_pending > dirty_read_lines / 32;
}

void sort_simple_list(cache_unit& unit, bool held_back, uint32_t now) {
  if (unit.solid_state || unit.seq_w_trend >= trend_all_sequential ||
      flush_option(cache_cfg_no_sorting)) {
    return;
  }
  while (unit.dq_head != no_line) {
    const bool goes_at_once =
        !held_back && unit.sorted_dq_len == 0 && !flush_candidate_busy(unit, unit.dq_head, now);
    if (goes_at_once) return;
    dirtyq_insert(unit.dq_head);
  }
}

// A sequential stream gets the time to fill whole stripes.
bool flush_is_due(const cache_unit& unit, uint32_t now) {
  return cache.available_write_lines < cache.num_write_cache_lines / 2 ||
         now - unit.last_dirty_time >= timestamps_per_second ||
         unit.seq_w_trend < trend_mostly_sequential ||
         unit.dirty_lines() > spans_kept_for_a_stream * unit.flush_span;
}

uint32_t sweep_sorted_queue(uint32_t number, uint32_t now) {
  const cache_unit& unit = cache.unit[number];
  uint64_t& cursor = flush_cursor[number];
  for (uint32_t tries = unit.sorted_dq_len; tries > 0; tries--) {
    const uint32_t line = dirtyq_line_after(number, cursor);
    if (!flush_candidate_busy(unit, line, now)) {
      cache.dirtyq_sorted++;
      return line;
    }
    cursor = tag_number(cache.line_table[line].tag);
    if (unit.flush_span != 0 && !flush_option(cache_cfg_cursor_follows_gathered_lines)) {
      cursor += unit.flush_span - 1 - cursor % unit.flush_span;
    }
  }
  return no_line;
}

uint32_t rotate_simple_list(const cache_unit& unit, uint32_t now) {
  for (uint32_t tries = unit.simple_dq_len; tries > 0; tries--) {
    if (!flush_candidate_busy(unit, unit.dq_head, now)) {
      cache.dirtyq_unsorted++;
      return unit.dq_head;
    }
    dirtyq_append_simple(unit.dq_head);
  }
  return no_line;
}

uint32_t next_line_of(uint32_t number, uint32_t now) {
  cache_unit& unit = cache.unit[number];
  if (unit.dirty_lines() == 0) return no_line;
  const bool held_back = is_held_back(number);
  sort_simple_list(unit, held_back, now);
  if (held_back || !flush_is_due(unit, now)) return no_line;
  const uint32_t line = sweep_sorted_queue(number, now);
  return line != no_line ? line : rotate_simple_list(unit, now);
}

}  // namespace

bool line_is_stripe_locked(uint64_t tag) {
  const uint32_t unit = tag_unit(tag);
  return stripe_is_locked(unit, ris_unit(unit), tag_number(tag) * blocks_per_line, blocks_per_line);
}

uint32_t dirtyq_next_flush_line() {
  uint32_t line = next_priority_line();
  cache.priority_flush = line != no_line;
  const uint32_t now = OS_timestamp();
  const uint32_t units = cache.last_pwrite_configured_unit + 1;
  for (uint32_t visits = 0; line == no_line && visits < units; visits++) {
    const uint32_t unit = cache.flush_volume % units;
    cache.flush_volume = (unit + 1) % units;
    line = next_line_of(unit, now);
  }
  return line;
}
