#include "host/hardware/sata_drive.h"

#include <utility>

#include "host/hardware/ahci_port.h"
#include "host/kernel/machine.h"

namespace host {

using namespace std::chrono_literals;

namespace {
constexpr size_t trace_limit = 100'000;

// On the wall clock, drives are as fast as they can.
nanoseconds usual_latency() {
  return current_machine().options().clock == clock_kind::simulated ? 100us : nanoseconds{};
}

}  // namespace

sata_drive::sata_drive(ahci_port& bay)
    : random_(bay.seed()), bay_(bay), latency_(usual_latency()), signature_delay_(150us) {}

void sata_drive::plug(nanoseconds later) { bay_.attach(*this, later); }
void sata_drive::unplug() { bay_.detach(); }
bool sata_drive::plugged() const { return bay_.attached(); }

void sata_drive::lose_contact(nanoseconds time) {
  unplug();
  plug(time);
}

void sata_drive::flicker(nanoseconds time) { bay_.flicker(time); }

void sata_drive::hang(cure least) {
  const std::lock_guard hold(guard_);
  hangs_ = true;
  cure_ = least;
}

void sata_drive::wake() {
  hangs_ = false;
  bay_.wake();
}

void sata_drive::reset_link() {
  const std::lock_guard hold(guard_);
  if (cure_ == cure::link_reset) hangs_ = false;
}

void sata_drive::delay(nanoseconds more) {
  const std::lock_guard hold(guard_);
  delay_ = more;
}

void sata_drive::delay_signature(nanoseconds time) {
  const std::lock_guard hold(guard_);
  signature_delay_ = time;
}

nanoseconds sata_drive::signature_delay() const {
  const std::lock_guard hold(guard_);
  return signature_delay_;
}

void sata_drive::fail_next(unsigned commands, uint8_t status, uint8_t error) {
  const std::lock_guard hold(guard_);
  failures_ = commands;
  failure_ = {.status = status, .error = error};
}

std::optional<ata_outcome> sata_drive::planned_failure(const ata_command& command) {
  if (failures_ == 0) return std::nullopt;
  failures_--;
  ata_outcome outcome = failure_;
  outcome.lba = command.lba;
  return outcome;
}

void sata_drive::swallow_next(unsigned commands) {
  const std::lock_guard hold(guard_);
  swallowed_ = commands;
}

void sata_drive::break_next_transfer(uint32_t interrupt) { transfer_fault_ = interrupt; }

nanoseconds sata_drive::receive(const ata_command& command) {
  const std::lock_guard hold(guard_);
  counts_[command.opcode]++;
  if (trace_.size() == trace_limit) trace_.pop_front();
  trace_.push_back({.time = now(),
                    .opcode = command.opcode,
                    .packet = command.packet[0],
                    .lba = command.lba,
                    .count = command.length()});
  if (command.queued && swallowed_ > 0) {
    swallowed_--;
    return nanoseconds::max();
  }
  return latency_ / 2 + latency_ * (random_() % 1024) / 1024 + delay_;
}

std::vector<received_command> sata_drive::trace() {
  const std::lock_guard hold(guard_);
  const std::deque<received_command> commands = std::exchange(trace_, {});
  return {commands.begin(), commands.end()};
}

uint64_t sata_drive::received(uint8_t opcode) const {
  const std::lock_guard hold(guard_);
  return counts_[opcode];
}

}  // namespace host
