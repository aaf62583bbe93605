// The boards the stack knows, by PCI subsystem ID.
#pragma once

#include <cstdint>

enum board_device_type : uint32_t {
  device_ahci = 1,
  device_qvd4 = 3,  // the server's I2C and interrupt logic device, older generation
  device_qvd5 = 4,
};

// How the AHCI ports are split between controllers.
enum board_architecture_code : uint32_t {
  architecture_unknown = 0,
  architecture_6_4_split = 1,
  architecture_8_0_split = 2,
  architecture_8_6_split = 3,
  architecture_6_single = 4,
  architecture_4_single = 5,
  architecture_amd = 6,
};

struct board_id_entry {
  uint32_t reserved;
  uint32_t board_id;
  uint32_t architecture;  // board_architecture_code
  uint32_t port_count;
  uint32_t primary_device_type;  // board_device_type
  uint32_t first_controller;     // 1: the AHCI controller with the letter A
};

// A board ID is the PCI subsystem ID in the upper and the subsystem vendor ID in the lower half.
enum board_id : uint32_t {
  board_qvd4 = 0x04D04B52,
  board_6_4_split_a = 0x06014B52,
  board_6_4_split_b = 0x06024B52,
  board_8_0_split = 0x08014B52,
  board_qvd5 = 0x05D04B52,
  board_8_6_split_a = 0x08614B52,
  board_8_6_split_b = 0x08624B52,
  board_8_6_split_c = 0x08634B52,
  board_amd = 0x0A014B52,
  board_nvme = 0x12345678,  // stands for any NVMe function; not in the table
};

constexpr uint32_t board_id_count = 9;
extern const board_id_entry board_id_table[board_id_count];

// The first row with this ID, or null.
const board_id_entry* board_find_id(uint32_t board_id);

extern uint32_t board_architecture;  // board_architecture_code
// The AHCI ports of a board with this architecture, on both controllers if there are two.
uint32_t board_ahci_ports();
