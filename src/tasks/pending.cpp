// Answers for what isn't built yet.
#include "src/tasks/completion/cmplt_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

uint8_t sw_bypass_enabled = 1;
void print_bypass_counts(bool) {}

namespace {

void wait_until_stopped(event_group& group, uint32_t event) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&group, event, event_wait_main, &seen, no_time_limit);
  }
}

}  // namespace

void cmplt_task(uintptr_t) { wait_until_stopped(IoPathVars.cmplt_events, event_cmplt); }
