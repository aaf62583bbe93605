// Whether a request that failed at its drive is simply sent again.
#include "project_ostrel/locks.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/schedule.h"
#include "src/core/queues/time_limits.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/runtime/heartbeat.h"

namespace {

constexpr uint32_t enclosure_busy_microseconds = 50000;

enum class verdict : uint8_t { give_up, retry, retry_after_pause };

bool drive_was_full(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  return request.iop_error == SMGR_ERR_COMPLETION &&
         request.iop_scsi_status == scsi_task_set_full &&
         (drive_queues[drive].outstanding != 0 || drive_params[drive].accel_io_path_enabled);
}

void freeze_if_unreachable(const preq_struct& request, const PAL_DEVICE_INFO& device) {
  const uint8_t status = request.iop_scsi_status;
  if ((status != scsi_open_refused && status != scsi_open_timed_out) ||
      device.DeviceType != device_SAS ||
      device.DevState & (DevState::blocked | DevState::IO_FREEZE_RETRY_REQ)) {
    return;
  }
  const PAL_DEVICE_PATH& path = device_path(request.actual_drive, request.path);
  PAL_API_DeviceIoFreeze(path.RootIndex, path.Handle, DevState::IO_FREEZE_RETRY_REQ);
}

// What the host has passed to the drive was reset because others waited for it, and would hold them
// up again. So would a read of a bad block for which the drive tries on and on.
bool has_held_others_up(const preq_struct& request) {
  const bool reads_on = request.code.originator_code == ORIG_PASS_THROUGH &&
                        reads_blocks(request) &&
                        heartbeat_seconds - request.sent_at >= usual_timeout;
  return request.iop_error == SMGR_ERR_BDR_SENT && (is_long_host_command(request) || reads_on);
}

bool owner_wants_no_retry(const preq_struct& request, const PAL_DEVICE_INFO& device) {
  const uint8_t originator = request.code.originator_code;
  if (originator == ORIG_PASS_THROUGH && in_hd_cert_mode()) return true;
  if (has_held_others_up(request)) return true;
  if (request.iop_error == SMGR_ERR_CMD_TMO && device.DeviceType != device_SES &&
      originator != ORIG_INTERNAL_OTHER) {
    return true;
  }
  return request_type_of(request) & (req_marked_block | req_media_test);
}

// The drive would only say the same again, or the ERROR task has to hear of it.
bool sense_is_final(const preq_struct& request, bool sata) {
  constexpr uint8_t block_characteristics_page = 0xB1;
  const decoded_sense sense = preq_decode_sense(request);
  if (sense.deferred || (sata && sense.key == sense_hardware_error &&
                         sense.asc == asc_internal_failure && sense.ascq == 0)) {
    return true;
  }
  if (is_refused_as_before(request)) return true;
  switch (request.scsi_cdb[0]) {
    case SCSI_TEST_UNIT_READY:
      return sense.key == sense_not_ready;
    case SCSI_START_UNIT:
      return sense.key == sense_hardware_error || is_starting_up(sense);
    case SCSI_READ_10:
    case SCSI_READ_16:
      // The drive may have tried for seconds.
      return (request.retry_count != usual_retry_count ||
              request_type_of(request) & req_repeated) &&
             sense.key == sense_medium_error && (sense.valid || sata);
    case SCSI_SYNC_CACHE_10:
    case SCSI_SYNC_CACHE_16:
      return flush_has_lost_data(request);
    case SCSI_INQUIRY:
      return request.scsi_cdb[2] == block_characteristics_page &&
             sense.key == sense_illegal_request;
    default:
      return false;
  }
}

bool retry_may_help(const preq_struct& request, const PAL_DEVICE_INFO& device) {
  if (request.retry_count == sent_by_error_task) return drive_was_full(request);
  if (device.DevPresStatus == 1 && device.DeviceType == device_SES &&
      !(device.DevState & DevState::blocked) && request.retry_count > 1) {
    return true;
  }
  if (!drive_params[request.actual_drive].drive_present ||
      request.iop_scsi_status == scsi_sata_overrun || request.xor_read & xor_read_in_flight ||
      sense_is_final(request, device.DeviceType == device_SATA)) {
    return false;
  }
  return request.retry_count != 0 || drive_was_full(request);
}

// A full queue is no error, and costs no retry.
verdict prepare_retry(preq_struct& request, const PAL_DEVICE_INFO& device) {
  if (device.DeviceType == device_SES && request.iop_scsi_status == scsi_task_set_full) {
    request.driver_status = 0;
    return verdict::retry_after_pause;
  }
  if (drive_was_full(request)) {
    request.driver_status = 0;
    if (drive_is_host_side(request.actual_drive)) wear_poll_time = 0;
    return verdict::retry;
  }
  if (request.retry_count == 0) return verdict::give_up;
  request.retry_count--;
  request.driver_status = NON_FATAL_ERROR;
  fold_physical_status(request);
  return verdict::retry;
}

verdict judge_failure(preq_struct& request) {
  stack_lock_guard lock;
  const PAL_DEVICE_INFO& device = pal_device(request.actual_drive);
  freeze_if_unreachable(request, device);
  // The check after a bus reset must never wait in a queue: the next reset sends the same request.
  if (request_type_of(request) & req_reset_check) return verdict::give_up;
  if (request.iop_scsi_status == scsi_aborted_with_others ||
      request.iop_scsi_status == scsi_target_reset) {
    if (!(request.xor_read & xor_read_in_flight)) return verdict::retry;
    request.iop_error = SMGR_ERR_DATA_SPOILED;
  }
  if (owner_wants_no_retry(request, device) || !retry_may_help(request, device)) {
    return verdict::give_up;
  }
  return prepare_retry(request, device);
}

}  // namespace

bool retry_physical_request(preq_struct& request) {
  const verdict next = judge_failure(request);
  if (next == verdict::give_up) return false;
  if (next == verdict::retry_after_pause && OS_stack_lock_not_held()) {
    OS_stall_us(enclosure_busy_microseconds);
  }
  queue_drive_request(request, queue_as::requeue);
  return true;
}
