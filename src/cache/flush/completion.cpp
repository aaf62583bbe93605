/*
 * Ends flush requests: flush_complete records latency and failures, gives the request's lines
 * back, adjusts the counts of flushes in flight and wakes the flush task once enough of them have
 * ended. A read makes its blocks valid and returns a dirty line to the sorted queue, a write
 * clears dirty bits, and a failed write leaves the line stuck. The lines keep F_Lock until their
 * own state is settled, and the walk over them insists on it. Lines and counters change under the
 * stack lock; the event that wakes the task is set after its release.
 */
#include "src/cache/flush/completion.h"

#include <algorithm>

#include "src/base/management_codes.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/flush/gathering.h"
#include "src/cache/flush/selection.h"
#include "src/cache/flush_task.h"
#include "src/cache/host_requests.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/invalidation.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t longest_line_latency = 6250;  // in units of OS_timestamp
constexpr uint32_t failures_shown = 5;

// Calls visit(line, the flush's blocks of it).
template <class Visit>
void for_each_line(const lreq_struct& flush, Visit visit) {
  uint32_t line = flush.first_line_index;
  uint32_t offset = flush.first_offset;
  uint32_t blocks_left = flush.block_count;
  for (uint32_t i = 0; i < flush.line_count; i++) {
    // The visit of the previous line has already run, so a visit must leave following_line()
    // usable for its line.
    if (i > 0) line = following_line(line);
    require(line != no_line && cache.line_usage[line] & F_Lock, LOCKUP_REQ_INVALID_INTERNAL);
    // Only the first line can start at an offset: with first_offset 4 it takes at most
    // blocks_per_line - 4 blocks, and the next line goes on from block 0.
    const uint32_t blocks = std::min(blocks_left, blocks_per_line - offset);
    visit(line, block_mask(offset, blocks));
    blocks_left -= blocks;
    offset = 0;
  }
}

// Keeps a decaying sum, which settles near 32 times the latency per line: at a steady 100 it stays
// at 3200, since 3200 * 31 / 32 + 100 = 3200. The cap limits what one slow flush can add.
// line_count must not be 0.
void note_latency(const lreq_struct& flush) {
  cache_unit& unit = cache.unit[flush.unit];
  const uint32_t per_line = (OS_timestamp() - flush.start_time) / flush.line_count;
  unit.acc_flush_lat = std::min(per_line, longest_line_latency) + unit.acc_flush_lat * 31 / 32;
  unit.flush_done_count++;
}

void report_failed_write(const lreq_struct& flush) {
  // Failures that aren't printed count too, so they use up the few that are shown.
  const uint32_t failures = ++cache.flush_fatal_error_count;
  if (failures > failures_shown || !global_ris ||
      !state_allows_flushing(ris_unit(flush.unit).volume_state)) {
    return;
  }
  debug_printf(0, "flush request failed, U%02u LBA=0x%llX count=0x%X st=0x%X\n", flush.unit,
               flush.block, flush.block_count, flush.status);
  if (failures == failures_shown) debug_printf(0, "(not displaying additional flush errors)\n");
}

// Somebody waits for room, and this line is nearly free: the sweep takes it next.
void rewind_cursor_to(const cache_line_entry& entry) {
  if (!requests_wait_for_space() || entry.ND_bits != 0) return;
  uint64_t& cursor = flush_cursor[tag_unit(entry.tag)];
  // Before line 0 comes the highest number, after which the sweep starts again.
  if (cursor >= tag_number(entry.tag)) cursor = tag_number(entry.tag) - 1;
}

// The task may have found nothing dirty while the line was under flush, and gone to sleep.
void flush_again_soon(uint32_t line) {
  push_priority_flush_line(line);
  wake_idle_flush_task();
}

void end_read(const lreq_struct& flush, uint32_t line, uint32_t blocks, bool failed) {
  cache_line_entry& entry = cache.line_table[line];
  if (failed) {
    // The flag keeps find_dirty_block from calling the line fragmented, so it doesn't ask for the
    // same gaps again.
    entry.flags |= F_Rd_Err;
  } else {
    // The mask covers the whole span of the read, including blocks in its middle that were valid
    // before and whose data was not stored.
    entry.V_bits |= blocks;
  }
  if (!(cache.line_usage[line] & Dirty_)) return;
  dirtyq_insert(line);
  if (entry.flags & Priority) flush_again_soon(line);
  if (flush.volume_data->fault_tolerance_mode == raid_mirror ||
      flush_option(cache_cfg_cursor_rewind_at_all_levels)) {
    rewind_cursor_to(entry);
  }
}

void end_failed_write(uint32_t line) {
  uint8_t& usage = cache.line_usage[line];
  // A line that fails again is still stuck and must not be counted twice; end_write takes it off
  // the count when it gets clean.
  if (!(usage & Stuck_)) cache.lines_perm_locked++;
  // Without Dirty_ the line is not queued again here, but its D_bits stay, as the data has not
  // reached the drives.
  usage = (usage & ~Dirty_) | Stuck_;
  if (cache.lines_perm_locked > cache.num_write_cache_lines / 2) {
    cache.dont_post_bits |= dont_post_unable_to_flush;
  }
}

// The line changed while the drives wrote it, so their copies may differ for a good reason.
void warn_surface_analysis(uint64_t tag) {
  surface_unit_record& scan = sa.vol[tag_unit(tag)];
  const uint64_t start = tag_number(tag) * blocks_per_line;
  // True when the line and the row under scan share a block; ranges that merely touch don't count.
  if (scan.running && start < scan.current_stripe + scan.current_blocks_per_row &&
      scan.current_stripe < start + blocks_per_line) {
    scan.new_dirt_just_cleared = 1;
  }
}

void end_write(uint32_t line, uint32_t blocks) {
  cache_line_entry& entry = cache.line_table[line];
  if (entry.ND_bits != 0) warn_surface_analysis(entry.tag);
  // Blocks written by this flush become clean unless they changed meanwhile. If blocks 0 to 7 were
  // dirty and written, and block 3 is in ND_bits, D_bits goes from 0xFF000000 to 0x10000000.
  entry.D_bits &= ~blocks | entry.ND_bits;
  cache_status_lines[line].dirty_blocks = entry.D_bits;
  if (entry.D_bits == 0) {
    if (cache.line_usage[line] & Stuck_) cache.lines_perm_locked--;
    cache.line_usage[line] &= ~(Dirty_ | Stuck_);
    available_lines_beside(line)++;
    // This drops Priority and F_Rd_Err as well, so the line's next dirt starts without them.
    entry.flags = 0;
    return;
  }
  dirtyq_insert(line);
  if (entry.flags & Priority) {
    flush_again_soon(line);
  } else if (!flush_option(cache_cfg_no_cursor_rewind_after_flush)) {
    rewind_cursor_to(entry);
  }
}

// While free lines are hard to find, the allocation gets them from here.
void remember_clean_line(const cache_unit& unit, uint32_t line) {
  // Usage is 0 only once F_Lock is gone, so the caller has to unlock the line first.
  if (is_write_line(line) && cache.line_usage[line] == 0 &&
      cache.clean_line_list_index < clean_line_list_size &&
      cache.available_write_lines <= clean_line_list_size &&
      unit.seq_w_trend < trend_nearly_all_sequential) {
    cache.clean_line_list[cache.clean_line_list_index++] = line;
  }
}

void release_lines(const lreq_struct& flush, bool failed) {
  cache_wake_up wake_up(wait_for_flush);
  for_each_line(flush, [&](uint32_t line, uint32_t blocks) {
    cache_line_entry& entry = cache.line_table[line];
    entry.flags &= ~(Fl_Clean | NoNewWrt | FRd_Pend);
    if (flush.command == BMIC_READ) {
      end_read(flush, line, blocks, failed);
    } else {
      failed ? end_failed_write(line) : end_write(line, blocks);
      // Only now, because end_write keeps the blocks marked here dirty, and rewind_cursor_to
      // passes over a line that has such marks.
      entry.ND_bits = 0;
    }
    cache.line_usage[line] &= ~F_Lock;
    remember_clean_line(cache.unit[flush.unit], line);
    wake_up.add_line(line);
    // Also for a stuck line: those who wait for room may have to go through now, or to fail.
    if (!(cache.line_usage[line] & Dirty_)) wake_up.add_write_space();
  });
  // The waiters are woken once, after the last line has been released.
  wake_up.wake();
}

// True when the FLUSH task has slept for enough completions.
bool count_completion(const lreq_struct& flush) {
  cache.flush_lines_outstanding -= flush.line_count;
  if (flush.command == BMIC_READ) cache.flush_read_requests_pending--;
  cache.flush_requests_pending--;
  cache.unit[flush.unit].flush_reqs--;
  // The countdown runs only while the task sleeps. If it went to sleep with 9 flushes pending and
  // a divisor of 2, the fourth completion wakes it; clearing flush_sleeping keeps later ones from
  // counting on.
  if (!cache.flush_sleeping || --cache.num_reqs_to_wake_flush != 0) return false;
  cache.flush_sleeping = 0;
  return true;
}

}  // namespace

callback_result flush_complete(lreq_struct* request, void*, uint8_t) {
  // With failed memory even a successful request is treated as failed: nothing that was read
  // becomes valid, and nothing that was written becomes clean.
  const bool memory_failed = cache_memory_failed();
  if (memory_failed) cache_catastrophic_failure();
  bool wakes_task;
  {
    stack_lock_guard lock;
    note_latency(*request);
    if (request->command != BMIC_READ && request->failed()) report_failed_write(*request);
    release_lines(*request, request->failed() || memory_failed);
    wakes_task = count_completion(*request);
  }
  if (wakes_task) OS_event_flags_set(&Flush_Events, event_flush_parked, event_set);
  return callback_result::free_request;
}

bool cache_waits_for_flush(const lreq_struct& flush) {
  if (cache.unit[flush.unit].retry_q_len == 0) return false;
  stack_lock_guard lock;
  if (!cache.retries_queued[wait_for_flush] && !cache.retries_queued[wait_for_fill]) return false;
  bool awaited = false;
  // The walk requires F_Lock on the lines, so this may only be asked before release_lines has run
  // for the flush.
  for_each_line(flush, [&](uint32_t line, uint32_t) {
    if (cache.line_table[line].flags & Priority) awaited = true;
  });
  return awaited;
}
