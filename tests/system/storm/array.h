// Disks that carry the same units, and the faults that they have been given.
#pragma once

#include <map>
#include <set>

#include "tests/system/storm/model.h"

struct disk_array {
  host::raid_level level;
  host::drive_set members;  // by position
  host::drive_set spares;   // one at the most
  host::drive_set former_spares;
  std::vector<unit_model*> units;
  // Members and spares that were given a fault, until the units have been OK for 5 s.
  std::set<unsigned> hurt_disks;
  // For a block of the disks, the positions where it may be unreadable.
  std::map<uint64_t, std::set<unsigned>> sore_blocks;

  std::string name() const { return "the array of " + units[0]->name(); }
  // Null when the block of the disks belongs to no unit.
  unit_model* unit_at(uint64_t disk_block) const;
  bool has_sore_block_in_row(const unit_model& unit, uint64_t offset) const;

  // The positions of the members that are hurt.
  std::set<unsigned> impaired() const;
  // Positions that stand in for each other have the same number: a mirror pair, or all of a RAID 5.
  unsigned group_of(unsigned position) const;
  // The units stay within their redundancy without this member.
  bool can_lose(unsigned position) const;
  // Losing a member would lose blocks, or have them computed from suspect parity.
  bool is_fragile() const;

  // Tells the models which blocks can't be trusted, now that rows are suspect, members impaired or
  // blocks unreadable. Returns how many of them may hold anything.
  uint64_t account_for_damage(moment now);
  // A scan or a rebuild that began at this moment is over, and on the disks for good.
  void made_consistent(moment began);
};
