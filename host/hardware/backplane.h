// A drive backplane on an I2C bus: an EEPROM that describes its bays, and what lights their LEDs: a
// microcontroller in every drive carrier, or one for the whole backplane.
#pragma once

#include <array>
#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/hardware/ahci_port.h"
#include "host/hardware/eeprom.h"
#include "host/hardware/microcontroller.h"

namespace host {

enum class backplane_kind : uint8_t { none, carriers, tarvo };

// In the LED register of a bay.
enum bay_led : uint8_t {
  led_fault = 0x01,
  led_predicted_failure = 0x02,
  led_locate = 0x08,
  led_online = 0x10,
  led_do_not_remove = 0x20,
  led_rebuilding = 0x40,
};

// A carrier goes where its disk goes. Its EEPROM tells where the disk has been, and why it failed.
class drive_carrier final : public microcontroller {
 public:
  explicit drive_carrier(std::filesystem::path file = {});

  uint8_t leds() const { return look_at(3); }
  std::vector<uint8_t> memory() const { return memory_->read_back(0, 256); }
  void overwrite(uint32_t offset, std::span<const uint8_t> data);
  bool is_protected() const { return look_at(11) != 0; }

  // The carrier no longer knows the answer that its maker's carriers give.
  void make_counterfeit();
  // It stays in the bay when its disk is pulled.
  void stay_behind(bool stays = true) { stays_ = stays; }
  bool stays_behind() const { return stays_; }
  // Another carrier in its place, with an empty memory.
  void renew();
  // The bay tells the carrier its address.
  void put_in(uint8_t address);

 private:
  uint8_t read_register(uint16_t number) const override;
  void write_register(uint16_t number, uint8_t value) override;
  void take_key(const std::string& key) override;
  void restart() override;
  uint32_t memory_offset(uint16_t number) const;

  const std::filesystem::path file_;
  std::unique_ptr<eeprom> memory_;
  std::atomic<bool> stays_ = false;
  bool counterfeit_ = false;
};

// What a genuine carrier answers to a challenge.
std::array<uint8_t, 16> carrier_response(uint8_t key, std::span<const uint8_t, 16> challenge);

class tarvo_microcontroller final : public microcontroller {
 public:
  explicit tarvo_microcontroller(std::span<ahci_port* const> bays);

 private:
  uint8_t read_register(uint16_t number) const override;
  void restart() override;

  const std::vector<ahci_port*> bays_;
};

class backplane {
 public:
  // The carrier that comes with a drive, or null.
  using carrier_finder = std::function<drive_carrier*(const sata_drive* drive)>;

  // Up to four bays, the first of which has this number; a null port is wired to nothing. `at_home`
  // are the carriers of the drives that begin there, or null.
  backplane(backplane_kind kind, i2c_bus& bus, std::span<ahci_port* const> bays,
            unsigned first_number, std::span<drive_carrier* const> at_home, carrier_finder find);
  backplane(const backplane&) = delete;

  eeprom& memory() { return memory_; }
  tarvo_microcontroller& tarvo() { return *tarvo_; }
  struct place {
    unsigned number;
    uint8_t leds;  // bay_led
  };
  // None when the drive isn't here.
  std::optional<place> find(const sata_drive& drive) const;

 private:
  // The contacts of a bay: the carrier in it answers, if there is one.
  class slot final : public i2c_device {
   public:
    slot(const backplane& owner, ahci_port* port, uint8_t address, drive_carrier* carrier)
        : owner_(owner), port_(port), address_(address), carrier_(carrier) {}
    bool start(bool reading) override;
    bool write(uint8_t byte) override { return carrier_->write(byte); }
    uint8_t read() override { return carrier_->read(); }
    void stop() override;
    void power_cycle() override;

   private:
    bool find_carrier();

    const backplane& owner_;
    ahci_port* const port_;
    const uint8_t address_;
    drive_carrier* carrier_;  // the one that was here last
  };

  const std::vector<ahci_port*> bays_;
  const unsigned first_number_;
  const carrier_finder carrier_of_;
  eeprom memory_;
  std::vector<std::unique_ptr<slot>> slots_;
  std::unique_ptr<tarvo_microcontroller> tarvo_;
};

}  // namespace host
