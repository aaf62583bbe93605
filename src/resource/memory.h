// Memory by pool number, and pools of equal elements.
#pragma once

#include <cstdint>

enum memory_pool : uint32_t { LPRAM = 1, SHRAM = 2, XRRAM = 3 };

// Pools LPRAM and SHRAM; XRRAM has its own routines. With `wait` the caller may sleep until there
// is room; without it the result may be null.
void* __mem_alloc(uint32_t pool, bool wait, uint64_t size);
void __mem_free(uint32_t pool, void* block);
void* mem_alloc_aligned(uint32_t pool, bool wait, uint64_t size, uint64_t alignment);

extern volatile uint32_t alloc_mem_stall_cnt;  // failed OS_byte_allocate calls, everybody's

struct mem_pool;
mem_pool* mem_pool_create(const char* name, uint32_t region, uint32_t element_size, uint32_t count);
void* mem_pool_get(mem_pool* pool);
void mem_pool_put(mem_pool* pool, void* element);
void mem_pool_destroy(mem_pool* pool);
void mem_pool_print(mem_pool* pool);
void* mem_pool_next_in_use(mem_pool* pool, void* element);
