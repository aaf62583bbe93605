#include "tests/system/storm/array.h"

#include <algorithm>

using namespace host;

unit_model* disk_array::unit_at(uint64_t disk_block) const {
  for (unit_model* unit : units) {
    if (disk_block - unit->layout.first_block < unit->layout.blocks_per_drive) return unit;
  }
  return nullptr;
}

bool disk_array::has_sore_block_in_row(const unit_model& unit, uint64_t offset) const {
  const uint64_t first = unit.layout.first_block + offset - offset % unit.layout.strip;
  const auto next = sore_blocks.lower_bound(first);
  return next != sore_blocks.end() && next->first < first + unit.layout.strip;
}

std::set<unsigned> disk_array::impaired() const {
  std::set<unsigned> positions;
  for (unsigned position = 0; position < members.size(); position++) {
    if (hurt_disks.contains(members[position])) positions.insert(position);
  }
  return positions;
}

unsigned disk_array::group_of(unsigned position) const {
  return level == raid_level::raid1 ? position % (members.size() / 2) : 0;
}

bool disk_array::can_lose(unsigned position) const {
  return level != raid_level::raid0 && std::ranges::none_of(impaired(), [&](unsigned other) {
           return other != position && group_of(other) == group_of(position);
         });
}

bool disk_array::is_fragile() const {
  const auto has_suspect_rows = [](const unit_model* unit) {
    return !unit->suspect_rows().empty();
  };
  return !sore_blocks.empty() ||
         (level == raid_level::raid5 && std::ranges::any_of(units, has_suspect_rows));
}

uint64_t disk_array::account_for_damage(moment now) {
  uint64_t in_write_hole = 0;
  for (const unsigned position : impaired()) {
    for (unit_model* unit : units) {
      in_write_hole += unit->must_be_computed(position, 0, unit->layout.blocks_per_drive, now);
    }
  }
  for (auto& [sore, positions] : sore_blocks) {
    unit_model& unit = *unit_at(sore);
    const uint64_t offset = sore - unit.layout.first_block;
    // What can't be rebuilt is marked unreadable on the new disk.
    for (const unsigned position : impaired()) {
      if (group_of(position) == group_of(*positions.begin())) positions.insert(position);
    }
    for (const unsigned position : positions) {
      in_write_hole += unit.must_be_computed(position, offset, 1, now);
      const std::optional<uint64_t> block = unit.block_at(position, offset);
      if (block && (level == raid_level::raid0 || positions.size() > 1)) unit.lose(*block, now);
    }
  }
  return in_write_hole;
}

void disk_array::made_consistent(moment began) {
  // Of two copies that differ nobody can say which is right: the scan only reports them.
  if (level != raid_level::raid5) return;
  for (unit_model* unit : units) {
    for (uint64_t offset = 0; offset < unit->layout.blocks_per_drive;
         offset += unit->layout.strip) {
      if (!has_sore_block_in_row(*unit, offset)) unit->made_consistent(offset, began);
    }
  }
}
