// An AHCI controller at register level.
#pragma once

#include <memory>
#include <string>

#include "host/hardware/ahci_port.h"
#include "host/hardware/registers.h"

namespace host {

struct ahci_options {
  uint32_t board_id = 0;
  unsigned ports = 8;
  uint32_t implemented = 0xFF;  // 0: firmware forgot to say which, and the driver may
  bool staggered_spin_up = false;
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

  // Called on a thread of the controller's own when it interrupts; false: nobody heeded it. Set it
  // before the stack starts.
  std::function<bool()> on_interrupt;

  // What the driver did wrong, one line each.
  std::string complaints() const;

  // The power of the controller and its drives goes and comes back.
  void power_cycle();
  // The host takes the controller away from its driver.
  void reset();

 private:
  uint32_t read(uint64_t offset, unsigned bytes) override;
  void write(uint64_t offset, unsigned bytes, uint32_t value) override;

  const ahci_options options_;
  void* registers_;
  std::vector<std::unique_ptr<ahci_port>> ports_;
};

}  // namespace host
