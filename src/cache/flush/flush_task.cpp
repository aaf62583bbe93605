#include "src/cache/flush_task.h"

#include <utility>

#include "project_ostrel/start.h"
#include "src/base/management_codes.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cache/flush/completion.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/flush/gathering.h"
#include "src/cache/flush/selection.h"
#include "src/cache/host_requests.h"
#include "src/cache/io/transfer.h"
#include "src/cli/print/debug_print.h"
#include "src/parse/dispatch.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

event_group Flush_Events;

// The task holds the stack lock except while it waits or dispatches. So a line that it has chosen
// is still what it was when its flush is built, and no wake-up comes before the flag that asks for
// it.
namespace {

constexpr uint32_t ticks_while_held_off = 10;
constexpr int32_t longest_wait = 10 * ticks_per_second;
constexpr uint32_t most_lines_in_flight = 9000;
constexpr uint32_t eager_passes = 128;  // without a flush, before the task waits between them

bool may_flush() {
  return !cache.disable_flush_task && dirtyq_initialised() && global_ris &&
         !IoPathVars.abnormal_volume_state && !cache.wrong_configuration_signature;
}

void wait_for_event(event_number event, uint8_t& waiting) {
  waiting = 1;
  {
    stack_lock_pause outside;
    uint32_t seen;
    OS_event_flags_get(&Flush_Events, event, event_wait, &seen, longest_wait);
  }
  waiting = 0;
}

// For one in `divisor` of the flushes in flight.
void wait_for_completions(uint32_t divisor) {
  cache.num_reqs_to_wake_flush = cache.flush_requests_pending / divisor;
  if (cache.num_reqs_to_wake_flush == 0) return sleep_ticks(1);
  wait_for_event(event_flush_parked, cache.flush_sleeping);
}

void dispatch_retries() {
  if (!cache.flush_retry_q.empty()) resubmit_cache_waiters();
}

void count_flush(const lreq_struct& request) {
  const bool reads = request.command == BMIC_READ;
  cache.flush_requests_pending++;
  cache.unit[request.unit].flush_reqs++;
  cache.flush_lines_outstanding += request.line_count;
  if (reads) cache.flush_read_requests_pending++;
  if (!IoPathVars.pms_running) return;
  reads ? pms_flush_read(request.unit) : pms_flush_write(request.unit, request.block_count);
}

void send(lreq_struct& request) {
  count_flush(request);
  if (request.command == BMIC_WRITE) cache_build_sg_list(request, cache.flush_line_list);
  request.callback = flush_complete;
  request.start_time = OS_timestamp();
  dispatch_beside_parse_task(request);
}

// False: no flush is due, or it was abandoned; the request stays the caller's.
bool start_flush(lreq_struct& request) {
  cache.cache_has_been_invalidated = 0;
  const uint32_t line = dirtyq_next_flush_line();
  if (line == no_line) return false;
  if (!(cache.line_usage[line] & Dirty_)) {
    debug_printf(0, "DQNext clean line! cache_usage[0x%X]=0x%X, dirty_bits=0x%X\n", line,
                 cache.line_usage[line], cache.line_table[line].D_bits);
    lock_up(LOCKUP_REQ_INVALID_INTERNAL, {"Flush_Task", "flush_task", __LINE__});
  }
  const bool built = build_flush(request, line);
  cache.priority_flush = 0;
  if (built) send(request);
  return built;
}

void pace(uint32_t idle_passes) {
  if (cache.flush_requests_pending > cache.max_flushes_to_send ||
      cache.flush_lines_outstanding > most_lines_in_flight) {
    wait_for_completions(2);
  } else if (idle_passes >= eager_passes) {
    if (dirtyq_length() == 0) return;
    cache.flush_sleep_count_total++;
    wait_for_completions(2);
  } else if (idle_passes > 0) {
    stack_lock_pause let_others_in;
  }
}

void flush_while_dirty() {
  lreq_struct* request = nullptr;
  for (uint32_t idle_passes = 0; idle_passes < eager_passes || dirtyq_length() != 0;) {
    dispatch_retries();
    if (!may_flush() || threads_stop_requested) break;
    if (!request) request = lreq_alloc_no_wait();
    if (!request) {
      wait_for_completions(4);
      continue;
    }
    if (start_flush(*request)) {
      request = nullptr;
      idle_passes = 0;
    } else if (idle_passes < eager_passes) {
      idle_passes++;
    }
    pace(idle_passes);
  }
  stack_lock_pause outside;
  lreq_free(request);
}

void wait_for_dirty_lines() {
  check_power_up_flush_complete();
  dispatch_retries();
  if (dirtyq_length() != 0) return;
  // The background rests until the last preserved line is written. The next posted write, which
  // doesn't wake this task, must not prolong that.
  if (cache_writes_preserved_data()) return wait_for_completions(1);
  wait_for_event(event_flush, cache.flush_wait_for_post);
}

}  // namespace

void Flush_Task(uintptr_t) {
  while (!task_should_exit()) {
    stack_lock_guard lock;
    if (!may_flush()) {
      sleep_ticks(ticks_while_held_off);
    } else if (dirtyq_length() == 0) {
      wait_for_dirty_lines();
    } else {
      flush_while_dirty();
    }
  }
}
