// The heap of transfer buffers: whole sectors of 512 bytes that the stack and the host can address.
// A block may have several holders.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/resource/block_heap.h"

struct xrram_node : heap_block {
  interlocked<uint32_t> free_count;  // XRRAM_Free calls until the block is free
};

uint32_t XRRAM_Init();
// From now on XRRAM_Alloc gives this task memory that nobody else can use up.
void XRRAM_Set_Aside(uint32_t task, uint32_t sectors);
// Waits until a block fits. An allocation of 0 sectors, or of more than the heap has, locks up.
// Each of the `shares` holders passes `node` to XRRAM_Free.
void* XRRAM_Alloc(uint64_t sectors, xrram_node** node, uint32_t shares);
// Null when no block fits. Leaves the stack lock all the same.
void* XRRAM_Alloc_No_Wait(uint64_t sectors, xrram_node** node);
void XRRAM_Free(xrram_node* node);

uint32_t XRRAM_Free_Sectors();
uint32_t XRRAM_Largest_Free();

void cli_show_xrram_pool(uint32_t argc, char** argv);

extern uint32_t alloc_xrram_stall_cnt;  // allocations that had to wait
