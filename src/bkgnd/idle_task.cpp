#include "src/bkgnd/idle_task.h"

#include "src/ris/image/write_hold.h"
#include "src/tasks/runtime/task_table.h"

event_group idle_events;

// Here a source of memory errors would be looked after, too; this system has none.
void idle_task(uintptr_t) {
  constexpr uint32_t rest_ticks = 500;
  constexpr uint32_t retry_ticks = 10;  // some writes still wait: their save was put off
  uint32_t seen;
  do {
    const uint32_t ticks = ris_serve_kept_writes() ? retry_ticks : rest_ticks;
    OS_event_flags_get(&idle_events, event_idle, event_wait_main, &seen, ticks);
  } while (!task_should_exit());
}

void wake_idle_task() { OS_event_flags_set(&idle_events, event_idle, event_set); }
