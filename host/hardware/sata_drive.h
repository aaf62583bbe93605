// What all drives behind an AHCI port have in common: a plug, and the faults that tests give them.
#pragma once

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
  // The drive's place is behind this port, where it isn't plugged in yet. `latency` is the usual
  // time of a command, give or take a half.
  sata_drive(ahci_port& bay, nanoseconds latency, uint64_t seed);
  virtual ~sata_drive();
  sata_drive(const sata_drive&) = delete;
  sata_drive& operator=(const sata_drive&) = delete;

  // A drive has power only while it is plugged in. Plugging it in for the driver to see takes a
  // moment; `later` makes it longer.
  void plug(nanoseconds later = {});
  void unplug();
  bool plugged() const;
  // The link comes and goes for a while, as with a worn contact.
  void flicker(nanoseconds time);

  // From now on the drive is busy with whatever it gets, until wake(), or until a reset of its link
  // if that shall help.
  enum class cure : uint8_t { wake, link_reset };
  void hang(cure cure = cure::wake);
  void wake();
  // Every command takes so much longer.
  void delay(nanoseconds more);
  // How long the drive takes to answer after a reset of its link.
  void delay_signature(nanoseconds time);
  // The next commands fail so.
  void fail_next(unsigned commands, uint8_t status, uint8_t error);
  // The next queued commands are accepted and never finished.
  void swallow_next(unsigned commands);
  // The next command's transfer fails between port and drive: INFS, IFS, HBDS or HBFS of PxIS.
  void break_transfer(uint32_t interrupt);

  // The commands received since the last call; the latest 100'000 at most.
  std::vector<received_command> trace();
  // How often this command came.
  uint64_t received(uint8_t opcode) const;

  // What the port asks of the drive.
  virtual uint32_t signature() const = 0;
  // Its own registers' contents after the signature, as far as they tell what kind of drive it is.
  virtual bool speaks_sata() const { return true; }
  virtual ata_outcome run(const ata_command& command, dma_buffer& data) = 0;
  virtual void reset_link();
  virtual void lose_power();
  bool hangs() const { return hangs_; }
  nanoseconds signature_delay() const;
  // How long the command will take; for_ever when nothing will come of it.
  nanoseconds receive(const ata_command& command);
  // The interrupt that the next transfer fails with, or 0.
  uint32_t take_transfer_fault();

 protected:
  // Of the failures that tests asked for, with guard_ held.
  std::optional<ata_outcome> planned_failure(const ata_command& command);

  mutable std::mutex guard_;  // never held while the port is called
  std::minstd_rand random_;

 private:
  ahci_port& bay_;
  const nanoseconds latency_;
  nanoseconds delay_{};
  nanoseconds signature_delay_;
  std::atomic<bool> hangs_ = false;
  cure cure_ = cure::wake;
  unsigned failures_ = 0;
  ata_outcome failure_;
  unsigned swallowed_ = 0;
  uint32_t transfer_fault_ = 0;
  std::deque<received_command> trace_;
  std::array<uint64_t, 256> counts_{};
};

}  // namespace host
