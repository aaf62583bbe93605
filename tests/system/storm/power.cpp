// How lives end: clean stops, and power cuts at any moment.
#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

void StormRun::restart_cleanly() {
  load_.drain();
  note("clean restarts");
  // A stop whose flush a disk refuses is rightly not a clean one.
  for (unsigned number = 0; number < disk_count; number++) server.drive(number).clear_rules();
  // The library is unloaded, or the server shuts down and takes it along.
  constexpr uint8_t shutdown = 4;
  if (dice_.one_in(2)) {
    stop();
  } else {
    controller->write_management(BMIC_FLUSH_CACHE, {0, shutdown, 0, 0});
  }
  for (unit_model& unit : units_) unit.drained(load_.next_moment());
  controller->cut_power();
  power_on();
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
  if (!catch_rebuild(array)) return;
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
                                   .first = data_blocks,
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
}

void StormRun::power_off() {
  controller->cut_power();
  load_.drain();
  for (unit_model& unit : units_) {
    if (module_) unit.flushes_broke_off(load_.next_moment());
    if (disk_caches_) unit.disk_caches_lost(load_.next_moment());
  }
  account_for_damage();
}

// Spares have become members, and hurt members spares.
void StormRun::follow_exchange(disk_array& array, const unit_layout& layout) {
  const drive_set before = array.members;
  // Where one unit exchanges its spare, all that share the spare follow.
  require(spares_are_exchanged_ && layout.members.size() == before.size(),
          array.name() + " has other members");
  for (size_t position = 0; position < before.size(); position++) {
    const unsigned former = before[position], member = layout.members[position];
    if (member == former) continue;
    require(array.hurt_disks.contains(former),
            array.name() + " has exchanged a member that was given no fault");
    note("spares that became members", member);
    array.hurt_disks.insert(member);  // until it is rebuilt
    bays_[member].touched_at = now();
    bays_[member].lost_at = bays_[former].lost_at;
    bays_[member].is_new = true;
  }
  array.unit.layout.members = layout.members;
  array.unit.layout.spares = layout.spares;
  note_use(array);
  // Units that shared the spare get the hurt disk in its place.
  for (disk_array& other : arrays_) {
    inherit_faults(other);
    if (std::ranges::none_of(other.spares, [&](unsigned spare) { return is_member(spare); }))
      continue;
    other.unit.layout.spares = unit(other.unit.number).layout()->spares;
    inherit_faults(other);
    note_use(other);
  }
  // A start may have chosen another spare since.
  for (const unsigned former : before) put_aside(array, former);
}

// A hurt disk that no unit has any more.
void StormRun::put_aside(disk_array& array, unsigned former) {
  if (array.uses(former)) return;
  array.hurt_disks.erase(former);
  if (is_in_use(former)) return;
  end_faults(former);
  server.drive(former).unplug();
}

// False when there were none.
bool StormRun::follow_exchanges() {
  bool any = false;
  for (disk_array& array : arrays_) {
    const std::optional<unit_layout> layout = unit(array.unit.number).layout();
    require(layout.has_value(), array.unit.name() + " is gone");
    if (layout->members == array.members) continue;
    follow_exchange(array, *layout);
    any = true;
  }
  return any;
}

// A start that misses an idle spare chooses any free disk in its place, or does without.
void StormRun::follow_spare(disk_array& array) {
  const std::optional<unit_layout> layout = unit(array.unit.number).layout();
  // The exchange of one unit changes the spares of others.
  if (layout->spares == array.spares || follow_exchanges()) return;
  require(!array.spares.empty() && array.hurt_disks.contains(array.spares[0]),
          array.name() + " has changed a spare that was given no fault");
  note("spares chosen anew", array.name());
  const unsigned former = array.spares[0];
  array.unit.layout.spares = layout->spares;
  inherit_faults(array);
  note_use(array);
  put_aside(array, former);
}

void StormRun::follow_spares() {
  follow_exchanges();
  for (disk_array& array : arrays_) follow_spare(array);
}

void StormRun::power_on() {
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
  delete_returned_units();
  follow_spares();
  check_states();
  // A unit that says it is whole must not have a member that missed a write.
  for (const disk_array& array : arrays_) {
    if (!array.hurt_disks.empty() && is_whole(array)) check_disks(array);
  }
  if (module_ && dice_.one_in(2)) drain_module();
  // Reading marks zones as accessed, which hides faults.
  if (dice_.one_in(3)) read_everything();
}
