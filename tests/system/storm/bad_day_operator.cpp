// Somebody with docs/recovery.md in his hand. He knows what `status` and the log say and what is on
// the labels of the disks, and which of them were in service when the host last wrote.
#include "tests/system/storm/bad_day.h"

using namespace host;
using namespace std::chrono_literals;

void BadDay::follow_page() {
  constexpr int most_steps = 30;
  note("the operator reads the page");
  for (int steps = 0; steps < most_steps && !HasFailure(); steps++) {
    sleep_for(60s + longest_start);
    label_disks_of_whole_units();
    if (!take_next_step()) return;
    expect_data_kept();
  }
  if (!HasFailure()) ADD_FAILURE() << "the page has no rule that ends this" << log_tail();
}

// False when there is none.
bool BadDay::take_next_step() {
  std::vector<owned_array*> hopeful, failed;
  for (owned_array& array : arrays_) {
    if (!array.given_up) hopeful.push_back(&array);
  }
  // All units wait with such a unit, even if he has given it up.
  for (const owned_array& each : arrays_) {
    if (status_of(each).state == unit_state::wrong_replacement) {
      return put_old_disk_back(each), true;
    }
  }
  for (owned_array* each : hopeful) {
    if (!find(*each)) return look_for(*each), true;
  }
  for (owned_array* each : hopeful) {
    if (trouble_with(*each) == old_data) return serve_other_half(*each), true;
    if (status_of(*each).state == unit_state::failed) failed.push_back(each);
  }
  if (!failed.empty()) return bring_back(failed), true;
  return !std::ranges::all_of(hopeful, [this](owned_array* each) { return is_made_whole(*each); });
}

// "A unit is missing".
void BadDay::look_for(owned_array& missing) {
  if (++missing.attempts == 3) return give_up(missing);
  note("units that are missing", missing.disks);
  start_with_own_disks();
}

// "All units wait". The old disk itself may be called exchanged, if others were tried in its bay.
void BadDay::put_old_disk_back(const owned_array& waiting) {
  const unit_layout layout = layout_of(waiting);
  const unit_status status = status_of(waiting);
  drive_set already_back = plugged();
  std::erase_if(already_back, [&](unsigned disk) {
    const bool is_called_exchanged = (status.failed & status.rebuilding) >> bay_of_[disk] & 1;
    return !owner_[disk] || !is_called_exchanged;
  });
  note("old disks put back");
  switch_off();
  for (const drive_set& disks : {layout.members, layout.spares}) {
    for (const unsigned bay : disks) {
      const std::optional<unsigned> other = disk_in(bay);
      if (other && owner_[*other]) continue;
      if (other) take_out(*other);
      for (unsigned disk = 0; disk < all_disks; disk++) {
        const bool was_here = owner_[disk] && bay_of_[disk] == nowhere && last_bay_of_[disk] == bay;
        if (was_here && !lost_.contains(disk) && !disk_in(bay)) put_into(disk, bay);
      }
    }
  }
  for (const unsigned disk : already_back) take_out(disk);
  start_again();
  if (already_back.empty()) return;
  note("old disks inserted after the start", already_back);
  sleep_for(60s + longest_start);
  for (const unsigned disk : already_back) put_into(disk, last_bay_of_[disk]);
}

// "A mirror has old data": on the disks that serve, on one that did before they were rebuilt from
// it, or on both.
void BadDay::serve_other_half(owned_array& mirror) {
  drive_set serving = disks_with_old_data(mirror);
  for (const unsigned disk : disks_in_service(mirror)) {
    if (!std::ranges::count(serving, disk)) serving.push_back(disk);
  }
  note("mirrors served by their other disk, without", serving);
  start_with_own_disks(serving);
  sleep_for(60s + longest_start);
  if (status_of(mirror).media_exchanged) find(mirror)->accept_media();
  if (trouble_with(mirror).empty()) {
    for (const unsigned disk : serving) {
      if (home_[disk] != nowhere && !disk_in(home_[disk])) put_into(disk, home_[disk]);
    }
  } else {
    give_up(mirror);
    start_with_own_disks();
  }
}

// "A unit has failed".
void BadDay::bring_back(const std::vector<owned_array*>& failed) {
  for (owned_array* each : failed) {
    const bool is_all_there = advice_about(*each).starts_with("Its newest data is all there.");
    const bool is_first_try = each->attempts == 0;  // "begin again": with the power off
    if (is_first_try && (is_all_there || has_all_disks_back(*each)) && dice_.one_in(2)) {
      note("units accepted under power", each->disks);
      return accept(*each);
    }
  }
  note("failed units started with their own disks");
  start_with_own_disks();
  sleep_for(60s + longest_start);
  for (owned_array* each : failed) accept(*each);
}

// Its spare may have been tried in the bay of a member.
bool BadDay::has_all_disks_back(const owned_array& failed) {
  const drive_set members = layout_of(failed).members;
  return std::ranges::all_of(members, [&](unsigned bay) {
    const std::optional<unsigned> disk = disk_in(bay);
    return disk && owner_[*disk] == &failed && std::ranges::count(members, home_[*disk]) &&
           is_in_use(bay);
  });
}

void BadDay::accept(owned_array& failed) {
  const drive_set members = layout_of(failed).members;
  const auto waits = [this](unsigned bay) { return disk_in(bay) && !is_in_use(bay); };
  for (int tries = 0; tries < 60 && std::ranges::any_of(members, waits); tries++) sleep_for(10s);

  if (status_of(failed).media_exchanged) {
    const std::string advice = advice_about(failed);
    if (advice.starts_with("Leave out all disks")) {
      accept_without_old_disks(failed);
    } else if (advice.starts_with("Its newest data is all there.") ||
               has_disks_of_last_write(failed)) {
      note("units accepted", members);
      find(failed)->accept_media();  // refused if one of its disks has died by now
    }
  }
  if (trouble_with(failed).empty()) {
    failed.attempts = 0;
  } else if (++failed.attempts == 3) {
    give_up(failed);
  }
}

// Then nothing was written between the failures of the others, even if a spare was at work before.
bool BadDay::has_disks_of_last_write(const owned_array& failed) {
  const unit_layout layout = layout_of(failed);
  size_t back = 0;
  for (const drive_set& disks : {layout.members, layout.spares}) {
    for (const unsigned bay : disks) {
      const std::optional<unsigned> disk = disk_in(bay);
      back += disk && failed.up_to_date.contains(*disk) && is_in_use(bay);
    }
  }
  return back + (failed.level != raid_level::raid0) >= layout.members.size();
}

drive_set BadDay::disks_with_old_data(const owned_array& array) {
  drive_set old;
  for (unsigned disk = 0; disk < all_disks; disk++) {
    bool has_newest = false;
    for (size_t position = 0; position < array.disks.size(); position++) {
      has_newest |= array.data.is_on(server.drive(disk), position, array.version);
    }
    if (owner_[disk] == &array && !has_newest) old.push_back(disk);
  }
  return old;
}

// By the events, he knows which disks had failed before the unit did.
void BadDay::accept_without_old_disks(owned_array& failed) {
  const drive_set old = disks_with_old_data(failed);
  note("units accepted without their old disks", old);
  start_with_own_disks(old);
  sleep_for(60s + longest_start);
  if (status_of(failed).media_exchanged) find(failed)->accept_media();
  for (const unsigned disk : old) {
    if (!disk_in(home_[disk])) put_into(disk, home_[disk]);
  }
}

// The end of the log's latest warning.
std::string BadDay::advice_about(const owned_array& failed) {
  uint8_t number = 0;
  while (unit(number).layout().value_or(unit_layout{}).blocks != failed.blocks) number++;
  const std::string warning = "U0" + std::to_string(number) + " has failed. ";
  const std::string log = controller->log();
  const size_t found = log.rfind(warning);
  return found == log.npos ? "" : log.substr(found + warning.size(), 100);
}

void BadDay::give_up(owned_array& failed) {
  note("units given up", failed.disks);
  failed.given_up = true;
  // Nobody can accept what is on its other disk if that was made the spare.
  const bool has_older_data =
      failed.level == raid_level::raid1 && status_of(failed).media_exchanged &&
      std::ranges::none_of(made_spares_, [&](unsigned disk) { return owner_[disk] == &failed; });
  if (has_older_data) {
    note("mirrors accepted with older data");
    failed.may_have_old_data = true;
    find(failed)->accept_media();
    const std::string trouble = trouble_with(failed);
    EXPECT_TRUE(trouble.empty() || trouble == old_data) << text_of(failed) << trouble << log_tail();
    // The log can't know which of the disks that share a serial number is back. So the page goes on
    // with "A mirror has old data": its other half has the newest.
    if (has_namesakes_ && failed.can_be_had) {
      failed.given_up = false;
      failed.attempts = 0;
      return;
    }
  }
  // Nor can anybody accept what is on a replaced member while its successor is gone, too.
  const drive_set members = layout_of(failed).members;
  const auto is_gone = [this](unsigned bay) { return !is_in_use(bay); };
  if (exchanges_spares_ && std::ranges::count_if(members, is_gone) > 1) failed.can_be_had = false;
  EXPECT_FALSE(failed.can_be_had) << text_of(failed) << log_tail();
}

// "A unit is degraded".
bool BadDay::is_made_whole(const owned_array& degraded) {
  Unit served = *find(degraded);
  const unit_status status = served.status();
  if (status.is_whole()) return true;
  const unit_layout layout = *served.layout();
  for (const drive_set& disks : {layout.members, layout.spares}) {
    for (const unsigned bay : disks) {
      if (status.failed >> bay & 1) return replace_disk_in(bay), false;
    }
  }
  served.wait_for(unit_state::ok, 10min);
  return false;
}

// First he tries whether it only had a bad contact.
void BadDay::replace_disk_in(unsigned bay) {
  if (const std::optional<unsigned> disk = disk_in(bay)) {
    take_out(*disk);
    sleep_for(10s);
    if (inserted_again_.insert(*disk).second) {
      note("disks inserted again", {*disk});
      return put_into(*disk, bay);
    }
  }
  note("disks replaced", {bay});
  put_new_disk_into(bay);
}

bool BadDay::is_in_use(unsigned bay) {
  constexpr size_t length = 2560, presence_at = 103;
  buffer data(length);
  const reply answer =
      controller->read_management(BMIC_ID_PHYS_DRIVE, data, {static_cast<uint8_t>(bay)});
  return answer.good() && data.data()[presence_at] != 0;
}

// Each goes into its own bay, or any other if that is taken. Those without a label stay out.
void BadDay::start_with_own_disks(const drive_set& left_out) {
  switch_off();
  for (const unsigned disk : plugged()) take_out(disk);
  drive_set disks;
  for (unsigned disk = 0; disk < all_disks; disk++) {
    if (home_[disk] == nowhere || lost_.contains(disk) || std::ranges::count(left_out, disk)) {
      continue;
    }
    disks.push_back(disk);
    wake(disk);
    if (!disk_in(home_[disk])) bay_of_[disk] = home_[disk];
  }
  plug_in(disks);
  start_again();
}

// They carry the number of the unit and the bay. A new one gets that when it has all data, and the
// newest.
void BadDay::label_disks_of_whole_units() {
  const bool all_are_whole = std::ranges::all_of(
      arrays_, [this](const owned_array& each) { return find(each) && has_whole_members(each); });
  for (owned_array& array : arrays_) {
    std::optional<Unit> served = find(array);
    if (!served || !has_whole_members(array)) continue;
    if (trouble_with(array) == old_data) continue;
    const unit_layout layout = *served->layout();
    const uint32_t dead = served->status().failed;  // its spare, or what is in the place of that
    const auto is_dead = [&](unsigned disk) {
      return bay_of_[disk] != nowhere && dead >> bay_of_[disk] & 1;
    };
    for (unsigned disk = 0; disk < all_disks; disk++) {
      // A spare may have the newest data of another unit, even after it was taken off the list.
      const bool is_spare = !std::ranges::count(layout.members, home_[disk]);
      if (owner_[disk] != &array || is_dead(disk) || (is_spare && !all_are_whole)) continue;
      owner_[disk] = nullptr, home_[disk] = nowhere;
    }
    // To a unit that has failed, its new spare is a disk that somebody has tried.
    for (const drive_set& disks : {layout.members, all_are_whole ? layout.spares : drive_set{}}) {
      for (const unsigned bay : disks) {
        const std::optional<unsigned> disk = disk_in(bay);
        if (!disk || is_dead(*disk)) continue;
        owner_[*disk] = &array;
        home_[*disk] = bay;
        inserted_again_.erase(*disk);
        made_spares_.erase(*disk);
      }
    }
  }
  // After a mix-up, the disk of a unit that is whole without it may serve another one.
  for (owned_array& array : arrays_) label_rebuilt_disks(array);
}

// The unit may fail again before it is whole, and only the spare at work may have its newest data.
void BadDay::label_rebuilt_disks(owned_array& array) {
  if (!trouble_with(array).empty()) return;
  if (has_whole_members(array)) array.up_to_date.clear();  // of disks that were replaced
  for (const unsigned disk : disks_in_service(array)) {
    array.up_to_date.insert(disk);
    if (home_[disk] != nowhere) continue;
    owner_[disk] = &array;
    home_[disk] = bay_of_[disk];
  }
}
