// The surface analysis of a mirror: it makes the copies of a new unit equal, and compares them
// later.
#include <bit>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/host_requests.h"
#include "src/cli/print/debug_print.h"
#include "src/event/event_log.h"
#include "src/raid/common/members.h"
#include "src/raid/common/mirror/operations.h"
#include "src/raid/common/redundancy.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

bool mismatch_explained;  // once in the log. Only the BKGND task touches it.

struct column_check {
  column_check(const range_check& range_, uint32_t column)
      : range(range_), copies(range_.unit, column) {}
  uint16_t drive(uint32_t copy) const { return service_of(range.unit, copies[copy]).reader(); }
  uint32_t run(uint32_t from, uint32_t to, row_mode mode) const {
    return range.run(drive(to), drive(from), mode);
  }

  range_check range;
  column_copies copies;
};

// Writes one copy over those that are not among `keep`, which has a bit for each copy.
uint32_t raid1_resync_column(const column_check& column, uint32_t source = 0, uint32_t keep = 1) {
  uint32_t result = 0;
  for (uint32_t copy = 0; copy < column.copies.size(); copy++) {
    if (keep >> copy & 1) continue;
    if (const uint32_t failure = column.run(source, copy, row_mode::write)) result = failure;
  }
  return result;
}

// A bit for each of more than half of the copies, if so many agree; else 0.
uint32_t raid1_majority_copies(const column_check& column) {
  const uint32_t copies = column.copies.size();
  for (uint32_t reference = 0; reference < (copies + 1) / 2; reference++) {
    uint32_t agreeing = 1u << reference;
    for (uint32_t copy = reference + 1; copy < copies; copy++) {
      if (column.run(reference, copy, row_mode::compare) == 0) agreeing |= 1u << copy;
    }
    if (static_cast<uint32_t>(std::popcount(agreeing)) > copies / 2) return agreeing;
  }
  return 0;
}

uint32_t raid1_compare_column(const column_check& column, row_mode mode) {
  const uint32_t copies = column.copies.size();
  uint32_t result = 0;
  uint32_t copy = 1;
  while (copy < copies && result == 0) result = column.run(0, copy++, mode);
  column.range.skip(copies - copy);
  if (!column.range.waits()) return result;

  uint32_t& clean_results = sa.vol[column.range.unit_number].consistency_counter;
  clean_results = result == 0 ? clean_results + 1 : 0;
  const uint32_t majority = result != 0 && copies > 2 ? raid1_majority_copies(column) : 0;
  if (majority == 0) return result;
  return raid1_resync_column(column, static_cast<uint32_t>(std::countr_zero(majority)), majority);
}

// The copies may differ for a good reason while the row is being written from the cache.
bool row_is_in_flux(uint32_t unit_number) {
  const surface_unit_record& scan = sa.vol[unit_number];
  return scan.new_dirt_just_cleared ||
         (cache.cache_flags & cache_write_configured &&
          cache_has_unwritten_lines(unit_number, scan.current_stripe, scan.current_blocks_per_row));
}

void note_inconsistency(const column_check& column, uint64_t unit_block) {
  const range_check& range = column.range;
  surface_unit_record& scan = sa.vol[range.unit_number];
  {
    stack_lock_guard lock;
    scan.consistency_check_failed = 1;
    range.unit.surface.status |= surface_inconsistent;
  }
  if (scan.inconsistency_event_count++ >= most_inconsistency_reports) return;
  if (!(global_ris->ctlr.misc_cfg_flags & misc_cfg_report_mirror_inconsistencies)) return;
  _log_event(event_stripe_inconsistent,
             {range.unit_number, unit_block >> 32, static_cast<uint32_t>(unit_block), range.count,
              column.drive(0)});
  debug_printf(0, "Inconsistent mirrored drives, U%02u LBA=0x%llX count=0x%X\n", range.unit_number,
               unit_block, range.count);
  if (std::exchange(mismatch_explained, true)) return;
  debug_printf(0, "Inconsistent mirrors may be normal due to OS page files, delayed writes, etc\n");
}

// Of two copies nobody can say which is right: a difference is only reported.
uint32_t raid1_check_copies(const range_check& range, uint32_t column_number) {
  const uint64_t unit_block =
      sa.vol[range.unit_number].current_stripe + column_number * range.unit.strip_size;
  const column_check column(range.clipped(unit_block), column_number);
  if (column.range.count == 0) {
    range.skip(column.copies.size() - 1);
    return 0;
  }
  const uint32_t result = raid1_compare_column(column, row_mode::compare_and_locate);
  if (result != row_differs) return result;
  if (!row_is_in_flux(range.unit_number)) note_inconsistency(column, unit_block);
  return 0;
}

uint32_t initialise_copies(const range_check& range, uint32_t column_number) {
  const column_check column(range, column_number);
  surface_unit_record& scan = sa.vol[range.unit_number];
  if (range.clean_results() < clean_results_to_compare) return raid1_resync_column(column);
  const uint32_t result = raid1_compare_column(column, row_mode::compare);
  if (result != row_differs) return result;
  scan.inconsistent_sector = range.block;
  return range.unit.surface.control & surface_no_repair ? result : raid1_resync_column(column);
}

}  // namespace

uint32_t raid1_check_range(uint32_t unit_number, uint64_t member_block, uint32_t count,
                           check_timing timing) {
  logical_cfg& unit = ris_unit(unit_number);
  const range_check range = {unit_number, unit, member_block, count, timing};
  {
    stack_lock_guard lock;
    sa.vol[unit_number].current_blocks_per_row = unit.blocks_per_row;
    sa.vol[unit_number].current_stripe = raid_drive_lba_to_row_lba(member_block, unit);
  }
  const auto check_column = range.initialised() ? raid1_check_copies : initialise_copies;
  uint32_t results = 0;
  for (uint32_t column = 0; column < unit.primary_drive_count; column++) {
    results |= check_column(range, column);
  }
  range.report_unreadable(results);
  return results ? range_check_failed : 0;
}
