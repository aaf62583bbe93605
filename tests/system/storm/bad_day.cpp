/*
 * Plays a day of random faults on a few arrays and checks that no unit loses data it could have
 * kept. travel() builds the arrays, then befall() picks a mishap, lets time pass with writes in
 * between, and checks the disks. Each array's `up_to_date` names the disks that have its latest
 * write, and note_losses() clears `can_be_had` once they no longer suffice. So whatever destroys a
 * disk or gives it to another unit must update dead_, lost_ or up_to_date first and then call
 * note_losses(). A null `controller` means that the power is off.
 */
#include "tests/system/storm/bad_day.h"

#include <numeric>
#include <span>

using namespace host;
using namespace std::chrono_literals;

void BadDay::travel() {
  begin_day();
  for (uint64_t mishaps = dice_.between(2, 6); mishaps && !HasFailure(); mishaps--) {
    befall();
    if (!HasFailure() && dice_.one_in(4)) follow_page();
  }
  if (!HasFailure()) follow_page();
  if (!HasFailure()) check_units();
}

void BadDay::begin_day() {
  drive_set disks(8);
  std::iota(disks.begin(), disks.end(), 0);
  plug_in(disks);
  begin_life();
  own({raid_level::raid1, {3, 4}, 1536});
  if (!dice_.one_in(4)) own({raid_level::raid5, {0, 1, 2}, 1280});
  // Counted before the RAID 0 is added, so that the loop below gives a spare only to units that
  // can rebuild onto it. Both may get the same one.
  const size_t redundant = arrays_.size();
  if (dice_.one_in(2)) own({raid_level::raid0, {5, 6}, 1792});
  for (size_t i = 0; i < redundant; i++) {
    if (dice_.one_in(3)) continue;
    note("spares", {spare});
    EXPECT_TRUE(set_spares(arrays_[i], {bay_of_[spare]}).good()) << log_tail();
  }
  for (unsigned disk = 8; disk < all_disks; disk++) new_disks_.push_back(disk);
  label_disks_of_whole_units();
  sleep_for(60s);
}

void BadDay::own(travelling_array array) {
  make(array);
  newest_data data(server, array, *find(array)->layout());
  arrays_.push_back({array, std::move(data)});
}

// Configures the whole unit anew, starting from its present layout, so the unit must be one that
// find() returns.
reply BadDay::set_spares(const owned_array& each, const drive_set& bays) {
  unit_layout layout = layout_of(each);
  layout.spares = bays;
  layout.signature = signature_;
  layout.accepts_absent_drives = true;
  layout.exchanges_spares = exchanges_spares_;
  return find(each)->configure(configuration_buffer(layout));
}

// What happens

// Trouble makes people busy.
BadDay::mishap BadDay::next_mishap() {
  const auto is_down = [this](const owned_array& each) {
    return status_of(each).state == unit_state::failed;
  };
  const auto is_hurt = [this](const owned_array& each) { return !status_of(each).is_whole(); };
  if (std::ranges::any_of(arrays_, is_down) && dice_.one_in(2)) return &BadDay::other_disk_is_tried;
  if (std::ranges::any_of(arrays_, is_hurt) && !dice_.one_in(3)) {
    return dice_.of<mishap>({&BadDay::other_disk_is_tried, &BadDay::wrong_disk_is_replaced,
                             &BadDay::spare_is_taken_off_a_list});
  }
  // The front mishap goes to the back and is returned, so each one has its turn before any comes
  // again.
  std::ranges::rotate(first_mishaps_, first_mishaps_.begin() + 1);
  return first_mishaps_.back();
}

void BadDay::befall() {
  (this->*next_mishap())();
  for (int times = dice_.below(3); times >= 0 && !HasFailure(); times--) {
    use_arrays();
    sleep_for(dice_.of<nanoseconds>({1s, 15s, 80s, 5min}));
  }
  if (HasFailure()) return;
  expect_data_kept();
  label_disks_of_whole_units();
}

void BadDay::disk_fails() {
  const unsigned disk = some_disk();
  server.drive(disk).hang();
  // A hanging disk still counts as having its data, because switch_off() or put_into() can wake
  // it. A dead one stays dead, so it isn't put into hanging_ again.
  if (!dead_.contains(disk) && dice_.one_in(2)) {
    note("disks that hang", {disk});
    hanging_.insert(disk);
  } else {
    note("disks that die", {disk});
    hanging_.erase(disk);  // no power switch wakes it any more
    dead_.insert(disk);
    note_losses();
  }
}

void BadDay::disk_is_pulled_by_mistake() {
  const unsigned disk = some_disk(), bay = bay_of_[disk];
  note("disks pulled by mistake", {disk});
  take_out(disk);
  pass_time();
  if (dice_.one_in(2)) return put_back_under_power(disk);
  switch_off();
  put_into(disk, bay);
  start_again();
}

// A member has lost contact, and its spare is to get its data from the others. One of these dies.
void BadDay::disk_dies_in_rebuild() {
  const owned_array& array = dice_.among(arrays_);
  const unit_layout layout = layout_of(array);
  drive_set members = disks_in_service(array);
  const unsigned successor =
      layout.spares.empty() ? nowhere : disk_in(layout.spares[0]).value_or(nowhere);
  if (successor == nowhere || !status_of(array).is_whole()) return disk_fails();
  std::ranges::rotate(members, members.begin() + dice_.below(members.size()));
  note(exchanges_spares_ ? "disks that die before a new member has their data"
                         : "disks that die before a spare has their data",
       {members[1]});
  // Holding the spare's data writes keeps the rebuild from ending before the second member dies.
  // The rule goes in before the first one is taken out, since the rebuild may start soon after.
  server.drive(successor).add_rule(
      {.opcodes = ata_writes, .count = data_blocks, .times = always, .action = rule_action::hold});
  take_out(members[0]);
  sleep_for(20s);
  server.drive(members[1]).hang();
  dead_.insert(members[1]);
  // members[0] is out but not dead, so if it has the latest write, a mirror that loses both
  // members this way can still be had.
  note_losses();
  sleep_for(20s);
  server.drive(successor).clear_rules();
}

// Mishaps gather where one has happened before.
unsigned BadDay::some_disk() {
  drive_set disks = plugged();
  if (dice_.one_in(2)) return dice_.among(disks);
  drive_set beside_failed;
  for (const owned_array& array : arrays_) {
    if (status_of(array).is_whole()) continue;
    const drive_set members = layout_of(array).members;
    for (const unsigned bay : members) {
      if (const std::optional<unsigned> disk = disk_in(bay)) beside_failed.push_back(*disk);
    }
  }
  return dice_.among(beside_failed.empty() ? disks : beside_failed);
}

drive_set BadDay::disks_of_some_shelf() {
  const auto shelf = static_cast<unsigned>(dice_.below(4));
  drive_set disks = plugged();
  std::erase_if(disks, [&](unsigned disk) { return bay_of_[disk] / bays_of_shelf != shelf; });
  return disks;
}

void BadDay::shelf_loses_power() {
  const drive_set disks = disks_of_some_shelf();
  note("shelves that lose their power", disks);
  for (const unsigned disk : disks) take_out(disk);
  pass_time();
  for (const unsigned disk : disks) put_back_under_power(disk);
}

void BadDay::shelf_is_switched_on_late() {
  const drive_set disks = disks_of_some_shelf();
  note("shelves that are switched on late", disks);
  switch_off();
  // Taken out after the power is off, so the controller doesn't see them leave but misses them at
  // its start. By then bay_of_ no longer has their bays, so last_bay_of_ has to tell them.
  for (const unsigned disk : disks) take_out(disk);
  start_again();
  pass_time();
  for (const unsigned disk : disks) put_into(disk, last_bay_of_[disk]);
}

// A disk that was a spare may be taken for a missing member with the same serial number.
void BadDay::disks_are_mixed_up() {
  const unsigned first = some_disk(), second = some_disk();
  if (first == second || (has_namesakes_ && (first == spare || second == spare))) return;
  note("disks mixed up", {first, second});
  // Both bays are noted before take_out(), which forgets them. With disks 3 and 4 in bays 3 and 4,
  // disk 3 goes to bay 4 first, and disk 4 to bay 3 a while later.
  const unsigned bay = bay_of_[first], other = bay_of_[second];
  take_out(first);
  take_out(second);
  sleep_for(10s);
  put_into(first, other);
  sleep_for(dice_.of<nanoseconds>({1s, 30s}));
  put_into(second, bay);
}

// By somebody who knows no better, in the bay of a disk that has failed.
void BadDay::other_disk_is_tried() {
  struct choice {
    unsigned bay;
    std::optional<unsigned> spare;
    std::string unit;
  };
  std::vector<choice> choices;
  for (const owned_array& array : arrays_) {
    const unit_status status = status_of(array);
    const unit_layout layout = layout_of(array);
    const bool has_failed = status.state == unit_state::failed;
    const auto spare = layout.spares.empty() ? std::nullopt : disk_in(layout.spares[0]);
    if (has_failed) choices.clear();
    for (const unsigned bay : layout.members) {
      // Any member's bay will do in a failed unit. In a degraded one only those whose bit is set:
      // a map of 0x10 leaves bay 4.
      if (!has_failed && !(status.failed >> bay & 1)) continue;
      choices.push_back({bay, spare, has_failed ? "failed units" : "degraded units"});
    }
  }
  if (choices.empty()) return disk_fails();
  const auto& [bay, spare, unit] = dice_.among(choices);
  const bool tries_spare = spare && dice_.one_in(2);
  note((tries_spare ? "spares tried in " : "new disks tried in ") + unit, {bay});
  if (const std::optional<unsigned> disk = disk_in(bay)) take_out(*disk);
  if (tries_spare) take_out(*spare);
  sleep_for(10s);
  tries_spare ? put_into(*spare, bay) : put_new_disk_into(bay);
}

void BadDay::power_is_cut() {
  note("power cuts");
  switch_off();
  start_again();
}

void BadDay::wrong_disk_is_replaced() {
  const unsigned disk = some_disk(), bay = bay_of_[disk];
  note("disks replaced while the power is off", {disk});
  if (dice_.one_in(4)) {
    note("old disks thrown away", {disk});
    lost_.insert(disk);
    note_losses();  // a rebuild that ends while the server goes down may not be saved
  }
  switch_off();
  take_out(disk);
  put_new_disk_into(bay);
  start_again();
}

// For a while, or for good. While it works for the unit, it has to stay. A disk that was mixed up
// with it isn't put on the list: that would give up the data of its own unit.
void BadDay::spare_is_taken_off_a_list() {
  const owned_array& array = dice_.among(arrays_);
  const drive_set spares = layout_of(array).spares;
  if (spares.empty()) return disk_fails();
  const bool is_off = set_spares(array, {}).good();
  note(is_off ? "spares taken off a list" : "spares that have to stay", spares);
  pass_time();
  const std::optional<unsigned> disk = disk_in(spares[0]);
  const bool is_mixed_up = disk && home_[*disk] != nowhere && home_[*disk] != spares[0];
  if (is_off && find(array) && !dice_.one_in(3) && !is_mixed_up) set_spares(array, spares);
}

void BadDay::put_back_under_power(unsigned disk) {
  const unsigned bay = last_bay_of_[disk];
  if (!disk_in(bay) && !dice_.one_in(4)) return put_into(disk, bay);
  note("disks put into a free bay", {disk});
  put_into(disk, free_bay());
}

void BadDay::pass_time() {
  sleep_for(dice_.of<nanoseconds>({3s, 30s, 120s}));
  if (dice_.one_in(2)) use_arrays();
}

// The host

void BadDay::use_arrays() {
  for (owned_array& array : arrays_) {
    // trouble_with() is needed for its side effects too: it settles whether the array counts as
    // serving old data.
    if (!trouble_with(array).empty()) continue;
    if (dice_.one_in(2) || goes_on_without_spare(array)) write_anew(array);
  }
}

// Nobody can accept what is on a spare that the unit has gone on without. So that always misses
// writes.
bool BadDay::goes_on_without_spare(const owned_array& each) {
  const uint32_t failed = status_of(each).failed;
  const drive_set spares = layout_of(each).spares;
  return std::ranges::any_of(spares, [=](unsigned bay) { return failed >> bay & 1; });
}

void BadDay::write_anew(owned_array& each) {
  Journey::write_anew(each);
  const drive_set disks = disks_in_service(each);
  // Replaced, not extended: a disk that missed this write is out of date. If a mirror on disks 3
  // and 4 is written without 4, the set is {3}, and the death of 3 then costs the newest data.
  each.up_to_date = {disks.begin(), disks.end()};
}

std::string BadDay::trouble_with(owned_array& each) {
  const std::string trouble = Journey::trouble_with(each);
  if (trouble.empty()) each.may_have_old_data = each.serves_old_data = false;
  if (trouble != other_data) return trouble;
  // Older data is excused only if the last start may have brought it up, or if the newest is gone
  // anyway. Otherwise it ends in the failure below.
  if ((each.may_have_old_data || !each.can_be_had) && has_older_data(each)) {
    each.serves_old_data = true;
    return old_data;
  }
  ADD_FAILURE() << text_of(each) << trouble << log_tail();
  return trouble;
}

// All from one write. But the last disk of a mirror that was given up may be half rebuilt: then its
// first blocks are newer.
bool BadDay::has_older_data(const owned_array& each) {
  const bool may_be_half_rebuilt = each.given_up && each.level == raid_level::raid1;
  std::vector<uint8_t> data(each.blocks * unit_block_size);
  if (!find(each)->read(0, data).good()) return false;
  uint64_t version = each.version;
  for (uint64_t block = 0; block < each.blocks; block++) {
    const auto found = std::span(data).subspan(block * unit_block_size, unit_block_size);
    // Block 0 may step down to any older version, and the rest must match it. If the latest is 5
    // and block 0 has 3, a block 1 with 5 fails. In a half rebuilt mirror each block may step down
    // further but not up again, so 5, 5, 3 passes and 3, 5 doesn't.
    while (!std::ranges::equal(found, pattern(block, 1, version))) {
      if ((block && !may_be_half_rebuilt) || !--version) return false;
    }
  }
  return true;
}

unit_status BadDay::status_of(const owned_array& each) {
  std::optional<Unit> served = find(each);
  return served ? served->status() : unit_status{};
}

// Those that have the data of a member.
drive_set BadDay::disks_in_service(const owned_array& each) {
  const unit_status status = status_of(each);
  const drive_set members = layout_of(each).members;
  drive_set disks = plugged();
  std::erase_if(disks, [&](unsigned disk) {
    const unsigned bay = bay_of_[disk];
    // A spare that stands in counts like a member, but not while it is being rebuilt. If bay 8
    // substitutes for a failed bay 4 in a mirror on 3 and 4, the disks in 3 and 8 remain.
    const bool serves = std::ranges::count(members, bay) || status.substitutes >> bay & 1;
    return !serves || (status.failed | status.rebuilding) >> bay & 1;
  });
  return disks;
}

bool BadDay::has_whole_members(const owned_array& each) {
  const unit_status status = status_of(each);
  return status.state == unit_state::ok && !status.substitutes;
}

unit_layout BadDay::layout_of(const owned_array& each) {
  std::optional<Unit> served = find(each);
  return served ? *served->layout() : unit_layout{};
}

// What is true

bool BadDay::can_be_had(const owned_array& each, const drive_set& disks) {
  std::vector<const disk*> readable;
  for (const unsigned disk : disks) {
    // Disks that hang or are out of their bays count too, since their contents can come back.
    if (!dead_.contains(disk) && !lost_.contains(disk)) readable.push_back(&server.drive(disk));
  }
  return each.data.can_be_had(readable, each.version);
}

bool BadDay::can_be_had(const owned_array& each) {
  drive_set disks(all_disks);
  std::iota(disks.begin(), disks.end(), 0);
  return can_be_had(each, disks);
}

// Only of disks that the unit has relied on: another one may have the newest data by chance, until
// the next write.
void BadDay::note_losses() {
  for (owned_array& array : arrays_) {
    array.can_be_had &= can_be_had(array, {array.up_to_date.begin(), array.up_to_date.end()});
  }
}

// Under power, a disk in the bay of a unit's lost member or spare is overwritten, at once or later.
// Only a unit that has failed can keep it for itself: one that serves without it calls it old.
void BadDay::offer_to_other_units(unsigned disk, unsigned bay) {
  for (const owned_array& taker : arrays_) {
    const unit_layout layout = layout_of(taker);
    const bool may_take_it =
        std::ranges::count(layout.members, bay) || std::ranges::count(layout.spares, bay);
    if (!may_take_it) continue;
    for (owned_array& array : arrays_) {
      // If a mirror's disk goes into a bay of the RAID 5 while the mirror serves, it no longer
      // counts for the mirror; had the mirror failed, it would.
      const bool serves = find(array) && status_of(array).state != unit_state::failed;
      if (&array != &taker && serves) array.up_to_date.erase(disk);
    }
  }
  note_losses();
}

void BadDay::expect_data_kept() {
  for (const owned_array& array : arrays_) {
    if (!array.can_be_had) continue;
    // This looks at all disks, while the flag was settled with those in up_to_date alone. So if
    // the flag is still set, the data must be somewhere, and a miss means that it was overwritten.
    EXPECT_TRUE(can_be_had(array))
        << "the newest data of " << text_of(array) << "is overwritten" << log_tail();
  }
}

void BadDay::check_units() {
  expect_data_kept();
  for (owned_array& array : arrays_) {
    const std::string trouble = trouble_with(array);
    EXPECT_TRUE(trouble.empty() || !array.can_be_had) << text_of(array) << trouble << log_tail();
    counts_[array.can_be_had ? "units with their newest data" : "units that need their backup"]++;
  }
}

// Hands

std::optional<unsigned> BadDay::disk_in(unsigned bay) const {
  const auto found = std::ranges::find(bay_of_, bay);
  if (found == bay_of_.end()) return {};
  return static_cast<unsigned>(found - bay_of_.begin());
}

void BadDay::switch_off() {
  if (dice_.one_in(2)) controller->cut_power();
  // From here on the controller is null, which put_into() takes for power off. Only disks in a bay
  // are woken below; others wake when they are put in.
  controller.reset();
  for (const unsigned disk : plugged()) wake(disk);
}

// A spare that has done its work may still have the newest data. But no start takes them from it.
void BadDay::start_again() {
  for (owned_array& array : arrays_) {
    drive_set disks(array.up_to_date.begin(), array.up_to_date.end());
    // Say a mirror wrote last to disk 3 alone: with 3 out and 4 in its bay, nothing up to date is
    // left to start from, so older data from 4 is allowed.
    std::erase_if(disks, [this](unsigned disk) { return bay_of_[disk] == nowhere; });
    array.may_have_old_data =
        array.level == raid_level::raid1 && (array.serves_old_data || !can_be_had(array, disks));
  }
  begin_life();
}

void BadDay::put_into(unsigned disk, unsigned bay) {
  wake(disk);
  const bool is_made_spare = std::ranges::any_of(arrays_, [&](const owned_array& each) {
    // A member's bay is a spare's once that has replaced it for good.
    const bool may_be_its_spare = owner_[disk] == &each || exchanges_spares_;
    return controller && may_be_its_spare && home_[disk] != bay &&
           std::ranges::count(layout_of(each).spares, bay);
  });
  if (is_made_spare) made_spares_.insert(disk);
  if (controller) offer_to_other_units(disk, bay);
  bay_of_[disk] = bay;
  server.drive(disk).move_to(server.bay(bay), controller ? 2s : 0s);
}

void BadDay::put_new_disk_into(unsigned bay) {
  // Once the new disks are used up, one good disk that is out and has no home is taken again. The
  // loop ends with the first one found, as the list is then no longer empty.
  for (unsigned disk = 0; new_disks_.empty() && disk < all_disks; disk++) {
    const bool is_good = !dead_.contains(disk) && !lost_.contains(disk);
    if (is_good && home_[disk] == nowhere && bay_of_[disk] == nowhere) new_disks_.push_back(disk);
  }
  ASSERT_FALSE(new_disks_.empty());
  const unsigned disk = new_disks_.back();
  new_disks_.pop_back();
  put_into(disk, bay);
}

void BadDay::wake(unsigned disk) {
  // erase() gives 0 for a disk that disk_fails() has declared dead, as it is no longer in the set,
  // so that one stays silent.
  if (hanging_.erase(disk)) server.drive(disk).wake();
}

// Each seed plays its own day. Names such as "disks mixed up" repeat the texts given to note() and
// counts_, so a text changed there has to be changed here as well.
TEST(BadDayStorm, EndsWithTheNewestData) {
  run_seeds(8,
            {"disks mixed up", "disks that die before a new member has their data",
             "new disks tried in failed units", "old disks put back",
             "shelves that are switched on late", "units accepted", "units that need their backup"},
            [](uint64_t seed, tally& counts) { BadDay(seed, counts).TestBody(); });
}
