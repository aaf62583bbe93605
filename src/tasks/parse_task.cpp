#include "src/tasks/parse_task.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cache/host_requests.h"
#include "src/cli/debug_print.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/parse/command_handler.h"
#include "src/parse/dispatch.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/ciss_transport.h"
#include "src/tasks/host_io_count.h"
#include "src/tasks/io_path.h"
#include "src/tasks/stack_start.h"
#include "src/tasks/task_table.h"

uint8_t intake_started;
uint8_t debug_request_in_progress;
const lreq_struct* quiesce_wait_logical;

namespace {

// Logical requests that the intake leaves to the rest of the stack.
constexpr uint32_t reserved_logical_requests = 6;
constexpr uint8_t spare_activation_requested = 2;

// Accepted requests that must wait, and those that came after them.
class request_ring {
 public:
  bool empty() const { return producer_ == consumer_; }
  bool full() const { return next(producer_) == consumer_; }
  lreq_struct& front() const { return *slots_[consumer_]; }
  void push(lreq_struct& request) {
    slots_[producer_] = &request;
    producer_ = next(producer_);
  }
  void pop() { consumer_ = next(consumer_); }

 private:
  static constexpr uint32_t size = 1024;
  static uint32_t next(uint32_t slot) { return (slot + 1) % size; }

  lreq_struct* slots_[size];
  uint32_t producer_;
  uint32_t consumer_;
};
request_ring parse_ring;

lreq_struct* debug_request;  // guarded by the stack lock

uint32_t outstanding() {
  // Completed first: a command that ends between the two reads must not make the difference wrap.
  const uint32_t completed = read_interlocked(IoPathVars.logical_io_completed);
  return read_interlocked(IoPathVars.logical_io_submitted) - completed;
}

void submit(lreq_struct& request) {
  OS_atomic_increment(&IoPathVars.logical_io_submitted);
  dispatch_logical_request(request);
}

// For commands without a logical request.
host_object object_of(ciss_cmd& command) {
  host_object object = {};
  object.type = transport_ciss;
  object.transport.data = &command;
  return object;
}

// The transport has answered the command or says what is wrong with it.
void complete_unaccepted(ciss_cmd& command) {
  host_object object = object_of(command);
  OS_atomic_increment(&IoPathVars.logical_io_submitted);
  complete_host_request(object);
}

lreq_struct* accept(ciss_cmd& command) {
  const uint32_t held = OS_atomic_increment(&IoPathVars.cmds);
  const uint8_t stamped = IoPathVars.pms_running;
  const uint32_t now = stamped ? OS_timestamp() : 0;
  if (stamped) pms_command_taken(held);
  uint32_t& average = IoPathVars.accumulated_cmds;
  average = average * 1023 / 1024 + read_interlocked(IoPathVars.oob_cmds) + held;

  lreq_struct* request = IoPathVars.transport.accept(command);
  if (!request) {
    complete_unaccepted(command);
    return nullptr;
  }
  request->host_object.pms_running = stamped;
  request->host_object.pms_time_stamp = now;
  return request;
}

struct intake {
  ciss_cmd* command;  // null: none, or no room for one
  bool idle;          // nothing is left to do
};

bool has_request_for_a_command() {
  // Some free requests may be at hand for single processors: counting those takes longer.
  return read_interlocked(IoPathVars.logical_list_index) > reserved_logical_requests ||
         lreq_free_count() > reserved_logical_requests;
}

intake take_next_command() {
  const bool has_room = has_request_for_a_command();
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  ciss_cmd* first = IoPathVars.cmd_request_q_head;
  if (!first && parse_ring.empty()) {
    // Under the lock, so that nobody submits between this last look and the wait.
    OS_atomic_exchange(&IoPathVars.parse_task_triggered, 0);
    return {.command = nullptr, .idle = true};
  }
  if (!first || !has_room || parse_ring.full()) return {.command = nullptr, .idle = false};
  IoPathVars.cmd_request_q_head = first->next;
  return {.command = first, .idle = false};
}

bool is_cli_pass_thru(const CommandList_struct& list) {
  return list.cdb[0] == SCSI_BMIC_DATA_OUT && list.cdb[6] == BMIC_CLI_PASS_THRU;
}

// The first CLI_PASS_THRU that has waited since the last call: the PARSE task takes none any more.
ciss_cmd* take_abandoned_cli_command() {
  static const ciss_cmd* seen;
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  ciss_cmd* before = nullptr;
  ciss_cmd* command = IoPathVars.cmd_request_q_head;
  while (command && !is_cli_pass_thru(*command->command_list)) {
    before = std::exchange(command, command->next);
  }
  if (std::exchange(seen, command) != command || !command) return nullptr;
  (before ? before->next : IoPathVars.cmd_request_q_head) = command->next;
  if (IoPathVars.cmd_request_q_tail == command) IoPathVars.cmd_request_q_tail = before;
  return command;
}

bool must_wait(const lreq_struct& request) {
  return read_interlocked(request.Cache_XOR_Status.sequence_count) ||
         request.lreq_flags & lreq_held_in_intake;
}

void admit(lreq_struct& request) {
  if (parse_ring.empty() && !must_wait(request)) return submit(request);
  parse_ring.push(request);
}

void answer_aborted(lreq_struct& request) {
  refuse(request, {sense_hardware_error, 0x43});
  request.host_object.io_not_counted = 1;
  complete_host_request(request.host_object);
  lreq_free(&request);
}

// Dispatches the first request of the ring, if it need not wait any more.
bool serve_ring() {
  while (!parse_ring.empty()) {
    lreq_struct& request = parse_ring.front();
    if (must_wait(request)) return false;
    parse_ring.pop();
    if (request.status != SMGR_ERR_COMPLETION) {
      submit(request);
      return true;
    }
    answer_aborted(request);
  }
  return false;
}

// With a limit on outstanding requests the intake waits for a share of them to end.
void throttle() {
  const uint32_t limit = IoPathVars.max_lreqs_to_submit;
  const uint32_t share = limit / 8;
  if (share <= 4 || outstanding() <= limit) return;
  write_interlocked(IoPathVars.parse_suspend_reqs, std::min(share, max_parse_suspend_reqs));
  uint32_t seen;
  OS_event_flags_get(&IoPathVars.parse_events, event_parse_throttle, event_wait, &seen, 1);
  write_interlocked(IoPathVars.parse_suspend_reqs, 0u);
}

}  // namespace

void parse_host_commands() {
  while (true) {
    const intake next = take_next_command();
    if (next.idle) return;
    lreq_struct* request = next.command ? accept(*next.command) : nullptr;
    if (request) admit(*request);
    const bool served = serve_ring();
    process_deferred_work();
    if (IoPathVars.spare_activation_state == spare_activation_requested) run_spare_activation();
    if (!next.command && !served) OS_thread_relinquish();
    throttle();
  }
}

namespace {

// Takes the first request off a queue that the stack lock guards.
lreq_struct* take_first(lreq_struct*& head, lreq_struct* lreq_struct::*next) {
  stack_lock_guard lock;
  lreq_struct* first = head;
  if (first) head = first->*next;
  return first;
}

void dispatch_again(lreq_struct& request) {
  while (request.Cache_XOR_Status.flags & CACHE_DMA_NO_WAIT &&
         read_interlocked(request.Cache_XOR_Status.sequence_count)) {
    debug_printf(
        0, "WARNING: RT: NO_WAIT DMA xfer still pending can't retry yet! cmd=0x%X lba=0x%llX\n",
        request.command, request.block);
    OS_thread_sleep(1);
  }
  request.request_type &= ~(req_cache_retry | req_listed);
  request.request_type |= req_repeated;
  dispatch_logical_request(request);
}

void dispatch_debug_request() {
  lreq_struct* request;
  {
    stack_lock_guard lock;
    request = std::exchange(debug_request, nullptr);
  }
  if (request) dispatch_logical_request(*request);
}

void dispatch_kivo_command() {
  if (!read_interlocked(periodic_sampling_command_ready_for_parse)) return;
  ciss_cmd& command = *kivo_cmd_parent;
  if (lreq_struct* request = ciss_accept_command(command)) {
    request->host_object.io_not_counted = 1;
    request->private_ = nullptr;
    request->callback = kivo_command_complete;
    write_interlocked(periodic_sampling_command_ready_for_parse, uint8_t{0});
    dispatch_logical_request(*request);
    return;
  }
  host_object object = object_of(command);
  write_interlocked(periodic_sampling_command_ready_for_parse, uint8_t{0});
  kivo_return_ownership(object);
}

bool has_deferred_work() {
  return IoPathVars.retry_qhead || IoPathVars.queued_for_dispatch.head || debug_request ||
         cache_has_queued_requests() || read_interlocked(periodic_sampling_command_ready_for_parse);
}

}  // namespace

void parse_task(uintptr_t) {
  wait_for_secondary_adapters();
  controller_stack_start();
  write_interlocked(stack_ready, uint8_t{1});
  write_interlocked(intake_started, uint8_t{1});

  uint32_t seen;
  OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait_main, &seen, no_time_limit);
  mem_show_pool_info();
  while (true) {
    process_deferred_work();
    if (task_should_exit()) return;
    parse_host_commands();
    process_deferred_work();
    if (cache_shutdown_occurred()) {
      process_cache_state_change(true);
      if (cache.enabled) wake_parse_task();
    }
    run_spare_activation();
    OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait_main, &seen,
                       no_time_limit);
  }
}

void parse_after_lockup() {
  if (!lreq_free_count()) return;
  ciss_cmd* command = take_abandoned_cli_command();
  if (!command) return;
  if (lreq_struct* request = accept(*command)) submit(*request);
}

void wake_parse_task() {
  if (OS_atomic_exchange(&IoPathVars.parse_task_triggered, 1)) return;
  OS_event_flags_set(&IoPathVars.parse_events, event_parse, event_set);
}

void request_deferred_work() {
  {
    stack_lock_guard lock;
    write_interlocked(IoPathVars.dispatch_ready_logical_needed, uint8_t{1});
  }
  wake_parse_task();
}

void queue_for_dispatch(lreq_struct* request) {
  if (!request) return;
  {
    stack_lock_guard lock;
    auto& queue = IoPathVars.queued_for_dispatch;
    request->next_for_parse = nullptr;
    (queue.head ? queue.tail->next_for_parse : queue.head) = request;
    queue.tail = request;
  }
  request_deferred_work();
}

void retry_logical_request(lreq_struct& request) {
  bool was_empty;
  {
    stack_lock_guard lock;
    request.retry_count--;
    request.status = SMGR_ERR_ABORTED;
    request.next_retry = nullptr;
    if (request.request_type & req_flush && !(request.request_type & req_foreground)) {
      was_empty = cache_queue_flush_retry(request);
    } else {
      uncount_host_io(request);
      was_empty = !IoPathVars.retry_qhead;
      (was_empty ? IoPathVars.retry_qhead : IoPathVars.retry_qtail->next_retry) = &request;
      IoPathVars.retry_qtail = &request;
    }
  }
  if (was_empty) request_deferred_work();
}

void queue_debug_request(lreq_struct& request) {
  {
    stack_lock_guard lock;
    debug_request_in_progress = 1;
    debug_request = &request;
  }
  request_deferred_work();
}

void process_deferred_work() {
  if (!read_interlocked(IoPathVars.dispatch_ready_logical_needed)) return;
  while (auto* request = take_first(IoPathVars.retry_qhead, &lreq_struct::next_retry)) {
    dispatch_again(*request);
  }
  if (cache_has_queued_requests()) {
    dispatch_cache_ready_retries();
    resubmit_cache_waiters();
  }
  while (auto* request =
             take_first(IoPathVars.queued_for_dispatch.head, &lreq_struct::next_for_parse)) {
    dispatch_logical_request(*request);
  }
  dispatch_debug_request();
  dispatch_kivo_command();

  stack_lock_guard lock;
  if (!has_deferred_work()) {
    write_interlocked(IoPathVars.dispatch_ready_logical_needed, uint8_t{0});
  }
}

uint32_t outstanding_logical_io() { return outstanding(); }

void exclude_from_outstanding(lreq_struct& request) {
  const bool counted = request.request_type & req_host && !request.host_object.io_not_counted;
  if (!counted) return;
  request.host_object.io_not_counted = 1;
  OS_atomic_decrement(&IoPathVars.logical_io_submitted);
}

uint8_t quiesce_logical_io(const lreq_struct* request, bool flush) {
  quiesce_wait_logical = request;
  uint8_t result = 1;
  bool flushed = false;
  const auto flush_cache = [&] {
    result = cease_cache_activity(1);
    flushed = true;
  };
  while (outstanding() > lreq_count_in_use_flagged() + (request ? 1 : 0)) {
    if (current_task() == task_PARSE) {
      process_deferred_work();
    } else {
      request_deferred_work();
    }
    if (flush) flush_cache();
    stack_lock_pause outside;
    OS_thread_sleep(1);
  }
  if (flush && !flushed) flush_cache();
  check_power_up_flush_complete();
  quiesce_wait_logical = nullptr;
  return result;
}
