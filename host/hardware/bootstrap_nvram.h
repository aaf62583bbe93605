// What the server's makers write into the boot EEPROM before it leaves the factory.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/hardware/eeprom.h"

namespace host {

struct bootstrap_entry {
  uint8_t id;
  std::vector<uint8_t> data;  // without the 3-byte header; filled up to a multiple of 4 with it
};

// The entries that the stack expects: misc control, the carriers' authentication, power management
// and request queue mode.
// `fet_switch` tells how a QVD4 switches its buses.
std::vector<bootstrap_entry> standard_bootstrap_entries(bool fet_switch = false);

// The EEPROM's contents with a table of these entries.
std::vector<uint8_t> bootstrap_nvram(std::span<const bootstrap_entry> entries);
// For an EEPROM whose file is older than some of them.
void add_missing_entries(eeprom& memory, std::span<const bootstrap_entry> entries);

}  // namespace host
