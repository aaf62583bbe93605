// The 8 bytes by which the host addresses the controller, a unit or a physical device.
#pragma once

#include <cstdint>

#include "src/pal/device_info.h"

enum lun_address_mode : uint8_t {
  lun_mode_peripheral = 0,  // the host may send commands to the device
  lun_mode_volume = 1,
  lun_mode_logical_unit = 2,
  lun_mode_masked = 3,  // the host may only see it
};

// Every level ends in a byte with the mode above a bus.
struct bus_and_mode {
  uint8_t byte;
  constexpr uint8_t bus() const { return byte & 0x3F; }
  constexpr lun_address_mode mode() const { return static_cast<lun_address_mode>(byte >> 6); }
};
constexpr bus_and_mode mode_on_bus(lun_address_mode mode, uint32_t bus) {
  return {static_cast<uint8_t>(mode << 6 | (bus & 0x3F))};
}

struct physical_lun_address {
  uint8_t target[3];
  bus_and_mode level_1;
  uint8_t lun;
  bus_and_mode level_3;  // the path, when bit 7 is set
  uint8_t device;
  bus_and_mode level_2;  // bus 1 has the first 256 devices

  static constexpr uint8_t path_given = 0x80;
  constexpr bool has_path() const { return level_3.byte & path_given; }
  constexpr uint8_t path() const { return level_3.byte & 7; }
  // Any number: test it against device_count.
  constexpr uint32_t device_index() const {
    if (device == 0 && level_2.byte == 0) return controller_lun_index;
    return level_2.bus() * 256u + device - 256u;
  }
};
static_assert(sizeof(physical_lun_address) == 8);

struct volume_lun_address {
  uint8_t unit;
  uint8_t unit_high;
  uint8_t bus_id;
  bus_and_mode level_1;
  uint8_t volume_bus_id;
  uint8_t queue_depth_code;  // only in reports, as the following
  uint8_t drive_types;
  uint8_t reserved;
};
static_assert(sizeof(volume_lun_address) == 8);

// U, V or M, as listings show the mode.
char lun_mode_letter(lun_address_mode mode);
void print_lun_address_levels(const physical_lun_address& address);
// Prints the 8 bytes of an address of any kind, field by field.
void print_lun_address(const uint8_t* address);
// Formatter of the first 4 bytes of a volume's address.
const char* print_logical_lun_fields(const void* address, uint32_t size, uint32_t depth);
