// What an operator does to the units while the host uses them, disks fail and the power goes.
#include <algorithm>
#include <numeric>

#include "project_ostrel/interface.h"
#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/long_command.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t smallest_room = 256;  // blocks of each disk, for a new unit
constexpr size_t most_storm_units = 6;

command configure(uint8_t number, unit_layout layout) {
  layout.accepts_absent_drives = true;
  return management_command(BMIC_SET_CONFIG, number, buffer(configuration_buffer(layout)), true);
}

}  // namespace

// What only few units allow stands there twice.
const std::vector<StormRun::step> StormRun::operator_steps = {
    &StormRun::make_unit,
    &StormRun::lose_source_of_rebuild,
    &StormRun::delete_unit,
    &StormRun::grow_unit,
    &StormRun::change_spare,
    &StormRun::renumber_units,
    &StormRun::split_mirror,
    &StormRun::join_mirror,
    &StormRun::split_mirror,
    &StormRun::make_mistakes,
    &StormRun::keep_wrong_half,
    &StormRun::set_cache,
    &StormRun::switch_disk_caches,
    &StormRun::sleep_and_resume,
    &StormRun::shut_down_asleep,
    &StormRun::rescan,
    &StormRun::shut_down_in_rebuild,
    &StormRun::lose_serving_spare,
    &StormRun::dismiss_serving_spare,
    &StormRun::predict_failure,
    &StormRun::lose_two_in_turn,
    &StormRun::lose_too_much,
    &StormRun::lose_source_of_rebuild,
    &StormRun::lose_all_at_once,
    &StormRun::wear_out,
    &StormRun::work_beside_damage,
};

// The first that can be done now. It goes to the end of the queue.
void StormRun::take_next_of(std::vector<step>& steps) {
  disk_array& array = dice_.among(arrays_);
  follow_layouts();
  if (array.unit.may_fail && delete_unit(array)) return;
  if (dice_.one_in(4)) {
    begin_rebuild(array);
    follow_layouts();  // a spare may have taken a member's place
  }
  const auto can_be_done = [this](step next) {
    for (size_t attempt = 0; attempt < 2 * arrays_.size(); attempt++) {
      disk_array& chosen = dice_.among(arrays_);
      if (!chosen.unit.may_fail && (this->*next)(chosen)) return true;
      follow_layouts();
    }
    return false;
  };
  const auto done = std::ranges::find_if(steps, can_be_done);
  if (done != steps.end()) std::rotate(done, done + 1, steps.end());
}

// Returns in the first moments of a rebuild of this array; false when there is none.
bool StormRun::begin_rebuild(disk_array& array) {
  const std::optional<unsigned> number = choose_member(array);
  if (number && is_only_hurt_disk(*number)) {
    put_in_new_disk(*number);
  } else {
    repair_disks(array);
  }
  return catch_rebuild(array);
}

// A disk may be pulled, or the power may go, before the command is answered. Then only the
// controller can tell whether it has carried it out. Afterwards `follow` tells the models.
void StormRun::carry_out(const command& order, const std::function<bool()>& is_done,
                         const std::function<void()>& follow, const disk_array* spared,
                         const std::function<bool()>& may_be_refused) {
  disk_array& unlucky = dice_.among(arrays_);
  const bool is_spared = spared && std::ranges::any_of(unlucky.members, [=](unsigned number) {
                           return spared->uses(number);
                         });
  const std::optional<unsigned> victim =
      dice_.one_in(4) && !is_spared ? choose_victim(unlucky) : std::nullopt;
  const bool loses_power = dice_.one_in(5);
  const bool with_writes = !loses_power || prepare_for_cut();
  load_.run(dice_.below(60), with_writes);
  const bool fails_commands = victim && dice_.one_in(2);
  if (fails_commands) give_errors(*victim);
  if (with_writes && dice_.one_in(2)) {
    unit_model& busy = dice_.among(units_);
    dice_.one_in(2) ? load_.crowd(busy) : load_.flood(busy);
  }
  if (loses_power) {
    server.kernel().cut_power_at_call(dice_.between(1, dice_.of({300, 3000, 30'000})));
  }
  const pending_reply answer = controller->begin(order);
  if (victim && !fails_commands) {
    sleep_for(1us * dice_.below(dice_.of({10, 1000, 100'000})));
    pull(*victim);
  }
  load_.run(dice_.below(30), with_writes);
  const reply said = controller->await(answer);
  if (loses_power) {
    note("power cuts in an operator's command");
    power_off();
    begin_life();
  }
  require(said.good() || said.lost || victim || may_be_refused(),
          "the operator's command is refused: " + said.text());
  if (said.good() || is_done()) follow();
  load_.left_alone.clear();
  if (loses_power) settle_in();
}

// It is plugged in, has no fault, and nobody waits for it.
bool StormRun::is_fit(unsigned number) {
  return server.drive(number).plugged() && !is_hurt(number) &&
         now() >= bays_[number].taken_in_by.value_or(0s);
}

bool StormRun::is_member(unsigned number) const {
  return std::ranges::any_of(
      arrays_, [=](const disk_array& array) { return array.position_of(number).has_value(); });
}

// Those that are fit and serve no unit.
drive_set StormRun::idle_disks() {
  // A spare that was taken away when it had just stood in stays at work.
  uint32_t at_work = 0;
  for (const unit_model& each : units_) at_work |= unit(each.number).status().substitutes;
  drive_set idle;
  for (unsigned number = 0; number < disk_count; number++) {
    if (is_fit(number) && !is_in_use(number) && !(at_work >> number & 1)) idle.push_back(number);
  }
  return idle;
}

// Some gap between the units of these disks.
block_span StormRun::find_room(const drive_set& disks) {
  std::vector<block_span> areas = {{end_of_data(), 0}};
  for (const disk_array& array : arrays_) {
    const unit_layout& layout = array.unit.layout;
    const auto is_shared = [&](unsigned number) { return std::ranges::count(disks, number) > 0; };
    if (std::ranges::any_of(layout.members, is_shared)) {
      areas.push_back({layout.first_block, layout.blocks_per_drive});
    }
  }
  std::ranges::sort(areas, {}, &block_span::first);
  std::vector<block_span> gaps;
  uint64_t first = first_data_block_;
  for (const block_span& area : areas) {
    if (first + smallest_room <= area.first) gaps.push_back({first, area.first - first});
    first = std::max(first, whole_physical_blocks(area.end()));
  }
  return gaps.empty() ? block_span{} : dice_.among(gaps);
}

uint8_t StormRun::free_number() {
  drive_set numbers;
  for (uint8_t number = 0; number < most_units; number++) {
    if (std::ranges::none_of(units_, [=](const auto& unit) { return unit.number == number; })) {
      numbers.push_back(number);
    }
  }
  return static_cast<uint8_t>(dice_.among(numbers));
}

// Units may share a spare, but no member of one unit is the spare of another.
drive_set StormRun::choose_spare(const drive_set& members) {
  drive_set candidates;
  for (unsigned number = 0; number < disk_count; number++) {
    if (is_fit(number) && !is_member(number) && !std::ranges::count(members, number)) {
      candidates.push_back(number);
    }
  }
  if (candidates.empty()) return {};
  return {dice_.among(candidates)};
}

bool StormRun::make_unit(disk_array&) {
  drive_set disks = idle_disks();
  for (unsigned number = 0; number < disk_count; number++) {
    if (is_fit(number) && is_member(number)) disks.push_back(number);
  }
  std::ranges::sort(disks);
  unit_layout wanted = {.level =
                            dice_.of({raid_level::raid0, raid_level::raid1, raid_level::raid5})};
  const size_t least = wanted.level == raid_level::raid5   ? 3
                       : wanted.level == raid_level::raid1 ? 2
                                                           : 1;
  if (disks.size() < least || units_.size() >= most_storm_units) return false;
  size_t count = dice_.between(least, std::min<size_t>(disks.size(), 5));
  if (wanted.level == raid_level::raid1) count -= count % 2;
  while (disks.size() > count) disks.erase(disks.begin() + dice_.below(disks.size()));
  const block_span room = find_room(disks);
  if (!room.count) return false;

  wanted.members = disks;
  if (wanted.level != raid_level::raid0 && dice_.one_in(2)) wanted.spares = choose_spare(disks);
  wanted.strip = dice_.of<uint16_t>({8, 32, 128});
  wanted.cached = dice_.one_in(2);
  wanted.first_block = room.first;
  wanted.blocks = unit_model::data_members(wanted) *
                  dice_.between(smallest_room / 2, room.count - room.count % wanted.strip);
  const uint8_t number = free_number();
  note("units made under load", text_of(wanted));
  carry_out(
      configure(number, wanted), [=, this] { return unit(number).layout().has_value(); },
      [=, this] { take_in_unit(number); }, nullptr,
      [this] { return follow_layouts(); });  // its spare has just become a member
  return true;
}

bool StormRun::delete_unit(disk_array& array) {
  const auto stays = [&](const disk_array& each) { return &each != &array && !each.unit.may_fail; };
  if (std::ranges::none_of(arrays_, stays)) return false;
  unit_model& doomed = array.unit;
  const bool was_lost = std::exchange(doomed.may_fail, true);
  load_.left_alone.insert(&doomed);
  note("units deleted under load", doomed.name());
  // The module gives its data up first, even if the power goes before the disks know.
  doomed.module_data_lost(load_.next_moment());
  // If the power goes before all disks know, those that a lost unit had gone on without may bring
  // it back as they know it: whole, but with old data. Then it is deleted again.
  const auto is_deleted = [&] {
    return !unit(doomed.number).layout() || (was_lost && status_of(array).state == unit_state::ok);
  };
  carry_out(configure(doomed.number, {}), is_deleted, [&] { forget_unit(array); });
  // Without power it may still be there.
  if (std::ranges::count(units_, &doomed, [](const auto& unit) { return &unit; })) {
    doomed.may_fail = was_lost || !array.hurt_disks.empty();
  }
  return true;
}

// Disks that were away when a unit was deleted may bring it back at a start, and so may those that
// a power cut kept from hearing of it. It can have another number then.
void StormRun::delete_returned_units() {
  for (uint8_t number = 0; number < most_units; number++) {
    const auto is_known = [=](const unit_model& each) { return each.number == number; };
    if (std::ranges::any_of(units_, is_known)) continue;
    const std::optional<unit_layout> returned = unit(number).layout();
    if (!returned) continue;
    note("deleted units that came back", std::to_string(number));
    // The start may have rebuilt it onto an unused disk, in the place of a missing spare.
    for (const unsigned disk : returned->members) note_area(disk, *returned);
    for (const unsigned disk : returned->spares) note_area(disk, *returned);
    require(controller->run(configure(number, {})).good(), "it can't be deleted again");
  }
}

void StormRun::forget_unit(disk_array& array) {
  load_.drain();
  const std::set<unsigned> hurt_disks = array.hurt_disks;
  const unit_layout layout = array.unit.layout;
  deletion_was_missed_ |= std::ranges::any_of(
      layout.members, [this](unsigned number) { return !server.drive(number).plugged(); });
  const unit_model* const doomed = &array.unit;
  arrays_.remove_if([&](const disk_array& each) { return &each == &array; });
  units_.remove_if([&](const unit_model& each) { return &each == doomed; });
  delete_returned_units();
  // It may have made a member of the spare that it shared with others.
  for (const unsigned spare : layout.spares) {
    if (layout.exchanges_spares && is_in_use(spare)) hurt(spare);
  }
  // After a power cut, a start may have made spares of the disks that have become free.
  follow_layouts();
  for (const unsigned number : hurt_disks) {
    if (!is_in_use(number)) {
      put_in_new_disk(number);
    } else if (!is_member(number)) {
      hurt(number);  // the spare has the faults that it had as a member
    }
  }
}

bool StormRun::grow_unit(disk_array& array) {
  unit_model& grown = array.unit;
  uint64_t end = end_of_data();
  for (const disk_array& other : arrays_) {
    const bool shares = std::ranges::any_of(
        array.members, [&](unsigned number) { return other.position_of(number).has_value(); });
    const uint64_t first = other.unit.layout.first_block;
    if (shares && first > grown.layout.first_block) end = std::min(end, first);
  }
  const uint64_t room = end - grown.layout.first_block;
  const uint64_t most = (room - room % grown.layout.strip) * grown.data_members();
  if (most <= grown.layout.blocks) return false;

  unit_layout wanted = grown.layout;
  wanted.blocks = dice_.between(grown.layout.blocks + 1, most);
  note("units grown under load", text_of(wanted));
  carry_out(
      configure(grown.number, wanted),
      [&] { return unit(grown.number).layout()->blocks == wanted.blocks; },
      [&] {
        follow_layouts();
        grown.grow(*unit(grown.number).layout());
        grown.identity = identity_of(grown.number);
        find_sore_blocks(array);
        account_for_damage();
        note_use(array);
      },
      nullptr, [&] { return !array.hurt_disks.empty(); });  // one of them may be missing
  return true;
}

bool StormRun::change_spare(disk_array& array) {
  if (array.level == raid_level::raid0) return false;
  unit_model& changed = array.unit;
  unit_layout wanted = changed.layout;
  wanted.exchanges_spares = dice_.one_in(2);
  spares_are_exchanged_ |= wanted.exchanges_spares;
  // A spare at work has to stay, and no other one can help.
  const bool may_be_at_work = !array.spares.empty() && !array.hurt_disks.empty();
  const bool takes_one = array.spares.empty() || (!may_be_at_work && dice_.one_in(3));
  wanted.spares = takes_one ? choose_spare(array.members) : drive_set{};
  if (wanted.spares == array.spares) return false;
  note(wanted.spares.empty() ? "spares taken away" : "spares assigned", text_of(wanted));
  if (may_be_at_work && status_of(array).substitutes) note("attempts to take a spare away at work");
  carry_out(
      configure(changed.number, wanted),
      [&] { return unit(changed.number).layout()->spares != array.spares; },
      [&] {
        const unit_layout now = *unit(changed.number).layout();
        changed.layout.exchanges_spares = now.exchanges_spares;
        changed.layout.spares = now.spares;  // after a power cut, maybe some other one
        if (!follow_layouts()) follow_disks();
      },
      // Or the chosen one has just become a member, or has the newest data of a failed unit.
      nullptr,
      [=, this] {
        return may_be_at_work || follow_layouts() ||
               std::ranges::any_of(units_, &unit_model::may_fail);
      });
  return true;
}

// Two units change their numbers, or one takes a free one.
bool StormRun::renumber_units(disk_array&) {
  // Refused while the module holds posted data of a failed unit.
  if (module_ && std::ranges::any_of(units_, &unit_model::may_fail)) return false;
  unit_model& one = dice_.among(units_);
  const auto from = one.number, to = static_cast<uint8_t>(dice_.below(most_units));
  if (from == to) return false;
  bytes order(40);
  std::iota(order.begin(), order.begin() + 32, uint8_t{0});
  std::swap(order[from], order[to]);
  // Until the answer is there, nobody can tell which unit a number means.
  for (const unit_model& unit : units_) load_.left_alone.insert(&unit);
  note("units renumbered under load", std::to_string(from) + " and " + std::to_string(to));
  carry_out(
      management_command(BMIC_REORDER_UNITS, 0, buffer(order), true),
      [&] { return identity_of(to) == one.identity; },
      [&] {
        for (unit_model& unit : units_) {
          if (unit.number == from || unit.number == to) unit.number ^= from ^ to;
        }
      });
  return true;
}

disk_array& StormRun::take_in_half(unit_model& kept, uint8_t number) {
  load_.drain();
  unit_model& split_off = units_.emplace_back(kept);
  split_off.number = number;
  for (unit_model* each : {&kept, &split_off}) {
    each->layout = *unit(each->number).layout();
    each->identity = identity_of(each->number);
  }
  return arrays_.emplace_back(split_off);
}

// One copy of a mirror goes on as a unit of its own.
bool StormRun::split_mirror(disk_array& array) {
  if (array.level != raid_level::raid1 || units_.size() >= most_storm_units) return false;
  repair_disks(array);
  heal(array);
  if (array.is_fragile() && !rewrite_damaged_rows(array)) return false;
  unit_model& kept = array.unit;
  const uint8_t number = free_number();
  unit_layout wanted = kept.layout;
  wanted.level = raid_level::raid0;
  wanted.spares = {};
  const size_t columns = wanted.members.size() / 2;
  for (size_t column = 0; column < columns; column++) {
    if (dice_.one_in(2)) wanted.members[column] = wanted.members[column + columns];
  }
  wanted.members.resize(columns);
  load_.left_alone.insert(&kept);
  note("mirrors split under load", kept.name() + ", to unit " + std::to_string(number));
  carry_out(
      management_command(BMIC_SPLIT_RESYNC, kept.number,
                         buffer(mirror_request(wanted, split, number)), true),
      [=, this] { return unit(number).layout().has_value(); }, [&] { take_in_half(kept, number); },
      &array);  // afterwards neither half could bear the loss of a disk
  load_.run(dice_.below(60));
  if (!array.unit.may_fail && !dice_.one_in(5)) join_mirror(array);
  return true;
}

// What would cost a unit its data or its spare, and is refused.
bool StormRun::make_mistakes(disk_array& array) {
  // While disks fail, a spare may become a member and be replaced by it.
  heal_everything();
  const unit_layout& layout = array.unit.layout;
  const unsigned member = dice_.among(array.members);
  const auto order = [](management_code code, uint8_t number, const bytes& data) {
    return management_command(code, number, buffer(data), true);
  };
  bytes numbers(40);
  std::iota(numbers.begin(), numbers.begin() + 32, uint8_t{0});
  numbers[free_number()] = array.unit.number;
  std::vector<std::pair<const char*, command>> mistakes = {
      {"members cleared by mistake",
       order(BMIC_CLEAR_CONFIG, 0, with(bytes(8), {{0, 4, 3}, {4, 4, member}}))},
      {"units made in the place of others",
       configure(free_number(),
                 {.members = {member}, .blocks = 1, .first_block = layout.first_block})},
      {"numbers given twice", order(BMIC_REORDER_UNITS, 0, numbers)},
      {"mirrors neither split nor joined",
       order(BMIC_SPLIT_RESYNC, array.unit.number, mirror_request(layout, 0, free_number()))}};
  if (array.level == raid_level::raid1 && array.members.size() > 2) {
    unit_layout wanted = layout;
    wanted.level = raid_level::raid0;
    wanted.spares = {};
    const size_t columns = layout.members.size() / 2;
    wanted.members.resize(columns);
    wanted.members[1] = layout.members[columns];
    mistakes.push_back(
        {"both copies of a column kept", order(BMIC_SPLIT_RESYNC, array.unit.number,
                                               mirror_request(wanted, split, free_number()))});
  }
  const auto has_spare = [](const disk_array& each) { return !each.spares.empty(); };
  if (const auto other = std::ranges::find_if(arrays_, has_spare); other != arrays_.end()) {
    mistakes.push_back({"units made on idle spares",
                        configure(free_number(), {.members = other->spares, .blocks = 1})});
  }
  for (const disk_array& other : arrays_) {
    if (other.level == raid_level::raid0 || other.uses(member)) continue;
    unit_layout wanted = other.unit.layout;
    wanted.spares = {member};
    mistakes.push_back({"members assigned as spares", configure(other.unit.number, wanted)});
  }
  for (const auto& [what, mistake] : mistakes) {
    note(what, text_of(layout));
    load_.run(dice_.below(30));
    const pending_reply answer = controller->begin(mistake);
    load_.run(dice_.below(30));
    require(!controller->await(answer).good(), "a mistake is carried out");
  }
  return true;
}

// While a disk of a mirror is rebuilt, the other one is split off.
bool StormRun::keep_wrong_half(disk_array& array) {
  if (units_.size() >= most_storm_units || !begin_rebuild(array)) return false;
  const uint32_t rebuilding = status_of(array).rebuilding;
  const auto wrong = std::ranges::find_if(
      array.members, [=](unsigned number) { return rebuilding >> number & 1; });
  if (wrong == array.members.end()) return false;
  unit_model& kept = array.unit;
  const uint8_t number = free_number();
  unit_layout wanted = kept.layout;
  wanted.level = raid_level::raid0;
  const size_t columns = wanted.members.size() / 2;
  wanted.members[(wrong - array.members.begin()) % columns] = *wrong;
  wanted.members.resize(columns);
  wanted.spares = {};
  note("mirrors split in a rebuild", kept.name());
  load_.run(dice_.below(10));
  load_.left_alone.insert(&kept);
  const reply said = controller->run(management_command(
      BMIC_SPLIT_RESYNC, kept.number, buffer(mirror_request(wanted, split, number)), true));
  load_.left_alone.clear();
  if (!said.good()) return true;
  // The rebuild has just ended, or a spare stands in for the disk and goes on doing so. But neither
  // half has a second copy any more.
  disk_array& half = take_in_half(kept, number);
  half.hurt_disks = array.hurt_disks;
  kept.may_fail = half.unit.may_fail = true;
  for (disk_array* each : {&array, &half}) {
    each->spares_left_at_work = status_of(*each).substitutes;
  }
  return true;
}

// A unit gives up its data, and its disks become the second copy of another one.
bool StormRun::join_mirror(disk_array& array) {
  const unit_layout& kept = array.unit.layout;
  const auto fits = [&](const disk_array& other) {
    const unit_layout& layout = other.unit.layout;
    return layout.level == raid_level::raid0 && layout.first_block == kept.first_block &&
           layout.blocks == kept.blocks && layout.strip == kept.strip &&
           layout.members.size() == kept.members.size() && other.hurt_disks.empty() &&
           !other.unit.may_fail &&
           std::ranges::none_of(kept.members, [&](unsigned number) { return other.uses(number); });
  };
  const auto other = std::ranges::find_if(arrays_, fits);
  if (kept.level != raid_level::raid0 || !array.hurt_disks.empty() || other == arrays_.end()) {
    return false;
  }
  unit_layout wanted = kept;
  wanted.level = raid_level::raid1;
  const drive_set added = other->members;
  wanted.members.insert(wanted.members.end(), added.begin(), added.end());
  const bool takes_number = dice_.one_in(2);
  const uint8_t from = array.unit.number, to = other->unit.number;
  const auto flags = static_cast<uint8_t>(join | (takes_number ? take_number : 0) |
                                          (dice_.one_in(2) ? take_identity : 0));
  load_.left_alone = {&array.unit, &other->unit};
  note("mirrors joined under load",
       array.unit.name() + (takes_number ? " under the number of " : " with the disks of ") +
           other->unit.name());
  carry_out(
      management_command(BMIC_SPLIT_RESYNC, from, buffer(mirror_request(wanted, flags, to)), true),
      [=, this] { return !unit(takes_number ? from : to).layout(); },
      [&] {
        unit_model& joined = array.unit;
        if (takes_number) joined.number = to;
        joined.layout = *unit(joined.number).layout();
        joined.identity = identity_of(joined.number);
        forget_unit(*other);
        // They are rebuilt now.
        array.hurt_disks.insert(added.begin(), added.end());
        for (const unsigned number : added) bays_[number].touched_at = now();
      });
  return true;
}

// Units without a cache must be left out, and a setting that names no other is refused.
bool StormRun::set_cache(disk_array&) {
  constexpr size_t unit_map = 32;
  bytes request = with(bytes(40), {{9, 1, unit_map}, {20, 1, 64}, {24, 1, 32}});
  if (dice_.one_in(3)) request[8] = 1;  // disables it
  for (const unit_model& unit : units_) {
    if (unit.layout.cached && !dice_.one_in(4)) continue;
    request[unit_map + unit.number / 8] |= 1 << unit.number % 8;
  }
  note("cache settings under load");
  load_.run(dice_.below(60));
  const pending_reply answer =
      controller->begin(management_command(BMIC_SET_CACHE, 0, buffer(request), true));
  load_.run(dice_.below(60));
  controller->await(answer);
  return true;
}

bool StormRun::switch_disk_caches(disk_array&) {
  note("disk caches switched", disk_caches_ ? "off" : "on");
  load_.run(dice_.below(60));
  const bool wanted = !disk_caches_;
  set_drive_flags(wanted);
  if (!wanted) flush();  // until then, a cache may have what was written before
  disk_caches_ = wanted;
  return true;
}

void StormRun::fall_asleep_under_load(disk_array& array) {
  if (!disk_caches_ && !dice_.one_in(3)) switch_disk_caches(array);  // they lose what they hold
  note("sleeps under load");
  load_.run(dice_.between(1, 100));
  if (const auto victim = !dice_.one_in(3) ? choose_victim(array) : std::nullopt) {
    note("flushes refused before a sleep", *victim);
    server.drive(*victim).add_rule({.opcodes = {ata_flush_cache}, .times = always});
  }
  for (unit_model& unit : units_) load_.crowd(unit);
  fall_asleep();
  sleep_for(dice_.of<nanoseconds>({1ms, 1s, 10s}));
}

// A machine that was to hibernate shuts down.
bool StormRun::shut_down_asleep(disk_array& array) {
  fall_asleep_under_load(array);
  note("shutdowns out of a sleep");
  load_.drain();
  shut_down();
  power_on();
  return true;
}

// As hosts order them: the display goes off before the machine sleeps, a second driver announces
// the sleep once more, or a sleep is called off.
bool StormRun::sleep_and_resume(disk_array& array) {
  fall_asleep_under_load(array);
  if (dice_.one_in(2)) {
    note("commands during a sleep");
    load_.drain();  // the load may keep to one command at a time
    load_.write(array.unit, {dice_.below(array.unit.layout.blocks), 1});
    sleep_for(dice_.of<nanoseconds>({1ms, 1min, 5min}));
  }
  if (dice_.one_in(2)) controller->await(announce(sleep));
  wake_up();
  return true;
}

// A disk that can't flush stays a member of all its units if one of them would fail without it. So
// the others, too, may lose what it has in its cache, and the answer says so.
void StormRun::fall_asleep() {
  if (controller->await(announce(dice_.of({sleep, hibernate, display_off}))).good()) return;
  for (unsigned number = 0; number < disk_count; number++) {
    const auto needs_it = [=](const disk_array& array) {
      return array.unit.may_fail && array.uses(number);
    };
    if (!disks_have_caches() || !is_hurt(number) || std::ranges::none_of(arrays_, needs_it)) {
      continue;
    }
    for (const disk_array& array : arrays_) {
      if (array.uses(number)) array.unit.disk_caches_lost(load_.next_moment());
    }
  }
}

void StormRun::wake_up() {
  const bool lost_power = !dice_.one_in(4);
  if (lost_power) {
    const nanoseconds firmware_waits = dice_.of<nanoseconds>({0s, 0s, 1s, 10s});
    for (const auto& adapter : server.ahci()) adapter->power_cycle(firmware_waits);
    server.logic().power_cycle();
  }
  resume();
  allow_more_time(time_to_take_in_a_disk + longest_start);
  load_.run(dice_.between(1, 60));
}

bool StormRun::rescan(disk_array& array) {
  const std::optional<unsigned> victim = dice_.one_in(2) ? choose_victim(array) : std::nullopt;
  note("rescans under load");
  controller->run(hold_hot_plug_events());
  load_.run(dice_.below(60));
  if (victim) plug_in_again(*victim, dice_.of<nanoseconds>({1ms, 1s, 5s}));
  load_.run(dice_.below(60));
  const pending_reply answer = controller->begin(release_hot_plug_events());
  load_.run(dice_.below(60));
  require(controller->await(answer).good(), "hot-plug events stay held back");
  return true;
}

// The operator and his tools have the controller do much at once, while disks can't read some
// blocks. Each of these commands ends, however long the erase takes.
bool StormRun::work_beside_damage(disk_array& array) {
  const uint8_t number = array.unit.number;
  const command verify = {.lun = unit_lun(number), .cdb = {0x2F, 0, 0, 0, 0, 0, 0, 1, 0, 0}};
  std::vector<pending_reply> answers;
  std::optional<unsigned> erased;
  if (const drive_set idle = idle_disks(); !idle.empty()) erased = idle.back();
  if (erased) {
    note("disks erased", *erased);
    server.drive(*erased).add_rule({.opcodes = {ata_erase}, .action = rule_action::hold});
    answers.push_back(controller->begin(erase_disk(static_cast<uint8_t>(*erased))));
  }
  make_blocks_unreadable(array);
  note("tools at work beside bad blocks", array.unit.name());
  for (auto count = dice_.between(2, 6); count > 0; count--) {
    answers.push_back(
        controller->begin(dice_.of({verify, verify, reset_unit(number), scan_for_devices()})));
    load_.run(dice_.below(30));
  }
  if (erased) {
    sleep_for(dice_.of<nanoseconds>({1ms, 5s, 100s}));
    server.drive(*erased).release();
  }
  for (const pending_reply& each : answers) {
    require(!controller->await(each).lost, "a tool's command is lost");
  }
  return true;
}

// Returns the spare that stands in for a lost member, and has its data or gets it just now.
std::optional<unsigned> StormRun::put_spare_to_work(disk_array& array) {
  if (array.level == raid_level::raid0) return {};
  if (array.spares.empty() && !change_spare(array)) return {};
  heal_everything();
  if (array.spares.empty() || !array.hurt_disks.empty()) return {};
  const unsigned member = dice_.among(array.members), spare = array.spares[0];
  if (!is_only_hurt_disk(member) || !all_can_lose(member)) return {};
  if (gentle_ && !mend_units_on(member)) return {};
  hurt(member);
  pull(member);
  watch_failure(array, member);
  if (dice_.one_in(2)) {
    soon(1min, [&] { return status_of(array).rebuilding == 0; });
  }
  return spare;
}

bool StormRun::dismiss_serving_spare(disk_array& array) {
  if (!put_spare_to_work(array)) return false;
  // The spare may have become the member, also by a neighbour's exchange. Only a unit that
  // exchanges spares itself is still known by its old members.
  if (!array.unit.layout.exchanges_spares) follow_layouts();
  return change_spare(array);
}

bool StormRun::lose_serving_spare(disk_array& array) {
  const std::optional<unsigned> spare = put_spare_to_work(array);
  if (!spare) return false;
  note("serving spares pulled", *spare);
  hurt(*spare);
  load_.run(dice_.between(10, 100));
  pull_under_load(array, *spare);
  load_.run(dice_.below(100));
  return true;
}

// The next member fails soon after one was replaced, and shows what the rebuild has left behind.
bool StormRun::lose_two_in_turn(disk_array& array) {
  if (array.level == raid_level::raid0 || !begin_rebuild(array)) return false;
  follow_layouts();  // a spare may have taken a member's place
  if (dice_.one_in(2)) dice_.one_in(2) ? change_spare(array) : grow_unit(array);
  heal(array);
  load_.write_into_every_zone(array.unit);
  const std::optional<unsigned> next = choose_victim(array);
  if (!next) return true;
  note("members lost after a rebuild", *next);
  pull_under_load(array, *next);
  load_.read_everything(array.unit);
  return true;
}

// The disk tells so at the next start, and a spare may take its place while it still works.
bool StormRun::predict_failure(disk_array& array) {
  const std::optional<unsigned> number = choose_victim(array);
  if (!number || !server.drive(*number).plugged()) return false;
  note("predicted failures", *number);
  spares_for_ailing_ = true;
  set_drive_flags(disk_caches_);
  server.drive(*number).set_health({.failing = true});
  bays_[*number].is_ailing = true;
  bays_[*number].lost_at = 0;
  restart_cleanly();
  return true;
}

bool StormRun::lose_too_much(disk_array& array) {
  return lose_needed_member(array, "members lost beyond the redundancy");
}

bool StormRun::lose_source_of_rebuild(disk_array& array) {
  return has_unit_beside(array) && begin_rebuild(array) &&
         lose_needed_member(array, "sources lost in a rebuild");
}

// The unit may fail. But what it still answers is right.
bool StormRun::lose_needed_member(disk_array& array, const std::string& what) {
  drive_set members = array.members;
  std::erase_if(members, [&](unsigned number) { return array.can_lose(number); });
  if (members.empty()) return false;
  const unsigned number = dice_.among(members);
  const auto is_spared = [&](const disk_array& each) {
    return !each.unit.may_fail && each.can_lose(number);
  };
  if (std::ranges::none_of(arrays_, is_spared)) return false;
  // Such a disk would stay in the unit that now needs it, and reads would find old blocks.
  if (std::ranges::any_of(bays_, &bay_record::loses_blocks)) return false;

  note(what, number);
  for (disk_array& each : arrays_) {
    if (!each.can_lose(number)) each.unit.may_fail = true;
  }
  hurt(number);
  load_.run(dice_.between(10, 100));
  pull_under_load(array, number);
  load_.run(dice_.below(100));
  load_.read_everything(array.unit);
  return true;
}

// Some other unit has none of its disks.
bool StormRun::has_unit_beside(const disk_array& array) const {
  const auto shares_none = [&](const disk_array& each) {
    return !each.unit.may_fail && std::ranges::none_of(array.members, [&](unsigned number) {
      return each.position_of(number).has_value();
    });
  };
  return std::ranges::any_of(arrays_, shares_none);
}

// As when a shelf loses its power. The disks come back together, with all that was acknowledged.
bool StormRun::lose_all_at_once(disk_array& array) {
  if (!has_unit_beside(array)) return false;
  const drive_set members = array.members;
  note("outages of all disks of a unit", array.name());
  for (const unsigned number : members) {
    for (disk_array& each : arrays_) {
      if (!each.can_lose(number)) each.unit.may_fail = true;
    }
    hurt(number);
  }
  load_.crowd(array.unit);
  sleep_for(1us * dice_.below(dice_.of({10, 1000, 10'000})));
  for (const unsigned number : members) unplug(number);
  load_.run(dice_.below(60));
  sleep_for(dice_.of<nanoseconds>({1ms, 1s, 10s}));
  power_off();
  for (const unsigned number : members) plug_in_again(number, 0s);
  power_on();
  load_.read_everything(array.unit);
  return true;
}
