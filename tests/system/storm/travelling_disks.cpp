// Disks that travel. While the power is off they change bays, stay away for some lives, and arrive
// from another server: whole arrays and parts of them, under our signature or another. Starts are
// cut meanwhile. What our units have acknowledged must be there after each start, or at the latest
// when the strangers have been pulled out again.
#include <algorithm>
#include <iostream>
#include <map>
#include <numeric>
#include <ranges>

#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/dice.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr unsigned free_disk = 5;
constexpr unsigned all_disks = 12;
constexpr unsigned bays = 14;
constexpr uint64_t data_blocks = 4096;  // of each disk
constexpr unsigned nowhere = ~0u;

struct travelling_array {
  raid_level level;
  drive_set disks;
  uint64_t blocks;  // no two arrays have as many
  uint64_t version = 0;
  // A disk that has missed writes, or is being rebuilt. The array can't spare another one.
  std::optional<unsigned> weak = {};
  bool away = false;

  bool redundant() const { return level != raid_level::raid0; }
  bool has(unsigned disk) const { return std::ranges::count(disks, disk) > 0; }
};

using tally = std::map<std::string, uint64_t>;

server_options server_with_bays(uint64_t seed) {
  server_options options =
      server_with_disks(all_disks, data_blocks, {}, {.machine = {.seed = seed}});
  options.ahci = {{.board_id = board_8_6_split_a}, {.board_id = board_8_6_split_b, .ports = 6}};
  return options;
}

class Journey : public UnitTest {
 public:
  Journey(uint64_t seed, tally& counts)
      : UnitTest(server_with_bays(seed)), dice_(seed * 5), counts_(counts) {}

  void TestBody() override {
    prepare_strangers();
    prepare_our_units();
    for (int round = 0; round < 6 && !HasFailure(); round++) {
      end_life();
      rearrange();
      cut_some_starts();
      begin_life();
      check_units();
      use_our_units();
    }
    if (!HasFailure()) bring_all_disks_home();
    if (HasFailure() || std::getenv("STORY")) std::cout << story_;
    controller.reset();
  }

 private:
  // Another server, with local NVRAM of its own.
  void prepare_strangers() {
    for (unsigned disk = 0; disk < all_disks; disk++) {
      server.drive(disk).overwrite({0}, pattern(0, data_blocks, 1000 + disk));
      bay_of_[disk] = nowhere;
    }
    const std::vector<uint8_t> blank = server.local_nvram().read_back(0, nvram_size);
    strangers_have_our_signature_ = dice_.one_in(2);
    signature_ = strangers_have_our_signature_ ? our_signature : 0x777;
    plug_in({6, 7, 8, 9, 10, 11});
    begin_life();
    strangers_ = {{raid_level::raid1, {6, 7}, 1024}, {raid_level::raid5, {8, 9, 10}, 1152}};
    if (dice_.one_in(2)) strangers_.push_back({raid_level::raid0, {11}, 1280});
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
    if (dice_.one_in(2)) ours_.pop_back();
    for (travelling_array& array : ours_) make(array);
    save(dice_.below(dice_.of({2, 15})));
  }

  void make(travelling_array& array) {
    unit_layout layout = {.level = array.level, .blocks = array.blocks};
    for (const unsigned disk : array.disks) layout.members.push_back(bay_of_[disk]);
    layout.signature = signature_;
    uint8_t number = 0;
    while (unit(number).layout()) number++;
    ASSERT_TRUE(unit(number).create(layout).good()) << log_tail();
    write_anew(array);
  }

  void save(uint64_t times) {
    while (times--) controller->cli("set rebuild_priority 16");
  }

  std::optional<Unit> find(const travelling_array& array) {
    for (uint8_t number = 0; number < most_units; number++) {
      const std::optional<unit_layout> layout = unit(number).layout();
      if (layout && layout->blocks == array.blocks) return unit(number);
    }
    return {};
  }

  void write_anew(travelling_array& array) {
    array.version = ++versions_;
    ASSERT_TRUE(find(array)->write(0, pattern(0, array.blocks, array.version)).good())
        << log_tail();
  }

  // Empty when all is well.
  std::string trouble_with(const travelling_array& array) {
    std::optional<Unit> served = find(array);
    if (!served) return "it is gone";
    std::vector<uint8_t> data(array.blocks * unit_block_size);
    if (!served->read(0, data).good()) return "it is " + name_of(served->state());
    return data == pattern(0, array.blocks, array.version) ? "" : other_data;
  }

  void plug_in(const drive_set& disks) {
    for (unsigned disk = 0; disk < all_disks; disk++) server.drive(disk).unplug();
    for (unsigned disk = 0; disk < all_disks; disk++) {
      if (!std::ranges::count(disks, disk)) bay_of_[disk] = nowhere;
    }
    for (const unsigned disk : disks) {
      if (bay_of_[disk] == nowhere) bay_of_[disk] = free_bay();
      server.drive(disk).move_to(server.bay(bay_of_[disk]), 0s);
    }
  }

  unsigned free_bay() {
    unsigned bay;
    do bay = static_cast<unsigned>(dice_.below(bays));
    while (std::ranges::count(bay_of_, bay));
    return bay;
  }

  drive_set plugged() const {
    drive_set disks;
    for (unsigned disk = 0; disk < all_disks; disk++) {
      if (bay_of_[disk] != nowhere) disks.push_back(disk);
    }
    return disks;
  }

  void end_life() {
    if (!controller) return;
    switch (dice_.below(4)) {
      case 0:
        note("clean stops");
        controller.reset();
        return;
      case 1:
        return cut_power_in_save();
      case 2:
        pull_under_power();
        [[fallthrough]];
      default:
        note("power cuts");
        controller->cut_power();
        controller.reset();
    }
  }

  void cut_power_in_save() {
    drive_set late;
    for (const unsigned disk : plugged()) {
      if (!dice_.one_in(2)) continue;
      late.push_back(disk);
      server.drive(disk).add_rule({.opcodes = ata_writes,
                                   .first = data_blocks,
                                   .count = reserved_blocks,
                                   .action = rule_action::hold});
    }
    controller->cli("set rebuild_priority 16", 10ms);
    sleep_for(50ms);
    note("power cuts in saves", late);
    controller->cut_power();
    controller.reset();
    for (const unsigned disk : late) server.drive(disk).clear_rules();
  }

  // The write that is acknowledged next must not be lost if that disk comes back.
  void pull_under_power() {
    for (travelling_array& array : ours_) {
      if (array.weak || array.away || !array.redundant()) continue;
      array.weak = dice_.among(array.disks);
      note("disks pulled under power", {*array.weak});
      server.drive(*array.weak).unplug();
      bay_of_[*array.weak] = nowhere;
      return write_anew(array);
    }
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
      if (!strangers_visit_ && &array != &ours_[0] && !array.weak && dice_.one_in(3)) {
        array.away = true;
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
      if (is_stranger(old) && !std::ranges::count(disks, old)) {
        disks.push_back(old);
        note("old disks that come back", {old});
      }
    }
    for (const travelling_array& array : strangers_) {
      if (!strangers_visit_ || !dice_.one_in(3)) continue;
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
    tell_bays();
  }

  void cut_some_starts() {
    while (dice_.one_in(3)) {
      const bool has_guests =
          std::ranges::any_of(plugged(), [](unsigned disk) { return disk > free_disk; });
      note(has_guests ? "power cuts in starts with other servers' disks" : "power cuts in starts");
      load();
      disk& watched = server.drive(dice_.among(ours_[0].disks));
      watched.add_rule(
          {.opcodes = dice_.one_in(2) ? ata_reads : ata_writes, .action = rule_action::hold});
      const uint64_t calls = dice_.between(1, dice_.of({100, 3000}));
      server.kernel().spawn("power", [&] {
        while (!watched.held() && !controller->ready()) sleep_for(50ms);
        watched.release();
        server.kernel().cut_power_at_call(calls);
      });
      controller->start();
      server.kernel().join_spawned();
      controller->cut_power();
      tell_log();
      controller.reset();
      watched.clear_rules();
      if (dice_.one_in(3)) {
        note("shuffles between cut starts");
        const drive_set disks = plugged();
        std::ranges::fill(bay_of_, nowhere);
        plug_in(disks);
        tell_bays();
      }
    }
  }

  void begin_life() {
    start();
    counts_["lives"]++;
  }

  bool is_stranger(unsigned disk) const {
    return std::ranges::none_of(ours_, [disk](const auto& array) { return array.has(disk); });
  }

  auto ours_here() {
    return std::views::filter(ours_, [](const travelling_array& array) { return !array.away; });
  }

  void check_units() {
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
    if (dice_.one_in(2)) sleep_for(30s);
    controller.reset();
    plug_in(disks);
    begin_life();
    for (const travelling_array& array : ours_here()) {
      EXPECT_EQ(trouble_with(array), "") << "the array of disk " << array.disks[0] << log_tail();
    }
  }

  void use_our_units() {
    if (HasFailure()) return;
    if (dice_.one_in(2)) sleep_for(dice_.of<nanoseconds>({2s, 60s}));
    for (travelling_array& array : ours_here()) {
      if (!dice_.one_in(3)) write_anew(array);
    }
    for (travelling_array& array : ours_here()) {
      if (array.weak && bay_of_[*array.weak] == nowhere && dice_.one_in(3)) remake(array);
    }
    for (travelling_array& array : ours_here()) {
      Unit served = *find(array);
      if (array.weak && dice_.one_in(2)) {
        for (int i = 0; i < 60 && served.state() != unit_state::ok; i++) sleep_for(1s);
      }
      if (served.state() != unit_state::ok) continue;
      // Another disk may have taken the place of one that was away.
      const drive_set before = std::exchange(array.disks, {});
      const unit_layout layout = *served.layout();
      for (const unsigned bay : layout.members) {
        const auto disk = std::ranges::find(bay_of_, bay);
        ASSERT_NE(disk, std::end(bay_of_)) << "a member is in the empty bay " << bay << log_tail();
        array.disks.push_back(static_cast<unsigned>(disk - std::begin(bay_of_)));
      }
      for (const unsigned disk : before) {
        if (!array.has(disk)) former_disks_.push_back(disk);
      }
      array.weak.reset();
    }
  }

  // Nothing that the disks went through keeps them from being rebuilt.
  void bring_all_disks_home() {
    end_life();
    drive_set disks;
    for (const travelling_array& array : ours_) {
      disks.insert(disks.end(), array.disks.begin(), array.disks.end());
    }
    note("all disks come home", disks);
    plug_in(disks);
    tell_bays();
    begin_life();
    for (const travelling_array& array : ours_) {
      std::optional<Unit> served = find(array);
      for (int i = 0; i < 120 && served && served->state() != unit_state::ok; i++) sleep_for(1s);
      EXPECT_EQ(served ? name_of(served->state()) : "gone", name_of(unit_state::ok))
          << "the array of disk " << array.disks[0] << log_tail();
      EXPECT_EQ(trouble_with(array), "") << "the array of disk " << array.disks[0] << log_tail();
    }
  }

  bool is_in_use(unsigned disk) {
    for (uint8_t number = 0; number < most_units; number++) {
      const unit_layout layout = unit(number).layout().value_or(unit_layout{});
      if (std::ranges::count(layout.members, bay_of_[disk])) return true;
    }
    return false;
  }

  // The disk that is away misses that its unit is deleted, and that others have its space.
  void remake(travelling_array& array) {
    if (bay_of_[free_disk] == nowhere || is_in_use(free_disk)) return;
    note("units deleted while a disk is away", {*array.weak});
    ASSERT_TRUE(find(array)->remove().good()) << log_tail();
    former_disks_.push_back(*array.weak);
    std::ranges::replace(array.disks, *array.weak, free_disk);
    array.weak.reset();
    array.blocks = next_size_ -= 128;
    make(array);
  }

  void note(const std::string& what, const drive_set& disks = {}) {
    counts_[what.substr(0, what.find(':'))]++;
    tell_log();
    story_ += "  " + what;
    for (const unsigned disk : disks) story_ += " " + std::to_string(disk);
    story_ += "\n";
  }
  void tell_log() {
    static const bool wanted = std::getenv("STORY");
    if (wanted && controller) story_ += controller->new_log();
  }
  void tell_bays() {
    story_ += "    bays:";
    for (const unsigned disk : plugged()) {
      story_ += " " + std::to_string(disk) + " in " + std::to_string(bay_of_[disk]) + ",";
    }
    story_ += "\n";
  }

  static constexpr uint32_t our_signature = unit_layout{}.signature;
  static constexpr uint32_t nvram_size = 4096;
  static constexpr const char* other_data = "it returns other data";
  dice dice_;
  tally& counts_;
  uint32_t signature_ = our_signature;
  bool strangers_have_our_signature_ = false;
  // What strangers leave behind in the configuration may overlap an array that comes back.
  const bool strangers_visit_ = !dice_.one_in(4);
  unsigned bay_of_[all_disks] = {};
  std::vector<travelling_array> ours_;
  std::vector<travelling_array> strangers_;
  drive_set former_disks_;  // once ours, and then replaced or forgotten
  uint64_t versions_ = 0;
  uint64_t next_size_ = 1024;
  std::string story_;
};

// The first of the things that these journeys are there for that has not happened yet.
std::optional<std::string> not_yet_met(const tally& counts) {
  for (const char* what :
       {"clean stops", "disks pulled under power", "disks taken away", "disks that come back",
        "old disks that come back", "partial arrays that arrive with another signature",
        "partial arrays that arrive with our signature", "power cuts", "power cuts in saves",
        "power cuts in starts", "power cuts in starts with other servers' disks", "shuffles",
        "shuffles between cut starts", "units deleted while a disk is away",
        "units hidden by strangers", "whole arrays taken away",
        "whole arrays that arrive with another signature",
        "whole arrays that arrive with our signature", "whole arrays that come back"}) {
    if (!counts.contains(what)) return what;
  }
  return {};
}

TEST(TravellingDisks, CostNoUnitItsData) {
  constexpr uint64_t usual_seeds = 8;
  constexpr uint64_t most_seeds = 200;
  const bool range_is_given = std::getenv("SEEDS");
  tally counts;
  uint64_t done = 0;
  for (const uint64_t seed : seeds(most_seeds)) {
    Journey(seed, counts).TestBody();
    if (HasFailure() || (!range_is_given && ++done >= usual_seeds && !not_yet_met(counts))) break;
  }
  for (const auto& [what, count] : counts) std::cout << count << ' ' << what << '\n';
  if (range_is_given || HasFailure()) return;
  EXPECT_EQ(not_yet_met(counts), std::nullopt);
}

}  // namespace
