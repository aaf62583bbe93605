#include "src/raid/common/reverse_lookup.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/raid/common/members.h"
#include "src/raid/common/redundancy.h"
#include "src/resource/memory.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

// The first member block of the row that holds this block of the unit.
uint64_t member_row_start(const logical_cfg& layout, uint64_t unit_block) {
  return layout.offset_to_data +
         unit_block / raid_blocks_per_member_row(layout) * layout.strip_size;
}

enum class window_side : uint8_t { below, above };

bool holds_beside_window(const logical_cfg& layout, window_side side, uint64_t block) {
  if (!in_member_extent(layout, block)) return false;
  return side == window_side::below
             ? block < member_row_start(layout, xp.current_block)
             : block >= member_row_start(layout, xp.current_ending_block + 1);
}

// The new layout is on the side of the window that the transformation has left behind.
drive_block_owner owner_in_transformation(uint32_t number, uint32_t drive, uint64_t block) {
  logical_cfg& before = ris_previous_unit(number);
  logical_cfg& after = ris_unit(number);
  const bool was_member = ris_drive_is_old_member(drive, number);
  const bool is_member = ris_drive_is_member(drive, number);
  const window_side old_side = xp.direction_up ? window_side::above : window_side::below;
  const window_side new_side = xp.direction_up ? window_side::below : window_side::above;
  if (was_member && holds_beside_window(before, old_side, block)) return {&before, number};
  if (is_member && holds_beside_window(after, new_side, block)) return {&after, number};
  const bool inside = (was_member && in_member_extent(before, block)) ||
                      (is_member && in_member_extent(after, block));
  return {nullptr, number, inside};
}

drive_block_owner owner_in_unit(uint32_t number, uint32_t drive, uint64_t block) {
  const bool queued = expand_unit_is_queued(number);
  if (queued && IoPathVars.expand_running && xp.unit == number) {
    return owner_in_transformation(number, drive, block);
  }
  const bool member =
      queued ? ris_drive_is_old_member(drive, number) : ris_drive_is_member(drive, number);
  logical_cfg& layout = queued ? ris_previous_unit(number) : ris_unit(number);
  return {member && in_member_extent(layout, block) ? &layout : nullptr, number};
}

void print_unit_block(uint32_t number, uint32_t drive, uint64_t block) {
  const logical_cfg& unit = ris_unit(number);
  const uint32_t position = raid_member_position(unit, drive);
  const auto reverse_map = raid_methods_of(unit).reverse_map;
  if (position == no_position) {
    debug_printf(0, "invalid physical drive\n");
    return;
  }
  if (!reverse_map) {
    debug_printf(0, "reverse lookup is not supported in RAID-%s\n",
                 get_raid_level_name(unit.fault_tolerance_mode, unit.data_distribution_mode));
    return;
  }
  uint64_t unit_block = 0;
  switch (reverse_map(unit, position, block, unit_block)) {
    case reverse_map_result::data:
      debug_printf(0, "= U%02u LBA 0x%08llX\n", number, unit_block);
      break;
    case reverse_map_result::p_parity:
      debug_printf(0, "= U%02u P-parity with first LBA in stripe 0x%08llX\n", number, unit_block);
      break;
    case reverse_map_result::q_parity:
      debug_printf(0, "= U%02u Q-parity with first LBA in stripe 0x%08llX\n", number, unit_block);
      break;
    case reverse_map_result::unmapped:
      debug_printf(0, "not mapped to any logical drive LBAs\n");
  }
}

void print_drive_extents(uint64_t number, uint64_t block, uint32_t count) {
  if (number >= unit_count) {
    debug_printf(0, "U%02u out of range!\n", static_cast<uint32_t>(number));
    return;
  }
  const logical_cfg& unit = ris_unit(static_cast<uint32_t>(number));
  const auto map_range = raid_methods_of(unit).map_range;
  if (unit.volume_state == volume_UNUSED || !map_range) {
    debug_printf(0, "U%02u not configured - invalid mapper request!\n",
                 static_cast<uint32_t>(number));
    return;
  }
  const uint64_t left = unit.blocks_on_volume - std::min(block, unit.blocks_on_volume);
  raid_drive_extents* const extents =
      map_range(unit, block, static_cast<uint32_t>(std::min<uint64_t>(count, left)));
  debug_printf(0, "\tMapper Results: (offset to volume data: 0x%llX)\n", unit.offset_to_data);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (extents->count[drive] == 0) continue;
    debug_printf(0, "\t      D%03u LBA: 0x%09llX\tblocks: %u\n", drive, extents->block[drive],
                 extents->count[drive]);
  }
  __mem_free(LPRAM, extents);
}

}  // namespace

drive_block_owner find_volume_by_drive_lba(uint32_t drive, uint64_t block) {
  stack_lock_guard lock;
  for (uint32_t number = 0; global_ris && number < unit_count; number++) {
    const drive_block_owner owner = owner_in_unit(number, drive, block);
    if (owner.layout || owner.being_moved) return owner;
  }
  return {};
}

void raid_reverse_lookup_print(uint32_t drive, uint64_t block) {
  debug_printf(0, "  D%03u LBA 0x%08llX ", drive, block);
  for (uint32_t number = 0; number < unit_count; number++) {
    if (ris_drive_is_member(drive, number) && in_member_extent(ris_unit(number), block)) {
      return print_unit_block(number, drive, block);
    }
  }
  debug_printf(0, "not mapped to any volume\n");
}

void cli_test_mapper(uint32_t argc, char** argv) {
  if (argc != 3) {
    debug_printf(0,
                 "   Log to phys Usage:  test mapper <unit #> <logical drive LBA> <block count>\n");
    debug_printf(0, "   Phys to log Usage:  test mapper <phys drive> <physical drive LBA> r\n");
    return;
  }
  if (!global_ris) {
    debug_printf(0, "No volumes configured - invalid mapper request!\n");
    return;
  }
  const uint64_t number = cli_parse_number(argv[0]);
  const uint64_t block = cli_parse_number(argv[1]);
  if (argv[2][0] == 'r') return raid_reverse_lookup_print(static_cast<uint32_t>(number), block);
  print_drive_extents(number, block, static_cast<uint32_t>(cli_parse_number(argv[2])));
}
