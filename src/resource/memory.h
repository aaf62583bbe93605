// All memory of the stack: a host byte pool, two heaps in host memory segment 0, and pools of equal
// elements. Calls to the first three leave the stack lock for a moment, even if they needn't wait.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct xrram_node;  // src/resource/xrram.h

enum memory_pool : uint32_t {
  LPRAM = 1,  // the host byte pool
  SHRAM = 2,  // shared with the host: what the platform layer gets to see
  XRRAM = 3,  // transfer buffers; only through the routines of xrram.h
};

// Creates every pool but XRRAM. 0, or the host's status when it has no memory for the stack.
uint32_t MEM_Init();

// Where segment 0 lies. Its first 4 KiB belong to the host, SHRAM has the rest of the first 4 MiB,
// XRRAM what follows.
struct shared_segment {
  uint8_t* start;
  uint8_t* transfer_start;
  uint32_t transfer_sectors;
};
extern shared_segment shared_memory;
// What one transfer of a background operation may take of XRRAM.
inline uint32_t max_bkgnd_transfer_blocks() { return shared_memory.transfer_sectors / 8; }
// False when there is no segment or it has no room for both heaps: the stack can't start.
[[nodiscard]] bool mem_use_segment(void* start, uint64_t size);

// LPRAM and SHRAM. With `wait` LPRAM waits until there is room; without it the result may be null.
// SHRAM always waits, unless the wish is larger than the heap: then the result is null.
void* __mem_alloc(uint32_t pool, bool wait, uint64_t size);
void __mem_free(uint32_t pool, void* block);
// A bad alignment becomes 8. Release the block whose address stands in the 8 bytes before.
void* mem_alloc_aligned(uint32_t pool, bool wait, uint64_t size, uint64_t alignment);

// For lists of scatter-gather elements, which may also lie in the buffer that the host transport
// shares among requests.
void mem_free_sg_list(void* list);

struct any_pool_buffer {
  xrram_node* node;  // null unless it came from XRRAM
  uint32_t pool;     // memory_pool; 0: nothing allocated
};
// May wait for SHRAM.
void* mem_alloc_any_pool(uint64_t size, any_pool_buffer* buffer);

extern interlocked<uint32_t> alloc_mem_stall_cnt;  // failed OS_byte_allocate calls, everybody's

// Pools of equal elements. They lie in LPRAM, whatever `region` says.
struct mem_pool;
mem_pool* mem_pool_create(const char* name, uint32_t region, uint32_t element_size, uint32_t count);
void* mem_pool_get(mem_pool* pool);  // null when the pool is empty
void mem_pool_put(mem_pool* pool, void* element);
void mem_pool_destroy(mem_pool* pool);
void mem_pool_print(mem_pool* pool);
// Walks the elements handed out, from the latest, which comes after null, to the first.
void* mem_pool_next_in_use(mem_pool* pool, void* element);

void mem_show_pool_info();

// True when all of these bytes lie in the stack's pools and can be read, whatever they hold.
bool mem_is_stack_memory(const void* start, uint64_t length);
