#include "src/parse/recovery/failed_request.h"

#include <optional>

#include "src/bkgnd/media_errors.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/media_repair.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/pieces.h"
#include "src/raid/common/raid5.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

constexpr uint8_t went_through_error_task = 0x80;  // in `code_path_debug`

// One failed request, and what has been found out about it.
struct resolution {
  preq_struct& request;
  lreq_struct& parent;
  const uint32_t drive;
  logical_cfg* const unit;       // null when the request belongs to none
  bool avoid_drive = false;      // the parent shall try again without this drive
  bool redundant_write = false;  // the write counts as done once its drive is failed
  bool block_repaired = false;
  bool block_is_lost = false;
  std::optional<uint16_t> stripe_lock = {};  // taken for the recovery

  bool unsettled() const { return has_failed(request); }
  bool unit_failed() const { return unit->volume_state == volume_FAILED; }
  bool has_redundancy() const { return unit && unit->fault_tolerance_mode != raid_0; }
};

bool is_verify(const preq_struct& request) {
  return request.scsi_cdb[0] == SCSI_VERIFY_10 || request.scsi_cdb[0] == SCSI_VERIFY_16;
}

bool accesses_blocks(const preq_struct& request) {
  return is_drive_read(request) || is_drive_write(request) || is_verify(request);
}

bool recovery_applies(const preq_struct& request) {
  if (request.code.originator_code == ORIG_PASS_THROUGH) return false;
  if (request.actual_drive >= PALMGR.MaxDrivesOnCtlr) return false;
  return is_host_io(request) || accesses_blocks(request) ||
         request.iop_error == SMGR_ERR_BUS_RESET || request.iop_error == SMGR_ERR_UNSOL_RST;
}

bool worth_sending_again(const resolution& work) {
  if (!drive_params[work.drive].drive_present) return false;
  if (!work.unit) return true;
  const uint8_t state = work.unit->drive_state[work.drive];
  if (state == drive_rebuilding) return !is_drive_read(work.request) && !work.unit_failed();
  return state != drive_failed;
}

// A rebuild compares its target with the others, and writes what can't be read there.
bool is_about_to_be_written(const resolution& work) {
  return work.unit && work.unit->drive_state[work.drive] == drive_rebuilding &&
         is_drive_read(work.request) && !is_host_io(work.request);
}

// Keeps writes away from the blocks while they are regenerated. False: somebody else has them, and
// a host's request has got the stripe range for which the ERROR task queues it up.
bool recovery_stripe_lock(resolution& work) {
  preq_struct& request = work.request;
  // A write has its lock. Asking for whole rows on top of it, two failed neighbours would wait for
  // each other. Nor does the lock of an operation of several steps end before its last one.
  if (work.stripe_lock || is_drive_write(request) || request.sequence) return true;
  if (request_type_of(work.request) & req_own_stripe_locks) return true;
  // A spare that served the request may have been released meanwhile; its member hasn't.
  const uint32_t position = raid_member_position(*work.unit, request.drive);
  if (position == no_position || cdb_lba(request) < work.unit->offset_to_data) return true;

  // The repair writes physical blocks whole.
  const block_run asked = blocks_of(request);
  const block_run blocks =
      is_host_io(request) ? with_whole_physical_blocks(work.drive, asked, *work.unit) : asked;
  const unit_range range = raid_member_lba_adjust(*work.unit, position, blocks.first, blocks.count);
  uint16_t handle;
  const std::optional<stripe_conflict> holder =
      try_lock_stripe_range(range.start, range.length, work.parent.unit, work.parent, handle);
  if (!holder) {
    work.stripe_lock = request.stripe_index = handle;
  } else if (is_host_io(request)) {
    set_stripe_range(request, range);
  }
  // The issuer of an internal command keeps its lock. A host command that holds one does so for
  // another part of its data, and may release it at any moment.
  return !holder || (!is_host_io(request) && holder->owner == &work.parent);
}

progress use_redundancy(resolution& work) {
  preq_struct& request = work.request;
  if (is_host_io(request)) {
    if (!recovery_stripe_lock(work)) return progress::postponed;
    const auto recover_read = raid_methods_of(*work.unit).recover_read;
    if (recover_read && !is_verify(request)) {
      recover_read(request, work.parent.unit, *work.unit, work.redundant_write);
    }
  }
  if (work.unsettled() && !is_drive_write(request) && !work.unit_failed() &&
      !is_about_to_be_written(work)) {
    work.avoid_drive = true;
    if (request.iop_error == SMGR_ERR_NOT_SENT) handle_ure_overwrite(request);
  }
  return progress::done;
}

// A test of the medium takes a block that the drive could only just read for a bad one.
bool is_weak_block(const resolution& work, const decoded_sense& sense) {
  return sense.key == sense_recovered_error && request_type_of(work.request) & req_media_test &&
         asc_names_bad_block(sense.asc);
}

bool needs_block_repair(const resolution& work) {
  const preq_struct& request = work.request;
  if (!has_sense_data(request) || !accesses_blocks(request)) return false;
  const uint8_t state = work.unit->drive_state[work.drive];
  if (state != drive_good && state != drive_rebuilding) return false;
  const decoded_sense sense = preq_decode_sense(request);
  return (sense.key == sense_medium_error && asc_names_bad_block(sense.asc)) ||
         (sense.key == sense_aborted_command && sense.asc == asc_unrecovered_read) ||
         is_weak_block(work, sense) ||
         drive_error_in_table(work.drive, sense.key, sense.asc, sense.ascq);
}

void give_drive_up(resolution& work, monitoring_counter counter, failure_reason reason) {
  mp_increment_counter(work.drive, counter);
  // Once it has been pulled, it may be on its way back.
  if (drive_params[work.drive].drive_present) fail_device(work.drive, &work.request, reason);
  if (!work.has_redundancy()) {
    work.request.driver_status = FATAL_ERROR;
  } else if (work.redundant_write && !work.unit_failed() &&
             !(IoPathVars.diags_options & diags_never_fail_drives)) {
    work.request.driver_status = NON_FATAL_ERROR;
  }
}

// To try the drive with each command that failed would keep all others from this task for minutes,
// and so each change of the configuration. So it goes, unless a unit can't do without it.
// Nor is a drive asked for the data that the unit doesn't read there: it may be a new one by now.
bool is_too_slow(const resolution& work) {
  return work.request.iop_error == SMGR_ERR_CMD_TMO && keeps_timing_out_alone(work.drive) &&
         worth_sending_again(work) && ris_drive_is_configured(work.drive) &&
         !removal_loses_data(work.drive) && !is_about_to_be_written(work);
}

// True if the drive may only have tried for long to read a bad block, and served nobody meanwhile:
// that is no reason to give it up. But one that can't read a block which was repaired before has
// worse trouble. To find out, the request's blocks are read, so it may be settled afterwards.
bool may_have_waited_for_bad_block(preq_struct& request) {
  constexpr uint32_t most_time_outs = 3;  // a dead disk has reads, too, and a reset may wake it
  const bool beside_read = request.abort_on_timeout & preq_beside_read;
  if (!beside_read && !is_drive_read(request)) return false;
  const block_run asked = blocks_of(request);
  const std::optional<uint64_t> listed =
      media_error_first_in(request.actual_drive, asked.first, asked.end());
  // One that still fails reads is marked as lost, and some disks try for long to read that, too.
  const bool was_repaired = listed && !media_error_stands(request.actual_drive, *listed);
  switch (find_time_out_cause(request)) {
    case time_out_cause::drive:
      return false;
    case time_out_cause::many_blocks:
      return true;
    case time_out_cause::block:
      return !was_repaired || !physical_block_of(request.actual_drive, *listed)
                                   .contains(preq_decode_sense(request).information);
    case time_out_cause::none:
    case time_out_cause::another_read:
      return time_outs_in_a_row(request.actual_drive) <= most_time_outs;
    case time_out_cause::unknown:
      return beside_read;
  }
  return false;
}

void resume_after_repair(resolution& work) {
  preq_struct& request = work.request;
  work.block_repaired = true;
  if (is_drive_write(request) && work.unsettled() &&
      process_errors(request, work.unit, *recovery().own) == drive_error::stands &&
      !refusing_drive_stays(request)) {
    give_drive_up(work, mp_remap_write_errors, failure_write_after_remap);
  }
  count_reallocation(request);
  // A try that ended in a repair is not held against the parent: when every copy is damaged
  // somewhere, a read succeeds only after the last repair. The limit is for repairs that don't
  // last.
  constexpr uint8_t most_repairs = 64;
  if (request.code.originator_code != ORIG_INTERNAL_COMMAND &&
      work.parent.med_err_retry_cnt < most_repairs) {
    work.parent.med_err_retry_cnt++;
    work.parent.retry_count++;
  }
}

// A write is sent again after its repair. It may begin in one damaged physical block and end in
// another.
repair_result repair_named_blocks(resolution& work) {
  preq_struct& request = work.request;
  constexpr uint32_t most_damaged_ends = 2;
  for (uint32_t repairs = 1;; repairs++) {
    const uint64_t block = preq_decode_sense(request).information;
    const repair_result result =
        recover_media_error(work.drive, block, request, work.parent.unit, *work.unit);
    if (result != repair_result::repaired || !is_drive_write(request)) return result;
    const bool meets_another = !reissue_settles(request, *recovery().own) &&
                               needs_block_repair(work) &&
                               preq_decode_sense(request).information != block;
    if (!meets_another || repairs == most_damaged_ends) return result;
  }
}

progress repair_bad_block(resolution& work) {
  preq_struct& request = work.request;
  if (!needs_block_repair(work)) return progress::done;
  const bool data_is_lost = is_drive_read(request) && work.unsettled() && !work.has_redundancy();
  if (data_is_lost && !is_weak_block(work, preq_decode_sense(request))) return progress::done;
  if (!find_first_unrecovered_lba(request)) return progress::done;
  const decoded_sense sense = preq_decode_sense(request);
  // The drive names a block that it wasn't asked for. What the redundancy has served stands.
  if (sense.information - cdb_lba(request) >= cdb_blocks(request)) return progress::done;
  if (IoPathVars.diags_options & diags_no_block_repair) {
    request.driver_status = FATAL_ERROR;
    return progress::done;
  }

  if (!recovery_stripe_lock(work)) return progress::postponed;
  repair_result result = repair_named_blocks(work);
  // A unit rather keeps a bad block than lose one of its last drives.
  if (result == repair_result::failed && removal_loses_data(work.drive)) {
    result = repair_result::data_lost;
    media_error_mark_unfixable(work.drive, preq_decode_sense(request).information);
  }
  recovery().dealt_with_bad_block = result != repair_result::postponed;
  switch (result) {
    case repair_result::repaired:
      resume_after_repair(work);
      break;
    case repair_result::data_lost:
      work.block_is_lost = true;
      if (drive_params[work.drive].drive_present && work.unsettled()) handle_ure_overwrite(request);
      break;
    case repair_result::failed:
      give_drive_up(work, mp_format_errors, failure_error_task_gave_up);
      break;
    case repair_result::postponed:
      return progress::postponed;
  }
  return progress::done;
}

progress recover(resolution& work) {
  if (worth_sending_again(work)) {
    // The task waits for the next try only at a drive that reports its errors: that answers soon.
    const drive_error verdict = was_not_answered(work.request)
                                    ? judge_error(work.request, work.unit)
                                    : process_errors(work.request, work.unit, *recovery().own);
    if (verdict == drive_error::may_pass) return progress::sent_again;
    if (verdict == drive_error::settled) return progress::done;
  }
  if (!work.unit) return progress::done;
  progress result = use_redundancy(work);
  if (result == progress::done) result = repair_bad_block(work);
  if (work.stripe_lock) unlock_stripe(work.parent.unit, *work.stripe_lock);
  return result;
}

void ask_for_another_way(resolution& work) {
  preq_struct& request = work.request;
  const bool may_help = !unit_needs_drive(*work.unit, work.drive) || time_is_left_for(request);
  request.driver_status = may_help ? FATAL_ERROR | RETRY : FATAL_ERROR;
  if (!(request_type_of(work.request) & req_repeated)) work.parent.med_err_retry_cnt = 0;
  const bool unreadable =
      recovery().member_medium_error || preq_decode_sense(request).key == sense_medium_error;
  if (unreadable && !work.block_repaired) request.driver_status |= UNRECOVERABLE_MEDIUM_ERROR;
}

// A member that misses a write is no longer a copy of anything: it takes the write, or it goes. If
// a unit can't do without it, the write fails instead.
void write_or_give_drive_up(resolution& work) {
  preq_struct& request = work.request;
  if (!drive_is_gone(work.drive) && worth_sending_again(work)) {
    if (is_refused_as_before(request) && refusing_drive_stays(request)) return;
    if (reissue_settles(request, *recovery().own)) return;
    if (refusing_drive_stays(request)) return;
    if (!drive_is_gone(work.drive)) fail_device(work.drive, &request, failure_protocol_error);
  }
  if (!work.unit_failed()) request.driver_status |= RETRY;
}

// Even a unit without redundancy has a drive too many while a member's data moves to or from a
// spare, and just afterwards.
bool another_drive_has_the_data(const resolution& work) {
  if (!work.unit || !is_host_io(work.request)) return false;
  if (raid_member_position(*work.unit, work.drive) == no_position) return true;
  const member_service service = service_of(*work.unit, work.request.drive);
  const uint32_t twin = work.drive == service.member ? service.substitute : service.member;
  return twin != work.drive && work.unit->drive_state[twin] == drive_good;
}

void set_final_status(resolution& work) {
  if (!work.unsettled()) return;
  work.parent.fatal_phys_drive = static_cast<uint8_t>(work.drive);
  if (work.avoid_drive) {
    ask_for_another_way(work);
  } else if (is_drive_write(work.request) && work.block_is_lost) {
    // The write covers only a part of a physical block that nobody can read, and the drive refuses
    // it for that. But it has to get the other blocks of the write: their other copies have them by
    // now, and new parity counts on them.
    if (!write_without_bad_blocks(work.request) && !refusing_drive_stays(work.request) &&
        !drive_is_gone(work.drive)) {
      fail_device(work.drive, &work.request, failure_write_after_remap);
    }
  } else if (is_drive_write(work.request) && work.request.operation_type != RECOVER_OPERATION &&
             (work.has_redundancy() || another_drive_has_the_data(work))) {
    write_or_give_drive_up(work);
  }
}

}  // namespace

progress resolve_failed_request(preq_struct& request) {
  lreq_struct& parent = *request.logical;
  logical_cfg* unit = global_ris && parent.unit < unit_count ? parent.volume_data : nullptr;
  resolution work = {request, parent, request.actual_drive, unit};
  request.driver_status = FATAL_ERROR;
  parent.code_path_debug |= went_through_error_task;
  recovery().member_medium_error = recovery().dealt_with_bad_block = false;
  request.parity_group_number = unit ? raid_parity_group_of_drive(work.drive, *unit) : 0;
  work.avoid_drive = request.parity_group_number == no_parity_group;

  if (is_too_slow(work) && !may_have_waited_for_bad_block(request)) {
    give_drive_up(work, mp_timeouts, failure_timeout);
  }
  if (!work.unsettled()) return progress::done;
  if (flush_spoils_copy(request)) {
    give_drive_up(work, mp_write_errors_hard, failure_deferred_write);
  }
  // Not failed after all: another drive may have gone meanwhile, and a unit now needs this one.
  if (flush_has_lost_data(request) && drive_queues[work.drive].has_stale_block.exchange(0)) {
    fail_next_flush_of_units_of(work.drive);
    restart_drive_queue(work.drive);
  }
  if (request.operation_type == RECOVER_OPERATION) {
    raid5_regenerate_parity_range(request);
  } else if (!work.avoid_drive && recovery_applies(request)) {
    if (const progress result = recover(work); result != progress::done) return result;
  }
  set_final_status(work);
  return progress::done;
}
