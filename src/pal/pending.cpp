// Answers for what isn't built yet.
#include "src/pal/event_task.h"
#include "src/pal/pal_root.h"
#include "src/pal/virtual_pal.h"
#include "src/tasks/task_table.h"

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT*) { return nullptr; }
void* VmDriver_CallInitRoutine(PAL_ROOT*, void*, uint32_t) { return nullptr; }
uint32_t PAL_API_Interrupt(uint32_t, uint64_t, uint64_t, uint64_t) { return 0; }
void pal_shut_down_root(uint32_t) {}

event_group pal_events;

void PAL_MGR_EventTask(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&pal_events, event_pal, event_wait_main, &seen, no_time_limit);
  }
}
