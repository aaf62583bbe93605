// The rebuild of a RAID 5 member, and the surface analysis of the parity.
#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cli/print/debug_print.h"
#include "src/event/event_log.h"
#include "src/raid/common/members.h"
#include "src/raid/common/parity/operations.h"
#include "src/raid/common/redundancy.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/lockup.h"

namespace {

// The range in one parity group.
struct row_check {
  range_check range;
  uint16_t parity_drive;
  uint64_t unit_block;  // the first of the row

  uint32_t run(row_mode mode) const { return range.run(parity_drive, from_parity_group, mode); }
};

void report_row(const row_check& row, event_code event, const char* format) {
  const uint32_t count = row.range.unit.blocks_per_row;
  // The flag silences only the event; the debug line is printed regardless.
  if (!(global_ris->ctlr.misc_cfg_flags & misc_cfg_no_parity_inconsistency_events)) {
    _log_event(event, {row.range.unit_number, row.unit_block >> 32,
                       static_cast<uint32_t>(row.unit_block), count, no_such_drive});
  }
  debug_printf(0, format, row.range.unit_number, row.unit_block, count);
}

// For a row whose parity had been made, and is wrong now.
uint32_t handle_inconsistency(const row_check& row) {
  surface_record& surface = row.range.unit.surface;
  surface_unit_record& scan = sa.vol[row.range.unit_number];
  {
    stack_lock_guard lock;
    scan.consistency_check_failed = 1;
    scan.consistency_counter = 0;
    surface.status |= surface_inconsistent;
  }
  // Past the limit, rows are still handled but no longer reported. A repair is announced only if
  // its inconsistency was, so no repair event stands alone.
  const bool reported = scan.inconsistency_event_count < most_inconsistency_reports;
  if (reported) {
    report_row(row, event_stripe_inconsistent,
               "Inconsistent parity, U%02u LBA=0x%llX count=0x%X\n");
    scan.inconsistency_event_count++;
  }
  // A difference that is left in place counts as a failure: it ends the loop of raid5_check_range,
  // and the remaining groups are skipped.
  if (surface.control & (surface_no_repair | surface_no_repair_once_initialised)) {
    return row_differs;
  }
  if (const uint32_t failure = row.run(row_mode::write)) return failure;
  if (reported) {
    report_row(row, event_parity_repaired,
               "Parity inconsistency repaired, U%02u LBA=0x%llX count=0x%X\n");
  }
  stack_lock_guard lock;
  surface.volume_inconsistencies_repaired++;
  return 0;
}

uint32_t check_row(const row_check& row, bool initialised) {
  surface_unit_record& scan = sa.vol[row.range.unit_number];
  // Before initialisation a difference is no sign of damage, so the parity is simply written. Once
  // clean_results() reaches the threshold, comparing first saves the write for rows that already
  // match.
  if (!initialised && row.range.clean_results() < clean_results_to_compare) {
    return row.run(row_mode::write);
  }
  const uint32_t result = row.run(initialised ? row_mode::compare_and_locate : row_mode::compare);
  if (result == 0 && row.range.waits()) scan.consistency_counter++;
  if (result != row_differs) return result;
  scan.inconsistent_sector = row.range.block;
  if (initialised) return handle_inconsistency(row);
  // Here a mismatch is mended without an event. The flag that forbids repair once initialised is
  // not tested, as this unit has not got that far.
  return row.range.unit.surface.control & surface_no_repair ? result : row.run(row_mode::write);
}

}  // namespace

// The first match wins, so the order of the tests is the priority. Members to be filled again and
// spares for failed members come first. A spare whose member is still good waits for the second
// pass, since that member still holds its data.
void raid5_choose_rebuild_drives(logical_cfg& unit) {
  for (const uint16_t member : unit.members()) {
    const uint32_t spare = ris_drive_for(member);
    rebuild_consider(member);
    if (rebuild_may_choose(unit, member)) {
      // A good spare becomes the source and is copied back. Otherwise no source is named, and
      // raid5_rebuild_step then regenerates the rows from the parity group.
      const bool copies_back = unit.drive_state[spare] == drive_good;
      return rebuild_choose(member, member, copies_back ? spare : no_rebuild_drive);
    }
    if (rebuild_may_choose(unit, spare) && unit.drive_state[member] == drive_failed) {
      return rebuild_choose(spare, member, no_rebuild_drive);
    }
  }
  for (const uint16_t member : unit.members()) {
    const uint32_t spare = ris_drive_for(member);
    rebuild_consider(member);
    if (rebuild_may_choose(unit, spare) && unit.drive_state[member] == drive_good) {
      return rebuild_choose(spare, member, member);
    }
  }
  rebuild_state.drive_rebuilding = no_rebuild_drive;
}

uint32_t raid5_rebuild_step() {
  const uint16_t source = rebuild_state.source_drive;
  if (source == no_rebuild_drive) return run_row_operation(rebuild_row(from_parity_group));
  const uint32_t copied = run_row_operation(rebuild_row(source));
  // Only a failed read of the source is worth a second try from the parity group; any other
  // result, good or bad, goes straight back.
  if (copied != row_read_failed) return copied;
  const uint32_t regenerated = run_row_operation(rebuild_row(from_parity_group));
  // Without the other members the source's bad block is all that is wrong.
  const bool no_redundancy =
      regenerated == row_drive_unusable && rebuild_cfg->volume_state == volume_REBUILDING;
  return no_redundancy ? copied : regenerated;
}

uint32_t raid5_check_range(uint32_t unit_number, uint64_t member_block, uint32_t count,
                           check_timing timing) {
  logical_cfg& unit = ris_unit(unit_number);
  const range_check range = {unit_number, unit, member_block, count, timing};
  // With strips of 128 blocks, offset 300 is block 44 of row 2, so count may be at most 84.
  const uint64_t offset = member_block - unit.offset_to_data;
  // In the next row the parity drive holds data.
  require(offset % unit.strip_size + count <= unit.strip_size, LOCKUP_UNEXPECTED_PROGRAM_ERROR);
  const uint32_t parity = get_parity_drive_index(unit, offset / unit.strip_size);
  const uint32_t groups = unit.num_parity_groups;
  const bool initialised = range.initialised();

  uint32_t result = 0;
  uint32_t group = 0;
  for (; group < groups && result == 0; group++) {
    const uint64_t unit_block =
        raid_drive_lba_to_row_lba(member_block, unit) + group * unit.blocks_per_row;
    const uint16_t member = unit.drive_map[group * unit.drives_per_parity_group + parity];
    const row_check row = {initialised ? range.clipped(unit_block) : range,
                           service_of(unit, member).reader(), unit_block};
    // Clipping has left nothing of this row, and the rows of later groups start further on in the
    // unit.
    if (row.range.count == 0) break;
    result = check_row(row, initialised);
  }
  // A group that failed has been counted by the loop, one that was empty has not: with two groups,
  // a failure in the first skips one, an empty range there skips both.
  range.skip(groups - group);
  range.report_unreadable(result);
  return result ? range_check_failed : 0;
}
