#include "src/tasks/intake/intake.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "project_ostrel/stop.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/bmic/performance_statistics.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/parse/command_handler.h"
#include "src/parse/dispatch.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/lreq.h"
#include "src/ris/state/spare_activation.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/intake/put_off.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

uint32_t alloc_logical_stall_c2;
interlocked<uint8_t> intake_awaits_request;

namespace {

// Logical requests that the intake leaves to the rest of the stack.
constexpr uint32_t reserved_logical_requests = most_requests_left_to_others + 6;

// Accepted requests that must wait, and those that came after them.
class request_ring {
 public:
  bool empty() const { return producer_ == consumer_; }
  bool full() const { return next(producer_) == consumer_; }
  lreq_struct& front() const { return *slots_[consumer_]; }
  // There is room: while the ring is full, take_next_command takes none.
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

[[gnu::always_inline]] inline void count_and_dispatch(lreq_struct& request) {
  OS_atomic_increment(&IoPathVars.logical_io_submitted);
  if (!wait_for_share(request)) dispatch_logical_request(request);
}

void rest_until_resume();

void begin(lreq_struct& request) {
  count_and_dispatch(request);
  if (IoPathVars.sas_io_is_halted) [[unlikely]]
    rest_until_resume();
}

[[gnu::always_inline]] inline void submit(lreq_struct& request) {
  if (request.request_type & req_unit || !put_off(request)) begin(request);
}

// The transport has answered the command or says what is wrong with it.
[[gnu::cold, gnu::noinline]] void complete_unaccepted(ciss_cmd& command) {
  host_object object = host_object_of(command);
  OS_atomic_increment(&IoPathVars.logical_io_submitted);
  complete_host_request(object);
}

lreq_struct* accept(ciss_cmd& command) {
  const uint32_t held = OS_atomic_increment(&IoPathVars.cmds);
  const uint8_t stamped = IoPathVars.pms_running;
  const uint32_t now = stamped ? OS_timestamp() : 0;
  if (stamped) pms_command_taken(held);
  interlocked<uint32_t>& average = IoPathVars.accumulated_cmds;
  average = average * 1023 / 1024 + IoPathVars.oob_cmds + held;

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
  bool idle;          // nothing can be done before the PARSE task is woken
};

// Each processor may keep a free request at hand. Those take longer to count.
[[gnu::noinline]] bool has_request_by_full_count() {
  if (intake_awaits_request) return false;  // none was released since the last count
  intake_awaits_request = 1;                // before the count, which may miss what comes now
  if (lreq_free_count() <= reserved_logical_requests) return false;
  intake_awaits_request = 0;
  return true;
}

bool has_request_for_a_command() {
  return IoPathVars.logical_list_index > reserved_logical_requests || has_request_by_full_count();
}

intake take_next_command() {
  const bool has_room = has_request_for_a_command();
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  auto& queue =
      IoPathVars.second_tries.empty() ? IoPathVars.cmd_request_q : IoPathVars.second_tries;
  ciss_cmd* first = queue.head;
  if (first && !has_room) {
    alloc_logical_stall_c2++;
    first = nullptr;
  }
  if (!first && parse_ring.empty()) {
    // Under the lock, so that nobody submits between this last look and the wait.
    OS_atomic_exchange(&IoPathVars.parse_task_triggered, 0);
    // A request that was released before that has woken nobody.
    return {.command = nullptr, .idle = has_room || intake_awaits_request};
  }
  if (!first || parse_ring.full()) return {.command = nullptr, .idle = false};
  queue.pop_front();
  return {.command = first, .idle = false};
}

ciss_cmd* take_second_try() {
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  return IoPathVars.second_tries.pop_front();
}

bool sends_data_for(const CommandList_struct& list, management_code code) {
  return list.cdb[0] == SCSI_BMIC_DATA_OUT && list.cdb[6] == code;
}
bool is_cli_pass_thru(const CommandList_struct& list) {
  return sends_data_for(list, BMIC_CLI_PASS_THRU);
}
bool is_served_asleep(const CommandList_struct& list) {
  return sends_data_for(list, BMIC_FLUSH_CACHE) || is_cli_pass_thru(list);
}

struct first_command {
  first_command(const spin_guard&, bool (*wanted)(const CommandList_struct&)) {
    while (command && !wanted(*command->command_list)) {
      before = std::exchange(command, command->next);
    }
  }
  ciss_cmd* take() const {
    return command ? IoPathVars.cmd_request_q.remove_after(before) : nullptr;
  }

  ciss_cmd* before = nullptr;
  ciss_cmd* command = IoPathVars.cmd_request_q.head;
};

// The first CLI_PASS_THRU that has waited since the last call: the PARSE task takes none any more.
ciss_cmd* take_abandoned_cli_command() {
  static const ciss_cmd* seen;
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  const first_command first(lock, is_cli_pass_thru);
  return std::exchange(seen, first.command) == first.command ? first.take() : nullptr;
}

// Null: none is left, and the next command wakes the PARSE task.
ciss_cmd* take_command_asleep() {
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  const first_command first(lock, is_served_asleep);
  if (!first.command) OS_atomic_exchange(&IoPathVars.parse_task_triggered, 0);
  return first.take();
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
    if (request.status != SMGR_ERR_COMPLETION && !threads_stop_requested) {
      submit(request);
      return true;
    }
    answer_aborted(request);
  }
  return false;
}

// The host's commands stay in its queue, where they need none of the stack's memory. Only power
// actions are served, since a machine may hibernate or shut down out of its sleep, and the debug
// command line.
[[gnu::cold, gnu::noinline]] void rest_until_resume() {
  while (IoPathVars.sas_io_is_halted && !threads_stop_requested) {
    ciss_cmd* const command = take_command_asleep();
    if (finish_resume() || command) {
      lreq_struct* const request = command ? accept(*command) : nullptr;
      if (request) count_and_dispatch(*request);
      continue;
    }
    uint32_t seen;
    OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait_main, &seen,
                       no_time_limit);
  }
  // Commands are waiting, and the caller may have been about to wait, too.
  OS_event_flags_set(&IoPathVars.parse_events, event_parse, event_set);
}

// With a limit on outstanding requests the intake waits for a share of them to end.
void throttle() {
  const uint32_t limit = IoPathVars.max_lreqs_to_submit;
  const uint32_t share = limit / 8;
  if (share <= 4 || outstanding_logical_io() <= limit) return;
  IoPathVars.parse_suspend_reqs = std::min(share, max_parse_suspend_reqs);
  uint32_t seen;
  OS_event_flags_get(&IoPathVars.parse_events, event_parse_throttle, event_wait, &seen, 1);
  IoPathVars.parse_suspend_reqs = 0;
}

}  // namespace

void take_mailbox_command() {
  if (!kivo_channel.periodic_sampling_command_ready_for_parse) return;
  if (threads_stop_requested) return;  // the drives are gone
  const bool sound = kivo_take_command();
  lreq_struct* request = sound ? IoPathVars.transport.accept(kivo_command) : nullptr;
  // Accepted or not, the command counts as outstanding until it is complete, as a host's does.
  request ? submit(*request) : complete_unaccepted(kivo_command);
}

void begin_put_off_commands() {
  while (lreq_struct* request = take_put_off_command()) {
    threads_stop_requested ? answer_aborted(*request) : begin(*request);
    begin_next_wait();
  }
}

void abort_put_off_commands() {
  while (lreq_struct* request = take_put_off_command_back()) answer_aborted(*request);
}

void parse_host_commands() {
  while (true) {
    // A sleep may have been typed on the debug command line.
    if (IoPathVars.sas_io_is_halted) [[unlikely]]
      rest_until_resume();
    const intake next = take_next_command();
    finish_resume();  // whatever came after a resume relies on it
    if (next.idle) return;
    lreq_struct* request = next.command ? accept(*next.command) : nullptr;
    if (request) admit(*request);
    const bool served = serve_ring();
    process_deferred_work_between_commands();
    if (IoPathVars.spare_activation_state == spare_activation_ready) run_spare_activation();
    if (!next.command && !served) OS_thread_relinquish();
    throttle();
  }
}

bool has_second_tries() {
  spin_guard lock(IoPathVars.cmd_list_spin_lock);
  return !IoPathVars.second_tries.empty();
}

void dispatch_second_tries() {
  while (has_second_tries() && has_request_for_a_command()) {
    ciss_cmd* const command = take_second_try();
    lreq_struct* const request = command ? accept(*command) : nullptr;
    if (request) submit(*request);
  }
}

void parse_after_lockup() {
  if (!lreq_free_count()) return;
  ciss_cmd* command = take_abandoned_cli_command();
  if (!command) return;
  if (lreq_struct* request = accept(*command)) begin(*request);
}

uint32_t outstanding_logical_io() {
  // Completed first: a command that ends between the two reads must not make the difference wrap.
  const uint32_t completed = IoPathVars.logical_io_completed;
  return IoPathVars.logical_io_submitted - completed;
}

bool counts_as_outstanding(const lreq_struct& request) {
  return request.request_type & req_host && !request.host_object.io_not_counted;
}

void exclude_from_outstanding(lreq_struct& request) {
  if (!counts_as_outstanding(request)) return;
  request.host_object.io_not_counted = 1;
  OS_atomic_decrement(&IoPathVars.logical_io_submitted);
}
