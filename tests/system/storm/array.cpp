/*
 * Keeps book of which disks of a unit were given faults, and works out which blocks the model may
 * no longer trust. impaired() turns hurt disks into positions, group_of() says which positions
 * replace each other, and can_lose() and account_for_damage() combine the two. made_consistent()
 * is the way back: after a scan or a rebuild it tells the model which rows are in order again.
 */
#include "tests/system/storm/array.h"

#include <algorithm>

using namespace host;

bool disk_array::has_sore_block_in_row(uint64_t offset) const {
  const uint64_t first = offset - offset % unit.layout.strip;
  const auto next = sore_blocks.lower_bound(first);
  return next != sore_blocks.end() && next->first < first + unit.layout.strip;
}

bool disk_array::uses(unsigned disk) const {
  return std::ranges::count(members, disk) || std::ranges::count(spares, disk) ||
         spares_left_at_work >> disk & 1;
}

std::optional<unsigned> disk_array::position_of(unsigned disk) const {
  const auto found = std::ranges::find(members, disk);
  if (found == members.end()) return {};
  return static_cast<unsigned>(found - members.begin());
}

std::set<unsigned> disk_array::impaired() const {
  std::set<unsigned> positions;
  for (unsigned position = 0; position < members.size(); position++) {
    if (hurt_disks.contains(members[position])) positions.insert(position);
  }
  return positions;
}

// With four members of a RAID 1, positions 0 and 2 are group 0, and 1 and 3 are group 1.
unsigned disk_array::group_of(unsigned position) const {
  return level == raid_level::raid1 ? position % (members.size() / 2) : 0;
}

bool disk_array::can_lose(unsigned disk) const {
  const std::optional<unsigned> position = position_of(disk);
  if (!position) return true;
  // The disk itself may be hurt already; only another hurt member of its group rules it out.
  return level != raid_level::raid0 && std::ranges::none_of(impaired(), [&](unsigned other) {
           return other != *position && group_of(other) == group_of(*position);
         });
}

bool disk_array::is_fragile() const {
  return !sore_blocks.empty() || (level == raid_level::raid5 && !unit.suspect_rows().empty());
}

uint64_t disk_array::lost_rows() const {
  const auto is_lost = [](const auto& sore) { return sore.second.size() > 1; };
  return static_cast<uint64_t>(std::ranges::count_if(sore_blocks, is_lost));
}

uint64_t disk_array::account_for_damage(moment now) {
  uint64_t in_write_hole = 0;
  for (const unsigned position : impaired()) {
    in_write_hole += unit.must_be_computed(position, 0, unit.layout.blocks_per_drive, now);
  }
  for (auto& [offset, positions] : sore_blocks) {
    // What can't be rebuilt is marked unreadable on the new disk.
    for (const unsigned position : impaired()) {
      // Each entry needs at least one position, as the first one tells the group.
      if (group_of(position) == group_of(*positions.begin())) positions.insert(position);
    }
    for (const unsigned position : positions) {
      in_write_hole += unit.must_be_computed(position, offset, 1, now);
      const std::optional<uint64_t> place = unit.place_at(position, offset);
      if (place && (level == raid_level::raid0 || positions.size() > 1)) unit.lose(*place, now);
    }
  }
  return in_write_hole;
}

void disk_array::made_consistent(moment began) {
  // Of two copies that differ nobody can say which is right: the scan only reports them.
  if (level != raid_level::raid5) return;
  for (uint64_t offset = 0; offset < unit.layout.blocks_per_drive; offset += unit.layout.strip) {
    // A row with a sore block is left out, so what the model holds of it stays as it was.
    if (!has_sore_block_in_row(offset)) unit.made_consistent(offset, began);
  }
}
