#include "src/tasks/intake/deferred_work.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/intrusive.h"
#include "src/base/management_codes.h"
#include "src/cache/host_requests.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/parse/dispatch.h"
#include "src/resource/lreq.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/completion/host_io_count.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/intake/put_off.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint8_t> debug_request_in_progress;
uint32_t total_logical_retries;
uint32_t total_flush_lgcl_retries;

namespace {

lreq_struct* debug_request;  // guarded by the stack lock

// The PARSE task's own.
intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> for_next_tick;
uint32_t last_tick;

// Takes the first request off a queue that the stack lock guards.
template <class Queue>
lreq_struct* take_first(Queue& queue) {
  stack_lock_guard lock;
  return queue.pop_front();
}

void dispatch_again(lreq_struct& request) {
  stack_lock_pause outside;  // the transfer can't end without the lock
  while (request.Cache_XOR_Status.flags & CACHE_DMA_NO_WAIT &&
         read_interlocked(request.Cache_XOR_Status.sequence_count)) {
    debug_printf(
        0, "WARNING: RT: NO_WAIT DMA xfer still pending can't retry yet! cmd=0x%X lba=0x%llX\n",
        request.command, request.block);
    OS_thread_sleep(1);
  }
  dispatch_logical_request(request);
}

void dispatch_debug_request() {
  lreq_struct* request;
  {
    stack_lock_guard lock;
    request = std::exchange(debug_request, nullptr);
  }
  if (!request) return;
  if (threads_stop_requested) {  // the drives are gone
    request->status = SMGR_ERR_AUTO;
    logical_request_complete(request);
    return;
  }
  dispatch_logical_request(*request);
}

void dispatch_those_of_last_tick() {
  const uint32_t now = OS_time_get();
  // Once the tasks are to stop, there may be no later tick to wait for.
  if (now == last_tick && !threads_stop_requested) return;
  last_tick = now;
  auto requests = for_next_tick.take_all();
  while (lreq_struct* request = requests.pop_front()) {
    // Many may begin at once, and none has a share of the pools yet.
    if (!wait_for_share(*request)) dispatch_logical_request(*request);
  }
}

bool has_deferred_work() {
  return !for_next_tick.empty() || !IoPathVars.retry_q.empty() ||
         !IoPathVars.queued_for_dispatch.empty() || debug_request || cache_has_queued_requests() ||
         has_flush_to_continue() || has_put_off_commands() ||
         kivo_channel.periodic_sampling_command_ready_for_parse;
}

void note_end_of_work() {
  stack_lock_guard lock;
  if (!has_deferred_work()) {
    IoPathVars.dispatch_ready_logical_needed = 0;
  }
}

[[gnu::noinline]] void serve_queues() {
  while (auto* request = take_first(IoPathVars.retry_q)) {
    dispatch_again(*request);
  }
  if (cache_has_queued_requests()) {
    dispatch_cache_ready_retries();
    resubmit_cache_waiters();
  }
  dispatch_queued_requests();
  dispatch_those_of_last_tick();
  continue_flushes();
  note_end_of_work();
}

[[gnu::noinline]] void begin_other_commands() {
  dispatch_debug_request();
  take_mailbox_command();
  begin_put_off_commands();
  note_end_of_work();
}

}  // namespace

void request_deferred_work() {
  {
    stack_lock_guard lock;
    IoPathVars.dispatch_ready_logical_needed = 1;
  }
  wake_parse_task();
}

void queue_for_dispatch(lreq_struct* request) {
  if (!request) return;
  {
    stack_lock_guard lock;
    IoPathVars.queued_for_dispatch.push_back(*request);
  }
  request_deferred_work();
}

void retry_logical_request(lreq_struct& request) {
  give_share_back(request);
  bool was_empty;
  {
    stack_lock_guard lock;
    request.next_retry = nullptr;
    if (request.request_type & req_flush && !(request.request_type & req_foreground)) {
      total_flush_lgcl_retries++;
      was_empty = cache_queue_flush_retry(request);
    } else {
      total_logical_retries++;
      uncount_host_io(request);
      was_empty = IoPathVars.retry_q.empty();
      IoPathVars.retry_q.push_back(request);
    }
  }
  if (was_empty) request_deferred_work();
}

bool queue_debug_request(lreq_struct& request) {
  stack_lock_guard lock;
  if (threads_stop_requested) return false;
  debug_request_in_progress = 1;
  debug_request = &request;
  request_deferred_work();
  return true;
}

void dispatch_a_tick_later(lreq_struct& request) {
  for_next_tick.push_back(request);
  last_tick = OS_time_get();
  request_deferred_work();
}

bool some_wait_for_next_tick() { return !for_next_tick.empty(); }

void dispatch_queued_requests() {
  while (auto* request = take_first(IoPathVars.queued_for_dispatch)) {
    if (request->next_part != 0 && wait_for_share(*request)) continue;
    dispatch_logical_request(*request);
  }
}

void process_deferred_work() {
  if (IoPathVars.dispatch_ready_logical_needed) serve_queues();
  if (some_share_came_free()) dispatch_waiting_for_share();
}

void process_deferred_work_between_commands() {
  process_deferred_work();
  if (IoPathVars.dispatch_ready_logical_needed) begin_other_commands();
}

void sleep_serving_deferred_work(uint32_t ticks) {
  if (current_task() == task_PARSE) {
    process_deferred_work();
  } else {
    request_deferred_work();
  }
  sleep_ticks(ticks);
}
