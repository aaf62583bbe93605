// What the host's firmware has told about itself.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"

constexpr uint8_t int13_unit_valid = 0x01;
struct int13_unit {
  uint8_t flags;
  uint8_t bios_unit;
  le64 lun;
};
static_assert(sizeof(int13_unit) == 10);

// Both belong to the PARSE task.
extern int13_unit int13_unit_table[9];
extern uint8_t host_facts_received;
