// Units, drives and transfer buffers are counted in blocks.
#pragma once

#include <cstdint>

constexpr uint32_t block_size = 512;             // bytes
constexpr uint32_t largest_physical_block = 64;  // in blocks: a repair locks each of them
