// The server's I2C buses: devices by their 8-bit address, and multiplexers with buses behind them.
#pragma once

#include <array>
#include <cstdint>
#include <map>

namespace host {

// A device's side of the bus. The logic device calls one routine at a time.
class i2c_device {
 public:
  virtual ~i2c_device() = default;
  // Addressed after a start condition. False: no acknowledge.
  virtual bool start(bool reading) = 0;
  virtual bool write(uint8_t byte) = 0;
  virtual uint8_t read() = 0;
  virtual void stop() {}
  virtual void power_cycle() {}
  // The device that answers an address further on, for multiplexers.
  virtual i2c_device* behind(uint8_t) { return nullptr; }
};

class i2c_bus {
 public:
  // Attach devices while no transfer runs.
  void attach(uint8_t address, i2c_device& device) { devices_[address] = &device; }
  i2c_device* find(uint8_t address) const;
  void power_cycle();

 private:
  std::map<uint8_t, i2c_device*> devices_;
};

// Joins up to 8 buses to its own; the byte written to it has a bit for each joined one.
class i2c_mux : public i2c_device {
 public:
  i2c_bus& channel(unsigned number) { return channels_.at(number); }

  bool start(bool) override { return true; }
  bool write(uint8_t byte) override;
  uint8_t read() override { return joined_; }
  void power_cycle() override;
  i2c_device* behind(uint8_t address) override;

 private:
  std::array<i2c_bus, 8> channels_;
  uint8_t joined_ = 0;
};

}  // namespace host
