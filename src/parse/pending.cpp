// Answers for what isn't built yet.
#include "src/parse/error_task.h"
#include "src/tasks/runtime/task_table.h"

event_group error_events;
lreq_struct* error_task_lreq;
uint32_t recover_requests_total;

void error_task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&error_events, event_error, event_wait_main, &seen, no_time_limit);
  }
}
