// Answers for what isn't built yet.
#include "src/cache/cli_cache.h"
#include "src/cache/flush_task.h"
#include "src/tasks/task_table.h"

event_group Flush_Events;

void Flush_Task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&Flush_Events, event_flush, event_wait, &seen, 1000);
  }
}

bool cache_integrity_check(bool) { return false; }
