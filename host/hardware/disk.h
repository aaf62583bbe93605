// A SATA disk.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "host/hardware/disk_medium.h"
#include "host/hardware/sata_drive.h"

namespace host {

// A block's number, so that it can't be taken for a count or an offset.
struct block {
  uint64_t number;
};

constexpr uint64_t MiB = 1 << 20;

struct disk_options {
  uint64_t size = 128 * MiB;  // above 2 TiB is fine: only what was written takes room
  bool plugged = true;
  std::string model = "SIMULATED DISK";
  std::string revision = "SIM1";  // of its firmware, 8 characters at the most
  bool solid_state = false;
  bool queued_commands = true;
  bool world_wide_name = true;
  bool locked = false;        // by a password that nobody knows
  bool zoned = false;         // host-managed
  bool speaks_sata = true;    // false: a SAS disk, which a SATA port can only detect
  uint32_t block_size = 512;  // or 4096
  uint32_t physical_block_size = 512;
  uint8_t link_speed = 3;  // 1.5, 3 or 6 Gbit/s
};

// What the disk tells about itself.
struct disk_health {
  bool failing = false;
  uint8_t temperature = 30;
  uint8_t highest_temperature = 40;
  uint8_t temperature_limit = 60;
  uint8_t percent_used = 0;  // of a solid-state disk's life
  uint32_t power_on_hours = 100;
  uint32_t transfer_errors = 0;
};

class disk final : public sata_drive {
 public:
  // With a `file`, the disk's blocks are there, and what else survives a power cut is in a text
  // file beside it. `number` makes the serial number.
  disk(ahci_port& bay, unsigned number, const disk_options& options = {},
       const std::filesystem::path& file = {}, nanoseconds latency = {}, uint64_t seed = 1);
  ~disk() override;

  const disk_options& options() const { return options_; }
  std::string serial_number() const;
  uint64_t blocks() const;

  // Another disk with no data takes this one's place, two seconds later.
  void replace();
  void replace(const disk_options& options);

  void make_unreadable(block first, uint64_t count = 1);
  bool readable(block first, uint64_t count = 1) const;
  void heal();
  // The contents, whatever the disk itself thinks of them.
  std::vector<uint8_t> dump(block first, uint64_t count = 1) const;
  void overwrite(block first, std::span<const uint8_t> data);

  void set_health(const disk_health& health);
  // Pages of a log that disks don't have by themselves.
  void set_log(uint8_t address, std::vector<uint8_t> pages);
  void at_power_loss(unflushed fate);

  uint32_t signature() const override;
  bool speaks_sata() const override { return options_.speaks_sata; }
  uint8_t link_speed() const override { return options_.link_speed; }
  ata_outcome run(const ata_command& command, dma_buffer& data) override;
  void reset_link() override;
  void lose_power() override;
};

}  // namespace host
