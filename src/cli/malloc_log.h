// The log of every allocation and release, for finding leaks.
#pragma once

#include <cstdint>

extern volatile uint8_t malloc_log_flags;  // 0 while the log is off

// `pool` is a memory_pool.
void malloc_log_record(bool allocation, uint32_t pool, uint64_t size, const void* block);

inline void malloc_log_allocation(uint32_t pool, uint64_t size, const void* block) {
  if (malloc_log_flags) malloc_log_record(true, pool, size, block);
}
inline void malloc_log_release(uint32_t pool, uint64_t size, const void* block) {
  if (malloc_log_flags) malloc_log_record(false, pool, size, block);
}
