#include "host/hardware/cache_module.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "host/kernel/memory.h"
#include "project_ostrel/poison.h"

namespace host {

namespace {

constexpr eeprom_shape small_eeprom = {.size = 256, .page = 16, .offset_bytes = 1};
constexpr uint8_t nvram_address = 0xAE;
constexpr uint8_t spd_address = 0xAA;

const cache_module* installed;  // changes only while no stack runs

std::vector<uint8_t> spd_contents() {
  std::vector<uint8_t> spd(small_eeprom.size);
  spd[2] = 0x0B;   // DDR3
  spd[4] = 0x04;   // 4096 Mbit
  spd[7] = 0x09;   // two ranks of 8-bit devices
  spd[8] = 0x03;   // a bus of 64 bits
  spd[96] = 0x6A;  // it has the vendor bytes
  std::ranges::copy(std::string_view("HCTAMBI-G"), spd.begin() + 180);
  return spd;
}

}  // namespace

cache_module::cache_module(uint32_t mib, i2c_bus& bus)
    : memory_(static_cast<uint8_t*>(hand_out_memory(size_t{mib} << 20)), size_t{mib} << 20),
      nvram_(small_eeprom),
      spd_(small_eeprom, spd_contents()) {
  bus.attach(nvram_address, nvram_);
  bus.attach(spd_address, spd_);
  installed = this;
  ALLOW_RACES(memory_.data(), memory_.size(), "lines take new data while they are flushed");
}

cache_module::~cache_module() {
  installed = nullptr;
  take_back_memory(memory_.data());
}

bool cache_module::holds(uint64_t address) {
  return installed && address - bus_address(installed->memory_.data()) < installed->memory_.size();
}

}  // namespace host
