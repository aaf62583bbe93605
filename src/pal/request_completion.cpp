#include "src/pal/request_completion.h"

#include <cstring>

#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/logs/request_log.h"
#include "src/core/bypass/bypass.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/schedule.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "src/tasks/runtime/timeout_list.h"

namespace {

void decrement_physical_counts(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  drive_queue_struct& queue = drive_queues[drive];
  OS_atomic_decrement(&IoPathVars.physicals_outstanding);
  OS_atomic_increment(&IoPathVars.physicals_completed);
  if (request.queue_flags & 1) OS_atomic_decrement(&queue.long_timeout_outstanding);
  const auto left = static_cast<int32_t>(OS_atomic_decrement(queue.outstanding.word()));
  if (left < 0)
    lock_up(LOCKUP_REQ_NEGATIVE_CURRENT_COUNT, {"decremement_physical_counts", "palapi", 3187});
  if (left == 0 && device_is(drive, DevState::ABORT_TS_FAILED)) {
    PAL_API_ClearDeviceState(drive, DevState::ABORT_TS_FAILED);
  }
}

// The rebuild's window counts from the last host request that its rotating drives finished.
[[gnu::noinline]] void extend_rebuild_window(const preq_struct& request) {
  const drive_params_entry& drive = drive_params[request.actual_drive];
  if (drive.rpm == rpm_solid_state || drive.rebuild_queue_depth == 0 ||
      (request_type_of(request) & (req_unit | req_rebuild)) != req_unit) {
    return;
  }
  stack_lock_guard lock;
  const uint32_t now = OS_timestamp();
  if (rebuild_throttle.mode == throttle_window &&
      now - rebuild_throttle.window_start < rebuild_throttle.window_length) {
    rebuild_throttle.window_start = now;
  }
}

[[gnu::cold, gnu::noinline]] void keep_statistics(const preq_struct& request) {
  uint32_t time = request.start_time;
  if (IoPathVars.pms_running) {
    time = OS_timestamp();
    pms_drive_request_done(request, time);
  }
  if (IoPathVars.prequest_log_enabled) log_preq(request, time);
}

[[gnu::cold, gnu::noinline]] void inject_error(preq_struct& request) {
  stack_lock_guard lock;
  if (!fault_parameters.deselect(request.actual_drive)) return;
  request.driver_status = FATAL_ERROR;
  request.iop_error = fault_parameters.iop_error;
  request.iop_scsi_status = fault_parameters.iop_scsi_status;
  request.iop_sense_byte_0 = fault_parameters.iop_sense_byte_0;
  request.iop_sense_key = fault_parameters.iop_sense_key;
  request.iop_sense_code = fault_parameters.iop_sense_code;
  request.iop_sense_qual = fault_parameters.iop_sense_qual;
  memcpy(request.iop_info_dword, fault_parameters.iop_info_dword, sizeof request.iop_info_dword);
}

[[gnu::cold, gnu::noinline]] void record_error(preq_struct& request) {
  if (request_type_of(request) != req_marked_block) log_media_error(request);
  count_drive_error(request);
  record_drive_error(request);
  if (preq_decode_sense(request).key == sense_medium_error) {
    note_unreadable_block(request.actual_drive);
  }
  if (flush_has_lost_data(request)) note_block_lost_in_flush(request);
  if (has_failed(request)) PAL_API_LogRequestError(request);
}

// The drive may have had a read already when it told of a block that it has lost, and have been
// failed for that since. It leaves service before the mark of the stale block goes.
bool copy_may_be_stale(uint32_t drive) {
  return drive_queues[drive].has_stale_block || !drive_params[drive].drive_present;
}

// Finishes a request of the bypass, or sends a failed one again. False: it has yet to be finished.
bool hand_back(preq_struct& request) {
  if (request.code.originator_code == ORIG_BYPASS) {
    complete_bypass_request(request);
    return true;
  }
  return has_failed(request) && retry_physical_request(request);
}

void complete(preq_struct& request) {
  // A request that completes twice may be somebody else's by now. And while it is listed as
  // outstanding, others look at its command.
  const bool was_out = timeout_list_remove(&request);
  REQUIRE_IN_TESTS(was_out, LOCKUP_REQ_NOT_OUTSTANDING);
  undo_write_verify(request);
  drive_latency_unwatch(request);
  decrement_physical_counts(request);
  if (IoPathVars.rebuild_running) extend_rebuild_window(request);
  if (request.collected.start_time_collected) keep_statistics(request);
  if (request.driver_status == 0 && IoPathVars.error_types & inject_request_error) {
    inject_error(request);
  }
  if (request.driver_status != 0) {
    record_error(request);
  } else if (copy_may_be_stale(request.actual_drive) && reads_for_unit(request)) {
    mark_not_sent(request);
  }

  const uint32_t drive = request.actual_drive;
  const bool drive_is_full =
      request.driver_status != 0 && request.iop_scsi_status == scsi_task_set_full;
  const bool gone = hand_back(request);
  // The drive gets its next request before the slower work on this one. A full drive gets it with
  // the retry of this one, if there is any.
  if (!drive_is_full || !gone) issue_queued_drive_requests(drive);
  if (!gone) physical_request_complete(request);
}

}  // namespace

uint32_t PAL_API_CompletePhysicalRequest(PAL_ROOT*, PALPhyReq* request) {
  if (!request) return pal_success;
  OS_deferred_enter();
  complete(*request->UserCmdPtr);
  OS_deferred_exit();
  return pal_success;
}

uint32_t PAL_CO_IssueRequest(void* physical) {
  constexpr uint8_t adapter_command = 0xE1;
  auto& request = *static_cast<preq_struct*>(physical);
  if (!request.logical) return pal_failed;
  request.logical->physical_count = 1;
  internal_command_desc command = {.opcode = adapter_command,
                                   .drive = PALMGR.PALRootPtr[request.bus_id]->DevIndex,
                                   .options = 1,
                                   .length = request.transfer.bytes_to_transfer,
                                   .logical = request.logical,
                                   .physical = &request};
  return command_failed(__internal_command(command)) ? pal_failed : pal_success;
}
