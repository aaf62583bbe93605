// One transfer of a rebuild: skipped, compared, written, or taken block by block around bad ones.
#include <algorithm>
#include <bit>

#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild/steps.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_log.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t transfer_unfinished = 0x20;  // beside the row_result_bits
constexpr uint32_t writes_before_comparing_again = 100;

// Where the last large transfer began that has met an unreadable block. Its range is rebuilt in
// small transfers, since the one with the bad block is then repeated block by block.
uint64_t unreadable_transfer = UINT64_MAX;

uint32_t next_transfer_blocks() {
  const rebuild_record& state = rebuild_state;
  const uint32_t usual = rebuild_transfer_blocks();
  const bool is_repeated = state.large_current_block - unreadable_transfer < usual;
  const uint32_t count = is_repeated ? std::min(usual, small_rebuild_transfer) : usual;
  return static_cast<uint32_t>(std::min<uint64_t>(count, state.big_blocks_left_to_rebuild));
}

void advance_locked(uint64_t blocks) {
  REQUIRE_STACK_LOCK();
  rebuild_state.large_current_block += blocks;
  rebuild_state.big_blocks_left_to_rebuild -= blocks;
}

bool may_skip_zones(const logical_cfg& unit) {
  // While the source serves, a write makes parity from its blocks, also from those that nobody has
  // written. The target must have the same ones.
  if (is_parity_level(unit.fault_tolerance_mode) &&
      rebuild_state.source_drive != no_rebuild_drive) {
    return false;
  }
  return unit.no_write_yet_zones != 0 && unit.data_distribution_mode != distribution_direct &&
         !(ris_drive_cfg_flags() & drive_cfg_rebuild_skips_no_zones) &&
         !(unit.surface.control & surface_rebuild_skips_no_zones);
}

// The blocks from the current one on that lie in zones which the host has never used.
uint64_t unused_blocks_ahead(const logical_cfg& unit) {
  const uint64_t position = rebuild_state.large_current_block;
  const uint32_t count = rebuild_state.count;
  const uint32_t row = raid_blocks_per_member_row(unit);
  const uint64_t first = raid_drive_lba_to_row_lba(position, unit);
  const uint64_t end = raid_drive_lba_to_row_lba(position + count - 1, unit) + row;
  const uint16_t zones = raid_region_mask(unit, first, end - first);
  const uint16_t unused = ris_drive_cfg_flags() & drive_cfg_zones_by_writes
                              ? unit.no_write_yet_zones
                              : unit.no_access_yet_zones;
  if (zones & ~unused) return 0;

  const uint64_t zones_end = std::bit_width(zones) * raid_region_blocks(unit);
  const uint64_t member_end = zones_end / row * unit.strip_size / count * count;
  const uint64_t done = position - unit.offset_to_data;
  return std::min(std::max(member_end, done + count) - done,
                  rebuild_state.big_blocks_left_to_rebuild);
}

// The first write to a zone marks it under the same lock. So a write either keeps the zone from
// being skipped, or finds the flag set and the rebuild past it.
bool skip_unused_zones() {
  stack_lock_guard lock;
  logical_cfg& unit = *rebuild_cfg;
  const uint64_t blocks = may_skip_zones(unit) ? unused_blocks_ahead(unit) : 0;
  if (blocks == 0) return false;
  unit.unit_flags |= unit_rebuild_skipped_blocks;
  advance_locked(blocks);
  return true;
}

uint32_t run_level_step() { return raid_methods_of(*rebuild_cfg).rebuild_step(); }

void aim_transfer(uint64_t block, uint32_t count) {
  stack_lock_guard lock;
  rebuild_state.large_current_block = block;
  rebuild_state.count = count;
}

// Nobody else reads or writes these blocks of the target while `deed` runs. It doesn't run if the
// rebuild has to be abandoned: another drive may have the target's place by now.
template <class Deed>
void while_holding(const block_run& blocks, Deed deed) {
  const uint32_t unit_number = rebuild_state.rebuild_unit;
  const uint32_t position = raid_member_position(*rebuild_cfg, rebuild_state.drive_rebuilding);
  if (position == no_position) return;
  lreq_struct* const owner = lreq_alloc();
  owner->volume_data = rebuild_cfg;
  const unit_range range =
      raid_member_lba_adjust(*rebuild_cfg, position, blocks.first, blocks.count);
  const uint16_t lock = lock_stripe_range_wait(range.start, range.length, unit_number, *owner);
  if (!rebuild_must_be_abandoned()) deed(*owner);
  unlock_stripe(unit_number, lock);
  lreq_free(owner);
}

// Reads of a block that cannot be rebuilt must fail instead of returning what the target had. A
// host's write at the same time could undo the mark.
bool mark_current_block_bad() {
  {
    stack_lock_guard lock;
    rebuild_cfg->unit_flags |= unit_rebuild_skipped_blocks;
  }
  const uint64_t block = rebuild_state.large_current_block;
  bool is_marked = false;
  while_holding({block, 1}, [&](lreq_struct& owner) {
    is_marked =
        !command_failed(mark_bad_permanently(rebuild_state.drive_rebuilding, block, 0, 0, owner));
  });
  return is_marked;
}

// A drive may take no write that leaves out a part of a damaged physical block. So the target gets
// all of that anew before its blocks come one by one, since some of them may be lost.
void renew_physical_block() {
  const logical_cfg& unit = *rebuild_cfg;
  const uint32_t target = rebuild_state.drive_rebuilding;
  const block_run whole = physical_block_of(target, rebuild_state.large_current_block);
  const bool begins_here = whole.first == rebuild_state.large_current_block;
  if (whole.count == 1 || !begins_here) return;

  const transfer_buffer zeros(whole.count * drive_block_size(target));
  std::ranges::fill(zeros.bytes(), 0);
  while_holding(without_blocks_behind(unit, whole), [&](lreq_struct& owner) {
    {
      stack_lock_guard guard;
      if (!may_be_written_whole(target, whole, unit)) return;
    }
    internal_command_desc write = drive_write_command(target, whole.first, zeros.bytes().data(),
                                                      static_cast<uint32_t>(zeros.bytes().size()));
    write.logical = &owner;
    run_internal_command(write);  // if that fails, so will the writes of its blocks
  });
}

// The source leaves its unit afterwards, and nobody else has its data.
bool moves_only_copy() {
  stack_lock_guard lock;
  const logical_cfg& unit = *rebuild_cfg;
  const uint16_t source = rebuild_state.source_drive;
  return source != no_rebuild_drive && unit_needs_drive(unit, source) &&
         raid_member_position(unit, source) ==
             raid_member_position(unit, rebuild_state.drive_rebuilding);
}

// Returns 0 when the block is rebuilt or marked.
uint32_t rebuild_or_mark_block(bool& met_bad_block) {
  renew_physical_block();
  const uint32_t result = run_level_step();
  if (result != row_read_failed && result != row_write_failed) return result;
  met_bad_block = true;
  const bool is_marked = mark_current_block_bad();
  // The range was not locked in between. If the host has written the block, the mark has destroyed
  // the target's share of that; but now the block can be rebuilt.
  const uint32_t second_result = run_level_step();
  if (!is_marked) return second_result;
  // A target may refuse the block while all of its physical block is marked. The others have it.
  const uint32_t settled = moves_only_copy() ? row_read_failed : row_read_failed | row_write_failed;
  return second_result & ~settled;
}

void report_unreadable_blocks(bool met_bad_block) {
  const logical_cfg& unit = *rebuild_cfg;
  const uint32_t count = rebuild_state.count;
  if (!met_bad_block) {
    debug_printf(0, "U%02u rebuild read 0x%08llX/%04X error but nothing marked bad\n",
                 rebuild_state.rebuild_unit, rebuild_state.large_current_block, count);
    return;
  }
  const uint64_t first = raid_drive_lba_to_row_lba(rebuild_state.large_current_block, unit);
  const uint32_t length = count > unit.strip_size
                              ? count * unit.num_parity_groups * unit.primary_drive_count
                              : unit.blocks_per_row;
  log_warning(
      "U%02u may have lost some of its blocks %llu to %llu: %s couldn't read them for the rebuild. "
      "Restore the files that can't be read.\n",
      rebuild_state.rebuild_unit, first, first + length - 1,
      drive_and_bay(rebuild_state.read_err_drive).text);
  _log_event(event_rebuild_unreadable_blocks,
             {rebuild_state.rebuild_unit, first >> 32, static_cast<uint32_t>(first), length});
}

uint32_t rebuild_read_error_unmarked() {
  uint32_t result = run_level_step();
  if (result != row_read_failed) return result;

  const uint64_t first = rebuild_state.large_current_block;
  const uint32_t count = rebuild_state.count;
  if (count > small_rebuild_transfer) {
    unreadable_transfer = first;
    return transfer_unfinished;
  }
  rebuild_state.just_check = 0;
  bool met_bad_block = false;
  result = 0;
  for (uint32_t i = 0; i < count && result == 0; i++) {
    aim_transfer(first + i, 1);
    result = bkgnd_is_asked_to_pause() ? transfer_unfinished : rebuild_or_mark_block(met_bad_block);
  }
  aim_transfer(first, count);
  if (result == transfer_unfinished) return result;
  report_unreadable_blocks(met_bad_block);
  return result == 0 ? result : row_read_failed;
}

// A target that already has the data, such as a member that comes back, is only read.
uint32_t compare_or_write() {
  rebuild_record& state = rebuild_state;
  if (state.consistency_counter >= writes_before_comparing_again &&
      !(rebuild_cfg->surface.control & surface_rebuild_keeps_writing)) {
    state.just_check = 1;
  }
  if (state.just_check) {
    const uint32_t result = rebuild_read_error_unmarked();
    if (!(result & (row_target_read_failed | row_differs))) return result;
    state.just_check = 0;
    state.consistency_counter = 0;
  }
  state.consistency_counter++;
  return rebuild_read_error_unmarked();
}

}  // namespace

bool rebuild_must_be_abandoned() {
  stack_lock_guard lock;
  const rebuild_record& state = rebuild_state;
  const logical_cfg& unit = *rebuild_cfg;
  const uint16_t target = state.drive_rebuilding;
  const bool source_lost =
      state.source_drive != no_rebuild_drive && unit.drive_state[state.source_drive] != drive_good;
  const bool spare_moved =
      state.spare_building && ris_find_member_for_spare(unit, target) != state.spare_replaced_drive;
  return unit.volume_state != volume_REBUILDING || source_lost || spare_moved ||
         rebuild_target_lost || unit.drive_state[target] != drive_rebuilding ||
         drive_params[target].hot_plugs != state.hot_plugs;
}

uint32_t rebuild_sub_step() {
  rebuild_record& state = rebuild_state;
  const bool in_window = rebuild_window_is_open();
  {
    stack_lock_guard lock;
    if (rebuild_must_be_abandoned()) return row_drive_unusable;
    IoPathVars.controller_io = 1;
    state.count = next_transfer_blocks();
    if (skip_unused_zones()) {
      rebuild_count_blocks(state.count, in_window);
      return 0;
    }
  }
  const uint32_t result = compare_or_write();

  stack_lock_guard lock;
  rebuild_throttle.suspended = 0;
  if (rebuild_must_be_abandoned()) return row_drive_unusable;
  if (result == transfer_unfinished) return 0;
  if (result != 0) return result;
  advance_locked(state.count);
  rebuild_count_blocks(state.count, in_window);
  return 0;
}
