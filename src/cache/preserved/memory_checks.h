// Checks of the write region's memory. They leave the stack lock.
#pragma once

#include <cstdint>
#include <span>

// Copies a part of the write region. False when the move met an uncorrectable error: unless the
// caller then clears dma_ecc_error_flag, the cache's next transfer counts as failed, too.
bool read_write_region(uint32_t offset, std::span<uint8_t> into);
// Reads all of it.
bool write_region_is_readable();
// Overwrites all of it. A failure sets parity_write_error.
void cache_memory_test();
