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
    uint32_t wanted;  // bytes, in a pool of blocks
  };
  waiter waiters[task_count];
  uint32_t producer;
  uint32_t consumer;

  bool empty() const { return producer == consumer; }
  const waiter& oldest() const { return waiters[consumer]; }
  void add(waiter newest);
  uint32_t take_oldest();  // task_external when nobody waits
  // False when the task isn't listed: it was taken off to be woken.
  bool remove(uint32_t task);
};

// Call it before listing a task as a waiter: requests that the rebuild holds back may own the
// memory. Releasing them may itself wait, which would use up the waiter's wake-up.
void prepare_to_wait(uint32_t task);
