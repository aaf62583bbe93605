// Tasks that wait until a pool has what they want.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/tasks/runtime/task_table.h"

// Oldest first. Guarded by the spin lock of the pool. A task waits in one place at a time, so there
// is always room.
struct alloc_wait_ring {
  struct waiter {
    uint32_t task;
    uint32_t wanted;  // bytes, or how many requests must be free
  };
  waiter waiters[task_count];
  uint32_t producer;
  uint32_t consumer;

  bool empty() const { return producer == consumer; }
  const waiter& oldest() const { return waiters[consumer]; }
  void add(waiter newest);
  // The oldest that wants no more than this; task_external when there is none.
  uint32_t take_oldest(uint32_t available);
  // False when the task isn't listed: it was taken off to be woken.
  bool remove(uint32_t task);
};

// Whoever takes a request leaves some to the tasks that it may have to wait for in turn. The host's
// commands, and whoever can do without a request, leave the most; a task that waits for one less.
// ARCHITECTURE.md has the table of who waits for whom.
constexpr uint32_t most_requests_left_to_others = 16;
uint32_t requests_left_to_others(uint32_t task);

// True for the tasks that requests wait for while they hold memory. They have memory of their own.
constexpr bool has_own_memory(uint32_t task) {
  return task == task_PAL_EVENT || is_error_task(task);
}

bool may_wait_for_pools(uint32_t task);

// Call it before listing a task as a waiter: requests that the rebuild holds back may own the
// memory. Releasing them may itself wait, which would use up the waiter's wake-up.
void prepare_to_wait(uint32_t task);
