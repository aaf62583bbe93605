// Start of the hardware layer, and its small services.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/adapter_table.h"

// What the hardware layer tells the rest of the stack about itself.
struct hal_information {
  uint32_t bootstrap_offset = 0;  // of the bootstrap table in its NVRAM
  uint32_t bootstrap_length = 0;
  uint32_t base_code_offset = 0;
  uint32_t cache_start_address = 0;
  uint8_t platform_id = 0xFF;  // until set
};
extern hal_information hal_info;

// The stack's copy of the host's adapter record.
struct hal_host_adapter {
  uint64_t context;
  uint64_t memory_base;
  uint64_t region_address[host_region_limit];
  uint64_t region_size[host_region_limit];
  uint32_t region_count;
  uint32_t board_id;
  uint8_t interrupt_vectors;
};
extern hal_host_adapter host_adapter;
extern uint32_t host_adapter_count;

// Always 0: any other number of host adapters than one is a lock-up, and a missing logic device
// only leaves hal_adapter clear.
uint32_t HAL_API_Init();

// Shuts down the device layer and the host's transport, mutes the log, and waits for ever for the
// host to reset the controller.
[[noreturn]] void HAL_API_ResetController();

// Memory for the device layer: 0 is LPRAM, null without room; 1 the shared heap, which waits.
void* hal_mem_alloc(uint32_t kind, uint64_t size);
void hal_mem_free(uint32_t kind, void* block);

// 0 for switching the battery off, else -1: this system has neither a battery nor other pins.
int32_t hal_gpio_write(uint32_t pin, uint32_t value);
// The level, or -1 for a pin that can't be read.
int32_t hal_gpio_read(uint32_t pin);
constexpr uint32_t gpio_managed_cable_interrupt = 18;
