// For tests of disks that were used before, that come back, or that come from another server. All
// servers give their configurations the same signature here, unless a test says otherwise.
#pragma once

#include "tests/system/fixtures/config_fixture.h"

class DisksWithAPast : public ConfigTest {
 protected:
  explicit DisksWithAPast(const host::server_options& options = server_with_disks(8))
      : ConfigTest(options) {}

  void make(uint8_t number, host::unit_layout layout, uint64_t fill,
            uint32_t signature = same_signature);
  void save(unsigned times);
  // With the power off: the disks that are plugged in from now on, and their bays.
  void place(const std::vector<std::pair<unsigned, unsigned>>& disks_and_bays);
  void start_with(const std::vector<std::pair<unsigned, unsigned>>& disks_and_bays);
  void wipe_all_disks();

  // Unit 0 is on disk 0, unit 1 on the others.
  void start_with_disk_beside_mirror();
  // Disk 0, alone. Disk 1 has the newest data, and is out.
  void run_stale_half_of_mirror();
  // The disk is a spare there, stands in for a member, and is released again.
  void help_out_in_another_server(unsigned disk);

  // The save that `cause` brings doesn't reach these disks before the power goes.
  void cut_save(const host::drive_set& late, const std::function<void()>& cause);
  void cut_start(const host::drive_set& late);
  // The disk answers no more once the start restores its copy of the configuration.
  void start_and_lose(unsigned disk);

  // Sector by sector, as one saves an ailing disk.
  void copy_disk(unsigned from, unsigned to);
  // Disk 2 is a copy of disk 0 from before the last write.
  void start_raid0_with_old_copy_of_its_disk();

  // Units may have changed their numbers.
  testing::AssertionResult some_unit_holds(uint64_t fill);
  // Also when all rebuilds are over.
  void expect_to_keep(uint64_t fill);

  static constexpr uint64_t blocks = 2048;
  static constexpr uint32_t nvram_size = 4096;
  // What other firmware carries along in a copy, but doesn't keep up to date.
  static constexpr uint32_t unknown_to_others = 49568, end_of_unknown = 53248;
  static constexpr uint32_t same_signature = host::unit_layout{}.signature;
};
