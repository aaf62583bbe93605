// Brings the cache to rest, and empties it after it was disabled.
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/host_requests.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/invalidation.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/rest_limit.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t passes_for_stuck_lines = 3;

bool transfers_pending() { return cache.read_ahead_requests_pending || cache.dma_requests_pending; }

// What PARSE waits for may lie in its own queues: read-aheads, and flushes to be retried.
void dispatch_own_work(bool retry_activity) {
  // Other tasks only wait; these queues are left to PARSE.
  if (current_task() != task_PARSE) return;
  if (retry_activity) dispatch_cache_ready_retries();
  resubmit_cache_waiters();
  // Only the dispatch runs without the lock. The cache's state may have changed on return, so the
  // callers test their conditions again.
  stack_lock_pause outside;
  dispatch_queued_requests();
}

// Stuck lines of units that are out of service don't count, since nobody can write them out.
// Without an image no unit's state is known, and one stuck line is enough.
bool usable_unit_has_stuck_lines() {
  for (uint32_t line = 0; line < cache.num_real_cache_lines && cache.lines_perm_locked; line++) {
    if (!(cache.line_usage[line] & Stuck_)) continue;
    const uint32_t unit = tag_unit(cache.line_table[line].tag);
    if (!global_ris || !state_is_out_of_service(ris_unit(unit).volume_state)) return true;
  }
  return false;
}

// Stuck lines keep their contents, and as long as there are some, cache_valid stays set. The walk
// starts past the first num_status_lines lines, as load_cache_status does.
void empty_cache() {
  for (uint32_t line = cache.num_status_lines; line < cache.total_cache_lines; line++) {
    if (!(cache.line_usage[line] & Stuck_)) free_cache_line(line);
  }
  if (cache.lines_perm_locked == 0) clear_cache_flags(cache_valid);
  wake_cache_waiters(1u << wait_for_space);
}

// These are about backup power, which reads don't need.
bool leaves_read_cache(int32_t code) {
  return code == disable_backup_power_failed || code == disable_backup_power_26 ||
         code == disable_backend_6 || code == disable_last_permanent ||
         code == disable_backup_power_33;
}

// Ends the shutdown, and if the reason was only backup power, sets the cache up again with a write
// size of 0. The flag for a read-only cache is set only when that configuration succeeded.
void end_shutdown() {
  cache.dont_post_bits &= ~dont_post_backup_power_offline;
  cache.shutdown_occurred = 0;
  if (global_ris && leaves_read_cache(current_cache_disable_code()) &&
      configure_cache(read_region_mib(), 0, global_ris->ctlr.cache.logical_drive_disable_map)) {
    set_cache_flags(cache_made_read_only);
  }
  evaluate_cache_state();
}

bool is_shut_down() { return !cache.enabled && cache.shutdown_occurred; }

}  // namespace

void wait_cache_activity(uint32_t unit) {
  stack_lock_guard lock;
  // A reference, because the counter falls while this task sleeps; a copy would never reach zero.
  // Transfers and the use of the dirty queue are counted for the whole cache, so even the wait for
  // one unit includes those of others.
  const uint16_t& flushes =
      unit == any_unit ? cache.flush_requests_pending : cache.unit[unit].flush_reqs;
  while (flushes || transfers_pending() || cache.flush_using_dirty_q) {
    sleep_ticks(1);
    if (current_task() != task_PARSE) continue;
    // A request that is dispatched here may wait for a flush.
    const uint8_t was_disabled = std::exchange(cache.disable_flush_task, 0);
    dispatch_own_work(true);
    // Puts back the earlier value instead of 1, as the flush task may not have been disabled.
    cache.disable_flush_task = was_disabled;
  }
}

// Works and sleeps until transfers, flushes and dirty lines are gone, or the time limit is over.
// True only if no dirty line remains and no usable unit has a stuck one.
bool cease_cache_activity(bool retry_activity) {
  debug_printf(0, "Ceasing cache activity (retry activity=%u, task=%d)\n", retry_activity,
               current_task());
  stack_lock_guard lock;
  if (IoPathVars.abnormal_volume_state) {
    debug_printf(0, "%s: Failed to terminate cache activity due to an abnormal volume state\n",
                 "cease_cache_activity");
    return false;
  }
  set_cache_flags(cache_waiting_for_buffers);
  const rest_limit limit;
  uint32_t stuck_passes = 0;
  // Without an image nothing is flushed.
  while (transfers_pending() || cache.flush_requests_pending || (dirtyq_length() && global_ris) ||
         (retry_activity && cache_queued_retries())) {
    if (limit.is_over()) {
      clear_cache_flags(cache_waiting_for_buffers);
      return false;
    }
    dispatch_own_work(retry_activity);
    // The count rises only on passes that find stuck lines, so a call makes at most three
    // attempts, even if such lines turn up late.
    if (cache.lines_perm_locked && stuck_passes++ < passes_for_stuck_lines) {
      release_stuck_cache_lines();
    }
    if (dirtyq_length()) wake_idle_flush_task();
    sleep_ticks(1);
  }
  clear_cache_flags(cache_waiting_for_buffers);
  // Without an image the loop can end with dirty lines left, so their absence is tested here
  // again.
  return dirtyq_length() == 0 && !usable_unit_has_stuck_lines();
}

bool write_out_posted_data() {
  stack_lock_guard lock;
  // Without this bar on posting, new writes could refill the cache as fast as it is drained.
  cache.dont_post_bits |= dont_post_while_written_out;
  const bool complete = cease_cache_activity(true);
  cache.dont_post_bits &= ~dont_post_while_written_out;
  return complete;
}

// Stricter than cease_cache_activity, which forgives stuck lines of failed units: here each stuck
// line and all withheld data count as well.
bool vacate_cache(bool retry_activity) {
  stack_lock_guard lock;
  return cease_cache_activity(retry_activity) && !cache_holds_posted_data();
}

bool cache_holds_posted_data() {
  return cache.lines_perm_locked != 0 || dirtyq_length() != 0 ||
         cache_units_with_withheld_data() != 0;
}

bool cache_shutdown_occurred() { return cache.shutdown_occurred; }

bool cache_is_draining() {
  return cache.task_wait_status & requests_wait_for(wait_for_space) || cache_power_up_flush() ||
         cache_shutdown_occurred() || cache.non_blocking_flush;
}

void process_cache_state_change(bool retry_activity) {
  stack_lock_guard lock;
  // What the cache holds for failed units may be damaged, and must not wait for their return.
  if (cache_has(cache_failed_catastrophically)) invalidate_failed_units_cache();
  if (cache.enabled) {
    // Gives other tasks a tick to run before the state is evaluated.
    sleep_ticks(1);
    evaluate_cache_state();
  }
  // The wait leaves the lock, and may dispatch a request that does all this itself.
  if (!is_shut_down() || !cease_cache_activity(retry_activity) || !is_shut_down()) return;
  // Must precede end_shutdown, which may configure the cache anew and so needs the old lines
  // released.
  if (cache_lines_exist()) empty_cache();
  end_shutdown();
}
