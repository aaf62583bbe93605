// The pseudo-random pattern with which an engine in hardware tests memory.
#pragma once

#include <array>
#include <cstdint>

using lfsr_seeds = std::array<uint32_t, 4>;

// Both return 0 for success. This engine can't do them.
uint32_t HAL_API_DMA_LFSRFill(const lfsr_seeds& seeds, void* memory, uint32_t count);
uint32_t HAL_API_DMA_LFSRCheck(const lfsr_seeds& seeds, const void* memory, uint32_t count);

// For operations that the engine lacks: says so in the log and returns 1. The engine's own
// functions are logged with fixed numbers, which aren't lines of their files.
uint32_t dma_not_supported(const char* function, uint32_t line);
