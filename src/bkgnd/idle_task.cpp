#include "src/bkgnd/idle_task.h"

#include "src/tasks/runtime/task_table.h"

event_group idle_events;

// Here a source of memory errors would be looked after; this system has none.
void idle_task(uintptr_t) {
  uint32_t seen;
  do {
    OS_event_flags_get(&idle_events, event_idle, event_wait_main, &seen, 500);
  } while (!task_should_exit());
}
