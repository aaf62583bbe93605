// Disks that travel. While the power is off they change bays, stay away for some lives, and arrive
// from another server: whole arrays and parts of them, under our signature or another. Starts are
// cut meanwhile. What our units have acknowledged must be there after each start, or at the latest
// when the strangers have been pulled out again.
#include <numeric>
#include <ranges>

#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/storm/journey.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr unsigned free_disk = 5;
constexpr unsigned all_disks = 12;

class AmongStrangers : public Journey {
 public:
  AmongStrangers(uint64_t seed, tally& counts)
      : Journey(seed, counts, all_disks), strangers_visit_(seed % 4 != 0) {}

  void travel() override {
    prepare_strangers();
    prepare_our_units();
    for (int round = 0; round < 6 && !HasFailure(); round++) {
      end_life();
      rearrange();
      while (dice_.one_in(3)) {
        note(has_guests() ? "power cuts in starts with other servers' disks"
                          : "power cuts in starts");
        cut_start();
        if (dice_.one_in(3)) shuffle_between_starts();
      }
      begin_life();
      check_units();
      use_our_units();
    }
    if (!HasFailure()) bring_all_disks_home();
    if (!HasFailure()) expect_strangers_together();
  }

 private:
  // Another server, with local NVRAM of its own.
  void prepare_strangers() {
    const std::vector<uint8_t> blank = server.local_nvram().read_back(0, nvram_size);
    strangers_have_our_signature_ = dice_.one_in(2);
    signature_ = strangers_have_our_signature_ ? our_signature : 0x777;
    plug_in({6, 7, 8, 9, 10, 11});
    begin_life();
    strangers_ = {{raid_level::raid1, {6, 7}, 1024}, {raid_level::raid5, {8, 9, 10}, 1152}};
    if (dice_.one_in(2)) strangers_.push_back({raid_level::raid0, {11}, 1280});
    strangers_.push_back(
        {.level = raid_level::raid1, .disks = {8, 9}, .blocks = 1664, .first_block = 1024});
    for (travelling_array& array : strangers_) make(array);
    save(dice_.below(dice_.of({2, 15})));
    end_life();
    plug_in({});
    server.local_nvram().overwrite(0, blank);
  }

  void prepare_our_units() {
    signature_ = our_signature;
    plug_in({0, 1, 2, 3, 4, 5});
    begin_life();
    const raid_level second = dice_.of({raid_level::raid0, raid_level::raid1});
    ours_ = {{raid_level::raid5, {0, 1, 2}, 1408}, {second, {3, 4}, 1536}};
    if (strangers_visit_ && dice_.one_in(2)) ours_.pop_back();
    if (dice_.one_in(2)) ours_[0] = {raid_level::raid1, {0, 1}, 1408};
    for (travelling_array& array : ours_) make(array);
    save(dice_.below(dice_.of({2, 15})));
  }

  void rearrange() {
    drive_set disks = plugged();
    for (travelling_array& array : ours_) {
      if (array.away) {
        // In the bay of a missing disk it would hide the other array until it is moved.
        const bool others_are_whole = std::ranges::all_of(ours_[0].disks, [&disks](unsigned disk) {
          return std::ranges::count(disks, disk) > 0;
        });
        if (!others_are_whole) continue;
        array.away = false;
        disks.insert(disks.end(), array.disks.begin(), array.disks.end());
        note("whole arrays that come back", array.disks);
        continue;
      }
      if (!strangers_visit_ && &array != &ours_[0] && !array.weak && !has_worn_out(array) &&
          dice_.one_in(3)) {
        array.away = true;
        old_disk_has_served_ = false;
        std::erase_if(disks, [&array](unsigned disk) { return array.has(disk); });
        note("whole arrays taken away", array.disks);
        continue;
      }
      if (array.weak) {
        if (bay_of_[*array.weak] == nowhere && dice_.one_in(2)) {
          disks.push_back(*array.weak);
          note("disks that come back", {*array.weak});
        }
      } else if (array.redundant() && dice_.one_in(3)) {
        array.weak = dice_.among(array.disks);
        std::erase(disks, *array.weak);
        note("disks taken away", {*array.weak});
      }
    }
    std::erase_if(disks, [this](unsigned disk) { return disk != free_disk && is_stranger(disk); });
    if (!former_disks_.empty() && dice_.one_in(2)) {
      const unsigned old = dice_.among(former_disks_);
      if (is_stranger(old) && !std::ranges::count(disks, old) && !may_hide_half(old, disks)) {
        disks.push_back(old);
        note("old disks that come back", {old});
      }
    }
    for (const travelling_array& array : strangers_) {
      if (!strangers_visit_ || !dice_.one_in(2)) continue;
      drive_set guests = array.disks;
      if (guests.size() > 1 && dice_.one_in(2)) std::erase(guests, dice_.among(guests));
      // One of them may have become ours, in the place of a disk that was away.
      std::erase_if(guests, [this](unsigned disk) { return !is_stranger(disk); });
      const std::string extent = guests.size() == array.disks.size() ? "whole" : "partial";
      const std::string origin = strangers_have_our_signature_ ? "our" : "another";
      note(extent + " arrays that arrive with " + origin + " signature", guests);
      disks.insert(disks.end(), guests.begin(), guests.end());
    }
    if (dice_.one_in(2)) {
      note("shuffles");
      std::ranges::fill(bay_of_, nowhere);
    }
    plug_in(disks);
  }

  // The disks refuse all writes from now on, and with them each later state of the configuration.
  void wear_out(const travelling_array& array) {
    worn_out_disks_ = array.disks;
    for (const unsigned disk : array.disks) {
      server.drive(disk).add_rule({.opcodes = ata_writes, .times = always});
    }
  }

  bool has_worn_out(const travelling_array& array) const { return array.disks == worn_out_disks_; }

  bool is_stranger(unsigned disk) const {
    return std::ranges::none_of(ours_, [disk](const auto& array) { return array.has(disk); });
  }

  // While the other array is away, too, half a mirror may count for less than the disk of a deleted
  // unit. That unit is back then, and the mirror waits for the operator.
  bool may_hide_half(unsigned old, const drive_set& disks) const {
    const auto is_ours = [this](unsigned disk) { return !is_stranger(disk); };
    return std::ranges::count(disks_of_deleted_units_, old) &&
           std::ranges::any_of(ours_, &travelling_array::away) &&
           std::ranges::count_if(disks, is_ours) == 1;
  }

  bool has_guests() const {
    return std::ranges::any_of(plugged(), [](unsigned disk) { return disk > free_disk; });
  }

  auto ours_here() {
    return std::views::filter(ours_, [](const travelling_array& array) { return !array.away; });
  }

  bool is_failed(const travelling_array& array) {
    std::optional<Unit> listed = find(array);
    return listed && listed->state() == unit_state::failed;
  }

  // One that was replaced may serve what it had then, while its successors are away.
  void look_for_old_disk_at_work() {
    for (const travelling_array& array : ours_) {
      if (array.away && find(array) && !is_failed(array)) old_disk_has_served_ = true;
    }
  }

  // By the configuration, the array has gone on without the disks that are back. After one more
  // start it lists them, and the operator tells that theirs is the newest data.
  void accept_after_old_disk(const travelling_array& array) {
    if (!old_disk_has_served_ || !is_failed(array)) return;
    note("units accepted after an old disk has served", array.disks);
    controller.reset();
    begin_life();
    EXPECT_TRUE(!is_failed(array) || find(array)->accept_media().good()) << log_tail();
  }

  void check_units() {
    look_for_old_disk_at_work();
    // Nobody writes to the strangers. They may be gone or failed, but never return other data.
    for (const travelling_array& array : strangers_) {
      const std::string trouble = trouble_with(array);
      if (trouble.empty()) counts_["units of strangers served"]++;
      EXPECT_NE(trouble, other_data)
          << "the stranger's array of disk " << array.disks[0] << log_tail();
    }
    std::string trouble;
    for (const travelling_array& array : ours_here()) trouble += trouble_with(array);
    if (trouble.empty()) return;

    // A stranger may hide our units, but never costs us one.
    drive_set disks = plugged();
    std::erase_if(disks, [this](unsigned disk) { return is_stranger(disk); });
    note("units hidden by strangers: " + trouble);
    if (dice_.one_in(2)) sleep_for(30s + longest_start);
    controller.reset();
    plug_in(disks);
    begin_life();
    for (const travelling_array& array : ours_here()) {
      accept_after_old_disk(array);
      EXPECT_EQ(trouble_with(array), "") << "the array of disk " << array.disks[0] << log_tail();
    }
  }

  void use_our_units() {
    if (HasFailure()) return;
    if (dice_.one_in(2)) sleep_for(dice_.of<nanoseconds>({2s, 60s}));
    for (travelling_array& array : ours_here()) {
      if (!dice_.one_in(3) && !has_worn_out(array)) write_anew(array);
    }
    for (travelling_array& array : ours_here()) {
      if (array.weak && bay_of_[*array.weak] == nowhere && dice_.one_in(3)) remake(array);
    }
    for (travelling_array& array : ours_here()) {
      Unit served = *find(array);
      if (array.weak && dice_.one_in(2)) {
        for (int i = 0; i < 90 && served.state() != unit_state::ok; i++) sleep_for(1s);
      }
      const unit_status status = served.status();
      if (status.failed) continue;
      const drive_set before = array.disks;
      for (const unsigned disk : follow_members(array)) former_disks_.push_back(disk);
      if (status.state == unit_state::ok) {
        array.weak.reset();
        continue;
      }
      // Another disk may be in the weak one's place. Until that is rebuilt, it is the weak one.
      for (const unsigned disk : array.disks) {
        if (!std::ranges::count(before, disk)) array.weak = disk;
      }
    }
    if (strangers_visit_) return;
    for (const travelling_array& array : ours_here()) {
      if (has_worn_out(array) || (!array.redundant() && dice_.one_in(3))) {
        note("disks that refuse all writes", array.disks);
        wear_out(array);  // once more after a cut save, which has cleared the rules
      }
    }
  }

  // Nothing that the disks went through keeps them from being rebuilt, but if both halves of a
  // mirror have run alone, one of them waits until it is plugged in again.
  void bring_all_disks_home() {
    end_life();
    drive_set disks;
    for (const travelling_array& array : ours_) {
      disks.insert(disks.end(), array.disks.begin(), array.disks.end());
    }
    note("all disks come home", disks);
    plug_in(disks);
    begin_life();
    for (const travelling_array& array : ours_) {
      accept_after_old_disk(array);
      std::optional<Unit> served = find(array);
      if (served) plug_in_kept_half_again(array);
      for (int i = 0; i < 180 && served && served->state() != unit_state::ok; i++) sleep_for(1s);
      EXPECT_EQ(served ? name_of(served->state()) : "gone", name_of(unit_state::ok))
          << "the array of disk " << array.disks[0] << log_tail();
      EXPECT_EQ(trouble_with(array), "") << "the array of disk " << array.disks[0] << log_tail();
    }
  }

  // The copy of a disk that has become ours may lack both of the units that shared it, but not one.
  void expect_strangers_together() {
    end_life();
    for (const unsigned disk : {8, 9, 10}) {
      const StoredCopy copy(server.drive(disk));
      const auto lists = [&copy](const travelling_array& array) {
        return array.has(8) && number_in(copy, array);
      };
      EXPECT_NE(std::ranges::count_if(strangers_, lists), 1)
          << "disk " << disk << " has forgotten a unit";
    }
  }

  void plug_in_kept_half_again(const travelling_array& array) {
    if (array.level != raid_level::raid1) return;
    const uint32_t failed = find(array)->status().failed;
    for (const unsigned disk : array.disks) {
      if (!(failed >> bay_of_[disk] & 1) || !has_run_alone(disk, array)) continue;
      note("halves of a mirror that are plugged in again", {disk});
      server.drive(disk).unplug();
      sleep_for(10s);
      server.drive(disk).plug();
      sleep_for(10s + longest_start);
    }
  }

  static std::optional<unsigned> number_in(const StoredCopy& copy, const travelling_array& array) {
    for (unsigned number = 0; number < most_units; number++) {
      if (copy.get(unit_at(number) + blocks_in_unit, 8) == array.blocks) return number;
    }
    return {};
  }

  // By its own record, the mirror's other disk has failed.
  bool has_run_alone(unsigned disk, const travelling_array& mirror) {
    const StoredCopy copy(server.drive(disk));
    const std::optional<unsigned> number = number_in(copy, mirror);
    for (unsigned drive = 0; number && drive < bays; drive++) {
      if (copy.get(drive_state_at(*number, drive)) == 1) return true;
    }
    return false;
  }

  // The disk that is away misses that its unit is deleted, and that others have its space.
  void remake(travelling_array& array) {
    if (bay_of_[free_disk] == nowhere || is_in_use(free_disk)) return;
    if (!worn_out_disks_.empty()) return;  // they alone can't take the change
    note("units deleted while a disk is away", {*array.weak});
    ASSERT_TRUE(find(array)->remove().good()) << log_tail();
    former_disks_.push_back(*array.weak);
    disks_of_deleted_units_.push_back(*array.weak);
    std::ranges::replace(array.disks, *array.weak, free_disk);
    array.weak.reset();
    array.blocks = next_size_ -= 128;
    make(array);
  }

  static constexpr uint32_t our_signature = unit_layout{}.signature;
  static constexpr uint32_t nvram_size = 4096;
  bool strangers_have_our_signature_ = false;
  // What strangers leave behind in the configuration may overlap an array that comes back.
  const bool strangers_visit_;
  std::vector<travelling_array> strangers_;
  drive_set worn_out_disks_;
  drive_set former_disks_;            // once ours, and then replaced or forgotten
  drive_set disks_of_deleted_units_;  // some of them
  bool old_disk_has_served_ = false;  // since the array left that is away, or was last
  uint64_t next_size_ = 1024;
};

TEST(TravellingDisks, CostNoUnitItsData) {
  run_seeds(8,
            {"clean stops",
             "disks pulled under power",
             "disks taken away",
             "disks that come back",
             "disks that refuse all writes",
             "old disks that come back",
             "partial arrays that arrive with another signature",
             "partial arrays that arrive with our signature",
             "power cuts",
             "power cuts in saves",
             "power cuts in starts",
             "power cuts in starts with other servers' disks",
             "shuffles",
             "shuffles between cut starts",
             "units deleted while a disk is away",
             "units hidden by strangers",
             "whole arrays taken away",
             "whole arrays that arrive with another signature",
             "whole arrays that arrive with our signature",
             "whole arrays that come back"},
            [](uint64_t seed, tally& counts) { AmongStrangers(seed, counts).TestBody(); });
}

}  // namespace
