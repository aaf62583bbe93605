// A SATA disk.
#pragma once

#include <functional>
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

enum class zone_model : uint8_t { none, host_aware, device_managed, host_managed };

struct disk_options {
  uint64_t size = 128 * MiB;  // above 2 TiB is fine: only what was written takes room
  bool plugged = true;
  std::string model = "SIMULATED DISK";
  std::string revision = "SIM1";   // of its firmware, 8 characters at the most
  std::string serial_number = {};  // none: every disk gets one of its own
  bool solid_state = false;
  // Commands take as long as with real disks of its kind. Else 50 to 150 microseconds for every
  // command, or no time at all on the wall clock.
  bool takes_real_time = false;
  bool queued_commands = true;
  unsigned queue_places = 32;       // a command for any other is refused
  bool queue_errors_logged = true;  // false: it refuses to tell which queued command has failed
  bool keeps_settings = true;       // false: a reset of the link turns its write cache on
  bool keeps_cache_on = false;      // whatever it is told
  bool world_wide_name = true;
  bool locked = false;                         // by a password that nobody knows
  std::optional<uint16_t> security_word = {};  // what it tells of its lock, true or not
  zone_model zones = zone_model::none;
  bool speaks_sata = true;    // false: a SAS disk, which a SATA port can only detect
  uint32_t block_size = 512;  // or 4096
  uint32_t physical_block_size = 512;
  uint16_t alignment = 0;  // where in its physical block the first block lies
  drive_pace pace = {};
  // How long it tries to read a damaged physical block before it reports that it can't.
  nanoseconds read_effort = {};
  // False: it reports blocks at once that it was told to report as bad, as most disks do.
  bool tries_marked_blocks = true;
  bool refuses_partial_repair = false;  // a damaged physical block has to be written whole
  bool misnames_bad_blocks = false;     // at times it names a good one just before the bad one
  bool logs_by_dma = true;              // false: only byte by byte
  uint8_t link_speed = 3;               // 1, 2 or 3: 1.5, 3 or 6 Gbit/s
  bool takes_any_firmware = false;      // not only images of disk_microcode()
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

struct disk_identity {
  std::string serial_number;
  std::string revision;
  uint64_t world_wide_name;
  uint64_t blocks;
  bool write_cache;
};

class disk final : public sata_drive {
 public:
  // With a `file`, the disk's blocks are there, and what else belongs to the disk stands in a text
  // file beside it. Both may be there already. `number` makes the serial number of a new disk.
  disk(ahci_port& bay, unsigned number, const disk_options& options = {},
       const std::filesystem::path& file = {});
  ~disk();

  std::string serial_number() const;
  uint64_t blocks() const;

  // Somebody takes the disk away and puts in a new one, which takes two seconds.
  void replace();
  void replace(const disk_options& options);
  // The same, but the old disk is kept, and the next call changes the two back. Only with a file.
  void swap();
  // Called when the old disk is out and the new one not yet in.
  std::function<void()> on_replace;

  // Spoils the physical blocks that they lie in, too.
  void make_unreadable(block first, uint64_t count = 1);
  bool readable(block first, uint64_t count = 1) const;
  // The disk can read their physical blocks, but takes so long for each. Only one such area counts.
  void make_slow(block first, uint64_t count, nanoseconds each);
  void heal();
  // The contents, whatever the disk itself makes of them.
  std::vector<uint8_t> dump(block first, uint64_t count = 1) const;
  void overwrite(block first, std::span<const uint8_t> data);

  void set_health(const disk_health& health);
  // The pages of a log that disks don't have by themselves.
  void set_log(uint8_t address, std::vector<uint8_t> pages);
  void at_power_loss(unflushed fate);

  uint32_t signature() const override;
  bool speaks_sata() const override { return options_.speaks_sata; }
  drive_pace pace() const override { return options_.pace; }
  nanoseconds read_effort() const { return options_.read_effort; }
  uint8_t link_speed() const override { return options_.link_speed; }
  uint32_t block_size() const override { return options_.block_size; }
  bool takes_queued_commands() const override { return options_.queued_commands; }
  chosen_command choose(std::span<const waiting_command> waiting) override;
  ata_outcome run(const ata_command& command, dma_buffer& data) override;
  void run_until_power_fails(const ata_command& command, dma_buffer& data) override;
  void land_in_part(const ata_command& command, std::span<const uint8_t> data) override;
  void reset_link() override;
  void lose_power() override;

 private:
  // What went wrong with the queue, until the driver has read it. The disk refuses all else.
  struct queue_error {
    uint8_t tag;  // or not_queued
    ata_outcome outcome;
  };

  nanoseconds end_of(const ata_command& command) override;
  bool is_written_first(uint64_t number) const;
  nanoseconds effort_for(const ata_command& command) const;
  nanoseconds end_of_odd(const ata_command& command);
  timed_command work_of(const ata_command& command, nanoseconds since) const;
  ata_outcome carry_out(const ata_command& command, dma_buffer& data);
  ata_outcome access_blocks(const ata_command& command, dma_buffer& data);
  bool takes_blocks_of(const ata_command& command) const;
  bool caches(const ata_command& write) const;
  void write_some(const ata_command& command, std::span<const uint8_t> data);
  uint64_t blocks_of_physical() const;
  void spoil_physical_blocks(uint64_t first, uint64_t count);
  bool is_damaged(uint64_t physical_block) const;
  bool knows_as_marked(uint64_t number) const;
  std::optional<uint64_t> refused_block_of(uint64_t first, uint64_t count) const;
  ata_outcome set_features(uint16_t feature);
  ata_outcome take_microcode(const ata_command& command, dma_buffer& data);
  bool activate_microcode();
  ata_outcome smart(const ata_command& command, dma_buffer& data);
  ata_outcome read_log(const ata_command& command, dma_buffer& data);
  std::optional<ata_page> log_page(uint8_t address, unsigned number) const;
  ata_page directory_page() const;
  ata_page queue_error_page() const;
  disk_identity identity() const;
  void begin(const disk_options& options);
  void take_files_of_kept_disk();
  void load_label();
  void save_label();

  const std::filesystem::path file_;
  disk_options options_;
  uint32_t serial_;
  std::unique_ptr<disk_medium> medium_;
  solid_state_timing solid_state_timing_;
  rotating_timing rotating_timing_{0};
  block_ranges labelled_unreadable_;
  // Told to be unreadable, though nothing is wrong with them. They stay here when they are written,
  // since a power cut may undo that.
  block_ranges marked_;
  struct {
    uint64_t first = 0, end = 0;
    nanoseconds each{};
  } slow_;
  bool write_cache_ = true;
  unflushed fate_ = unflushed::some_survive;
  std::optional<queue_error> queue_error_;
  std::vector<uint8_t> microcode_;  // received so far
  block_ranges waiting_writes_;     // a read behind them finds good blocks
  disk_health health_;
  std::map<uint8_t, std::vector<uint8_t>> logs_;
};

// An image that the disk takes as its firmware: 8 characters at the most name it, in `blocks`
// blocks of 512 bytes.
std::vector<uint8_t> disk_microcode(const std::string& revision, uint32_t blocks = 1);

}  // namespace host
