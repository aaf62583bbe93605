// Where host requests enter the cache, pass it by, and report back.
#include "src/base/management_codes.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/io/roads.h"
#include "src/cache/io/transfer.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/allocation.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/lines/invalidation.h"
#include "src/cache/state/memory_map.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint32_t longest_parking = 500000;  // 5 seconds of OS_timestamp

bool cache_serves(uint32_t unit) { return cache.enabled && !cache.unit[unit].cache_off; }

bool must_bypass(const lreq_struct& request) {
  if (request.line_count > max_request_lines) return true;
  // Transfers reach the data through the host's mapping of the command.
  const bool mapped = request.request_type & req_host_addresses &&
                      !came_through_mailbox(request.host_object.transport.data);
  if (!mapped || request.transfer.sg_count > max_transfer_elements) return true;
  return request.request_type & req_cache_retry &&
         OS_timestamp() - request.first_retry_time >= longest_parking;
}

uint8_t bypass(lreq_struct& request) {
  if (request.command != BMIC_READ) count_write_through(request);
  return prepare_cache_bypass(request, request.line_count) ? uint8_t{cache_passes}
                                                           : uint8_t{failed_bypass};
}

uint8_t take_road(lreq_struct& request, const logical_cfg& unit) {
  stack_lock_guard lock;
  if (cache_has(cache_line_needs_removal)) cache_remove_damaged_lines();
  if (!cache_serves(request.unit) || !cache_lines_exist() || must_bypass(request)) {
    return bypass(request);
  }
  return request.command == BMIC_READ ? cache_read(request, unit) : cache_write(request, unit);
}

enum class bypass_pass : uint8_t { clear, must_wait, stuck };

bypass_pass clear_lines_for_bypass(const lreq_struct& request, uint32_t line_count, bool first) {
  const bool writes = request.command == BMIC_WRITE || request.command == BMIC_WRITE_TO_MEDIA;
  bypass_pass outcome = bypass_pass::clear;
  bool boosted = false;
  for (uint32_t i = 0; i < line_count; i++) {
    const uint32_t line = cache_find_line(request.unit, request.cache_tag + i);
    if (!is_real_line(line)) continue;
    const uint8_t& usage = cache.line_usage[line];
    cache_line_entry& entry = cache.line_table[line];
    if (usage & Stuck_) {
      if (!first) return bypass_pass::stuck;
      release_stuck_cache_lines();
    }
    if (usage & (Locked | F_Lock | Dirty_ | Stuck_ | DMA_Wr)) {
      outcome = bypass_pass::must_wait;
      if (usage & F_Lock && std::exchange(boosted, true)) {
        entry.flags |= Priority;
      } else if (usage & F_Lock || (usage & Dirty_ && (first || !(entry.flags & Priority)))) {
        hurry_line_flush(request, line);
      }
    } else if (writes && !(usage & R_Lock)) {
      entry.V_bits = entry.I_bits = 0;
      cache_move_line_to_set(line, no_set);
      if (is_write_line(line)) cache_status_lines[line] = {};
    }
  }
  return outcome;
}

// False: the host hasn't got its data.
bool deliver_fill(lreq_struct& request) {
  restore_host_request(request);
  bool delivered = !request.failed() && cache_transfer_data(request, transfer_direction::to_host);
  if (cache_memory_failed()) {
    cache_catastrophic_failure();
    delivered = false;
  }
  if (!delivered) request.status |= logical_fatal;
  return delivered;
}

void end_fill_of_line(uint32_t line, bool succeeded) {
  cache_line_entry& entry = cache.line_table[line];
  if (succeeded) {
    entry.V_bits |= ~(entry.I_bits | entry.ND_bits);
    if (entry.V_bits != 0) set_cache_flags(cache_valid);
  } else {
    // The failed read may have written anywhere in the line.
    cache.read_ahead_fatal_error_count++;
    entry.V_bits = 0;
    entry.LC = spent_stream_depth;
  }
  entry.ND_bits = entry.I_bits = 0;
  cache.line_usage[line] &= ~R_Lock;
}

void end_transfer_of_line(uint32_t line, bool into_line) {
  cache_line_entry& entry = cache.line_table[line];
  uint8_t& usage = cache.line_usage[line];
  uint32_t& pending = into_line ? entry.dma_writes_pending : entry.dma_reads_pending;
  REQUIRE_IN_TESTS(pending != 0, LOCKUP_REQ_EXCESS_COMPLETIONS);
  if (--pending != 0) return;
  usage &= into_line ? ~DMA_Wr : ~DMA_Rd;
  if (into_line && usage & Dirty_) cache_status_lines[line].dirty_blocks = entry.D_bits;
}

// A fill in flight doesn't bring them back.
void drop_clean_blocks(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  entry.V_bits = entry.D_bits;
  if (cache.line_usage[line] & R_Lock) entry.I_bits |= ~entry.D_bits;
}

// Calls visit(line) for each real line that holds some of these blocks.
template <class Visit>
void for_each_cached_line(uint32_t unit, uint64_t block, uint32_t count, Visit visit) {
  const uint64_t first = block / blocks_per_line;
  for (uint64_t i = 0; i * blocks_per_line < block % blocks_per_line + count; i++) {
    if (const uint32_t line = cache_find_line(unit, first + i); is_real_line(line)) visit(line);
  }
}

}  // namespace

uint32_t averaged_host_queue_depth() { return IoPathVars.accumulated_cmds / 1024; }

void count_write_through(lreq_struct& request) {
  request.lreq_flags |= lreq_write_through;
  OS_atomic_increment(&IoPathVars.active_write_thru_cache_vol);
}

// A disabled cache may still have dirty lines: stuck, under flush, or kept from the previous life.
// And a write that begins now has to be counted, since flushes may start before it ends.
bool cache_watches(uint32_t unit) { return cache_serves(unit) || write_region_present; }

uint8_t cache_io_request(lreq_struct& request, logical_cfg& unit) {
  compute_cache_line_span(request);
  const uint8_t result = take_road(request, unit);
  if (result & cache_failed && request.lreq_flags & lreq_write_through) {
    request.lreq_flags &= ~lreq_write_through;
    OS_atomic_decrement(&IoPathVars.active_write_thru_cache_vol);
  }
  if (result == cache_finished) cache_end_transfer(request);
  return result;
}

bool prepare_cache_bypass(lreq_struct& request, uint32_t line_count) {
  stack_lock_guard lock;
  for (bool first = true; cache_lines_exist(); first = false) {
    const bypass_pass outcome = clear_lines_for_bypass(request, line_count, first);
    if (outcome != bypass_pass::must_wait) return outcome == bypass_pass::clear;
    sleep_ticks(1);
  }
  return true;
}

void complete_cache_request(lreq_struct& request) {
  const bool succeeded = request.cache_fill_req ? !request.failed() : deliver_fill(request);
  stack_lock_guard lock;
  cache_wake_up wake_up(wait_for_fill);
  for (const uint32_t line : lines_of(request)) {
    end_fill_of_line(line, succeeded);
    wake_up.add_line(line);
    if (is_write_line(line)) wake_up.add_write_space();
  }
  REQUIRE_IN_TESTS(cache.read_ahead_requests_pending != 0, LOCKUP_REQ_EXCESS_COMPLETIONS);
  cache.read_ahead_requests_pending--;
  wake_up.wake();
}

void complete_cache_dma(lreq_struct& request) {
  stack_lock_guard lock;
  cache_wake_up wake_up(wait_for_transfer);
  for (const uint32_t line : lines_of(request)) {
    end_transfer_of_line(line, request.command == BMIC_WRITE);
    wake_up.add_line(line);
    if (is_write_line(line) && cache.line_usage[line] == 0) wake_up.add_write_space();
  }
  REQUIRE_IN_TESTS(cache.dma_requests_pending != 0, LOCKUP_REQ_EXCESS_COMPLETIONS);
  cache.dma_requests_pending--;
  wake_up.wake();
}

void drop_clean_cache_blocks(lreq_struct& request) {
  if (!cache_has(cache_memory_configured)) return;
  stack_lock_guard lock;
  if (!cache_has(cache_memory_configured)) return;
  for_each_cached_line(request.unit, request.block, request.block_count, drop_clean_blocks);
}

void drop_clean_lines_of_unit(uint32_t unit) {
  stack_lock_guard lock;
  if (!cache_lines_exist()) return;
  for (uint32_t line = cache.num_status_lines; line < cache.total_cache_lines; line++) {
    const uint64_t tag = cache.line_table[line].tag;
    const bool wanted = unit == any_unit || tag_unit(tag) == unit;
    if (tag_holds_data(tag) && wanted) drop_clean_blocks(line);
  }
}

bool cache_has_unwritten_lines(uint32_t unit, uint64_t block, uint32_t count) {
  stack_lock_guard lock;
  if (!cache_lines_exist()) return false;
  bool found = false;
  for_each_cached_line(unit, block, count, [&found](uint32_t line) {
    found |= (cache.line_usage[line] & (F_Lock | Dirty_ | Stuck_ | DMA_Wr)) != 0;
  });
  return found;
}
