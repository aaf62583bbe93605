// What the host's firmware and driver have told about the server and themselves.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/byte_order.h"

constexpr uint8_t int13_unit_valid = 0x01;
constexpr uint8_t int13_unit_is_removable = 0x02;  // a tape or CD drive
struct int13_unit {
  uint8_t flags;
  uint8_t bios_unit;
  le64 lun;
};
static_assert(sizeof(int13_unit) == 10);

// Written under the stack lock.
extern int13_unit int13_unit_table[9];
extern uint8_t host_facts_received;  // the host has told of its BIOS units
extern char host_driver_version[32];

// Applies a list of facts, and saves those that the local NVRAM keeps. True: the host wants nothing
// else of the block that the list stands in to be used; then nothing is saved either.
bool wellness_host_facts(std::span<const uint8_t> list);
