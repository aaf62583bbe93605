// I2C memories. What they hold survives every restart; with a file also the process.
#pragma once

#include <filesystem>
#include <limits>
#include <mutex>
#include <span>
#include <vector>

#include "host/hardware/i2c_bus.h"

namespace host {

struct eeprom_shape {
  uint32_t size = 8192;
  uint32_t page = 32;
  uint32_t offset_bytes = 2;
};

// Data is stored at the stop condition, a page at most: writes wrap inside it. The device then
// answers nothing for a few polls.
class eeprom : public i2c_device {
 public:
  // An empty path keeps the contents in memory. A file that isn't there yet begins with `contents`;
  // zeros fill the rest.
  explicit eeprom(const eeprom_shape& shape = {}, std::span<const uint8_t> contents = {},
                  std::filesystem::path file = {});

  std::vector<uint8_t> read_back(uint32_t offset, uint32_t length) const;
  void overwrite(uint32_t offset, std::span<const uint8_t> data);
  uint32_t pages_written() const;

  // Data for this and higher offsets gets no acknowledge, until heal().
  void refuse_from(uint32_t offset);
  void heal();
  // The nth byte that is read from now arrives with one bit wrong.
  void misread_byte(uint32_t n);
  void refuse_reads();  // until heal()
  uint32_t bytes_read() const;

  bool start(bool reading) override;
  bool write(uint8_t byte) override;
  uint8_t read() override;
  void stop() override;
  void power_cycle() override;

 private:
  void save(uint32_t offset, uint32_t length) const;

  const eeprom_shape shape_;
  const std::filesystem::path file_;
  mutable std::mutex mutex_;  // tests look while the stack writes
  std::vector<uint8_t> contents_;
  uint32_t refused_from_ = std::numeric_limits<uint32_t>::max();
  uint32_t pages_written_ = 0;
  uint32_t bytes_read_ = 0;
  uint32_t misread_at_ = 0;  // of bytes_read_; 0: never
  bool reads_refused_ = false;

  uint32_t position_ = 0;
  uint32_t offset_bytes_due_ = 0;
  struct pending_byte {
    uint32_t offset;
    uint8_t value;
  };
  std::vector<pending_byte> pending_;
  unsigned busy_polls_ = 0;
};

}  // namespace host
