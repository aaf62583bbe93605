#include "src/raid/common/redundancy.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/schedule.h"
#include "src/event/event_log.h"
#include "src/parse/error_task.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/members.h"

void recover_redundant_write(preq_struct& failed, const logical_cfg& unit, bool& redundant_write) {
  if (unit.volume_state != volume_FAILED && unit.drive_state[failed.actual_drive] == drive_failed) {
    failed.driver_status = NON_FATAL_ERROR;
    return;
  }
  redundant_write = true;
  failed.driver_status = FATAL_ERROR;
}

void run_recovery_reads(const request_chain& reads, const preq_struct& failed, uint32_t unit_number,
                        logical_cfg& unit) {
  recovery_stand_in_for_parent(failed, reads.length);
  recovery().logical->unit = static_cast<uint8_t>(unit_number);
  recovery().logical->volume_data = &unit;
  schedule_physical_requests(reads.first);
  wait_for_internal_commands(*recovery().logical);
  // If a bad block was the cause, the examination lists it. Otherwise the next read there would
  // take as long.
  for (preq_struct* read = reads.first; read; read = read->next_request) {
    if (has_failed(*read) && read->iop_error == SMGR_ERR_CMD_TMO) find_time_out_cause(*read);
  }
}

bool read_block_from_twin(const logical_cfg& unit, uint32_t position, uint32_t drive,
                          uint64_t block) {
  const uint16_t twin = service_of(unit, unit.drive_map[position]).reader();
  return twin != drive && unit.drive_state[twin] == drive_good &&
         !command_failed(drive_read_block(twin, block));
}

bool range_check::initialised() const { return unit.surface.status & surface_initialised; }

uint32_t range_check::clean_results() const {
  stack_lock_guard lock;
  return sa.vol[unit_number].consistency_counter;
}

range_check range_check::clipped(uint64_t unit_block) const {
  range_check shorter = *this;
  const uint64_t left = unit.blocks_on_volume - std::min(unit_block, unit.blocks_on_volume);
  shorter.count = static_cast<uint32_t>(std::min<uint64_t>(count, left));
  return shorter;
}

uint32_t range_check::run(uint32_t target, uint32_t source, row_mode mode) const {
  const row_operation operation = {unit_number, unit,  target, source,
                                   block,       count, mode,   req_surface_analysis};
  return waits() ? run_row_operation(operation) : start_row_operation(operation);
}

void range_check::skip(uint32_t sub_operations) const {
  if (waits()) return;
  for (uint32_t i = 0; i < sub_operations; i++) surface_request_complete(unit_number);
}

void range_check::report_unreadable(uint32_t result) const {
  if (!(result & (row_read_failed | row_target_read_failed))) return;
  {
    stack_lock_guard lock;
    if (unit.volume_state != volume_OK) return;
    unit.surface.status |= surface_unrecoverable_seen | surface_unrecoverable_this_pass;
    if (sa.vol[unit_number].starting_surface_status & surface_unrecoverable_seen) return;
  }
  const uint64_t row = raid_drive_lba_to_row_lba(block, unit);
  _log_event(event_scan_unreadable_blocks, {unit_number, row >> 32, static_cast<uint32_t>(row),
                                            raid_blocks_per_member_row(unit)});
}
