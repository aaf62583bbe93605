/*
 * Finds the device that answers an address, on the bus itself first and then through joined
 * multiplexer channels; a power cycle reaches them all, joined or not.
 */
#include "host/hardware/i2c_bus.h"

namespace host {

i2c_device* i2c_bus::find(uint8_t address) const {
  if (const auto found = devices_.find(address); found != devices_.end()) return found->second;
  for (const auto& [mux_address, device] : devices_)
    if (i2c_device* further = device->behind(address)) return further;
  return nullptr;
}

void i2c_bus::power_cycle() {
  for (const auto& [address, device] : devices_) device->power_cycle();
}

bool i2c_mux::write(uint8_t byte) {
  joined_ = byte;
  return true;
}

void i2c_mux::power_cycle() {
  joined_ = 0;
  for (i2c_bus& bus : channels_) bus.power_cycle();
}

i2c_device* i2c_mux::behind(uint8_t address) {
  // The lowest joined channel wins: after 0x06, channel 1 is searched before channel 2.
  for (unsigned i = 0; i < channels_.size(); i++)
    if (joined_ >> i & 1)
      if (i2c_device* device = channels_[i].find(address)) return device;
  return nullptr;
}

}  // namespace host
