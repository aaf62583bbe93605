// What the storm does to the disks.
#include <algorithm>

#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

void StormRun::strike() {
  disk_array& any = dice_.among(arrays_);
  // There are few faults that a unit without redundancy can be given.
  disk_array& array = any.level == raid_level::raid0 ? dice_.among(arrays_) : any;
  if (array.unit.may_fail) {
    delete_unit(array);
    return;
  }
  const uint64_t chance = dice_.below(100);
  if (chance < 16) return make_blocks_unreadable(array);
  if (chance < 44) return impair(array);
  if (chance < 48) return leave_out_for_a_life(array);
  if (chance < 64) {
    if (dice_.one_in(2)) return cut_power_in_rebuild(array);
    repair_disks(array);
    return heal(array);
  }
  if (chance < 66) return scan(2);
  if (chance < 73) return restart_cleanly();
  if (chance < 81) return cut_power_in_save(array);
  if (chance < 89) return cut_power_before_failure_is_saved(array);
  cut_power();
}

void StormRun::account_for_damage() {
  for (disk_array& array : arrays_) {
    counts_["blocks in the write hole"] += array.account_for_damage(load_.next_moment());
  }
}

// A hurt disk may have failed in the middle of the write. Then the new data is where the old parity
// and the write have put it, and that's no better than the old parity was. The same goes for a hurt
// spare that stands in for a member.
void StormRun::account_for_write(unit_model& unit, block_span blocks) {
  const auto array =
      std::ranges::find(arrays_, &unit, [](const disk_array& each) { return &each.unit; });
  const auto may_yet_fail = [&](unsigned number) {
    return array->hurt_disks.contains(number) && server.drive(number).plugged();
  };
  const bool spare_may_fail = std::ranges::any_of(array->spares, may_yet_fail);
  for (const unsigned position : array->impaired()) {
    if (!spare_may_fail && !may_yet_fail(array->members[position])) continue;
    const moment now = load_.next_moment();
    for (uint64_t block = blocks.first; block < blocks.end(); block++) {
      const uint64_t offset = unit.offset_of(block);
      if (unit.block_at(position, offset) != block) continue;
      counts_["blocks in the write hole"] += unit.must_be_computed(position, offset, 1, now);
      // The disk may fail with this very write, which then lives in the parity alone.
      const auto sore = array->sore_blocks.find(offset);
      if (array->level != raid_level::raid5 || sore == array->sore_blocks.end()) continue;
      if (sore->second.size() > 1) unit.lose(block, now);
    }
  }
}

// The stack takes a disk that doesn't give a bad block up for one that hangs. It fails it, unless a
// unit needs it.
bool StormRun::tries_for_too_long(unsigned number) {
  constexpr nanoseconds longest_borne_effort = 20s;
  return server.drive(number).read_effort() >= longest_borne_effort;
}

void StormRun::make_blocks_unreadable(disk_array& array) {
  // A flush that meets a lost block leaves its lines stuck, which the models don't know of.
  if (module_ && !gentle_) return;
  // A write that is under way may yet make its row suspect.
  if (gentle_ && controller->running()) load_.drain();
  for (auto count = dice_.between(1, 3); count > 0; count--) {
    const bool is_redundant = array.level != raid_level::raid0 && array.impaired().empty();
    if (gentle_ && !is_redundant) return;
    unit_model& unit = array.unit;
    const auto position = static_cast<unsigned>(dice_.below(array.members.size()));
    const uint64_t offset = dice_.below(unit.layout.blocks_per_drive);
    if (array.impaired().contains(position) || array.has_sore_block_in_row(offset)) continue;
    if (gentle_ && array.level == raid_level::raid5 && unit.is_suspect(offset)) continue;

    // Its array must be able to do without it, and then without no other.
    const unsigned number = array.members[position];
    if (tries_for_too_long(number)) {
      if (!all_can_lose(number) || (gentle_ && !mend_units_on(number))) continue;
      note("disks that try for too long", number);
      hurt(number);
    }
    const uint64_t sore = unit.layout.first_block + offset;
    note("unreadable blocks",
         "disk " + std::to_string(array.members[position]) + " block " + std::to_string(sore));
    member(array, position).make_unreadable(block{sore});
    // With the rest of the physical block.
    const uint64_t first = offset - offset % physical_blocks_;
    for (uint64_t each = first; each < first + physical_blocks_; each++) {
      if (each < unit.layout.blocks_per_drive) array.sore_blocks[each] = {position};
    }
    account_for_damage();
    if (controller->running() && !dice_.one_in(3)) have_repaired(unit, position, offset);
  }
}

// The repair must leave alone what the host writes beside the block meanwhile.
void StormRun::have_repaired(unit_model& unit, unsigned position, uint64_t offset) {
  const std::optional<uint64_t> hit = unit.block_at(position, offset);
  if (!hit) return;
  // The first write into a zone has to be saved, and repairs don't wait for that.
  load_.enter_another_zone();
  load_.run(dice_.below(8));
  if (dice_.one_in(2)) load_.write_into_this_zone(unit);
  load_.read(unit, {*hit, 1});
  if (physical_blocks_ == 1) return;
  for (auto writes = dice_.between(1, 40); writes > 0; writes--) {
    const std::optional<uint64_t> beside =
        unit.block_at(position, offset ^ dice_.between(1, physical_blocks_ - 1));
    if (beside) load_.write(unit, {*beside, 1});
  }
}

// A disk that may be given a fault; from now on it counts as hurt.
std::optional<unsigned> StormRun::choose_victim(disk_array& array) {
  // One disk may have taken the place of all worn-out ones, which can't even note that they failed.
  if (array.unit.may_fail) return {};
  if (!array.spares.empty() && dice_.one_in(5)) {
    counts_["hurt spares"]++;
    hurt(array.spares[0]);
    return array.spares[0];
  }
  return choose_member(array);
}

std::optional<unsigned> StormRun::choose_member(disk_array& array) {
  drive_set choices = array.members;
  std::erase_if(choices, [this](unsigned number) {
    return !all_can_lose(number) || !server.drive(number).plugged();
  });
  if (choices.empty()) return {};
  const unsigned number = dice_.among(choices);
  if (gentle_) {
    if (!mend_units_on(number)) return {};
    if (controller->running()) load_.run(dice_.below(20));
  }
  hurt(number);
  return number;
}

bool StormRun::all_can_lose(unsigned number) const {
  return std::ranges::all_of(arrays_, [&](const disk_array& array) {
    return array.unit.may_fail || array.can_lose(number);
  });
}

bool StormRun::is_hurt(unsigned number) const {
  return std::ranges::any_of(
      arrays_, [&](const disk_array& array) { return array.hurt_disks.contains(number); });
}

void StormRun::hurt(unsigned number) {
  bay_record& bay = bays_[number];
  if (!is_hurt(number)) {
    bay.lost_at = load_.next_moment();
    bay.is_new = false;
  }
  for (disk_array& array : arrays_) {
    if (array.uses(number)) array.hurt_disks.insert(number);
  }
  bay.touched_at = now();
  bay.taken_in_by.reset();
  account_for_damage();
}

bool StormRun::is_only_hurt_disk(unsigned number) const {
  return std::ranges::all_of(arrays_, [&](const disk_array& array) {
    return array.hurt_disks.size() == array.hurt_disks.count(number);
  });
}

void StormRun::impair(disk_array& array) {
  const bool was_whole = array.hurt_disks.empty();
  const std::optional<unsigned> number = choose_victim(array);
  if (!number || !server.drive(*number).plugged()) return;
  if (!gentle_ && dice_.one_in(2)) make_blocks_unreadable(array);
  switch (dice_.below(12)) {
    case 0:
    case 1:
    case 2:
      return give_errors(*number);
    case 3:
    case 10:
      return hang(*number);
    case 4:
    case 11:
      note("lost contacts", *number);
      return plug_in_again(*number, dice_.of<nanoseconds>({1ms, 100ms, 1s, 3s}));
    case 5:
    case 6:
    case 7:
      pull_under_load(array, *number);
      if (was_whole && is_only_hurt_disk(*number)) watch_failure(array, *number);
      return load_during_rebuild(array);
    case 8:
      pull(*number);
      return cut_power();
    default:
      return pull_under_load(array, *number);
  }
}

void StormRun::give_errors(unsigned number) {
  account_for_damage();  // since it was chosen, it has taken in writes to damaged rows
  disk& victim = server.drive(number);
  bays_[number].rules_before_errors = victim.rules_applied();
  switch (dice_.below(6)) {
    case 0:
      note("lasting write errors", number);
      return victim.add_rule({.opcodes = ata_writes, .times = always});
    case 1:
      note("lasting errors", number);
      return victim.add_rule({.times = always});
    case 2:
      note("broken transfers", number);
      return victim.break_next_transfer(dice_.of<uint32_t>({ahci::PxIS_INFS, ahci::PxIS_IFS}));
    case 3: {
      note("passing flush errors", number);
      const auto times = static_cast<unsigned>(dice_.between(1, 12));
      const auto error = dice_.of<uint8_t>({error_aborted, error_uncorrectable});
      // A disk that a failed unit needs stays in the others, too, whatever it has lost. Their next
      // flush fails for it, but a read before that finds old blocks.
      const bool stays = std::ranges::any_of(arrays_, [=](const disk_array& array) {
        return array.unit.may_fail && array.uses(number);
      });
      bays_[number].loses_blocks |= !stays && error == error_uncorrectable;
      return victim.add_rule({.opcodes = {ata_flush_cache},
                              .times = times,
                              .error = stays ? uint8_t{error_aborted} : error});
    }
    default:
      note("passing errors", number);
      return victim.add_rule({.times = static_cast<unsigned>(dice_.between(1, 6))});
  }
}

void StormRun::hang(unsigned number) {
  account_for_damage();
  note("hangs", number);
  server.drive(number).hang(dice_.of({sata_drive::cure::link_reset, sata_drive::cure::wake}));
  allow_more_time(longest_command);
}

void StormRun::pull(unsigned number) {
  note("pulled disks", number);
  unplug(number);
}

void StormRun::pull_under_load(disk_array& array, unsigned number) {
  load_.crowd(array.unit);
  sleep_for(1us * dice_.below(dice_.of({10, 1000, 10'000})));
  pull(number);
  // Reads that the disk had are computed from the others now, while these are written.
  if (dice_.one_in(2)) load_.crowd_again(array.unit);
}

// A unit that fails now may come back with this disk, but without what its cache held.
void StormRun::lose_cache_of(unsigned number) {
  for (const disk_array& array : arrays_) {
    if (disks_have_caches() && array.unit.may_fail && array.uses(number)) {
      array.unit.disk_caches_lost(load_.next_moment());
    }
  }
}

// A failed unit may come back without what the cache of a failed disk held. Only one flush fails
// for that; the good ones behind it promise only what was written since.
void StormRun::lose_unflushed(unit_model& unit) {
  if (disks_have_caches() && unit.may_fail) unit.disk_caches_lost(load_.next_moment());
}

void StormRun::unplug(unsigned number) {
  server.drive(number).unplug();
  lose_cache_of(number);
  account_for_damage();
}

// The next start finds what no life has seen happen.
void StormRun::tamper_while_off(disk_array& array) {
  counts_["faults between lives"]++;
  if (dice_.one_in(6)) return make_blocks_unreadable(array);
  for (const unsigned number : array.hurt_disks) {
    if (!server.drive(number).plugged() && !dice_.one_in(4)) return plug_in_again(number, 0s);
  }
  const std::optional<unsigned> number = choose_victim(array);
  if (!number || !server.drive(*number).plugged()) return;
  switch (dice_.below(6)) {
    case 0:
      return give_errors(*number);
    case 1:
      return hang(*number);
    case 2:
      if (is_only_hurt_disk(*number)) return put_in_new_disk(*number);
      [[fallthrough]];
    default:
      return pull(*number);
  }
}
