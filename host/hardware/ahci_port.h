// One port of an AHCI controller: its registers, its link, and the engine that carries commands to
// the drive behind it.
#pragma once

#include <array>
#include <atomic>
#include <random>
#include <string>
#include <vector>

#include "host/hardware/sata_drive.h"
#include "host/hardware/short_mutex.h"
#include "host/kernel/agenda.h"

namespace host {

class ahci_controller;

class ahci_port {
 public:
  ahci_port(ahci_controller& controller, unsigned number);
  ahci_port(const ahci_port&) = delete;
  ahci_port& operator=(const ahci_port&) = delete;

  uint32_t read(uint32_t offset);
  void write(uint32_t offset, uint32_t value);
  // Tells the controller when there is an interrupt that the driver wants.
  void show_interrupts();

  // For the drive behind the port.
  uint32_t seed() const;
  void attach(sata_drive& drive, nanoseconds later);
  void detach(const sata_drive& drive);
  const sata_drive* attached() const;
  void flicker(nanoseconds time);
  // The drive goes on after it had stopped.
  void wake();
  // Lets the commands that a rule holds go on.
  void release();
  unsigned held() const;

  // Leaves the port as the platform's firmware would, after it has waited for the drive.
  void reset(nanoseconds firmware_waits);
  void lose_power();
  // When the driver next stops the command engine, PxCMD.CR stays for so many reads, or until the
  // link is reset.
  void stop_late(unsigned reads);
  static constexpr unsigned until_link_ends = ~0u;

 private:
  using lock = std::unique_lock<short_mutex>;
  enum class link : uint8_t { down, up, unrecognized };

  // A command that the drive works on.
  struct running_command {
    ata_command command;
    ahci::command_header* header;
    std::span<const ahci::descriptor> descriptors;
    nanoseconds received;
    nanoseconds due;
  };

  // A command that the port has let go of. The drive doesn't know: its tag stays taken, or the
  // drive busy, until the command would have ended. No more data moves.
  struct abandoned_command {
    uint32_t tag;  // as a bit; 0: it isn't queued
    nanoseconds due;
  };

  uint32_t interrupt_status() const;
  bool engine_runs() const;
  uint32_t command_register();
  uint32_t link_status() const;
  void write_command_register(uint32_t value);
  void check_start() const;
  void write_link_control(uint32_t value, lock& hold);
  void issue(uint32_t slots);
  void stop();

  void begin_link(nanoseconds start);
  bool settle_link();
  void establish_link();
  void take_signature();
  void lose_power_of_drive(lock& hold);
  void abandon_commands();
  void forget_commands();
  void end_abandoned_commands();
  uint32_t abandoned_tags() const;
  void await_transfer(lock& hold);

  void look_at(nanoseconds time);
  void work();
  bool proceed(lock& hold);
  bool can_talk() const;
  bool can_run() const;
  nanoseconds next_due() const;

  uint32_t unsent() const { return issued_ & ~running_ & ~lost_; }
  void send_commands(bool drive_hangs);
  const char* read_slot(unsigned slot, running_command& command) const;
  size_t bytes_of_blocks(const ata_command& command) const;
  void take_buffer(unsigned slot);
  void check_buffer(unsigned slot);
  bool fetch(unsigned slot);
  void accept(unsigned slot);
  void let_drive_choose();
  bool run_due(nanoseconds time, lock& hold);
  uint32_t due_commands(nanoseconds time) const;
  ata_outcome carry_out(const ata_command& command, dma_buffer& data, lock& hold);
  void check_direction(unsigned slot, const dma_buffer& data) const;
  void finish(unsigned slot, const ata_outcome& outcome, const dma_buffer& data);
  void end_transfer(const ata_outcome& outcome, uint32_t length);
  void finish_queued(uint32_t slots, const ata_outcome& outcome);
  void answer(const ata_outcome& outcome, bool interrupt);
  ahci::received_fises* received() const;

  void raise(uint32_t interrupts);
  void raise_link_error(uint32_t errors);
  void halt();
  void complain(const std::string& what) const;
  bool refuse(const std::string& what);  // false

  ahci_controller& controller_;
  const unsigned number_;
  const std::string name_;
  const bool watches_buffers_;  // not on the wall clock, where drives are as fast as they can
  mutable short_mutex guard_;
  std::minstd_rand random_;

  uint64_t command_list_ = 0;
  uint64_t received_ = 0;
  uint32_t interrupts_ = 0;
  uint32_t enabled_ = 0;
  uint32_t command_ = 0;
  uint32_t task_file_ = 0x7F;
  uint32_t signature_ = ~0u;
  uint32_t link_control_ = 0;
  uint32_t link_errors_ = 0;
  // Read without the guard: drivers wait for them to change.
  std::atomic<uint32_t> queued_ = 0;  // PxSACT
  std::atomic<uint32_t> issued_ = 0;  // PxCI
  uint32_t lost_ = 0;                 // issued before the link went down
  unsigned current_slot_ = 0;
  unsigned next_slot_ = 0;  // where the search for the next command begins

  sata_drive* drive_ = nullptr;
  link link_ = link::down;
  bool resetting_ = false;
  bool handshake_repeated_ = false;
  nanoseconds reset_start_{};
  nanoseconds link_due_;
  nanoseconds signature_due_;
  nanoseconds flicker_start_;
  nanoseconds flicker_end_;
  nanoseconds flicker_change_;  // the next one

  std::array<running_command, 32> commands_;
  std::array<std::vector<uint8_t>, 32> issued_data_;  // of writes, as it was at their issue
  std::vector<abandoned_command> abandoned_;
  uint32_t running_ = 0;  // slots of `commands_`
  uint32_t taken_ = 0;    // those of them that are queued
  uint32_t chosen_ = 0;   // the one that a drive with a head is at
  bool busy_ = false;     // with a command that isn't queued
  bool halted_ = false;   // by an error, until the engine is stopped
  bool moving_ = false;   // data, without the guard
  bool pausing_ = false;  // until that has ended
  uint32_t life_ = 0;     // of the commands: what comes back from an earlier one is dropped
  unsigned late_reads_ = 0;
  nanoseconds stopping_until_{};
  unsigned reads_of_next_stop_ = 0;

  bool working_ = false;
  nanoseconds next_look_;
  event_id look_ = 0;
  agenda engine_;  // last: its thread uses the rest
};

}  // namespace host
