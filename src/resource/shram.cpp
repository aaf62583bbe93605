#include "src/resource/shram.h"

#include <cstring>

#include "src/cli/logs/malloc_log.h"
#include "src/resource/block_heap.h"
#include "src/resource/memory.h"
#include "src/resource/own_heap.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr uint32_t descriptor_count = 2048;
constexpr uint32_t host_block_size = 4096;  // before the heap

block_heap heap;
own_heaps<heap_block> own;

// Stands before the caller's bytes.
struct block_header {
  heap_block* block;
};

bool fits_the_heap(uint64_t size) { return size <= shram_size - sizeof(block_header); }

uint32_t with_header(uint64_t size) {
  return static_cast<uint32_t>((size + 7) / 8 * 8 + sizeof(block_header));
}

void* hand_out(heap_block* block) {
  const auto header = reinterpret_cast<block_header*>(block->start);
  header->block = block;
  malloc_log_allocation(SHRAM, block->size, header + 1);
  return header + 1;
}

}  // namespace

uint32_t SHRAM_Init() {
  constexpr uint32_t size = descriptor_count * sizeof(heap_block);
  static_assert(size == 64 * 1024);
  const auto descriptors = static_cast<heap_block*>(__mem_alloc(LPRAM, false, size));
  require(descriptors, LOCKUP_MEM_ZLPALLOC_FAILED);
  memset(descriptors, 0, size);
  for (uint32_t i = 0; i + 1 < descriptor_count; i++) descriptors[i].next = &descriptors[i + 1];
  own.forget();
  heap.initialise(descriptors, shared_memory.start + host_block_size, shram_size);
  return 0;
}

void SHRAM_Set_Aside(uint32_t task, uint32_t size) { own.take_from(heap, task, size); }

void* SHRAM_Alloc(uint64_t size) {
  if (!fits_the_heap(size)) return nullptr;
  heap_block* const block = own.take(with_header(size));
  return hand_out(block ? block : heap.take_or_wait(with_header(size)));
}

void* SHRAM_Alloc_No_Wait(uint64_t size) {
  heap_block* const block = fits_the_heap(size) ? heap.take(with_header(size)) : nullptr;
  return block ? hand_out(block) : nullptr;
}

void SHRAM_Free(void* address) {
  heap_block* const block = (static_cast<block_header*>(address) - 1)->block;
  malloc_log_release(SHRAM, block->size, address);
  own.give_back(block, heap);
}

uint32_t SHRAM_Avail() { return static_cast<uint32_t>(heap.free_room().total); }
