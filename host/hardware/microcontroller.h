// The small microcontrollers on drive backplanes: byte-wide registers behind a one-byte offset, and
// a boot loader that takes new firmware record by record.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "host/hardware/i2c_bus.h"

namespace host {

class microcontroller : public i2c_device {
 public:
  // As a test sees it; reading changes nothing.
  uint8_t look_at(uint16_t number) const;
  uint8_t version() const { return look_at(traits_.version); }
  bool in_boot_loader() const;

  // It answers nothing while it is busy.
  void make_busy(bool busy = true) { busy_ = busy; }
  // The boot loader turns down so many records before it takes one.
  void refuse_records(unsigned count);

  bool start(bool reading) override;
  bool write(uint8_t byte) override;
  uint8_t read() override;
  void stop() override;
  void power_cycle() override;

 protected:
  struct traits {
    uint8_t version;  // the registers that matter to the boot loader
    uint8_t status;   // bit 0: it runs
    uint8_t control;  // the key goes there, and the acknowledgement comes back
    std::string_view flash_key;
    char acknowledgement;
    uint8_t last_record;  // the type of the record that ends an image
  };
  explicit microcontroller(const traits& traits);

  // All with the guard held. A transfer may run on behind register 255.
  virtual uint8_t read_register(uint16_t number) const { return registers_[number % 256]; }
  virtual void write_register(uint16_t number, uint8_t value) { registers_[number % 256] = value; }
  // The latest nine bytes that came to the control register.
  virtual void take_key(const std::string&) {}
  virtual void restart() = 0;

  mutable std::mutex guard_;  // tests look while the stack writes
  std::array<uint8_t, 256> registers_{};

 private:
  void take_control(uint8_t value);
  void take_record();

  const traits traits_;
  std::string key_;
  std::vector<uint8_t> record_;
  uint16_t position_ = 0;
  bool offset_due_ = false;
  bool boot_loader_ = false;
  uint8_t next_version_ = 0;
  uint8_t record_reply_ = 0;
  unsigned refusals_ = 0;
  std::atomic<bool> busy_ = false;
};

// An image for one: the tag, the version, and records of `blocks` times 16 bytes.
std::string microcontroller_firmware(std::string_view tag, uint8_t version, unsigned blocks = 4);

}  // namespace host
