#include "host/hardware/ahci_controller.h"

#include <bit>

#include "host/kernel/machine.h"

namespace host {

using namespace ahci;
using namespace std::chrono_literals;

namespace {

constexpr uint32_t capabilities = 0x04340000;
constexpr uint32_t version = 0x00010300;
constexpr nanoseconds interrupt_latency = 1us;
constexpr nanoseconds until_repeated = 1ms;  // of an interrupt that nobody wanted
constexpr size_t complaint_limit = 10'000;

}  // namespace

ahci_controller::ahci_controller(const ahci_options& options)
    : options_(options),
      registers_(map_registers(*this, register_size())),
      control_(GHC_AE),
      implemented_(options.implemented & ((uint64_t{1} << options.ports) - 1)),
      random_(static_cast<uint32_t>(current_machine().options().seed * 100 + options.bus)) {
  for (unsigned i = 0; i < options.ports; i++)
    ports_.push_back(std::make_unique<ahci_port>(*this, i));
}

ahci_controller::~ahci_controller() { unmap_registers(registers_); }

uint32_t ahci_controller::register_size() const { return port_registers(options_.ports); }

uint32_t ahci_controller::read(uint64_t offset, unsigned bytes) {
  if (bytes != 4 || offset % 4) complain("a register isn't read as a whole");
  if (offset >= port_registers(0)) {
    const uint64_t place = offset - port_registers(0);
    return ports_[place / 0x80]->read(place % 0x80);
  }
  switch (offset) {
    case CAP:
      return capabilities | (options_.ports - 1) | (options_.command_slots - 1) << 8 |
             (options_.staggered_spin_up ? CAP_SSS : 0) |
             (options_.queued_commands ? CAP_SNCQ : 0) | (options_.long_addresses ? CAP_S64A : 0);
    case GHC:
      return control_;
    case IS:
      return interrupts_;
    case PI:
      return implemented_;
    case VS:
      return version;
  }
  return 0;
}

void ahci_controller::write(uint64_t offset, unsigned bytes, uint32_t value) {
  if (bytes != 4 || offset % 4) return complain("a register isn't written as a whole");
  if (offset >= port_registers(0)) {
    const uint64_t place = offset - port_registers(0);
    ports_[place / 0x80]->write(place % 0x80, value);
    return interrupt_soon(interrupt_latency);
  }
  switch (offset) {
    case GHC:
      if (value & ~control_ & GHC_IE) set_lost(0);
      control_ = value & (GHC_AE | GHC_IE);
      break;
    case IS:
      interrupts_ &= ~value;
      if (lost_) set_lost(lost_ & interrupts_);
      // A port's bit comes back as long as the port has something to say.
      for (uint32_t left = value; left; left &= left - 1)
        if (const unsigned port = std::countr_zero(left); port < ports_.size())
          ports_[port]->show_interrupts();
      break;
    case PI:
      if (options_.implemented == 0) implemented_ = value;
      break;
  }
  interrupt_soon(interrupt_latency);
}

void ahci_controller::interrupt_now() {
  if (options_.interrupt_delay > 0ns) return interrupt_soon({});
  if (interrupt_due() && !interrupting_.exchange(true)) deliver_interrupt();
}

void ahci_controller::interrupt_soon(nanoseconds delay) {
  if (interrupt_due() && !interrupting_.exchange(true))
    interrupt_line_.add(now() + delay + options_.interrupt_delay, [this] { deliver_interrupt(); });
}

void ahci_controller::deliver_interrupt() {
  if (interrupt_due() && is_one_in(options_.interrupts_per_lost)) set_lost(interrupts_);
  const bool wanted = interrupt_due() && on_interrupt && on_interrupt();
  if (wanted && is_one_in(options_.interrupts_per_needless)) on_interrupt();
  interrupting_ = false;
  interrupt_soon(wanted ? interrupt_latency : until_repeated);
}

void ahci_controller::set_lost(uint32_t ports) {
  const std::lock_guard hold(guard_);
  const nanoseconds time = now();
  if (lost_) time_lost_ += time - lost_since_;
  lost_since_ = time;
  lost_ = ports;
}

nanoseconds ahci_controller::time_lost() const {
  const std::lock_guard hold(guard_);
  return time_lost_ + (lost_ ? now() - lost_since_ : 0ns);
}

void ahci_controller::complain(const std::string& what) {
  const std::lock_guard hold(guard_);
  if (complaints_.size() < complaint_limit) complaints_ += what + '\n';
}

std::string ahci_controller::complaints() const {
  const std::lock_guard hold(guard_);
  return complaints_;
}

void ahci_controller::power_cycle(nanoseconds firmware_waits) {
  for (const auto& port : ports_) port->lose_power();
  reset(firmware_waits);
}

void ahci_controller::reset(nanoseconds firmware_waits) {
  control_ = GHC_AE;
  for (const auto& port : ports_) port->reset(firmware_waits);
  interrupts_ = 0;
  while (interrupting_)
    sleep_for(interrupt_latency + options_.interrupt_delay);  // the last one ends
}

}  // namespace host
