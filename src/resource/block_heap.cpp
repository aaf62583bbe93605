#include "src/resource/block_heap.h"

#include "project_ostrel/poison.h"
#include "src/resource/display_guard.h"

uint32_t block_heap::initialise(heap_block* descriptors, uint8_t* start, uint32_t size) {
  free = descriptors;
  spare = descriptors->next;
  *free = {nullptr, start, size, heap_block_state::free, start + size};
  return OS_spin_lock_init(&lock);
}

heap_block* block_heap::carve(uint32_t size) {
  heap_block** link = &free;
  while (*link && (*link)->size < size) link = &(*link)->next;
  heap_block* const found = *link;
  if (!found) return nullptr;

  if (found->size == size || !spare) {
    *link = found->next;
    found->next = nullptr;
    found->state = heap_block_state::held;
    ASAN_UNPOISON_MEMORY_REGION(found->start, found->size);
    return found;
  }
  heap_block* const taken = spare;
  spare = taken->next;
  *taken = {nullptr, found->start, size, heap_block_state::held, found->start + size};
  found->start = taken->end;
  found->size -= size;
  ASAN_UNPOISON_MEMORY_REGION(taken->start, size);
  return taken;
}

void block_heap::merge(heap_block* block) {
  ASAN_POISON_MEMORY_REGION(block->start, block->size);
  heap_block* previous = nullptr;
  heap_block* next = free;
  while (next && next->start < block->start) {
    previous = next;
    next = next->next;
  }
  const auto absorb = [this](heap_block* into, heap_block* follower) {
    into->end = follower->end;
    into->size += follower->size;
    into->next = follower->next;
    follower->next = spare;
    follower->state = heap_block_state::spare;
    spare = follower;
  };
  block->next = next;
  block->state = heap_block_state::free;
  (previous ? previous->next : free) = block;
  if (next && block->end == next->start) absorb(block, next);
  if (previous && previous->end == block->start) absorb(previous, block);
}

// The oldest waiter, taken off, once there is room for it.
uint32_t block_heap::next_turn() {
  if (waiter_has_turn || waiters.empty()) return task_external;
  const heap_block* block = free;
  while (block && block->size < waiters.oldest().wanted) block = block->next;
  if (!block) return task_external;
  waiter_has_turn = true;
  return waiters.take_oldest(block->size);
}

heap_block* block_heap::take(uint32_t size) {
  stack_lock_pause outside;
  spin_guard guard(lock);
  return carve(size);
}

heap_block* block_heap::take_or_wait(uint32_t size, uint32_t* stalls) {
  stack_lock_pause outside;
  heap_block* taken = take(size);
  while (!taken) {
    prepare_to_wait(current_task());
    {
      spin_guard guard(lock);
      taken = carve(size);
      if (taken) break;
      waiters.add({current_task(), size});
      if (stalls) ++*stalls;
    }
    suspend_until_complete();
    uint32_t next;
    {
      spin_guard guard(lock);
      // Still listed: something else has woken it.
      if (!waiters.remove(current_task())) waiter_has_turn = false;
      taken = carve(size);
      next = next_turn();
    }
    wake_suspended_task(next);
  }
  return taken;
}

void block_heap::give_back(heap_block* block) {
  stack_lock_pause outside;
  uint32_t next;
  {
    spin_guard guard(lock);
    merge(block);
    next = next_turn();
  }
  wake_suspended_task(next);
}

block_heap::room block_heap::free_room() {
  stack_lock_pause outside;
  display_guard guard(lock);
  room found = {};
  for (const heap_block* block = free; block; block = block->next) {
    found.total += block->size;
    if (block->size > found.largest) found.largest = block->size;
  }
  return found;
}
