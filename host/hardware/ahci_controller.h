// An AHCI controller at register level.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <random>
#include <string>

#include "host/hardware/ahci_port.h"
#include "host/hardware/registers.h"

namespace host {

struct ahci_options {
  uint32_t board_id = 0;  // its PCI subsystem ID, for the host's adapter table
  uint8_t bus = 1;        // where its PCI function is
  unsigned ports = 8;
  uint32_t implemented = 0xFF;     // 0: firmware forgot to tell, and the driver has to
  bool staggered_spin_up = false;  // drives wait for the driver
  unsigned command_slots = 32;     // of each port
  bool queued_commands = true;
  nanoseconds longest_stop = {};     // of a port's command engine: AHCI allows 500 ms
  nanoseconds interrupt_delay = {};  // more than usual. What happens meanwhile is told with it
  // One interrupt in so many never reaches the host, or comes once more for nothing. 0: none does.
  unsigned interrupts_per_lost = 0;
  unsigned interrupts_per_needless = 0;
  // How long the platform's firmware waits for the drives before the driver starts.
  nanoseconds firmware_waits = std::chrono::seconds(10);
  bool long_addresses = true;  // false: it reaches only the first 4 GiB

  bool has_port(unsigned number) const {
    return number < ports && (implemented == 0 || implemented >> number & 1);
  }
};

class ahci_controller final : private register_window {
 public:
  explicit ahci_controller(const ahci_options& options = {});
  ~ahci_controller() override;
  ahci_controller(const ahci_controller&) = delete;
  ahci_controller& operator=(const ahci_controller&) = delete;

  const ahci_options& options() const { return options_; }
  void* registers() const { return registers_; }
  uint32_t register_size() const;
  ahci_port& port(unsigned number) { return *ports_.at(number); }

  // Called when the controller interrupts, never by an access to its registers; its user calls into
  // the stack. False when nobody wanted the interrupt: it then comes again. Set it before the stack
  // starts.
  std::function<bool()> on_interrupt;

  // What the driver did wrong, one line each.
  std::string complaints() const;

  // The controller and its drives lose their power, and have it back at once. After a sleep the
  // firmware doesn't wait for the drives.
  void power_cycle() { power_cycle(options_.firmware_waits); }
  void power_cycle(nanoseconds firmware_waits);
  // The host takes the controller away from its driver.
  void reset() { reset(options_.firmware_waits); }
  // How long ports have waited, so far, because an interrupt got lost.
  nanoseconds time_lost() const;

 private:
  friend ahci_port;

  void reset(nanoseconds firmware_waits);
  uint32_t read(uint64_t offset, unsigned bytes) override;
  void write(uint64_t offset, unsigned bytes, uint32_t value) override;

  // A port has an interrupt that its driver wants.
  void raise(unsigned port) { interrupts_ |= ahci::bit(port); }
  void complain(const std::string& what);
  bool interrupt_due() const { return control_ & ahci::GHC_IE && interrupts_ & ~lost_; }
  // Whoever finds an interrupt due delivers it, one at a time: now, without holding anything, or on
  // a thread of the controller's own.
  void interrupt_now();
  void interrupt_soon(nanoseconds delay);
  void deliver_interrupt();
  void set_lost(uint32_t ports);
  bool is_one_in(unsigned odds) { return odds && random_() % odds == 0; }

  const ahci_options options_;
  void* registers_;
  std::atomic<uint32_t> control_;
  std::atomic<uint32_t> interrupts_ = 0;  // a bit for each port
  std::atomic<uint32_t> implemented_;
  mutable std::mutex guard_;
  std::string complaints_;

  std::atomic<bool> interrupting_ = false;
  std::atomic<uint32_t> lost_ = 0;  // the ports that a lost interrupt told of
  nanoseconds lost_since_{};        // with the guard held, as the next
  nanoseconds time_lost_{};         // until then
  std::minstd_rand random_;         // only for whoever delivers an interrupt
  agenda interrupt_line_{"AHCI interrupt"};
  std::vector<std::unique_ptr<ahci_port>> ports_;  // last: their threads use the rest
};

}  // namespace host
