// What all drives behind an AHCI port have in common: a plug, and the faults that tests give them.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <random>
#include <vector>

#include "host/hardware/ata_command.h"
#include "host/hardware/block_ranges.h"
#include "host/hardware/disk_timing.h"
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

enum class rule_action : uint8_t {
  fail,        // a write that fails may still land in any part
  hold,        // until release(); a power cut drops the command whole
  wrong_byte,  // in what the drive delivers, without a sign of trouble
};

constexpr unsigned always = ~0u;
constexpr uint64_t all_blocks = ~uint64_t{0};
inline const std::vector<uint8_t> ata_reads = {ata_read_dma, ata_read_queued};
inline const std::vector<uint8_t> ata_writes = {ata_write_dma, ata_write_queued};

// What a drive does with certain commands:
//
//   drive.add_rule({.opcodes = ata_writes, .first = 4096, .count = 8, .times = always});
//   drive.add_rule({.opcodes = ata_reads, .action = rule_action::hold});
struct drive_rule {
  std::vector<uint8_t> opcodes = {};  // none: every command but the read of the queue's error log
  // Commands that touch any of these blocks. Those without blocks fall under rules without a count.
  uint64_t first = 0;
  uint64_t count = all_blocks;
  unsigned times = 1;
  rule_action action = rule_action::fail;
  uint8_t status = status_failed;  // of a failure, with the next
  uint8_t error = error_aborted;

  bool covers(const ata_command& command) const;
};

// When a command ends that a rule holds.
constexpr nanoseconds until_released = nanoseconds::max() - nanoseconds{1};
// When a command ends that waits for the drive to choose it.
constexpr nanoseconds until_chosen = until_released - nanoseconds{1};

struct waiting_command {
  const ata_command* command;
  nanoseconds since;
};

// How long a drive takes for what others do at once. All of it is within what real ones do.
struct drive_pace {
  nanoseconds link = std::chrono::microseconds(100);  // from the end of a reset until it is up
  nanoseconds first_link = {};                        // more, whenever it had no power
  nanoseconds signature = {};                         // from then on
  nanoseconds spin_up = {};                           // whenever it had no power
  nanoseconds question = {};                          // about itself, at most
  nanoseconds longest_flush = {};                     // one in `flushes_per_long_one`
  unsigned flushes_per_long_one = 8;
  // Now and then it does something of its own, and answers nobody.
  nanoseconds longest_pause = {};
  unsigned commands_per_pause = 500;
  bool repeats_handshake = false;  // each time before its link is up
  nanoseconds handshake = {};      // from its first word until its link is up
  // A reset of its link waits until it has done with what it tries.
  bool finishes_before_reset = false;
};

class sata_drive {
 public:
  // A drive has power only while it is plugged in. The driver sees it `later`.
  void plug(nanoseconds later = {});
  void unplug();
  bool plugged() const;
  // Somebody carries it to another bay, which must be empty.
  void move_to(ahci_port& bay, nanoseconds later = std::chrono::seconds(2));
  // The plug comes loose and slips back.
  void lose_contact(nanoseconds time);
  // It begins anew, as with new firmware. Its motor goes on, but its link is away meanwhile.
  void restart(nanoseconds time);
  // The link comes and goes for a while, but the drive keeps its power.
  void flicker(nanoseconds time);

  // From now on the drive does nothing. wake() always helps, a reset of the link may.
  enum class cure : uint8_t { wake, link_reset };
  void hang(cure least = cure::wake);
  void wake();
  // See ahci_port.
  void stop_late(unsigned reads);
  // Every command takes so much longer.
  void delay(nanoseconds more);
  // How long the drive takes to report after a reset of its link.
  void delay_signature(nanoseconds time);
  // The same until it has reported once: its motor stands still.
  void start_slowly(nanoseconds time);
  // Of the rules with the same action, the oldest one that covers a command counts.
  void add_rule(const drive_rule& rule);
  // The commands that are held go on, and no more are held.
  void release();
  // Also lets the held commands go on.
  void clear_rules();
  // How many commands are held now.
  unsigned held() const;
  // How often a rule has been applied, ever.
  uint64_t rules_applied() const;
  // The next command fails between port and drive, with INFS, IFS or HBDS of PxIS.
  void break_next_transfer(uint32_t interrupt);

  // The commands received since the last call, or the latest 100'000 of them.
  std::vector<received_command> trace();
  // The blocks that writes have been for since then, as far as the next trace() will tell.
  block_ranges written_since(nanoseconds time) const;
  // How many commands with this opcode came, ever.
  uint64_t received(uint8_t opcode) const;

  // The port's questions.
  virtual uint32_t signature() const = 0;
  virtual bool speaks_sata() const { return true; }
  virtual uint8_t link_speed() const { return 3; }
  virtual uint32_t block_size() const { return 512; }
  virtual bool takes_queued_commands() const { return false; }
  virtual drive_pace pace() const { return {}; }
  // After a reset of its link, or once it has power: when is the link up, and when does it report?
  struct start_times {
    nanoseconds link, signature;
  };
  start_times start(nanoseconds start);
  void forget_slow_start();
  bool hangs() const { return hangs_; }
  // When the command will end.
  nanoseconds receive(const ata_command& command);
  // Which command comes next, in a drive that works on one at a time and has none.
  virtual chosen_command choose(std::span<const waiting_command>) { return {}; }
  // What the next transfer fails with, or 0.
  uint32_t take_transfer_fault() { return transfer_fault_ ? transfer_fault_.exchange(0) : 0; }
  virtual ata_outcome run(const ata_command& command, dma_buffer& data) = 0;
  // The command, during which the power goes.
  virtual void run_until_power_fails(const ata_command& command, dma_buffer& data);
  // A write with this data doesn't come to a good end.
  virtual void land_in_part(const ata_command&, std::span<const uint8_t>) {}
  virtual void reset_link();
  virtual void lose_power() {}
  // How long it has kept everybody waiting, by itself, so far.
  nanoseconds time_lost() const;

 protected:
  // The drive's place is behind this port, where it isn't plugged in yet. Unplug it before it goes.
  explicit sata_drive(ahci_port& bay);
  ~sata_drive() = default;
  sata_drive(const sata_drive&) = delete;
  sata_drive& operator=(const sata_drive&) = delete;

  // When the command would end by itself, and with the delay that a test has asked for. With the
  // guard held.
  virtual nanoseconds end_of(const ata_command& command);
  nanoseconds delayed(nanoseconds end) const;
  // It does nothing else for so long, from now or from the end of what it is at. Returns when that
  // is over. With the guard held.
  nanoseconds keep_busy(nanoseconds time);
  void forget_work();
  void forget_waiting_work();  // but end what it is at
  nanoseconds busy_until_{};
  std::vector<nanoseconds> work_ends_;  // of all that it has to do until then, one after the other
  nanoseconds time_lost_{};
  bool motor_stands_ = false;  // until it has power again

  // What the rules ask for, before a command and after its data has gone to the memory. With the
  // guard held.
  std::optional<ata_outcome> planned_failure(const ata_command& command);
  void spoil_delivery(const ata_command& command, dma_buffer from_start, uint32_t delivered);

  mutable std::mutex guard_;  // never held while the port is called
  std::minstd_rand random_;

 private:
  // With the guard held.
  std::optional<drive_rule> apply_rule(rule_action action, const ata_command& command);

  std::atomic<ahci_port*> bay_;
  const nanoseconds latency_;  // of a command, give or take a half
  std::atomic<bool> hangs_ = false;
  std::atomic<uint32_t> transfer_fault_ = 0;
  cure cure_ = cure::wake;
  nanoseconds delay_{};
  nanoseconds signature_delay_;
  nanoseconds start_delay_{};
  nanoseconds link_ready_at_ = nanoseconds::min();
  nanoseconds spun_up_at_{};
  std::vector<drive_rule> rules_;
  uint64_t rules_applied_ = 0;
  std::deque<received_command> trace_;
  std::array<uint64_t, 256> counts_{};
};

}  // namespace host
