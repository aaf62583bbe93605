#include "src/parse/management_task.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/intrusive.h"
#include "src/resource/lreq.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/runtime/task_table.h"

event_group management_events;

namespace {

intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> commands;  // guarded by the stack lock
interlocked<uint32_t> unfinished_commands;

lreq_struct* take_command() {
  stack_lock_guard lock;
  return commands.pop_front();
}

void carry_out(lreq_struct& request) {
  if (request.rest_of_handler(request) == handler_result::done) logical_request_complete(&request);
  --unfinished_commands;
}

void wait_for_command() {
  constexpr int32_t between_looks = 10 * ticks_per_minute;
  uint32_t seen;
  const int32_t limit = local_nvram_is_unread() ? between_looks : no_time_limit;
  const uint32_t result =
      OS_event_flags_get(&management_events, event_management, event_wait_main, &seen, limit);
  if (result == host_timed_out && !threads_stop_requested) local_nvram_read_late();
}

}  // namespace

void management_task(uintptr_t) {
  do {
    wait_for_command();
    while (lreq_struct* request = take_command()) carry_out(*request);
  } while (!task_should_exit());
}

handler_result leave_to_management_task(lreq_struct& request, command_handler rest) {
  // The task leaves when the stack stops.
  if (current_task() != task_PARSE || threads_stop_requested) return rest(request);
  request.rest_of_handler = rest;
  ++unfinished_commands;
  {
    stack_lock_guard lock;
    commands.push_back(request);
  }
  OS_event_flags_set(&management_events, event_management, event_set);
  return handler_result::kept;
}

bool management_task_is_busy() { return unfinished_commands != 0; }
