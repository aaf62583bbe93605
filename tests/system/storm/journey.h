// What the storms of travelling disks have in common: arrays whose disks change their bays, go and
// come between the controller's lives, and how these lives end. An array is written as a whole, so
// that one number says what it holds.
#pragma once

#include <algorithm>

#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/dice.h"
#include "tests/system/storm/tally.h"
#include "tests/system/storm/timings.h"

constexpr unsigned nowhere = ~0u;

struct travelling_array {
  host::raid_level level;
  host::drive_set disks;  // by their place in the array
  uint64_t blocks;        // no two arrays have as many
  uint64_t version = 0;
  // A disk that has missed writes, or is being rebuilt. The array can't spare another one.
  std::optional<unsigned> weak = {};
  bool away = false;
  uint64_t first_block = 0;  // of each disk

  bool redundant() const { return level != host::raid_level::raid0; }
  bool has(unsigned disk) const { return std::ranges::count(disks, disk) > 0; }
};

class Journey : public UnitTest {
 public:
  void TestBody() override;

 protected:
  static constexpr unsigned bays = 14;
  static constexpr uint64_t data_blocks = 4096;  // of each disk
  static constexpr const char* other_data = "it returns other data";

  // The namesakes share a serial number.
  Journey(uint64_t seed, tally& counts, unsigned disks, const host::disk_options& model = {},
          const host::drive_set& namesakes = {});

  virtual void travel() = 0;

  // The units.
  void make(travelling_array& array);
  std::optional<host::Unit> find(const travelling_array& array);
  void write_anew(travelling_array& array);
  // Empty when all is well.
  std::string trouble_with(const travelling_array& array);
  static std::string text_of(const travelling_array& array);
  // Another disk may have taken the place of one that was away. Gives the disks that have left.
  host::drive_set follow_members(travelling_array& array);
  bool is_in_use(unsigned disk);

  // The disks. Bays are chosen for those that have none.
  void plug_in(const host::drive_set& disks);
  void take_out(unsigned disk);
  void shuffle_between_starts();
  unsigned free_bay();
  host::drive_set plugged() const;

  // The controller's lives.
  void begin_life();
  void cut_start();  // and leaves the disks where they are
  void end_life();
  void save(uint64_t times);
  // Saves reach only some of the disks, then the power goes.
  void cut_power_in_save(const std::function<void()>& cause);
  void pull_under_power();

  void note(const std::string& what, const host::drive_set& disks = {});

  dice dice_;
  tally& counts_;
  uint32_t signature_ = host::unit_layout{}.signature;
  std::vector<unsigned> bay_of_;       // by disk
  std::vector<unsigned> last_bay_of_;  // of disks that were taken out under power
  std::vector<travelling_array> ours_;

 private:
  static host::server_options server_for(uint64_t seed, unsigned disks,
                                         const host::disk_options& model,
                                         const host::drive_set& namesakes);
  void tell_log();
  void tell_bays();

  uint64_t versions_ = 0;
  std::string story_;
};
