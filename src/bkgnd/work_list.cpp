#include "src/bkgnd/work_list.h"

#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"

mem_pool* bkgnd_task_pool;

namespace {

constexpr uint32_t list_length = 50;

// Guarded by the stack lock, as the whole list.
bkgnd_routine* next_item(bkgnd_routine* item) {
  return static_cast<bkgnd_routine*>(mem_pool_next_in_use(bkgnd_task_pool, item));
}

bool is_listed(bkgnd_routine routine) {
  for (bkgnd_routine* item = next_item(nullptr); item; item = next_item(item)) {
    if (*item == routine) return true;
  }
  return false;
}

bkgnd_routine* latest_item() {
  stack_lock_guard lock;
  return bkgnd_is_asked_to_pause() ? nullptr : next_item(nullptr);
}

}  // namespace

void bkgnd_create_work_list() {
  mem_pool* const pool = mem_pool_create("Bkgnd Task", LPRAM, sizeof(bkgnd_routine), list_length);
  if (!pool) debug_printf(0, "Unable to alloc memory pool for background tasks\n");
  stack_lock_guard lock;
  bkgnd_task_pool = pool;
}

void bkgnd_queue_work(bkgnd_routine routine) {
  stack_lock_guard lock;
  if (!bkgnd_task_pool) return;
  if (is_listed(routine)) return;
  if (void* item = mem_pool_get(bkgnd_task_pool)) {
    *static_cast<bkgnd_routine*>(item) = routine;
  } else {
    debug_printf(0, "Insufficient memory to allocate bkgnd task list entry\n");
  }
}

void bkgnd_run_work() {
  while (bkgnd_routine* item = latest_item()) {
    // It stays listed while it runs.
    (*item)();
    mem_pool_put(bkgnd_task_pool, item);
  }
}
