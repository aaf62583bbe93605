// The server's I2C and interrupt logic device at register level, with the buses behind it.
#pragma once

#include <functional>
#include <mutex>

#include "host/hardware/i2c_bus.h"
#include "host/hardware/registers.h"
#include "host/kernel/clock.h"

namespace host {

enum class logic_device_kind : uint8_t {
  qvd4_fet,  // switches bus 5 with its bus-select register
  qvd4_mux,  // buses 5 to 7 are channels of a multiplexer on the local bus
  qvd5,
};

// The least that makes a device let go of the SDA line.
enum class sda_cure : uint8_t { clock_pulses, bus_reset, hard_reset, nothing };

class logic_device final : private register_window {
 public:
  explicit logic_device(logic_device_kind kind);
  ~logic_device() override;
  logic_device(const logic_device&) = delete;
  logic_device& operator=(const logic_device&) = delete;

  logic_device_kind kind() const { return kind_; }
  // For the host's adapter table.
  void* registers() const { return registers_; }

  // Bus 1 is local; 5 to 8 are switched. On QVD5 select code n is bus n + 3, up to code 15.
  i2c_bus& bus(unsigned number);

  // Called on the hardware thread when the device interrupts; its user calls into the stack. Set it
  // before the stack starts.
  std::function<void()> on_interrupt;

  void power_cycle();
  bool may_interrupt() const;

  // Faults. Without events no transfer begins or ends.
  void lose_events();
  void hold_sda(sda_cure cure);
  void heal();

 private:
  uint32_t read(uint64_t offset, unsigned bytes) override;
  void write(uint64_t offset, unsigned bytes, uint32_t value) override;

  uint8_t read_byte(uint64_t offset) const;
  void write_byte(uint64_t offset, uint8_t value);
  void master_command(uint8_t command, uint8_t data);
  void manual_control(uint8_t value);
  void start_block_transfer(uint8_t address);
  void move_chunk();
  void end_block_transfer(uint8_t event);
  void select_bus(uint32_t code);
  void release_sda(sda_cure done);
  bool dead() const { return events_lost_ || sda_held_; }
  i2c_device* find(uint8_t address);
  void abort_transfer();
  void raise_event();
  bool interrupt_pending() const;
  void interrupt_if_due();
  void deliver_interrupt();

  const logic_device_kind kind_;
  void* registers_;
  std::map<unsigned, i2c_bus> buses_;
  i2c_mux mux_;

  mutable std::mutex mutex_;  // never held while the stack is called
  uint8_t plain_[0x30] = {};  // registers that only keep what was written
  uint8_t status_ = 0;
  uint8_t events_ = 0;
  uint8_t received_ = 0;
  i2c_device* addressed_ = nullptr;

  struct {
    uint8_t status;
    uint32_t left;  // of the burst
    bool goes_on;   // a full burst: the count register tells what follows
    bool reading;
    i2c_device* device;  // null: idle
  } block_ = {};

  uint32_t select_ = 0;
  uint32_t interrupt_enable_ = 0;
  bool interrupt_latched_ = false;  // QVD5 keeps an event until it is cleared
  bool interrupt_news_ = false;  // since the last interrupt: one that nobody heeds isn't repeated
  bool interrupt_scheduled_ = false;
  event_id interrupt_event_ = 0;
  signal interrupt_done_;

  bool events_lost_ = false;
  bool sda_held_ = false;
  sda_cure sda_cure_ = sda_cure::nothing;
  unsigned clock_pulses_ = 0;
};

}  // namespace host
