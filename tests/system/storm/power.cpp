// How lives end: clean stops, and power cuts at any moment.
#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

void StormRun::restart_cleanly() {
  load_.drain();
  note("clean restarts");
  // A stop whose flush a disk refuses is rightly not a clean one. Nor is one that finds posted data
  // which worn-out disks have refused before.
  for (unsigned number = 0; number < disk_count; number++) server.drive(number).clear_rules();
  const bool is_refused = module_ && std::ranges::any_of(units_, &unit_model::may_fail);
  // The library is unloaded, or the server shuts down and takes it along.
  if (!is_refused && dice_.one_in(2)) {
    stop();
    power_off_after_stop();
  } else {
    shut_down();
  }
  power_on();
}

void StormRun::shut_down() {
  controller->await(announce(shutdown));
  power_off_after_stop();
}

void StormRun::power_off_after_stop() {
  for (unit_model& unit : units_) {
    lose_unflushed(unit);  // the stop's own flush may be the one that fails
    unit.drained(load_.next_moment());
  }
  controller->cut_power();
}

bool StormRun::shut_down_in_rebuild(disk_array& array) {
  if (!begin_rebuild(array)) return false;
  note("clean stops in rebuilds");
  shut_down();
  power_on();
  return true;
}

// A gentle storm keeps out of the write hole: no write is under way while a RAID 5 can't bear it.
// Returns whether there may be writes.
bool StormRun::prepare_for_cut() {
  const auto exposed = [](const disk_array& array) {
    return array.level == raid_level::raid5 &&
           (!array.impaired().empty() || !array.sore_blocks.empty());
  };
  if (!gentle_ || std::ranges::none_of(arrays_, exposed)) return true;
  flush();
  return false;
}

void StormRun::cut_power() {
  const bool with_writes = prepare_for_cut();
  note("power cuts under load");
  server.kernel().cut_power_at_call(dice_.between(1, dice_.of({30, 1000, 8000})));
  load_.run(60, with_writes);
  power_off();
  power_on();
}

void StormRun::cut_power_in_rebuild(disk_array& array) {
  const auto rebuilding = [&] { return status_of(array).state == unit_state::rebuilding; };
  if (!begin_rebuild(array)) return;
  note("power cuts in rebuilds");
  // At once, or about when it ends and is saved.
  const bool with_writes = prepare_for_cut();
  if (dice_.one_in(2)) soon(10s, std::not_fn(rebuilding), dice_.of<nanoseconds>({1ms, 10ms}));
  server.kernel().cut_power_at_call(dice_.between(1, dice_.of({30, 1000, 8000})));
  load_.run(dice_.below(40), with_writes);
  power_off();
  power_on();
}

drive_set StormRun::disks_besides(unsigned number) const {
  drive_set others;
  for (unsigned other = 0; other < disk_count; other++) {
    if (other != number) others.push_back(other);
  }
  return others;
}

void StormRun::hold_saves(const drive_set& disks) {
  for (const unsigned number : disks) {
    server.drive(number).add_rule({.opcodes = ata_writes,
                                   .first = end_of_data(),
                                   .count = reserved_blocks,
                                   .action = rule_action::hold});
  }
}

bool StormRun::any_is_held(const drive_set& disks) {
  return std::ranges::any_of(disks,
                             [&](unsigned number) { return server.drive(number).held() > 0; });
}

void StormRun::release(const drive_set& disks) {
  for (const unsigned number : disks) server.drive(number).release();
}

// The power goes while some disks haven't got the save.
void StormRun::cut_save(const drive_set& late) {
  hold_saves(late);
  set_drive_flags(disk_caches_, 10ms);
  const bool in_save = soon(
      2s, [&] { return any_is_held(late); }, 10ms);
  if (dice_.one_in(late.size() + 1)) {
    release(late);
    sleep_for(1us * dice_.below(dice_.of({300, 10'000})));
  } else {
    sleep_for(50ms);
  }
  note(in_save ? "power cuts in saves" : "power cuts under load");
  power_off();
  release(late);
}

void StormRun::cut_power_in_save(const disk_array& array) {
  prepare_for_cut();
  cut_save({dice_.among(array.members)});
  power_on();
}

// A member is away for a whole life, and no life sees it go or come. It may be the only disk that
// has got the last save.
void StormRun::leave_out_for_a_life(disk_array& array) {
  const std::optional<unsigned> number = choose_victim(array);
  if (!number) return;
  prepare_for_cut();
  cut_save(disks_besides(*number));
  pull(*number);
  power_on();
  load_.run(dice_.between(1, 20));
  prepare_for_cut();
  note("power cuts under load");
  power_off();
  // A spare that was away may be none any more.
  if (array.hurt_disks.contains(*number)) plug_in_again(*number, 0s);
  power_on();
}

// The disk comes back to a configuration that calls it good, so no write that has gone past it may
// have been acknowledged.
void StormRun::cut_power_before_failure_is_saved(disk_array& array) {
  const std::optional<unsigned> number = choose_victim(array);
  if (!number) return;
  const bool with_writes = prepare_for_cut();
  load_.drain();
  const drive_set others = disks_besides(*number);
  hold_saves(others);
  pull(*number);
  sleep_for(1s);
  unit_model& unit = array.unit;
  if (with_writes) load_.write(unit, unit.rows_of({dice_.below(unit.layout.blocks), 1}));
  sleep_for(1s);
  note("power cuts before a failure is saved");
  power_off();
  release(others);
  plug_in_again(*number, 0s);
  power_on();
}

// Most of a start goes by before it touches a disk: count from its first read or write of one.
void StormRun::cut_power_in_start() {
  note("power cuts in starts");
  // Nothing is written in such a life, so a part of the module may be missing.
  if (module_ && dice_.one_in(2)) module_->offer(smallest_module);
  load();
  counts_["lives"]++;
  disk& watched = server.drive(dice_.among(dice_.among(arrays_).members));
  watched.add_rule(
      {.opcodes = dice_.one_in(2) ? ata_reads : ata_writes, .action = rule_action::hold});
  const uint64_t calls = dice_.between(1, dice_.of({100, 3000}));
  server.kernel().spawn("power", [&] {
    soon(
        5min, [&] { return watched.held() > 0 || controller->ready(); }, 50ms);
    watched.release();
    server.kernel().cut_power_at_call(calls);
  });
  controller->start();
  server.kernel().join_spawned();
  controller->cut_power();
  if (module_) module_->offer(module_mib_);
}

void StormRun::power_off() {
  controller->cut_power();
  load_.drain();
  for (unit_model& unit : units_) {
    if (module_) unit.flushes_broke_off(load_.next_moment());
    if (disks_have_caches()) unit.disk_caches_lost(load_.next_moment());
  }
  account_for_damage();
}

// Spares in the place of hurt members, which only units that exchange them have.
void StormRun::take_in_members(disk_array& array, const drive_set& members) {
  require(members.size() == array.members.size(), array.name() + " has more members, or fewer");
  for (size_t position = 0; position < members.size(); position++) {
    const unsigned former = array.members[position], member = members[position];
    if (member == former) continue;
    require(spares_are_exchanged_ && array.hurt_disks.contains(former),
            array.name() + " has exchanged a member that was given no fault");
    note("spares that became members", member);
    array.hurt_disks.insert(member);  // until it is rebuilt
    bays_[member].touched_at = now();
    bays_[member].lost_at = bays_[former].lost_at;
    bays_[member].is_new = true;
  }
  array.unit.layout.members = members;
}

// A power cut before the save of an exchange undoes it: the spare is one again. Until the save no
// write was acknowledged, so the member that returns has missed none.
std::optional<unsigned> StormRun::returned_member(const disk_array& array,
                                                  const unit_layout& layout) {
  if (!array.spares.empty() || layout.spares.empty()) return {};
  const std::optional<unsigned> position = array.position_of(layout.spares[0]);
  return position ? std::optional(layout.members[*position]) : std::nullopt;
}

// What the controller has changed by itself. False when that is nothing.
bool StormRun::follow_layouts() {
  std::vector<std::pair<const disk_array*, unsigned>> former_spares;
  const auto follow = [&](disk_array& array) {
    const std::optional<unit_layout> layout = unit(array.unit.number).layout();
    require(layout.has_value(), array.unit.name() + " is gone");
    if (layout->members == array.members && layout->spares == array.spares) return false;
    const std::optional<unsigned> returned = returned_member(array, *layout);
    take_in_members(array, layout->members);
    if (returned) {
      bays_[*returned].is_new = false;
    } else if (layout->spares != array.spares && !array.unit.may_fail) {
      // A failed unit comes back as its disks know it, also with the spare that it had then.
      require(layout->spares.size() <= array.spares.size(), array.name() + " has got a spare");
      for (const unsigned spare : array.spares) {
        if (!std::ranges::count(layout->spares, spare)) former_spares.emplace_back(&array, spare);
      }
    }
    array.unit.layout.spares = layout->spares;
    return true;
  };
  // Until nothing is new: an exchange also changes the spares of units that were asked before it.
  bool any = false;
  while (std::ranges::count_if(arrays_, follow) > 0) any = true;
  // A start that misses an idle spare chooses any free disk in its place, or does without.
  for (const auto& [array, former] : former_spares) {
    require(is_member(former) || array->hurt_disks.contains(former),
            array->name() + " has changed a spare that was given no fault");
  }
  if (any) follow_disks();
  return any;
}

// After units have got other disks. A hurt one that none has any more is replaced.
void StormRun::follow_disks() {
  for (disk_array& array : arrays_) {
    inherit_faults(array);
    note_use(array);
  }
  for (disk_array& array : arrays_) {
    for (const unsigned former : std::set(array.hurt_disks)) {
      if (array.uses(former)) continue;
      array.hurt_disks.erase(former);
      if (!is_in_use(former)) put_in_new_disk(former);
    }
  }
}

void StormRun::power_on() {
  if (module_ && module_mib_ < largest_module && dice_.one_in(8)) {
    note("larger modules");
    module_->offer(module_mib_ = largest_module);
  }
  // On the wall clock, the time-outs of these faults would take too long.
  while (server.kernel().options().clock == clock_kind::simulated) {
    if (dice_.one_in(3)) tamper_while_off(dice_.among(arrays_));
    if (!dice_.one_in(3)) break;
    cut_power_in_start();
  }
  begin_life();
  settle_in();
}

// What must hold after every start.
void StormRun::settle_in() {
  allow_more_time(time_to_take_in_a_disk);
  if (deletion_was_missed_) delete_returned_units();
  follow_layouts();
  check_states();
  // A unit that says it is whole must not have a member that missed a write.
  for (const disk_array& array : arrays_) {
    if (!array.hurt_disks.empty() && is_whole(array)) check_disks(array);
  }
  if (module_ && dice_.one_in(2)) drain_module();
  // Reading marks zones as accessed, which hides faults.
  if (dice_.one_in(3)) read_everything();
}
