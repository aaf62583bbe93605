#include "src/parse/recovery/error_resolution.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/media_errors.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/temperature.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/parse/error_task.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/failed_request.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

// Each rule below has its own limit, but a drive that alternates its errors, or starts well and
// then fails again, could keep the task from all other requests for ever.
constexpr uint8_t most_reissues = 16;
constexpr uint8_t most_resets = 2;
// If a unit would fail with it: it may only end its tries to read a bad block before it obeys a
// reset, and then begin the next one.
constexpr uint8_t most_resets_of_needed = 4;
constexpr uint8_t asc_no_medium = 0x3A;

// `stop` leaves the outcome in `driver_status`.
enum class next_step : uint8_t { stop, reissue };

next_step reissue_if(bool wanted) { return wanted ? next_step::reissue : next_step::stop; }

next_step settle(preq_struct& request) {
  request.driver_status = NON_FATAL_ERROR;
  return next_step::stop;
}

next_step give_drive_up(preq_struct& request, failure_reason reason) {
  const uint32_t drive = request.actual_drive;
  request.driver_status = FATAL_ERROR;
  // Once it has been pulled, its successor may be in the middle of its set-up.
  if (drive_params[drive].drive_present) fail_device(drive, &request, reason);
  return next_step::stop;
}

// For a drive that still answers.
next_step give_drive_up_unless_needed(preq_struct& request, failure_reason reason) {
  if (!refusing_drive_stays(request)) return give_drive_up(request, reason);
  note_refused_write(request);
  request.driver_status = FATAL_ERROR;
  return next_step::stop;
}

uint8_t reissue_failed_physical(preq_struct& request, preq_struct& own) {
  request.recover_retry_count++;
  recovery_stand_in_for_parent(request, 1);
  recovery_copy_request(own, request);
  {
    stack_lock_pause outside;
    queue_drive_request(own);
    wait_for_internal_commands(*own.logical);
  }
  memcpy(sense_bytes(request), sense_bytes(own), sense_length);
  request.iop_error = own.iop_error;
  request.iop_scsi_status = own.iop_scsi_status;
  request.timeout_value = own.timeout_value;
  request.path = own.path;
  const uint8_t status = own.driver_status;  // the release clears it
  recovery_release_copy(own);
  return status;
}

// False when the drive would not start, and is failed. If it has gone meanwhile, its successor may
// be in the middle of its set-up, and isn't to blame.
bool recovery_spin_up(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const bool started = !command_failed(spin_drive(drive, spin_direction::up, recovery().work_buffer,
                                                  recovery_work_sectors * block_size));
  if (!started && drive_params[drive].drive_present) {
    mp_increment_counter(drive, mp_spin_up_failures);
    fail_device(drive, nullptr, failure_spin_up_in_recovery);
  }
  return started;
}

next_step spin_up_and_reissue(preq_struct& request) {
  return reissue_if(recovery_spin_up(request));
}

void recovery_rezero_unit(uint32_t drive) {
  if (!drive_speaks_scsi(drive)) return;
  internal_command_retry({.opcode = SCSI_REZERO_UNIT, .drive = drive}, 3);
}

// A reset that is under way already serves as well.
uint32_t reset_device(uint32_t drive) {
  const uint32_t status = PAL_API_ResetDevice(drive, the_active_path);
  return status == pal_reset_busy ? 0 : status;
}

// Drives that the host shares keep their other initiators' commands.
uint32_t abort_task_set(const preq_struct& request) {
  return PAL_API_AbortTaskSet(request.actual_drive, the_active_path, request.scsi_lun);
}

void reset_after_sense(uint32_t drive, const decoded_sense& sense, uint32_t lockup) {
  if (reset_device(drive) == 0) return;
  debug_printf(0, "D%03u reset failed (KC=%02X:%02X)\n", drive, sense.key, sense.asc);
  lock_up(lockup);
}

next_step resolve_no_sense(preq_struct& request) {
  if (request.xor_read & xor_read_in_flight) request.xor_read = xor_read_when_done;
  return settle(request);
}

next_step resolve_recovered_error(preq_struct& request, const decoded_sense& sense) {
  if (sense.asc == 0x0B && sense.ascq == 0x01)
    drive_temp_update(request.actual_drive, temperature_over_reported, nullptr);
  if (request_type_of(request) & req_media_test) return next_step::stop;
  return resolve_no_sense(request);
}

next_step resolve_not_ready(preq_struct& request, const decoded_sense& sense) {
  if (request.recover_retry_count > 1) return give_drive_up(request, failure_not_ready);
  if (sense.asc == asc_not_ready || sense.asc == asc_no_medium) return spin_up_and_reissue(request);
  return give_drive_up(request, failure_not_ready_bad_sense);
}

// Asked for many blocks, the drive has named this one, which may be good.
bool is_doubtful(const preq_struct& request, const decoded_sense& sense) {
  return sense.ascq == ascq_declared_unreadable && request_type_of(request) & req_repeated &&
         !media_error_fails_reads_of(request.actual_drive, sense.information);
}

// Only those who have no other source for the data try the block again.
next_step resolve_bad_block(preq_struct& request, const decoded_sense& sense) {
  if (is_drive_read(request) && is_doubtful(request, sense) &&
      removal_loses_data(request.actual_drive)) {
    find_time_out_cause(request);
    return next_step::stop;
  }
  if (!(request_type_of(request) & (req_transformation | req_rebuild))) return next_step::stop;
  recovery_rezero_unit(request.actual_drive);
  return reissue_if(request.recover_retry_count <= 1);
}

next_step fail_unless_tabled(preq_struct& request, const decoded_sense& sense,
                             failure_reason reason) {
  if (drive_error_in_table(request.actual_drive, sense.key, sense.asc, sense.ascq)) {
    return next_step::stop;
  }
  return give_drive_up_unless_needed(request, reason);
}

next_step resolve_medium_error(preq_struct& request, const decoded_sense& sense) {
  if (asc_blames_block(sense.asc)) return resolve_bad_block(request, sense);
  if (asc_blames_medium(sense.asc))
    return give_drive_up_unless_needed(request, failure_medium_error_1);
  if (!asc_blames_positioning(sense.asc)) return reissue_if(request.recover_retry_count == 0);
  if (request.recover_retry_count > 1) {
    return fail_unless_tabled(request, sense, failure_medium_error_2);
  }
  recovery_rezero_unit(request.actual_drive);
  return next_step::reissue;
}

next_step reset_after_hardware_error(preq_struct& request, const decoded_sense& sense) {
  const uint32_t drive = request.actual_drive;
  if (request.reset_count >= most_resets) return next_step::stop;
  if (!drive_is_hba_exposed_non_sata(drive)) {
    reset_after_sense(drive, sense, LOCKUP_SMGR_RESET_TARGET_ERROR_HW);
  } else if (abort_task_set(request) != 0) {
    debug_printf(0, "D%03u AbortTaskSet failed (KC=%02X:%02X)\n", drive, sense.key, sense.asc);
  }
  request.reset_count++;
  return next_step::reissue;
}

next_step resolve_hardware_error(preq_struct& request, const decoded_sense& sense) {
  const auto asc_is = [&](auto... codes) { return ((sense.asc == codes) || ...); };
  uint8_t& reissues = request.recover_retry_count;
  if (reissues == 1 && asc_is(0x05, 0x08, 0x62)) return reset_after_hardware_error(request, sense);
  const bool hopeless = asc_is(0x27, 0x40, 0x42, 0x44, 0x5A);
  if (hopeless) reissues = 2;
  if (reissues == 0) return next_step::reissue;
  if (reissues == 1 && asc_is(0x02, 0x09)) {
    recovery_rezero_unit(request.actual_drive);
    return next_step::reissue;
  }
  if (asc_is(asc_not_ready, asc_no_medium, 0x4C, 0xC4)) return spin_up_and_reissue(request);
  return fail_unless_tabled(request, sense, failure_hardware_error);
}

next_step resolve_aborted_command(preq_struct& request, const decoded_sense& sense) {
  const uint32_t drive = request.actual_drive;
  if (asc_blames_link(sense.asc)) link_error_seen = 1;
  if (sense.asc == asc_unrecovered_read) return resolve_bad_block(request, sense);
  if (request.recover_retry_count == 0) return next_step::reissue;
  if (request.recover_retry_count > 1) {
    mp_increment_counter(drive, mp_aborted_command_failures);
    return give_drive_up_unless_needed(request, failure_aborted_command);
  }
  if (!asc_blames_link(sense.asc) || request.reset_count >= most_resets) {
    return spin_up_and_reissue(request);
  }
  if (!drive_is_hba_exposed(drive)) {
    reset_after_sense(drive, sense, LOCKUP_SMGR_RESET_TARGET_ERROR_ABORTED);
  }
  request.reset_count++;
  return next_step::reissue;
}

// A deferred error says that data which the drive had accepted is lost.
bool lost_earlier_write(uint32_t drive, const decoded_sense& sense) {
  if (!sense.deferred || sense.key == sense_recovered_error) return false;
  const bool self_test_notice =
      sense.key == sense_hardware_error && sense.asc == 0x44 && sense.ascq == 0x9D;
  return !self_test_notice || drive_params[drive].write_cache_status & write_cache_is_enabled;
}

next_step scsi_error_resolution(preq_struct& request) {
  const decoded_sense sense = preq_decode_sense(request);
  if (lost_earlier_write(request.actual_drive, sense)) {
    return give_drive_up(request, failure_deferred_write);
  }
  switch (sense.key) {
    case sense_none:
      return resolve_no_sense(request);
    case sense_recovered_error:
      return resolve_recovered_error(request, sense);
    case sense_not_ready:
      return resolve_not_ready(request, sense);
    case sense_medium_error:
      return resolve_medium_error(request, sense);
    case sense_hardware_error:
      return resolve_hardware_error(request, sense);
    case sense_unit_attention:
      return reissue_if(request.recover_retry_count == 0);
    case sense_data_protect:
      return give_drive_up_unless_needed(request, failure_write_protected);
    case sense_aborted_command:
      return resolve_aborted_command(request, sense);
    default:
      return next_step::stop;
  }
}

// When a link fails, so do all the requests that were on it. One reset serves them all.
void spare_waiting_requests_a_reset(uint32_t drive) {
  for (preq_struct& waiting : recover_q) {
    if (waiting.actual_drive == drive && waiting.reset_count == 0) waiting.reset_count = 1;
  }
}

next_step reset_after_link_error(preq_struct& request, failure_reason reason) {
  const uint32_t drive = request.actual_drive;
  if (drive_is_gone(drive)) return next_step::stop;
  if (request.path != pal_device(drive).ActivePath) return next_step::reissue;
  const uint8_t most = removal_loses_data(drive) ? most_resets_of_needed : most_resets;
  if (request.reset_count >= most) return give_drive_up(request, reason);
  // The drive has been reset since the request failed.
  if (request.recover_retry_count == 0 && request.reset_count != 0) return next_step::reissue;

  spare_waiting_requests_a_reset(drive);
  if (drive_is_hba_exposed_non_sata(drive)) {
    if (const uint32_t status = abort_task_set(request)) {
      debug_printf(0, "D%03u AbortTaskSet failed (smgr_status=0x%X)\n", drive, status);
    }
  } else if (const uint32_t status = reset_device(drive)) {
    debug_printf(0, "D%03u reset failed (smgr_status=0x%X)\n", drive, status);
    lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_SEQUENCE);
  }
  request.reset_count++;
  return reissue_if(!drive_is_gone(drive));
}

next_step resolve_link_error(preq_struct& request, failure_reason reason) {
  link_error_seen = 1;
  return reset_after_link_error(request, reason);
}

// The time-out itself has reset the drive.
next_step resolve_timeout(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  // All units may wait for a save of the configuration, which can do without the drive.
  const bool saves = is_drive_write(request) && request.code.originator_code == ORIG_RIS_REQUEST;
  const uint8_t most_time_outs = saves && keeps_timing_out_alone(drive) ? 2 : 4;
  mp_increment_counter(drive, mp_timeouts);
  if (time_out_is_excused(drive)) return next_step::reissue;
  if (request.reset_count++ == 0 && !is_drive_read(request)) return next_step::reissue;
  switch (find_time_out_cause(request)) {
    case time_out_cause::drive:
      return give_drive_up(request, failure_timeout);
    case time_out_cause::none:
    case time_out_cause::block:
    case time_out_cause::many_blocks:
      return next_step::stop;
    case time_out_cause::another_read:
    case time_out_cause::unknown:
      break;
  }
  if (request.reset_count < most_time_outs) return next_step::reissue;
  return give_drive_up_unless_needed(request, failure_timeout);
}

// A drive that tries for long to read bad blocks is reset for each, and may not get to a write in
// between. A read that ends so is asked for once more. A write fails for the host, unless another
// drive has the data.
uint8_t most_resets_for_others(const preq_struct& request) {
  const bool is_last_way =
      is_host_io(request) && is_drive_write(request) && removal_loses_data(request.actual_drive);
  return is_last_way ? most_resets_of_needed : most_resets;
}

next_step resolve_completion_code(preq_struct& request) {
  const uint8_t reissues = request.recover_retry_count;
  switch (request.iop_error) {
    case SMGR_ERR_ABORTED:
      return reissue_if(reissues <= 2 && !(request.transfer.flags & transfer_own_buffer));
    case SMGR_ERR_COMPLETION:
      return has_sense_data(request) ? scsi_error_resolution(request) : next_step::stop;
    case SMGR_ERR_SEL_TMO:
      mp_increment_counter(request.actual_drive, mp_timeouts);
      return resolve_link_error(request, failure_timeout);
    case SMGR_ERR_PARITY:
    case SMGR_ERR_SEQUENCE:
      return resolve_link_error(request, failure_hardware_error);
    case SMGR_ERR_CMD_TMO:
      return resolve_timeout(request);
    case SMGR_ERR_BUS_RESET:
    case SMGR_ERR_UNSOL_RST:
      return reissue_if(reissues <= 4);
    case SMGR_ERR_AUTO:
      mp_increment_counter(request.actual_drive, mp_bad_target_count);
      return give_drive_up(request, failure_request_sense_in_recovery);
    case SMGR_ERR_BDR_SENT:
      return reissue_if(reissues < most_resets_for_others(request));
    case SMGR_ERR_NOT_SENT:
      return reissue_if(reissues <= 1);
    default:
      return next_step::stop;
  }
}

bool drive_may_serve(const preq_struct& request, const logical_cfg* unit) {
  if (!unit) return drive_params[request.actual_drive].drive_present;
  const uint8_t state = unit->drive_state[request.actual_drive];
  const bool reads_unit_data =
      is_drive_read(request) && request.code.originator_code != ORIG_INTERNAL_COMMAND;
  return state != drive_failed && !(state == drive_rebuilding && reads_unit_data);
}

// Does what the error asks for: starts or resets the drive, say, or gives it up. False: the command
// isn't sent again, and `driver_status` is its outcome.
bool prepare_another_try(preq_struct& request, const logical_cfg* unit) {
  request.driver_status = FATAL_ERROR;
  if (is_refused_as_before(request) && refusing_drive_stays(request)) return false;
  return drive_may_serve(request, unit) && resolve_completion_code(request) == next_step::reissue &&
         // The resolution may have waited, and the drive may have failed meanwhile.
         request.recover_retry_count < most_reissues && drive_may_serve(request, unit);
}

drive_error outcome_of(const preq_struct& request) {
  return has_failed(request) ? drive_error::stands : drive_error::settled;
}

}  // namespace

bool drive_is_gone(uint32_t drive) {
  return pal_device(drive).DevState & (DevState::FAILED | DevState::HOT_REMOVED);
}

bool refusing_drive_stays(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const bool writes = is_drive_write(request);
  const uint64_t reserved_area = drive_params[drive].metadata_start;
  if (writes && reserved_area && cdb_lba(request) >= reserved_area) return true;
  const lreq_struct* const parent = request.logical;
  if (!parent || parent->unit >= unit_count || !parent->volume_data) {
    return removal_loses_data(drive);
  }
  const logical_cfg& unit = *parent->volume_data;
  return unit_needs_drive(unit, drive) && !(writes && is_parity_level(unit.fault_tolerance_mode));
}

bool drive_speaks_scsi(uint32_t drive) {
  const uint8_t type = pal_device(drive).DeviceType;
  return type == device_SAS || type == device_PSCSI;
}

bool reissue_settles(preq_struct& request, preq_struct& own) {
  const bool settled = !command_failed(reissue_failed_physical(request, own));
  request.driver_status = settled ? NON_FATAL_ERROR : FATAL_ERROR;
  return settled;
}

drive_error judge_error(preq_struct& request, const logical_cfg* unit) {
  stack_lock_guard lock;
  if (request.retry_count != sent_by_error_task) request.recover_retry_count = 0;
  if (prepare_another_try(request, unit)) {
    request.recover_retry_count++;
    request.retry_count = sent_by_error_task;
    return drive_error::may_pass;
  }
  return outcome_of(request);
}

drive_error process_errors(preq_struct& request, const logical_cfg* unit, preq_struct& own) {
  stack_lock_guard lock;
  request.recover_retry_count = 0;
  while (prepare_another_try(request, unit) && !reissue_settles(request, own)) continue;
  return outcome_of(request);
}
