// The disks of a unit, and the faults that they have been given. Units may share disks.
#pragma once

#include <map>
#include <set>

#include "tests/system/storm/model.h"

struct disk_array {
  unit_model& unit;
  const host::raid_level& level = unit.layout.level;
  const host::drive_set& members = unit.layout.members;  // by position
  const host::drive_set& spares = unit.layout.spares;    // one at the most
  // Members and spares that were given a fault, until the unit has been OK for 5 s.
  std::set<unsigned> hurt_disks = {};
  // For a block of the unit's area, by its offset, the positions where it may be unreadable.
  std::map<uint64_t, std::set<unsigned>> sore_blocks = {};
  // A map of spares that stand in for a member though they are on no list any more.
  uint32_t spares_left_at_work = 0;

  std::string name() const { return "the array of " + unit.name(); }
  bool has_sore_block_in_row(uint64_t offset) const;
  bool uses(unsigned disk) const;
  // None when the disk is no member.
  std::optional<unsigned> position_of(unsigned disk) const;

  // The positions of the members that are hurt.
  std::set<unsigned> impaired() const;
  // Positions that stand in for each other have the same number: a mirror pair, or all of a RAID 5.
  unsigned group_of(unsigned position) const;
  // The unit stays within its redundancy without this disk.
  bool can_lose(unsigned disk) const;
  // Losing a member would lose blocks, or have them computed from suspect parity.
  bool is_fragile() const;
  // At how many offsets more members lack their block than the unit can do without.
  uint64_t lost_rows() const;

  // Tells the model which blocks can't be trusted, now that rows are suspect, members impaired or
  // blocks unreadable. Returns how many of them may hold anything.
  uint64_t account_for_damage(moment now);
  // A scan or a rebuild that began at this moment is over, and on the disks for good.
  void made_consistent(moment began);
};
