// What an operator does after the faults, and how long the units may take to heal.
#include <gmock/gmock.h>

#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

// Afterwards the disks have everything that was acknowledged.
void StormRun::drain_module() {
  load_.drain();
  if (!module_) return;
  load_.flush_controller();
  load_.drain();
}

void StormRun::flush() {
  drain_module();
  for (unit_model& unit : units_) load_.synchronize(unit);
  load_.drain();
}

// Whole rows are written anew, so that none is suspect and no block unreadable. False when that
// didn't help.
bool StormRun::rewrite_damaged_rows(disk_array& array) {
  unit_model& unit = array.unit;
  for (const block_span row : unit.suspect_rows()) load_.write(unit, row);
  for (const auto& [offset, positions] : array.sore_blocks) {
    const block_span row = unit.row_at(offset);
    if (row.first < unit.layout.blocks) load_.write(unit, row);
  }
  flush();
  std::erase_if(array.sore_blocks, [&](const auto& sore) {
    return std::ranges::all_of(array.members, [&](unsigned number) {
      return server.drive(number).readable(block{unit.layout.first_block + sore.first});
    });
  });
  return !array.is_fragile();
}

// Afterwards no unit loses a block with this disk. False when that can't be had now.
bool StormRun::mend_units_on(unsigned number) {
  return std::ranges::all_of(arrays_, [&](disk_array& array) {
    if (array.unit.may_fail || !array.position_of(number) || !array.is_fragile()) return true;
    return controller->running() && rewrite_damaged_rows(array);
  });
}

void StormRun::end_faults(unsigned number) {
  disk& disk = server.drive(number);
  disk.clear_rules();
  bays_[number].loses_blocks = false;
  disk.take_transfer_fault();
  if (disk.hangs()) allow_more_time(longest_command);
  disk.wake();
  const std::optional<uint64_t> before = std::exchange(bays_[number].rules_before_errors, {});
  if (before && disk.rules_applied() > *before) counts_["errors met"]++;
}

// Every bay gets a disk that works.
void StormRun::repair_disks(disk_array& array) {
  for (const unsigned number : array.hurt_disks) {
    // Once it is plugged in again it has some time to become a good one.
    if (!bays_[number].taken_in_by) check_light(array, number);
    end_faults(number);
    const bool has_failed = status_of(array).failed >> number & 1;
    if (server.drive(number).plugged() && !has_failed && !bays_[number].is_ailing) continue;
    const std::optional<nanoseconds> deadline = bays_[number].taken_in_by;
    if (!deadline) {
      change_disk(array, number);
    } else if (now() > *deadline) {
      const std::string name = "D00" + std::to_string(number);
      const std::string log = controller->log();
      // After a sleep the stack tries failed disks once more. One that is plugged in again just
      // then may start too slowly for that, and isn't looked at any more.
      const bool was_too_slow =
          log.find("FAILED: " + name + " spin up", bays_[number].log_before) != std::string::npos;
      const bool is_kept = testing::Value(
          log, testing::ContainsRegex(name + "[^\n]* may have data that no other disk has"));
      require(was_too_slow || is_kept, "disk " + std::to_string(number) + " isn't taken in");
      plug_in_again(number, 0s);  // as the log says
    }
  }
}

// A start that finds a new disk in the place of a member that it knows as good, while another one
// has failed, takes that for the operator's mistake and waits for him. So with other disks hurt, a
// member is replaced only when its failure is on the disks, which an acknowledged write proves.
void StormRun::change_disk(disk_array& array, unsigned number) {
  const bool alone = is_only_hurt_disk(number);
  const auto known_as_failed = [&] { return (status_of(array).failed >> number & 1) != 0; };
  if (bays_[number].is_ailing) {  // and stays so
    if (!known_as_failed()) pull(number);
    soon(time_to_notice_a_loss(), known_as_failed);
  } else if (dice_.one_in(2) || (!alone && !known_as_failed())) {
    return plug_in_again(number, server.drive(number).plugged() ? 2s : 0s);
  }
  if (!alone) {
    load_.write(array.unit, {0, 1});
    load_.drain();
  }
  put_in_new_disk(number);
}

void StormRun::plug_in_again(unsigned number, nanoseconds later) {
  note("disks plugged in again", number);
  unplug(number);
  end_faults(number);
  server.drive(number).plug(std::max<nanoseconds>(later, 4s));  // a shorter break is a bad contact
  if (!bays_[number].is_ailing) expect_to_be_taken_in(number);
}

void StormRun::put_in_new_disk(unsigned number) {
  note("disks replaced", number);
  disk& disk = server.drive(number);
  end_faults(number);
  disk.replace();
  scribble_on(number);
  bays_[number].is_new = true;
  bays_[number].is_ailing = false;
  expect_to_be_taken_in(number);
}

void StormRun::expect_to_be_taken_in(unsigned number) {
  for (unsigned other = 0; other < disk_count; other++) {
    if (server.drive(other).hangs()) allow_more_time(longest_command);
  }
  bays_[number].touched_at = now();
  bays_[number].log_before = controller ? controller->log().size() : 0;
  bays_[number].taken_in_by.reset();
  bays_[number].taken_in_by =
      std::max(all_are_taken_in_by() + time_to_take_in_a_disk, held_up_until_);
}

// The stack takes in one after the other.
nanoseconds StormRun::all_are_taken_in_by() const {
  nanoseconds last = now();
  for (const bay_record& bay : bays_) last = std::max(last, bay.taken_in_by.value_or(0s));
  return last;
}

// A disk that hangs holds everything up until its time runs out, and a start begins anew.
void StormRun::allow_more_time(nanoseconds time) {
  held_up_until_ = std::max(held_up_until_, now() + time);
  for (bay_record& bay : bays_) {
    if (bay.taken_in_by) bay.taken_in_by = std::max(*bay.taken_in_by, held_up_until_);
  }
}

// Returns in the first moments of a rebuild, which may be over in a few milliseconds. False when
// none comes.
bool StormRun::catch_rebuild(const disk_array& array) {
  if (array.impaired().empty()) return false;
  load_.drain();
  uint64_t seen = 0;
  const auto has_begun = [&] {
    uint64_t writes = 0;
    for (unsigned number = 0; number < disk_count; number++) {
      for (const uint8_t opcode : ata_writes) writes += server.drive(number).received(opcode);
    }
    return std::exchange(seen, writes) != writes &&
           status_of(array).state == unit_state::rebuilding;
  };
  return soon(time_to_take_in_a_disk, has_begun, 2ms);
}

// In bursts, because at the default priority a rebuild goes on only while the host rests.
void StormRun::load_during_rebuild(const disk_array& array) {
  const nanoseconds rest = dice_.of<nanoseconds>({0ms, 5ms, 300ms});
  load_.enter_another_zone();
  for (auto bursts = dice_.between(1, 20); bursts > 0; bursts--) {
    if (status_of(array).state != unit_state::rebuilding) return;
    constexpr unsigned commands = 10;
    counts_["commands during rebuilds"] += commands;
    load_.run(commands);
    // The rebuild may have passed over the unused ones.
    if (dice_.one_in(20)) load_.write_into_every_zone(array.unit);
    sleep_for(rest * dice_.below(100) / 50);
  }
}

// For some seconds a disk that has arrived answers commands, and holds nothing that may be read.
void StormRun::load_while_disks_settle() {
  for (nanoseconds time = 0s; time < 12s; time += 500ms) {
    load_.run(3);
    sleep_for(500ms);
  }
}

// The stack leaves a disk as it is that may have the last data of a failed unit, so the others on
// this disk heal only without that unit.
bool StormRun::holds_up_others(const disk_array& lost) const {
  return lost.unit.may_fail && std::ranges::any_of(arrays_, [&](const disk_array& other) {
           return !other.unit.may_fail &&
                  std::ranges::any_of(other.hurt_disks,
                                      [&](unsigned number) { return lost.uses(number); });
         });
}

void StormRun::delete_units(const std::function<bool(const disk_array&)>& are_doomed) {
  while (true) {
    const auto doomed = std::ranges::find_if(arrays_, are_doomed);
    if (doomed == arrays_.end() || !delete_unit(*doomed)) return;
  }
}

void StormRun::heal_everything() {
  delete_units([](const disk_array& array) { return array.unit.may_fail; });
  for (disk_array& array : arrays_) repair_disks(array);
  for (disk_array& array : arrays_) heal(array);
}

void StormRun::heal(disk_array& array) {
  if (array.hurt_disks.empty()) return;
  delete_units([this](const disk_array& each) { return holds_up_others(each); });
  if (dice_.one_in(5)) load_while_disks_settle();
  if (!dice_.one_in(4) && catch_rebuild(array)) load_during_rebuild(array);
  const std::set<unsigned> hurt = array.hurt_disks;
  for (disk_array& each : arrays_) {
    const auto shares = [&](unsigned number) { return hurt.contains(number); };
    if (std::ranges::any_of(each.hurt_disks, shares)) finish_healing(each);
  }
}

void StormRun::finish_healing(disk_array& array) {
  if (array.unit.may_fail) return;
  do {
    wait_until_whole(array);
    drain_module();
    // Else it would be failed with the next read of such a block.
    for (const unsigned number : array.hurt_disks) {
      if (tries_for_too_long(number)) mend_units_on(number);
    }
  } while (!is_whole(array) || follow_layouts());  // the answer may have taken long

  // A new member of a RAID 5 has been computed from the others, so the rows add up again. But what
  // a spare has copied from an ailing member is as it was, also in rows that didn't add up.
  for (const unsigned position : array.impaired()) {
    const bay_record& bay = bays_[array.members[position]];
    if (bay.is_new) array.made_consistent(bay.lost_at);
  }
  check_disks(array);
  for (const unsigned number : array.members) check_light(array, number);
  array.hurt_disks.clear();
  note("arrays healed", array.name());
}

// Under load at first; then without, because at the default priority a rebuild may starve.
void StormRun::wait_until_whole(disk_array& array) {
  constexpr nanoseconds time_to_plug_in = 3s;
  constexpr nanoseconds time_to_be_trusted = 5s;
  nanoseconds whole_since = now();
  uint64_t rounds_with_load = dice_.below(20);
  const auto has_stayed_whole = [&] {
    check_states();
    // A repair may take longer than the unit has to stay whole, which it may be only at its end.
    const bool was_whole = is_whole(array);
    repair_disks(array);
    if (rounds_with_load > 0 && dice_.one_in(4)) {
      rounds_with_load--;
      load_.run(10);
    }
    if (!was_whole || !is_whole(array)) whole_since = now();
    for (const unsigned number : array.hurt_disks) {
      whole_since = std::max(whole_since, bays_[number].touched_at + time_to_plug_in);
    }
    return now() - whole_since >= time_to_be_trusted;
  };
  // The units are rebuilt one after the other, and each lost row may take the stack a minute.
  nanoseconds limit = 10min;
  for (const disk_array& each : arrays_) limit += 1min * each.lost_rows();
  if (soon(limit, has_stayed_whole, 250ms)) return;
  const unit_status status = status_of(array);
  throw broken_promise{array.name() + " doesn't heal: it is " + name_of(status.state) +
                       ", failed " + std::to_string(status.failed) + ", rebuilding " +
                       std::to_string(status.rebuilding) + ", substitutes " +
                       std::to_string(status.substitutes)};
}

// The host writes a row whose redundancy the scan has computed and not yet stored.
void StormRun::write_into_initialisation(const disk_array& array) {
  unit_model& unit = array.unit;
  const block_span row = unit.rows_of({dice_.below(unit.layout.blocks), 1});
  const uint64_t offset = row.first / unit.row_blocks() * unit.layout.strip;
  for (const unsigned number : array.members) {
    server.drive(number).add_rule({.opcodes = ata_writes,
                                   .first = unit.layout.first_block + offset,
                                   .count = 1,
                                   .action = rule_action::hold});
  }
  soon(
      20min, [&] { return any_is_held(array.members) || scan_report_of(unit).initialised; }, 250ms);
  if (any_is_held(array.members)) {
    note("writes into an initialisation", unit.name());
    load_.write(unit, row);
    sleep_for(100ms);
  }
  release(array.members);
  load_.drain();
}

// Two passes, because the first may have begun before. Arrays with hurt disks aren't waited for.
void StormRun::scan(uint32_t passes) {
  for (unit_model& unit : units_) load_.write(unit, {0, 1});  // none is scanned before a write
  load_.drain();
  note("scans");
  const moment began = load_.next_moment();
  controller->cli("set continuous_scan 1");
  std::map<uint8_t, uint32_t> before;  // by unit number
  for (const unit_model& unit : units_) before[unit.number] = scan_report_of(unit).passes;
  std::vector<disk_array*> scanned;
  for (disk_array& array : arrays_) {
    if (array.level == raid_level::raid0 || !array.hurt_disks.empty() || array.unit.may_fail)
      continue;
    // A first pass over a lost row doesn't count, and the next one follows only after a rest.
    if (array.lost_rows() > 0 && !rewrite_damaged_rows(array)) continue;
    scanned.push_back(&array);
  }
  if (!scanned.empty()) write_into_initialisation(*dice_.among(scanned));
  for (const disk_array* array : scanned) {
    const unit_model& unit = array->unit;
    const auto done = [&] { return scan_report_of(unit).passes >= before[unit.number] + passes; };
    // One under way may have met a row that was still lost, and rests for three times its length.
    require(soon(1h, done, 250ms), unit.name() + " isn't scanned");
  }
  controller->cli("set continuous_scan 0");
  flush();
  for (disk_array* array : scanned) array->made_consistent(began);
}
