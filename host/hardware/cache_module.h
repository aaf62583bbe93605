// A memory module for the write cache, with its two EEPROMs. Like them it outlasts the lives of the
// stack. The shipped library has no use for it; that of the tests has.
#pragma once

#include <cstdint>
#include <span>

#include "host/hardware/eeprom.h"

namespace host {

class cache_module {
 public:
  // One at a time.
  cache_module(uint32_t mib, i2c_bus& bus);
  ~cache_module();
  cache_module(const cache_module&) = delete;
  cache_module& operator=(const cache_module&) = delete;

  std::span<uint8_t> memory() const { return memory_; }
  eeprom& nvram() { return nvram_; }
  eeprom& spd() { return spd_; }

  // The cache takes new data into lines that a drive is writing, and has them written once more:
  // this is the one memory that may change under a drive's hands.
  static bool holds(uint64_t bus_address);

 private:
  std::span<uint8_t> memory_;
  eeprom nvram_;
  eeprom spd_;
};

}  // namespace host
