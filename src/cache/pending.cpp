// Answers for what isn't built yet.
#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cache/flush_task.h"
#include "src/tasks/task_table.h"

cache_control cache;
spin_lock cache_lock;

uint32_t cache_preinit() { return 0; }
void cache_module_init() {}
void restart_cache(uint32_t) {}
void evaluate_cache_state() {}
uint8_t cease_cache_activity(uint32_t) { return 1; }
void update_cache_unit_shares() {}

event_group Flush_Events;

void Flush_Task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&Flush_Events, event_flush, event_wait, &seen, 1000);
  }
}

bool cache_integrity_check(bool) { return false; }
