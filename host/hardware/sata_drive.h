// What all drives behind an AHCI port have in common: a plug, and the faults that tests give them.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <random>
#include <vector>

#include "host/hardware/ata_command.h"
#include "host/kernel/clock.h"

namespace host {

class ahci_port;

struct received_command {
  nanoseconds time;
  uint8_t opcode;
  uint8_t packet;  // the first byte of the CDB, with opcode A0h
  uint64_t lba;
  uint32_t count;
};

class sata_drive {
 public:
  // A drive has power only while it is plugged in. The driver sees it `later`.
  void plug(nanoseconds later = {});
  void unplug();
  bool plugged() const;
  // The plug comes loose and slips back.
  void lose_contact(nanoseconds time);
  // The link comes and goes for a while, but the drive keeps its power.
  void flicker(nanoseconds time);

  // From now on the drive does nothing. wake() always helps, a reset of the link may.
  enum class cure : uint8_t { wake, link_reset };
  void hang(cure least = cure::wake);
  void wake();
  // Every command takes so much longer.
  void delay(nanoseconds more);
  // How long the drive takes to report after a reset of its link.
  void delay_signature(nanoseconds time);
  // The next commands fail like this.
  void fail_next(unsigned commands, uint8_t status, uint8_t error);
  // The next queued commands are accepted and never finished.
  void swallow_next(unsigned commands);
  // The next command fails between port and drive, with INFS, IFS or HBDS of PxIS.
  void break_next_transfer(uint32_t interrupt);

  // The commands received since the last call, or the latest 100'000 of them.
  std::vector<received_command> trace();
  // How many commands with this opcode came, ever.
  uint64_t received(uint8_t opcode) const;

  // The port's questions.
  virtual uint32_t signature() const = 0;
  virtual bool speaks_sata() const { return true; }
  virtual uint8_t link_speed() const { return 3; }
  virtual uint32_t block_size() const { return 512; }
  virtual bool takes_queued_commands() const { return false; }
  nanoseconds signature_delay() const;
  bool hangs() const { return hangs_; }
  // How long the command will take; nanoseconds::max() when it will never end.
  nanoseconds receive(const ata_command& command);
  // What the next transfer fails with, or 0.
  uint32_t take_transfer_fault() { return transfer_fault_ ? transfer_fault_.exchange(0) : 0; }
  virtual ata_outcome run(const ata_command& command, dma_buffer& data) = 0;
  virtual void reset_link();
  virtual void lose_power() {}

 protected:
  // The drive's place is behind this port, where it isn't plugged in yet. Unplug it before it goes.
  explicit sata_drive(ahci_port& bay);
  ~sata_drive() = default;
  sata_drive(const sata_drive&) = delete;
  sata_drive& operator=(const sata_drive&) = delete;

  // The failure that a test asked for. With the guard held.
  std::optional<ata_outcome> planned_failure(const ata_command& command);

  mutable std::mutex guard_;  // never held while the port is called
  std::minstd_rand random_;

 private:
  ahci_port& bay_;
  const nanoseconds latency_;  // of a command, give or take a half
  std::atomic<bool> hangs_ = false;
  std::atomic<uint32_t> transfer_fault_ = 0;
  cure cure_ = cure::wake;
  nanoseconds delay_{};
  nanoseconds signature_delay_;
  unsigned failures_ = 0;
  ata_outcome failure_;
  unsigned swallowed_ = 0;
  std::deque<received_command> trace_;
  std::array<uint64_t, 256> counts_{};
};

}  // namespace host
