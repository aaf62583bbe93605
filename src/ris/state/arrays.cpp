#include "src/ris/state/arrays.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

uint16_t unit_array_map[unit_count];
uint16_t drive_array_map[MAX_BMIC_DRIVES];
constinit interlocked<uint64_t> array_units[unit_count] = {};

namespace {

bool in_use(uint32_t unit) { return ris_unit(unit).volume_state != volume_UNUSED; }

uint16_t array_of_earlier_unit(uint32_t unit) {
  for (uint32_t earlier = 0; earlier < unit; earlier++) {
    if (in_use(earlier) && ris_units_same_array(unit, earlier)) return unit_array_map[earlier];
  }
  return no_array;
}

uint64_t units_of_array(uint16_t array) {
  uint64_t units = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (array != no_array && unit_array_map[unit] == array) units |= uint64_t{1} << unit;
  }
  return units;
}

bool uses_blocks(const logical_cfg& unit, uint64_t first, uint64_t count) {
  return unit.offset_to_data < first + count && first < unit.offset_to_data + unit.blocks_per_drive;
}

bool has_old_member_of(uint32_t unit, uint32_t expanding) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (ris_drive_is_member(drive, unit) && ris_drive_is_old_member(drive, expanding)) return true;
  }
  return false;
}

}  // namespace

bool ris_has_distinct_members(uint32_t unit, const logical_cfg& cfg) {
  const std::span<const uint16_t> members = cfg.members();
  for (uint32_t later = 0; later < members.size(); later++) {
    const auto earlier =
        static_cast<uint32_t>(std::ranges::find(members, members[later]) - members.begin());
    if (earlier == later) continue;
    debug_printf(0, "U%02u has duplicate drive map entries. map[%u]=map[%u]=%u\n", unit, later,
                 earlier, members[later]);
    return false;
  }
  return true;
}

bool configuration_is_consistent() {
  for (const uint32_t unit : existing_units()) {
    const logical_cfg& cfg = ris_unit(unit);
    if (!ris_has_distinct_members(unit, cfg)) return false;
    for (const uint32_t other : existing_units()) {
      if (member_bitmap(cfg) & spare_bitmap(ris_unit(other))) return false;
      if (other != unit && ris_range_overlaps_unit(other, member_bitmap(cfg), cfg.offset_to_data,
                                                   cfg.blocks_per_drive))
        return false;
    }
  }
  return true;
}

void ris_group_arrays() {
  stack_lock_guard lock;
  std::ranges::fill(unit_array_map, no_array);
  std::ranges::fill(drive_array_map, no_array);
  if (!global_ris) return;

  uint16_t arrays = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!in_use(unit)) continue;
    unit_array_map[unit] = array_of_earlier_unit(unit);
    if (unit_array_map[unit] != no_array) continue;
    unit_array_map[unit] = arrays++;
    for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
      if (ris_drive_is_member(drive, unit)) drive_array_map[drive] = unit_array_map[unit];
    }
  }
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    array_units[unit] = units_of_array(unit_array_map[unit]);
  }
}

bool ris_units_same_array(uint32_t a, uint32_t b) {
  return global_ris && std::ranges::is_permutation(ris_unit(a).members(), ris_unit(b).members());
}

bool ris_range_overlaps_unit(uint32_t unit, uint32_t drives, uint64_t first, uint64_t count) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drives >> drive & 1 && ris_drive_is_member(drive, unit)) {
      return uses_blocks(ris_unit(unit), first, count);
    }
  }
  return false;
}

bool ris_unit_overlaps_expanding_unit(uint32_t unit) {
  if (!global_ris) return false;
  for (uint32_t other = 0; other < unit_count; other++) {
    if (other == unit || !in_use(other) || !expand_unit_is_queued(other)) continue;
    if (!has_old_member_of(unit, other)) continue;
    const logical_cfg& old = ris_previous_unit(other);
    return uses_blocks(ris_unit(unit), old.offset_to_data, old.blocks_per_drive);
  }
  return false;
}
