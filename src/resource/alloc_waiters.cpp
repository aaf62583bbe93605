#include "src/resource/alloc_waiters.h"

#include "src/bkgnd/rebuild_throttle.h"
#include "src/tasks/runtime/lockup.h"

namespace {

uint32_t after(uint32_t index) { return index == task_count - 1 ? 0 : index + 1; }

}  // namespace

void alloc_wait_ring::add(waiter newest) {
  REQUIRE_IN_TESTS(may_wait_for_pools(newest.task), LOCKUP_ASSERTION_ERROR);
  waiters[producer] = newest;
  producer = after(producer);
}

uint32_t alloc_wait_ring::take_oldest(uint32_t available) {
  uint32_t at = consumer;
  while (at != producer && waiters[at].wanted > available) at = after(at);
  if (at == producer) return task_external;
  const uint32_t task = waiters[at].task;
  remove(task);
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

uint32_t requests_left_to_others(uint32_t task) {
  switch (task) {
    case task_PAL_EVENT:
    case task_ERROR:
    case task_ERROR_2:
    case task_IDLE:  // the writes that it saves the configuration for keep their requests
      return 0;
    case task_PARSE:
      return 6;
    default:
      return 10;
  }
}

bool may_wait_for_pools(uint32_t task) {
  switch (task) {
    case task_IDLE:
    case task_PARSE:
    case task_FLUSH:
    case task_BKGND:
    case task_SERVICES:
    case task_MANAGEMENT:
    case task_LEDS:
      return true;
    default:
      return false;
  }
}

void prepare_to_wait(uint32_t task) {
  if (task != task_BKGND) return;
  stack_lock_pause outside;
  rebuild_make_way();
}
