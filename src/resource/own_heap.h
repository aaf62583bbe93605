// Requests keep their memory while they wait for some tasks: see has_own_memory. So each of these
// tasks has a part of a heap for itself, taken at the start and never released. It holds all that
// the task ever uses at once.
#pragma once

#include <iterator>

#include "src/resource/block_heap.h"
#include "src/tasks/runtime/lockup.h"

template <class Block>
class own_heap {
 public:
  void take_from(block_heap& common, uint32_t size) {
    const heap_block* const part = common.take(size);
    require(part, LOCKUP_MEM_ZLPALLOC_FAILED);
    for (uint32_t i = 0; i + 1 < std::size(blocks_); i++) blocks_[i].next = &blocks_[i + 1];
    heap_.initialise(blocks_, part->start, size);
    is_there_ = true;
  }

  void forget() { is_there_ = false; }

  // Null before the task has its part.
  heap_block* take(uint32_t size) {
    if (!is_there_) return nullptr;
    heap_block* const taken = heap_.take(size);
    REQUIRE_IN_TESTS(taken, LOCKUP_ASSERTION_ERROR);
    return taken;
  }

  bool has(const heap_block* block) const {
    return block >= std::begin(blocks_) && block < std::end(blocks_);
  }
  void give_back(heap_block* block) { heap_.give_back(block); }

 private:
  bool is_there_;
  block_heap heap_;
  Block blocks_[16];
};

// For each heap of the stack, by task.
template <class Block>
class own_heaps {
 public:
  void take_from(block_heap& common, uint32_t task, uint32_t size) {
    heaps_[place_of(task)].take_from(common, size);
  }
  // The common heap is made anew.
  void forget() {
    for (own_heap<Block>& own : heaps_) own.forget();
  }
  // Null for a task that has none.
  heap_block* take(uint32_t size) {
    const uint32_t task = current_task();
    return has_own_memory(task) ? heaps_[place_of(task)].take(size) : nullptr;
  }
  void give_back(heap_block* block, block_heap& common) {
    for (own_heap<Block>& own : heaps_) {
      if (own.has(block)) return own.give_back(block);
    }
    common.give_back(block);
  }

 private:
  static uint32_t place_of(uint32_t task) {
    return task == task_PAL_EVENT ? 0 : 1 + place_of_error_task(task);
  }

  own_heap<Block> heaps_[1 + error_task_count];
};
