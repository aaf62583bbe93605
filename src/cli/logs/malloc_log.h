// The log of every allocation and release, for finding leaks.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/cli/logs/io_logging.h"

extern interlocked<uint8_t> malloc_log_flags;  // never 0 while the log is on

// `pool` is a memory_pool. Each block is logged once when it is handed out and once when it comes
// back, with the same size.
[[gnu::cold]] void malloc_log_record(bool allocation, uint32_t pool, uint64_t size,
                                     const void* block);

inline void malloc_log_allocation(uint32_t pool, uint64_t size, const void* block) {
  if (malloc_log_flags) malloc_log_record(true, pool, size, block);
}
inline void malloc_log_release(uint32_t pool, uint64_t size, const void* block) {
  if (malloc_log_flags) malloc_log_record(false, pool, size, block);
}

struct malloc_log_params {
  uint32_t log_size;  // entries
  uint8_t persistent;
  uint8_t unfreed_memory;  // blocks that are still out are never overwritten
  uint8_t shram_only;
  uint8_t lpram_only;
  uint8_t xrram_only;
};
FIELD_TABLE(malloc_log_params, FIELD(log_size), FIELD(persistent), FIELD(unfreed_memory),
            FIELD(shram_only), FIELD(lpram_only), FIELD(xrram_only));

void malloc_log_init();
// Replaces a log that exists. These two return 0; -1 without memory, or without a log.
int32_t cli_log_malloc_start(const malloc_log_params& params);
int32_t cli_log_malloc_stop();
void cli_log_malloc_free();
uint32_t malloc_log_size();  // 0: there is no log

void show_malloc();
// The command "show malloc".
void show_malloc_unfreed_memory(uint32_t argc, char** argv);
