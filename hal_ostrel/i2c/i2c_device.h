// What the I2C layer knows of a device on the server's I2C segments.
#pragma once

#include <cstdint>

enum i2c_device_kind : uint32_t {
  i2c_paged_memory = 0,  // writes are split at page boundaries
  i2c_unpaged = 1,
  i2c_multiplexer = 2,
  i2c_no_write_cycle = 4,  // no acknowledge polling after a block write
};

enum i2c_offset_width : uint32_t {
  i2c_one_offset_byte = 0,
  i2c_two_offset_bytes = 1,  // high byte first
  i2c_no_offset = 2,
};

// How a device is reached.
enum i2c_bus_type : uint32_t {
  i2c_bus_unspecified = 0,
  i2c_bus_local = 1,
  i2c_bus_switched = 3,  // the SATA backplanes'
  i2c_bus_port_map = 4,
  i2c_bus_numbered = 5,  // by a select code
};

constexpr uint8_t i2c_local_bus = 1;
constexpr uint8_t i2c_first_switched_bus = 5;
constexpr uint8_t i2c_last_switched_bus = 8;
constexpr uint8_t i2c_first_port_map_bus = 20;
constexpr uint8_t i2c_last_port_map_bus = 40;
constexpr uint8_t i2c_no_bus = 0xFF;
constexpr uint32_t i2c_all_buses = 254;  // to be reset

// 8-bit addresses, bit 0 clear.
constexpr uint8_t i2c_mctp_endpoint = 0x3A;
constexpr uint8_t i2c_local_eeprom = 0xA4;  // on the local bus
constexpr uint8_t i2c_boot_eeprom = 0xAC;   // on the local bus
constexpr uint8_t i2c_first_mux = 0xE0;
constexpr uint8_t i2c_last_mux = 0xEF;

// Where drive carriers keep their key, their challenge and their response. No log may show them.
constexpr bool i2c_is_carrier_secret(uint8_t address, uint32_t offset) {
  constexpr uint32_t key = 4, first = 16, end = 48;
  return address >= 0xD0 && address <= 0xDF && (offset == key || (offset >= first && offset < end));
}

struct i2c_device_entry {
  uint32_t dev_kind = 0;  // i2c_device_kind
  uint8_t address = 0;
  uint32_t size = 0;
  uint32_t page_size = 0;     // 0 means 256
  uint32_t offset_width = 0;  // i2c_offset_width
  uint32_t bus_type = 0;      // i2c_bus_type
  uint32_t tag = 0;
  uint8_t bus = 0;
  uint8_t present = 0;  // the last detection found it
  char detail[8] = {};  // left by the discovery print; not terminated when full
  uint8_t behind_mux = 0;
  uint8_t mux_address = 0;
  uint8_t mux_select = 0;  // channel byte written before access
  uint8_t mux_revert = 0;  // and after it
};

constexpr i2c_device_entry i2c_mux_entry(uint8_t address, uint8_t bus, uint32_t bus_type) {
  return {.dev_kind = i2c_multiplexer,
          .address = address,
          .size = 1,
          .page_size = 1,
          .offset_width = i2c_no_offset,
          .bus_type = bus_type,
          .bus = bus};
}

// Temperature sensors count sixteenths of a degree in 13 bits, the uppermost for the sign.
constexpr int32_t whole_degrees(uint16_t reading) {
  const int32_t degrees = reading >> 4 & 0xFF;
  return reading & 0x1000 ? degrees - 0x100 : degrees;
}
static_assert(whole_degrees(0x0190) == 25 && whole_degrees(0x1FF0) == -1);
