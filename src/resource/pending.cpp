// Answers for what isn't built yet.
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"

uint32_t alloc_xrram_stall_cnt;
uint32_t alloc_physical_stall_cnt;
volatile uint32_t preq_sg_free_count;
uint32_t alloc_logical_stall_cnt;
volatile uint32_t lreq_sg_free_count;

bool mem_is_stack_memory(const void*, uint64_t) { return false; }
