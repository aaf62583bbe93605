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

// For a task that finds nothing, before it is listed as a waiter: what it wants may be behind
// requests that the rebuild holds back. Letting them go may wait, too, and would use up the wake.
void prepare_to_wait();
