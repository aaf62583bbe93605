#include "src/cache/io/waits.h"

#include <bit>

#include "src/cache/cache.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/flush_task.h"
#include "src/cache/host_requests.h"
#include "src/core/queues/schedule.h"
#include "src/parse/dispatch.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t bit_of(wait_reason reason) { return 1u << reason; }
constexpr uint32_t line_reasons = bit_of(wait_for_space) - 1;

void note_waiting(uint32_t bits) { cache.task_wait_status |= bits; }
void note_not_waiting(uint32_t bits) { cache.task_wait_status &= ~bits; }

// All of a line's waiters are woken together, so the count only has to stay above 0.
void count_waiter(uint32_t line, wait_reason reason) {
  uint8_t& waiters = cache.line_table[line].waiters[reason];
  if (waiters != UINT8_MAX) waiters++;
}

// The drives' queues read both counts without the lock.
void count_parked(const lreq_struct& request, wait_reason reason, int32_t change) {
  interlocked<uint16_t>& of_unit = cache.unit[request.unit].retry_q_len;
  interlocked<uint16_t>& of_reason = cache.retries_queued[reason];
  of_unit = static_cast<uint16_t>(of_unit + change);
  of_reason = static_cast<uint16_t>(of_reason + change);
  of_reason != 0 ? note_waiting(requests_wait_for(reason))
                 : note_not_waiting(requests_wait_for(reason));
}

void make_waiters_ready(uint32_t line, wait_reason reason) {
  cache.line_table[line].waiters[reason] = 0;
  cache_request_queue& parked = cache.retry_q[reason];
  lreq_struct* before = nullptr;
  for (lreq_struct& request : parked) {
    if (request.cache_line_waiting != line) {
      before = &request;
      continue;
    }
    parked.remove_after(before);
    count_parked(request, reason, -1);
    cache.cache_ready_q.push_back(request);
    cache.ready_queue_depth++;
    cache.ready_queued_total++;
    cache.retries_ready |= bit_of(reason);
  }
}

// True the first time.
bool mark_as_retried(lreq_struct& request) {
  if (request.request_type & req_cache_retry) return false;
  request.request_type |= req_cache_retry;
  request.first_retry_time = OS_timestamp();
  return true;
}

void dispatch_outside_lock(lreq_struct& request) {
  stack_lock_pause outside;
  dispatch_logical_request(request);
}

void dispatch_ready_queue() {
  cache.retries_ready &= ~line_reasons;
  while (lreq_struct* request = cache.cache_ready_q.pop_front()) {
    cache.ready_queue_depth--;
    cache.ready_retries_executed_total++;
    mark_as_retried(*request);
    dispatch_outside_lock(*request);
  }
}

// One request of each unit in turn. True when another pass is worthwhile.
bool dispatch_space_waiters() {
  bool dispatched = false;
  for (uint32_t visits = 0; visits <= cache.last_pwrite_configured_unit; visits++) {
    const bool wraps = cache.retry_write_volume >= cache.last_pwrite_configured_unit;
    cache.retry_write_volume = wraps ? 0 : cache.retry_write_volume + 1;
    cache_unit& unit = cache.unit[cache.retry_write_volume];
    lreq_struct* request = unit.write_retry_q.head;
    if (!request) continue;
    // A unit with more than its share of the lines lets the others go first, once.
    if (mark_as_retried(*request) && unit.dirty_lines() > cache.vol_max_write_cache_lines) continue;
    unit.write_retry_q.pop_front();
    count_parked(*request, wait_for_space, -1);
    dispatch_outside_lock(*request);
    if (unit.write_retry_q.head == request) return false;  // parked again: too few lines are free
    dispatched = true;
  }
  return dispatched && cache.retries_queued[wait_for_space] != 0;
}

}  // namespace

void boost_flushes_under(const lreq_struct& request) {
  if (cache.unit[request.unit].flush_reqs != 0) boost_low_priority_range(request);
}

void wake_idle_flush_task() {
  if (!std::exchange(cache.flush_wait_for_post, 0)) return;
  OS_event_flags_set(&Flush_Events, event_flush, event_set);
}

void wake_flush_task() {
  wake_idle_flush_task();
  if (!std::exchange(cache.flush_sleeping, 0)) return;
  OS_event_flags_set(&Flush_Events, event_flush_parked, event_set);
}

void hurry_line_flush(const lreq_struct& request, uint32_t line) {
  if (cache.line_usage[line] & F_Lock) {
    cache.line_table[line].flags |= Priority;
    return boost_flushes_under(request);
  }
  push_priority_flush_line(line);
  wake_flush_task();
}

void park_cache_request(lreq_struct& request, wait_reason reason) {
  count_parked(request, reason, +1);
  cache.retry_wait_total[reason]++;
  request.code_path_debug |= bit_of(reason);
  if (reason == wait_for_space) {
    cache_request_queue& queue = cache.unit[request.unit].write_retry_q;
    request.request_type& req_cache_retry ? queue.push_front(request) : queue.push_back(request);
    return wake_idle_flush_task();
  }
  count_waiter(request.cache_line_waiting, reason);
  cache.retry_q[reason].push_back(request);
  if (reason == wait_for_fill) boost_flushes_under(request);
  if (reason == wait_for_flush) hurry_line_flush(request, request.cache_line_waiting);
}

void cache_wait_inline(wait_reason reason, uint32_t line) {
  cache.inline_req_line_waiting = line;
  if (line != no_line) count_waiter(line, reason);
  note_waiting(task_waits_for(reason));
  cache.inline_wait_total[reason]++;
  {
    stack_lock_pause outside;
    uint32_t seen;
    OS_event_flags_get(&IoPathVars.parse_events, event_parse_cache_wait, event_wait, &seen,
                       no_time_limit);
  }
  note_not_waiting(task_waits_for(reason));
  cache.inline_req_line_waiting = no_line;
}

void wake_cache_waiters(uint32_t reasons) {
  bool wakes_task = false;
  if (reasons & bit_of(wait_for_space)) {
    wakes_task = cache.task_wait_status & task_waits_for(wait_for_space);
    if (cache.retries_queued[wait_for_space] != 0) cache.retries_ready |= bit_of(wait_for_space);
  }
  if (reasons & line_reasons) {
    const auto reason = static_cast<wait_reason>(std::bit_width(reasons & line_reasons) - 1);
    for (const uint32_t* line = cache.line_wake_up_list; *line != no_line; line++) {
      make_waiters_ready(*line, reason);
      wakes_task |=
          cache.task_wait_status & reasons & line_reasons && *line == cache.inline_req_line_waiting;
    }
  }
  if (wakes_task) OS_event_flags_set(&IoPathVars.parse_events, event_parse_cache_wait, event_set);
  if (cache.retries_ready) request_deferred_work();
}

void cache_wake_up::add_line(uint32_t line) {
  if (cache.line_table[line].waiters[reason_] == 0) return;
  cache.line_wake_up_list[count_++] = line;
  reasons_ |= bit_of(reason_);
}

void cache_wake_up::add_write_space() {
  constexpr uint32_t anybody = task_waits_for(wait_for_space) | requests_wait_for(wait_for_space);
  if (cache.task_wait_status & anybody) reasons_ |= bit_of(wait_for_space);
}

void cache_wake_up::wake() {
  if (reasons_ == 0) return;
  cache.line_wake_up_list[count_] = no_line;
  wake_cache_waiters(reasons_);
}

uint32_t cache_queued_retries() {
  uint32_t count = cache.ready_queue_depth;
  for (const uint16_t parked : cache.retries_queued) count += parked;
  return count;
}

bool cache_has_queued_requests() {
  stack_lock_guard lock;
  return cache.retries_ready || !cache.flush_retry_q.empty();
}

// The bits are cleared before the work they stand for: a wake-up during a dispatch sets them again.
void dispatch_cache_ready_retries() {
  stack_lock_guard lock;
  if (cache.retries_ready & line_reasons) dispatch_ready_queue();
  while (cache.retries_ready & bit_of(wait_for_space)) {
    cache.retries_ready &= ~bit_of(wait_for_space);
    if (dispatch_space_waiters()) cache.retries_ready |= bit_of(wait_for_space);
  }
}

bool cache_queue_flush_retry(lreq_struct& request) {
  const bool was_empty = cache.flush_retry_q.empty();
  cache.flush_retry_q.push_back(request);
  wake_flush_task();  // PARSE may be waiting for this very flush
  return was_empty;
}

void resubmit_cache_waiters() {
  stack_lock_guard lock;
  // The FLUSH task dispatches them, too.
  while (lreq_struct* request = cache.flush_retry_q.pop_front()) {
    dispatch_beside_parse_task(*request);
  }
}
