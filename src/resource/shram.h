// The heap in host-shared memory. Pool SHRAM of __mem_alloc and __mem_free leads here.
#pragma once

#include <cstdint>

constexpr uint32_t shram_size = 0x3FF000;

uint32_t SHRAM_Init();
// From now on SHRAM_Alloc gives this task memory that nobody else can use up.
void SHRAM_Set_Aside(uint32_t task, uint32_t size);
// Waits until a block fits. Null only for an allocation larger than the whole heap.
void* SHRAM_Alloc(uint64_t size);
// Null when no block fits. Leaves the stack lock all the same.
void* SHRAM_Alloc_No_Wait(uint64_t size);
void SHRAM_Free(void* address);
// Free bytes.
uint32_t SHRAM_Avail();
