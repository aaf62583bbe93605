// The memory regions that the host shares with the stack.
#pragma once

#include <cstdint>

enum memory_region_flag : uint32_t {
  region_preserved = 0x02,  // survives a power loss
  region_host_supplied = 0x01,
  region_management_processor = 0x10,
  region_type_3 = 0x20,
};

struct hal_mem_region {
  uint64_t virtual_address;
  uint32_t size_kib;
  uint32_t flags;  // memory_region_flag
  uint16_t width;
  uint16_t rate;
  uint64_t second_address;
  uint32_t value_a;
  uint32_t value_b;
  uint32_t extra;
};

// Gives the number of regions, and region `index` or all zeros. 1 when the index is too high.
uint32_t HAL_API_GetMemRegion(uint32_t index, uint8_t* count, hal_mem_region* region);
