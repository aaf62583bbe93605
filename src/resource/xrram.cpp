#include "src/resource/xrram.h"

#include <cstring>

#include "src/cli/malloc_log.h"
#include "src/resource/memory.h"
#include "src/tasks/lockup.h"

namespace {

constexpr uint32_t sector = 512;
constexpr uint32_t sectors_per_node = 8;

block_heap heap;
xrram_node* nodes;

uint32_t node_count() { return shared_memory.transfer_sectors / sectors_per_node; }

void* hand_out(heap_block* block, uint32_t shares, xrram_node** node) {
  *node = static_cast<xrram_node*>(block);
  (*node)->free_count = shares;
  malloc_log_allocation(XRRAM, block->size, block->start);
  return block->start;
}

void refuse_empty(uint64_t sectors, const char* function) {
  if (sectors == 0) {
    lockup_assert(LOCKUP_XRRAM_INVALID_XFER_SIZE, nullptr, function, "xrram", __LINE__);
  }
}

}  // namespace

uint32_t XRRAM_Init() {
  const uint32_t count = node_count();
  const uint64_t size = uint64_t{count} * sizeof(xrram_node);
  nodes = static_cast<xrram_node*>(__mem_alloc(LPRAM, false, size));
  if (!nodes) {
    lockup_assert(LOCKUP_REQ_EXCESS_COMPLETIONS, nullptr, __func__, "xrram", __LINE__);
  }
  memset(static_cast<void*>(nodes), 0, size);
  for (uint32_t i = 0; i + 1 < count; i++) nodes[i].next = &nodes[i + 1];
  return heap.initialise(nodes, shared_memory.transfer_start,
                         shared_memory.transfer_sectors * sector);
}

void* XRRAM_Alloc(uint64_t sectors, xrram_node** node, uint32_t shares) {
  refuse_empty(sectors, __func__);
  if (sectors > shared_memory.transfer_sectors) {
    lockup_assert(LOCKUP_XRRAM_INVALID_XFER_SIZE, nullptr, __func__, "xrram", __LINE__);
  }
  return hand_out(heap.take_or_wait(static_cast<uint32_t>(sectors) * sector), shares, node);
}

void* XRRAM_Alloc_No_Wait(uint64_t sectors, xrram_node** node) {
  refuse_empty(sectors, __func__);
  if (sectors > shared_memory.transfer_sectors) return nullptr;
  heap_block* const block = heap.take(static_cast<uint32_t>(sectors) * sector);
  return block ? hand_out(block, 1, node) : nullptr;
}

void XRRAM_Free(xrram_node* node) {
  const uint32_t left = OS_atomic_decrement(&node->free_count);
  if (left == UINT32_MAX) {
    lockup_assert(LOCKUP_XRRAM_ZERO_FREE_COUNT, nullptr, __func__, "xrram", __LINE__);
  }
  if (left != 0) return;
  malloc_log_release(XRRAM, node->size, node->start);
  heap.give_back(node);
}

uint32_t XRRAM_Free_Sectors() { return static_cast<uint32_t>(heap.free_room().total / sector); }
uint32_t XRRAM_Largest_Free() { return heap.free_room().largest / sector; }
