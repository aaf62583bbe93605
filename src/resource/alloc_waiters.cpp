#include "src/resource/alloc_waiters.h"

#include "src/bkgnd/rebuild_throttle.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

uint32_t after(uint32_t index) { return index == task_count - 1 ? 0 : index + 1; }

constexpr uint8_t throttled_priority = 0x40;  // rebuilds above it are throttled

}  // namespace

void alloc_wait_ring::add(waiter newest) {
  waiters[producer] = newest;
  producer = after(producer);
}

uint32_t alloc_wait_ring::take_oldest() {
  if (empty()) return task_external;
  const uint32_t task = oldest().task;
  consumer = after(consumer);
  return task;
}

bool alloc_wait_ring::remove(uint32_t task) {
  uint32_t at = consumer;
  while (at != producer && waiters[at].task != task) at = after(at);
  if (at == producer) return false;
  for (uint32_t next = after(at); next != producer; at = next, next = after(next)) {
    waiters[at] = waiters[next];
  }
  producer = at;
  return true;
}

void let_rebuild_requests_go() {
  if (!IoPathVars.rebuild_running || current_task() != task_BKGND) return;
  stack_lock_pause outside;
  if (ris_rebuild_priority() > throttled_priority) rebuild_suspend_throttle();
}
