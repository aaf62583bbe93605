// Disks with a past. Members are replaced until none of the first is left, copied, put into a
// drawer and back into any bay; the server starts with some of its disks and then with all of them.
// Each start that has an array's current disks must serve its newest data, whatever else is plugged
// in.
#include <numeric>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/storm/journey.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr unsigned all_disks = 14;

class ReplacedDisks : public Journey {
 public:
  ReplacedDisks(uint64_t seed, tally& counts)
      : Journey(seed, counts, all_disks, model_for(seed)), model_(model_for(seed)) {}

  void travel() override {
    make_our_units();
    for (int round = 0; round < 6 && !HasFailure(); round++) {
      for (travelling_array& array : ours_) {
        // A disk that was late for the start is rebuilt now, and its array can spare no other.
        const nanoseconds limit = array.weak ? 0s : 20s + longest_start;
        if (find(array)->wait_for(unit_state::ok, limit)) follow(array);
      }
      use_our_units();
      if (HasFailure()) return;
      travelling_array& array = dice_.among(ours_);
      if (array.level == raid_level::raid1 && all_are_whole() && dice_.one_in(4)) {
        start_halves_apart(array);
      }
      if (HasFailure()) return;
      end_life();
      rearrange();
      while (dice_.one_in(4)) {
        note("power cuts in starts");
        cut_start();
        if (have_names_ && dice_.one_in(3)) shuffle_between_starts();
      }
      begin_life();
      check_units();
      if (!HasFailure() && !dice_.one_in(4)) make_whole();
    }
  }

 private:
  static disk_options model_for(uint64_t seed) {
    const std::string serial_numbers[] = {"", "", "", "SAME FOR ALL", " "};
    return {.size = (data_blocks + reserved_blocks) * unit_block_size,
            .serial_number = serial_numbers[seed % std::size(serial_numbers)]};
  }

  void make_our_units() {
    if (!model_.serial_number.empty()) {
      note(model_.serial_number == " " ? "disks without serial numbers"
                                       : "disks that share a serial number");
    }
    plug_in({0, 1, 2, 3, 4, 5, 6});
    begin_life();
    ours_ = {{raid_level::raid5, {0, 1, 2}, 1408}};
    if (dice_.one_in(2)) ours_[0] = {raid_level::raid1, {0, 1}, 1408};
    ours_.push_back({dice_.of({raid_level::raid0, raid_level::raid1}), {3, 4}, 1536});
    for (travelling_array& array : ours_) make(array);
    make(neighbour_);
    for (unsigned disk = 7; disk < all_disks; disk++) new_disks_.push_back(disk);
    save(dice_.below(dice_.of({2, 15})));
  }

  // The controller's life.

  void use_our_units() {
    // A copy that has missed no save can't be told from its original.
    if (std::exchange(was_cloned_, false)) save(3);
    for (travelling_array& array : ours_) {
      if (!dice_.one_in(3)) write_anew(array);
    }
    travelling_array& array = dice_.among(ours_);
    switch (dice_.below(8)) {
      case 0:
        return replace_one_after_another(array);
      case 1:
        return serve_alone_for_weeks();
      case 2:
      case 3:
        return delete_neighbour();
      case 4:
        note("power cuts in changes of the signature");
        return change_under_new_signature(*find(array), *find(array)->layout());
      case 5:
        return be_left_with_a_spare(array);
      case 6:
        return lose_power_of_all_disks(array);
      default:
        return;
    }
  }

  void replace_one_after_another(travelling_array& array) {
    if (array.weak || !array.redundant() || new_disks_.size() < array.disks.size()) return;
    const drive_set first = array.disks;
    for (const unsigned disk : first) {
      const unsigned bay = bay_of_[disk];
      // With the power off, an old disk of the deleted neighbour could bring that back.
      const bool under_power = dice_.one_in(2) || !all_are_whole() || !find(neighbour_);
      if (!under_power) controller.reset();
      take_out(disk);
      put_new_disk_into(bay);
      if (!under_power) begin_life();
      sleep_for(20s + longest_start);
      if (!wait_until_whole(array)) return;
    }
    note("arrays whose first disks have all left", first);
    write_anew(array);
  }

  // Its plug is loose, too.
  void be_left_with_a_spare(travelling_array& mirror) {
    if (mirror.level != raid_level::raid1 || !have_names_ || !all_are_whole()) return;
    if (new_disks_.size() <= mirror.disks.size()) return;
    note("mirrors left with a spare", mirror.disks);
    const unsigned spare = put_new_disk_into(free_bay());
    sleep_for(20s + longest_start);
    set_spares(mirror, {bay_of_[spare]});
    const unit_layout layout = *find(mirror)->layout();
    for (const unsigned disk : mirror.disks) {
      take_out(disk);
      sleep_for(60s + longest_start);
    }
    write_anew(mirror);
    for (uint64_t times = dice_.between(1, 3); times; times--) {
      server.drive(spare).unplug();
      sleep_for(10s);
      server.drive(spare).plug();
      sleep_for(20s + longest_start);
    }
    controller->cut_power();
    controller.reset();
    const unsigned old = dice_.among(mirror.disks);
    if (dice_.one_in(2)) put_into(old, last_bay_of_[old]);
    begin_life();
    EXPECT_EQ(trouble_with(mirror), "") << text_of(mirror) << log_tail();

    for (const unsigned bay : layout.members) {
      if (!std::ranges::count(bay_of_, bay)) put_new_disk_into(bay);
    }
    sleep_for(20s + longest_start);
    if (HasFailure() || !wait_until_whole(mirror)) return;
    set_spares(mirror, {});
    lay_aside(spare);
  }

  // For a moment, and one of them may have old data by then. The operator accepts them.
  void lose_power_of_all_disks(travelling_array& array) {
    if (!all_are_whole() || find(array)->state() != unit_state::ok) return;
    note("disks accepted that were all away", array.disks);
    if (array.redundant() && dice_.one_in(2)) {
      take_out(dice_.among(array.disks));
      sleep_for(10s);
      write_anew(array);
    }
    for (const unsigned disk : array.disks) {
      if (bay_of_[disk] != nowhere) take_out(disk);
    }
    sleep_for(10s);
    for (const unsigned disk : array.disks) put_into(disk, last_bay_of_[disk]);
    sleep_for(30s + longest_start);
    EXPECT_TRUE(find(array)->accept_media().good()) << log_tail();
    EXPECT_EQ(trouble_with(array), "") << text_of(array) << log_tail();
    if (!wait_until_whole(array)) return;
    EXPECT_EQ(trouble_with(array), "") << text_of(array) << log_tail();
  }

  void set_spares(const travelling_array& array, const drive_set& spares) {
    unit_layout layout = *find(array)->layout();
    layout.spares = spares;
    layout.signature = signature_;
    EXPECT_TRUE(find(array)->configure(configuration_buffer(layout)).good()) << log_tail();
  }

  void serve_alone_for_weeks() {
    pull_under_power();
    save(dice_.of({10u, 40u}));
  }

  // A disk that misses this has an old unit.
  void delete_neighbour() {
    const std::optional<Unit> served = find(neighbour_);
    if (!served) {
      neighbour_.blocks -= 8;
      const auto is_free = [this](unsigned disk) {
        return bay_of_[disk] != nowhere && !is_in_use(disk);
      };
      if (std::ranges::all_of(neighbour_.disks, is_free)) make(neighbour_);
      return;
    }
    if (dice_.one_in(2) && bay_of_[neighbour_.disks[1]] != nowhere) {
      note("units deleted while a disk is away");
      take_out(neighbour_.disks[1]);
      sleep_for(10s);
    }
    if (dice_.one_in(2)) {
      EXPECT_TRUE(find(neighbour_)->remove().good()) << log_tail();
      return;
    }
    note("power cuts in deletions");
    change_under_new_signature(*find(neighbour_), {});
  }

  void change_under_new_signature(Unit changed, unit_layout layout) {
    layout.signature = signature_ += 0x111;
    layout.accepts_absent_drives = !layout.members.empty();
    cut_power_in_save([&] { changed.configure(configuration_buffer(layout)); });
  }

  bool wait_until_whole(travelling_array& array) {
    Unit served = *find(array);
    EXPECT_TRUE(served.wait_for(unit_state::ok))
        << "the array of disk " << array.disks[0] << " stays " << served.state() << log_tail();
    if (HasFailure()) return false;
    follow(array);
    return true;
  }

  // An old disk may have taken the place of one that was away.
  void follow(travelling_array& array) {
    for (const unsigned disk : follow_members(array)) lay_aside(disk);
    std::erase_if(drawer_, [&array](unsigned disk) { return array.has(disk); });
    std::erase(served_old_data_, array.weak);
    array.weak.reset();
  }

  // What the operator does when a unit stays degraded.
  void make_whole() {
    sleep_for(60s + longest_start);
    for (travelling_array& array : ours_) {
      const unit_status status = find(array)->status();
      if (status.state == unit_state::failed) continue;
      const unit_layout layout = *find(array)->layout();
      for (const unsigned bay : layout.members) {
        if (!(status.failed >> bay & 1) || new_disks_.empty()) continue;
        const auto refused = std::ranges::find(bay_of_, bay);
        if (refused != bay_of_.end()) {
          note("disks replaced that were of no use");
          const auto disk = static_cast<unsigned>(refused - bay_of_.begin());
          take_out(disk);
          if (!array.has(disk) && !neighbour_.has(disk)) lay_aside(disk);
        }
        put_new_disk_into(bay);
        sleep_for(20s + longest_start);
      }
      if (!wait_until_whole(array)) return;
    }
  }

  void check_units() {
    std::string trouble;
    for (const travelling_array& array : ours_) trouble += trouble_with(array);
    if (!trouble.empty() && beside_its_original_) {
      note("units hidden by a copy: " + trouble);
      controller.reset();
      take_out(*beside_its_original_);
      begin_life();
    }
    for (travelling_array& array : ours_) {
      if (std::erase(waiting_for_operator_, array.blocks)) accept(array);
      EXPECT_EQ(trouble_with(array), "") << "the array of disks " << text_of(array) << log_tail();
    }
  }

  // As `help accept` says: disks that don't have the array's newest data are out of its bays
  // meanwhile.
  void accept(travelling_array& array) {
    std::optional<Unit> served = find(array);
    if (!served || served->state() != unit_state::failed) return;
    note("units accepted after a start without their disks", array.disks);
    const unit_layout layout = *served->layout();
    std::vector<std::pair<unsigned, unsigned>> others;
    for (const unsigned disk : plugged()) {
      if (array.has(disk) && disk != array.weak) continue;
      if (!std::ranges::count(layout.members, bay_of_[disk])) continue;
      others.emplace_back(disk, bay_of_[disk]);
      take_out(disk);
    }
    sleep_for(10s);
    served->accept_media();
    for (const auto& [disk, bay] : others) put_into(disk, bay);
  }

  // While the power is off.

  void rearrange() {
    drive_set disks = plugged();
    for (const unsigned disk : drawer_) std::erase(disks, disk);
    beside_its_original_.reset();
    for (const travelling_array& array : ours_) {
      if (array.weak && bay_of_[*array.weak] == nowhere && !dice_.one_in(3)) {
        disks.push_back(bring_back(*array.weak));
      }
    }
    for (const unsigned disk : neighbour_.disks) {
      // An array of ours may have taken it, and have laid it aside since.
      if (std::ranges::count(drawer_, disk) || std::ranges::count(new_disks_, disk)) continue;
      if (bay_of_[disk] == nowhere && dice_.one_in(2)) disks.push_back(bring_back(disk));
    }
    unpack_new_disks();
    // A member that a start has missed is only known by its bay.
    if (dice_.one_in(4)) {
      plug_in(disks);
      return start_with_a_part();
    }
    if (have_names_ && dice_.one_in(3)) {
      note("shuffles");
      std::ranges::fill(bay_of_, nowhere);
    }
    plug_in(disks);

    travelling_array& array = dice_.among(ours_);
    const auto position = static_cast<unsigned>(dice_.below(array.disks.size()));
    switch (dice_.below(9)) {
      case 0:
      case 1:
        return exchange(array, position);
      case 2:
      case 3:
      case 7:
        return clone(array, position);
      case 4:
      case 8:
        return spoil_configuration_area(array, array.disks[position]);
      case 5:
      case 6:
        if (drawer_.empty() || !have_names_) return;
        note("old disks that come back");
        return put_into(dice_.among(drawer_), free_bay());
    }
  }

  unsigned bring_back(unsigned disk) {
    const unsigned bay = last_bay_of_[disk];
    const bool is_free = bay != nowhere && !std::ranges::count(bay_of_, bay);
    if (is_free && (!have_names_ || dice_.one_in(2))) bay_of_[disk] = bay;
    return disk;
  }

  // Exchanging a disk while another one is missing is the operator's mistake.
  bool all_are_whole() const {
    const auto is_whole = [this](const travelling_array& array) {
      return !array.weak && std::ranges::all_of(array.disks, [this](unsigned disk) {
        return bay_of_[disk] != nowhere;
      });
    };
    return std::ranges::all_of(ours_, is_whole) && is_whole(neighbour_);
  }

  void exchange(travelling_array& array, unsigned position) {
    if (!array.redundant() || !all_are_whole() || new_disks_.empty()) return;
    const unsigned former = array.disks[position], bay = bay_of_[former];
    take_out(former);
    if (drawer_.empty() || !have_names_ || dice_.one_in(3)) {
      note("disks replaced while the power is off", {former});
      array.disks[position] = put_new_disk_into(bay);
    } else {
      const unsigned old = dice_.among(drawer_);
      note("disks replaced by an old one", {former, old});
      std::erase(drawer_, old);
      put_into(old, bay);
      array.disks[position] = old;
    }
    array.weak = array.disks[position];
    lay_aside(former);
  }

  void clone(travelling_array& array, unsigned position) {
    if (new_disks_.empty() || !have_names_ || !all_are_whole()) return;
    const unsigned original = array.disks[position], copy = new_disks_.back();
    // A copy that lacks a save can't be told from an old one. Nor can one that has a save which the
    // others lack: their copies count on the original.
    const auto has_last_save = [&](unsigned disk) { return saves_of(disk) <= saves_of(original); };
    const auto knows_as_much = [&](const travelling_array& each) {
      return std::ranges::all_of(
          each.disks, [&](unsigned disk) { return saves_of(disk) == saves_of(original); });
    };
    if (!std::ranges::all_of(plugged(), has_last_save) ||
        !std::ranges::all_of(ours_, knows_as_much)) {
      return;
    }
    new_disks_.pop_back();
    constexpr uint64_t piece = 2048;
    for (uint64_t first = 0; first < data_blocks + reserved_blocks; first += piece) {
      server.drive(copy).overwrite({first}, server.drive(original).dump({first}, piece));
    }
    was_cloned_ = true;
    switch (dice_.below(5)) {
      case 0:
      case 1: {
        note("members whose copy takes their place", {original, copy});
        const unsigned bay = bay_of_[original];
        take_out(original);
        put_into(copy, bay);
        array.disks[position] = copy;
        return lay_aside(original);
      }
      case 2:
      case 3:
        note("copies beside their original", {original, copy});
        put_into(copy, free_bay());
        beside_its_original_ = copy;
        [[fallthrough]];
      default:
        note("members copied", {original, copy});
        return lay_aside(copy);
    }
  }

  void spoil_configuration_area(travelling_array& array, unsigned disk) {
    if (!array.redundant() || !all_are_whole()) return;
    note("spoilt configuration areas", {disk});
    constexpr uint64_t both_copies = 2720;
    const block first = {block_of(server.drive(disk))};
    if (dice_.one_in(2)) {
      server.drive(disk).make_unreadable(first, both_copies);
    } else {
      server.drive(disk).overwrite(first, bytes(both_copies * unit_block_size));
    }
    array.weak = disk;
  }

  void start_again_with(const drive_set& disks) {
    if (controller && dice_.one_in(2)) controller->cut_power();
    controller.reset();
    const std::vector<unsigned> bays_of_all = bay_of_;
    plug_in(disks);
    begin_life();
    bay_of_ = bays_of_all;
  }

  // Nothing tells which half has the newer data. So one is served, and the other one left as it is.
  void start_halves_apart(travelling_array& mirror) {
    note("halves of a mirror started one by one", mirror.disks);
    drive_set all = plugged();
    // A deleted array's disk may have been started alone. If its copy is elected, the others have
    // failed, and half a mirror waits for the operator.
    if (!controller) begin_life();
    std::erase_if(all, [this](unsigned disk) { return !is_in_use(disk); });
    const uint64_t common = mirror.version;
    uint64_t versions[2];
    const auto expect_alone = [&](const drive_set& disks) {
      start_again_with(disks);
      EXPECT_EQ(trouble_with(mirror), "") << text_of(mirror) << log_tail();
    };
    for (const unsigned half : {0, 1}) {
      // The other arrays' disks would know that the first half has gone on.
      drive_set disks = half || dice_.one_in(2) ? drive_set{mirror.disks[half]} : all;
      if (disks.size() > 1) std::erase(disks, mirror.disks[1 - half]);
      mirror.version = common;
      expect_alone(disks);
      if (HasFailure()) return;
      write_anew(mirror);
      versions[half] = mirror.version;
      save(dice_.below(5));
    }
    const auto served_half = [&] {
      mirror.version = versions[0];
      if (trouble_with(mirror).empty()) return 0;
      mirror.version = versions[1];
      EXPECT_EQ(trouble_with(mirror), "") << text_of(mirror) << log_tail();
      return 1;
    };
    start_again_with(all);
    const unsigned other = 1 - served_half();
    sleep_for(60s + longest_start);
    mirror.version = versions[other];
    expect_alone({mirror.disks[other]});

    start_again_with(all);
    if (HasFailure()) return;
    const unsigned kept = mirror.disks[1 - served_half()];
    const unsigned bay = bay_of_[kept];
    take_out(kept);
    sleep_for(10s);
    put_into(kept, bay);
    sleep_for(20s + longest_start);
    wait_until_whole(mirror);
  }

  // Without writes, so that all data stays the newest.
  void start_with_a_part() {
    const drive_set disks = plugged();
    drive_set part = disks;
    std::erase_if(part, [this](unsigned) { return dice_.one_in(2); });
    for (const travelling_array& array : ours_) {
      if (array.weak && !leads(array)) std::erase(part, *array.weak);
    }
    if (part.empty()) return;
    for (const travelling_array& array : ours_) {
      if (!has_enough(array, part)) waiting_for_operator_.push_back(array.blocks);
    }
    note("starts with a part of the disks", part);
    const std::vector<unsigned> bays_of_all = bay_of_;
    plug_in(part);
    begin_life();
    sleep_for(dice_.of<nanoseconds>({2s, 60s}));
    for (const travelling_array& array : ours_) {
      if (array.weak && trouble_with(array) == other_data) served_old_data_.push_back(*array.weak);
    }
    dice_.one_in(2) ? controller.reset() : (controller->cut_power(), controller.reset());
    bay_of_ = bays_of_all;
    plug_in(disks);
  }

  // Else the unit may count as failed until the operator has put its disks back and accepts them.
  // An array that is away as a whole comes back by itself.
  static bool has_enough(const travelling_array& array, const drive_set& part) {
    const auto here = std::ranges::count_if(array.disks, [&](unsigned disk) {
      return disk != array.weak && std::ranges::count(part, disk);
    });
    const size_t needed = array.disks.size() - array.redundant();
    return static_cast<size_t>(here) >= needed || (here == 0 && !array.weak);
  }

  // A mirror's stale half serves its old data without the other. If it ever had as many saves, the
  // two could not be told apart. And once it has served, it does so beside the other arrays' newer
  // disks, too, and gets their saves.
  bool leads(const travelling_array& array) {
    if (std::ranges::count(served_old_data_, *array.weak)) return false;
    return std::ranges::all_of(array.disks, [&](unsigned disk) {
      return disk == *array.weak || saves_of(disk) > saves_of(*array.weak) + 12;
    });
  }

  uint32_t saves_of(unsigned disk) { return StoredCopy(server.drive(disk)).update_count(); }

  void unpack_new_disks() {
    for (unsigned disk = 0; disk < all_disks; disk++) server.drive(disk).unplug();
    while (new_disks_.size() < 4 && !drawer_.empty()) {
      const unsigned thrown_away = drawer_.front();
      drawer_.erase(drawer_.begin());
      server.drive(thrown_away).replace(model_);
      server.drive(thrown_away).unplug();
      server.drive(thrown_away).overwrite({0}, pattern(0, data_blocks, 2000 + ++unpacked_));
      new_disks_.push_back(thrown_away);
    }
  }

  // One that has been tried once more lies there already.
  void lay_aside(unsigned disk) {
    if (!std::ranges::count(drawer_, disk)) drawer_.push_back(disk);
  }

  void put_into(unsigned disk, unsigned bay) {
    bay_of_[disk] = bay;
    // If it were there at once, only its name could tell it from the one before.
    const nanoseconds later = controller && !have_names_ ? 5s : 0s;
    server.drive(disk).move_to(server.bay(bay), later);
  }
  unsigned put_new_disk_into(unsigned bay) {
    const unsigned disk = new_disks_.back();
    new_disks_.pop_back();
    put_into(disk, bay);
    return disk;
  }

  const disk_options model_;
  // Disks without serial numbers of their own are known by their bays, and stay there.
  const bool have_names_ = model_.serial_number.empty();
  travelling_array neighbour_ = {raid_level::raid1, {5, 6}, 1000};
  drive_set new_disks_;
  drive_set drawer_;           // disks that were replaced, and copies
  drive_set served_old_data_;  // halves of mirrors, before they are rebuilt
  bool was_cloned_ = false;
  std::optional<unsigned> beside_its_original_;
  std::vector<uint64_t> waiting_for_operator_;  // arrays, by their size
  uint64_t unpacked_ = 0;
};

TEST(TravellingDisks, ThatWereReplacedCostNoUnitItsData) {
  run_seeds(
      8,
      {"arrays whose first disks have all left", "copies beside their original",
       "disks pulled under power", "disks replaced by an old one",
       "disks replaced while the power is off", "disks that share a serial number",
       "disks without serial numbers", "members copied", "members whose copy takes their place",
       "old disks that come back", "power cuts in changes of the signature",
       "power cuts in deletions", "halves of a mirror started one by one",
       "mirrors left with a spare", "power cuts in starts", "spoilt configuration areas",
       "starts with a part of the disks", "units deleted while a disk is away"},
      [](uint64_t seed, tally& counts) { ReplacedDisks(seed, counts).TestBody(); });
}

}  // namespace
