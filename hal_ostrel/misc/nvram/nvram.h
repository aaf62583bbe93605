// Non-volatile memories by handle. The board says which device is behind a handle.
#pragma once

#include <cstddef>
#include <cstdint>

enum nvram_handle : uint32_t {
  nvram_bootstrap = 1,
  nvram_host = 2,
  nvram_cache = 3,
  nvram_spd_info = 4,
  nvram_asic_temp_sensor = 5,
  nvram_board_temp_sensor = 6,
  nvram_local = 7,
  nvram_pswc_registers = 8,
  nvram_ddr_vref_asic = 9,
  nvram_ddr_vref_dram = 10,
  nvram_i2c_multiplexer = 13,
};

enum nvram_device_kind : uint32_t {
  nvram_device_managed_cable = 1,
  nvram_device_eeprom = 2,
  nvram_device_microcontroller = 3,
};

struct nvram_device_descriptor {
  uint32_t kind;  // nvram_device_kind
  uint8_t bus;
  uint8_t address;       // 8-bit, bit 0 clear
  uint8_t offset_width;  // offset bytes sent before the data
  uint8_t reserved_7;    // 1 in every table row
  uint32_t timeout;
  uint32_t addressable_size;
  uint32_t page_size;
  uint32_t offset_base;
  uint8_t present;
  uint8_t valid;
  uint16_t reserved_26;
  uint32_t handle;  // nvram_handle
  uint32_t reserved_32;
};
static_assert(offsetof(nvram_device_descriptor, timeout) == 8);
static_assert(offsetof(nvram_device_descriptor, handle) == 28);
static_assert(sizeof(nvram_device_descriptor) == 36);

// Null for a handle that the board lacks.
const nvram_device_descriptor* board_nvram_device(uint32_t handle);

// Bytes transferred: 0 for a null buffer or a handle that the board lacks. The stack lock, when the
// caller holds it, is left while the device works.
uint32_t board_nvram_read(uint32_t handle, void* buffer, uint32_t offset, uint32_t length);
uint32_t board_nvram_write(uint32_t handle, const void* buffer, uint32_t offset, uint32_t length);
