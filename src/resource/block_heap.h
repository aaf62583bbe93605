// A first-fit heap whose blocks are described outside of them.
#pragma once

#include <cstdint>

#include "src/resource/alloc_waiters.h"

enum class heap_block_state : uint8_t { spare, free, held };  // spare: describes no block

struct heap_block {
  heap_block* next;  // in the free list or among the spare descriptors
  uint8_t* start;
  uint32_t size;
  heap_block_state state;
  uint8_t* end;
};

struct block_heap {
  spin_lock lock;
  heap_block* free;   // by address; neighbours are merged
  heap_block* spare;  // descriptors of no block
  alloc_wait_ring waiters;
  // Waiters have their turns one after the other, so that a younger one can't take the room that
  // an older one was woken for.
  bool waiter_has_turn;

  // `descriptors` are linked; the first one is to describe the whole heap.
  uint32_t initialise(heap_block* descriptors, uint8_t* start, uint32_t size);

  // Null when no free block is large enough. Blocks come from the start of the first free one that
  // is: so they fill the gaps that others left, and the room at the heap's end stays whole for
  // large ones. When no descriptor is left, they are a whole free one, even a larger one.
  heap_block* take(uint32_t size);
  // Waits until a free block is large enough. Each wait raises the counter, if one is given.
  heap_block* take_or_wait(uint32_t size, uint32_t* stalls = nullptr);
  void give_back(heap_block* block);

  struct room {
    uint64_t total;
    uint32_t largest;
  };
  room free_room();

 private:
  heap_block* carve(uint32_t size);
  void merge(heap_block* block);
  uint32_t next_turn();
};
