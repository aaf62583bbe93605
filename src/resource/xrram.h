// The heap of transfer buffers: whole sectors of 512 bytes that the stack and the host can address.
// A block may have several holders.
#pragma once

#include <cstdint>

struct xrram_node {
  xrram_node* next;
  uint8_t* start;
  uint32_t size;  // bytes
  uint8_t* end;
  volatile uint32_t free_count;  // XRRAM_Free calls until the block is free
};

uint32_t XRRAM_Init();
// Waits until a block fits; more than the heap has locks up. `node` is what XRRAM_Free gets.
void* XRRAM_Alloc(uint64_t sectors, xrram_node** node, uint32_t shares);
// Null when no block fits.
void* XRRAM_Alloc_No_Wait(uint64_t sectors, xrram_node** node, uint32_t shares = 1);
void XRRAM_Free(xrram_node* node);

uint32_t XRRAM_Free_Sectors();
uint32_t XRRAM_Largest_Free();
