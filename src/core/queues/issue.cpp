#include "src/core/queues/issue.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/bypass.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/resource/alloc_waiters.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "src/tasks/runtime/timeout_list.h"

uint8_t write_verify_enabled;
interlocked<uint64_t> units_held_by_removals;
interlocked<uint32_t> drive_left_for_later{MAX_BMIC_DRIVES};

namespace {

constexpr uint8_t force_unit_access = 0x08;   // in byte 1 of a READ
constexpr uint32_t protocol_without_fua = 2;  // besides protocol_virtual
constexpr uintptr_t submitted_marker = 0x12345678;

// The requests that count in a drive's performance statistics.
constexpr uint32_t counted_writes =
    req_unit | req_task_waits | req_foreground | req_flush | req_host;
constexpr uint32_t counted_reads = counted_writes | req_cache;

// The records of a request's drive.
struct target_drive {
  drive_queue_struct& queue;
  drive_params_entry& params;
  const PAL_DEVICE_INFO& device;
};

// Whether the request may go.

// Asked again, since the unit may have changed after the request was planned.
[[gnu::always_inline]] inline uint8_t refusal_by_unit_now(const preq_struct& request) {
  if (is_bypass(request)) return bypass_request_is_current(request) ? 0 : FATAL_ERROR;
  const bool of_unit = !is_firmware_request(request) && request.logical && unit_record_of(request);
  if (!of_unit) return 0;
  const uint8_t state = unit_record_of(request)->drive_state[request.actual_drive];
  return state == drive_good ? 0 : refusal_by_drive_state(request, state);
}

const PAL_DEVICE_PATH& choose_path(preq_struct& request, const PAL_DEVICE_INFO& device) {
  if (request.code.originator_code != ORIG_PASS_THROUGH) request.path = device.ActivePath;
  const PAL_DEVICE_PATH& path = device.Path[request.path % device_path_count];
  request.bus_id = path.RootIndex;
  return path;
}

// Requests of a unit wait for a removed drive to be failed, so that they find the unit's new state.
// Once the drive is being failed nothing restarts its queue, so a request must fail now.
bool ends_with_device(const preq_struct& request, uint32_t state) {
  if (state & DevState::FAILED) return true;
  return state & DevState::HOT_REMOVED &&
         (is_firmware_request(request) || !drive_or_non_disk_present(request.actual_drive));
}

// For a request whose path has no root. Nobody restarts the queue of a device that isn't there, and
// whatever waited at its head would also block the device that takes the index next.
bool path_may_appear(const preq_struct& request, const PAL_DEVICE_INFO& device) {
  if (discovery_in_progress && !pal_discovery_done()) return true;
  return device.PathsPresent != 0 && request.code.originator_code != ORIG_PASS_THROUGH;
}

[[gnu::cold, gnu::noinline]] preq_reject finish_unsent(preq_struct& request,
                                                       uint8_t status = FATAL_ERROR) {
  mark_not_sent(request, status);
  if (is_firmware_request(request)) {
    physical_post_process(request);
  } else {
    physical_request_complete(request);
  }
  return reject_none;
}

[[gnu::cold, gnu::noinline]] preq_reject held_by_bus_reset(const preq_struct& request) {
  if (bus_reset[request.bus_id].countdown != 0) return reject_port_reset;
  const bool unanswered = drive_queues[request.actual_drive].tur_after_reset;
  return unanswered && request.logical != reset_logical_request ? reject_after_reset : reject_none;
}

// While a removal is dealt with, the firmware's own commands pass only if they look after devices
// and their errors, or flush a cache, and the host's if they go to a unit that the drive had no
// part in, or past the units to a drive. The units' I/O there would wait behind these.
bool passes_disabled_driver(const preq_struct& request) {
  if (is_firmware_request(request)) {
    return request.logical == reset_logical_request || has_own_memory(request.logical->wake_id) ||
           request.scsi_cdb[0] == SCSI_SYNC_CACHE_10;
  }
  if (request.code.originator_code == ORIG_PASS_THROUGH) {
    return request.actual_drive != drive_left_for_later;
  }
  if (!request.logical) return false;
  const uint32_t unit = unit_number_of(request);
  return unit < unit_count && !(units_held_by_removals >> unit & 1);
}

// The host's I/O to a unit, on a drive whose queue a rebuild shares.
bool competes_with_rebuild(uint32_t type, const drive_params_entry& params) {
  return IoPathVars.rebuild_running && params.rebuild_queue_depth != 0 &&
         (type & (req_unit | req_task_waits | req_rebuild)) == req_unit;
}

[[gnu::noinline]] bool yields_to_rebuild(const preq_struct& request,
                                         const drive_params_entry& params) {
  const uint32_t drive = request.actual_drive;
  return drive_queues[drive].outstanding > params.rebuild_queue_depth ||
         (!is_firmware_request(request) && rebuild_window_holds(drive));
}

void read_past_drive_cache(preq_struct& request, const PAL_ROOT* root) {
  if (is_drive_read(request) && root && root->Protocol != protocol_without_fua &&
      root->Protocol != protocol_virtual) {
    request.scsi_cdb[1] |= force_unit_access;
  }
}

// What goes with a request that is sent.

// Remembers whether the request counts in the statistics, since its latency is counted at its end.
[[gnu::cold, gnu::noinline]] void count_in_statistics(preq_struct& request, uint32_t type) {
  const bool reads = is_drive_read(request);
  request.collected.counted = (type & (reads ? counted_reads : counted_writes)) != 0;
  if (!request.collected.counted) return;
  reads ? pms_drive_read(request.actual_drive) : pms_drive_write(request.actual_drive);
}

// In seconds. Also counts the blocks of a read or write.
uint32_t queue_timeout_for_request(preq_struct& request, uint32_t type,
                                   drive_params_entry& params) {
  const bool reads = is_drive_read(request);
  if (!reads && !is_drive_write(request)) return timeout_of_other_command(request);
  const uint32_t blocks = cdb_blocks(request);
  OS_atomic_add(reads ? &params.cached_sectors_read : &params.cached_sectors_written, blocks);
  if (IoPathVars.pms_running) count_in_statistics(request, type);
  // All units may wait for a save of the configuration.
  const bool is_usual =
      blocks <= largest_usual_transfer || request.code.originator_code == ORIG_RIS_REQUEST;
  return is_usual ? usual_timeout : long_timeout;
}

[[gnu::cold, gnu::noinline]] void convert_to_write_verify(preq_struct& request) {
  request.collected.write_verify_conversion_req = 1;
  request.scsi_cdb[0] = has_long_cdb(request) ? SCSI_WR_VERIFY_16 : SCSI_WR_VERIFY_10;
}

// A tool may wait for hours for its answer. Were that watched, nobody else's command would reach
// the drive meanwhile, and none could time out.
bool latency_matters(const preq_struct& request, uint32_t type) {
  if (request.code.originator_code == ORIG_PASS_THROUGH) return false;
  if (type & req_host || is_bypass(request)) return true;
  return type & req_foreground && (request.logical->command == BMIC_READ || type & req_boosted);
}

bool completes_to_host(const preq_struct& request) {
  constexpr uint32_t originators = 1 << ORIG_HOST_IO | 1 << ORIG_PASS_THROUGH | 1 << ORIG_BYPASS;
  return request.logical && originators >> request.code.originator_code & 1;
}

void address_request(preq_struct& request, const PAL_DEVICE_PATH& path) {
  PALPhyReq& platform = request.PALPhyReq;
  platform.UserCmdPtr = &request;
  platform.RequestType = PAL_REQ_TYPE_SAS;
  if (request.p_request_type != platform_SSP) [[unlikely]] {
    if (request.p_request_type == platform_SMP) platform.RequestType = PAL_REQ_TYPE_SMP;
    if (request.p_request_type == platform_adapter) platform.RequestType = PAL_REQ_TYPE_ADAPTER;
  }
  platform.PALRootPtr = path.PALRootPtr;
  platform.Handle = path.Handle;
}

// The request counts among the drive's already.
void send(preq_struct& request, uint32_t type, const target_drive& to, uint32_t outstanding) {
  request.iop = reinterpret_cast<void*>(submitted_marker);
  request.driver_status = 0;
  request.tried_for = 0;
  request.abort_on_timeout = 0;
  request.msix_vector = completes_to_host(request) ? request.logical->msix_vector : 0;
  request.sg_requires_mapping = 0;
  request.collected.start_time_collected = 0;
  if (IoPathVars.prequest_log_enabled || IoPathVars.pms_running) [[unlikely]] {
    request.collected.start_time_collected = 1;
    request.collected.counted = 0;
    request.start_time = OS_timestamp();
    if (IoPathVars.pms_running) {
      pms_drive_load(request.actual_drive, to.queue.queued + outstanding);
    }
  }

  request.queue_pop_time = latency_not_watched;
  if (to.params.rpm != rpm_solid_state && to.device.DeviceType != device_CNTRL &&
      latency_matters(request, type)) {
    drive_latency_watch(request);
  }
  const uint32_t timeout = queue_timeout_for_request(request, type, to.params);
  if (write_verify_enabled && to.device.DeviceType == device_SATA && is_drive_write(request)) {
    convert_to_write_verify(request);
  }
  arm_timeout(request, type, timeout, to.queue);  // from now on others may look at its command
  OS_atomic_increment(&IoPathVars.physicals_outstanding);

  PAL_ROOT* const root = request.PALPhyReq.PALRootPtr;
  root->SubmitRequest(root, &request.PALPhyReq);
  to.params.last_access_time = OS_time_get();
}

[[gnu::cold, gnu::noinline]] preq_reject refuse(preq_struct& request, preq_reject reason) {
  request.code.reject_code = reason;
  return reason;
}

bool is_sent_again_by_recovery(const preq_struct& request) {
  return request_type_of(request) & req_recovery && request.retry_count == usual_retry_count - 1;
}

// Each command of the bypass might time out there once more, and only the ordinary road can have a
// drive given up. So the bypass avoids one that needed two resets in a row: just for seconds, since
// the second may have helped and the ERROR task reads slowly. After a third it does for a minute.
bool bypass_avoids(uint32_t drive) {
  const uint32_t time_outs = time_outs_in_a_row(drive);
  return time_outs > 2 ? has_timed_out_lately(drive) : time_outs == 2 && has_just_timed_out(drive);
}

// The bypass or a recovery has sent the read before, and the drive was reset for a time-out. If it
// had tried to read a bad block, it would try for as long once more. So the ERROR task gets the
// read, and looks for such a block first.
bool may_meet_bad_block_again(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  return is_drive_read(request) && (is_second_try(request) || is_sent_again_by_recovery(request)) &&
         request.retry_count != sent_by_error_task && has_timed_out_lately(drive) &&
         !drive_is_gone(drive) && !removal_loses_data(drive);
}

// The request isn't sent, and ends as if it had timed out.
[[gnu::cold, gnu::noinline]] bool ends_as_timed_out(const preq_struct& request) {
  return is_bypass(request) ? bypass_avoids(request.actual_drive)
                            : may_meet_bad_block_again(request);
}

[[gnu::cold, gnu::noinline]] preq_reject finish_timed_out(preq_struct& request) {
  mark_not_sent(request);
  request.iop_error = SMGR_ERR_CMD_TMO;
  request.abort_on_timeout = preq_beside_read;  // perhaps: it mustn't cost the drive its place
  physical_request_complete(request);
  return reject_none;
}

// Something has changed since the first look: the caller queues the request, and tries again.
[[gnu::cold, gnu::noinline]] preq_reject look_again(preq_struct& request,
                                                    drive_queue_struct& queue) {
  OS_atomic_decrement(&queue.outstanding);
  OS_atomic_increment(&queue.restarts);
  return refuse(request, reject_device_state);
}

}  // namespace

preq_reject submit_drive_request(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  drive_queue_struct& queue = drive_queues[drive];
  drive_params_entry& params = drive_params[drive];
  const PAL_DEVICE_INFO& device = pal_device(drive);
  // Cleared before anything else: the request may be gone as soon as it is finished or sent.
  request.code.reject_code = reject_none;

  // The order matters. What its unit no longer wants ends at once, since a change of the unit waits
  // for that. A sleep comes before all that could be held against the drive, which is off then. And
  // a drive that is gone comes before the reasons to wait that follow: nobody restarts its queue.
  if (const uint8_t status = refusal_by_unit_now(request)) return finish_unsent(request, status);
  const uint32_t limit = params.qdepth_limit;
  if (limit != 0 && queue.outstanding >= limit) {
    return refuse(request, reject_queue_full);
  }
  const PAL_DEVICE_PATH& path = choose_path(request, device);
  if (IoPathVars.sas_io_is_halted) {
    return stopped == without_drives ? finish_unsent(request) : refuse(request, reject_halted);
  }
  if (device.LF_ErrPersistCtr != 0 && ends_as_timed_out(request)) [[unlikely]] {
    return finish_timed_out(request);
  }
  if (const uint32_t state = device.DevState; state & DevState::blocked) {
    if (!ends_with_device(request, state)) return refuse(request, reject_device_state);
    return finish_unsent(request);
  }
  if ((queue.has_stale_block || queue.is_examined) && waits_for_error_task(request)) [[unlikely]] {
    return refuse(request, reject_device_state);
  }
  if (IoPathVars.bus_reset_occurred) {
    if (const preq_reject reason = held_by_bus_reset(request)) return refuse(request, reason);
  }
  if (params.media_error_count != 0 && media_error_fail_listed_read(request)) {
    physical_request_complete(request);
    return reject_none;
  }
  if (IoPathVars.driver_disabled) [[unlikely]] {
    if (waits_for_removal(request)) return refuse(request, reject_halted);
    if (drive == drive_left_for_later) return finish_unsent(request);
  }
  const uint32_t type = request_type_of(request);
  if (competes_with_rebuild(type, params)) {
    if (yields_to_rebuild(request, params)) return refuse(request, reject_queue_full);
    read_past_drive_cache(request, path.PALRootPtr);
  }
  if (!path.PALRootPtr) {
    debug_printf(0, "FAILED: QDR PALRootPtr is NULL for PR=0x%08p D%03u p%u\n", &request, drive,
                 request.path);
    if (!path_may_appear(request, device)) return finish_unsent(request);
    return refuse(request, reject_device_state);
  }
  // While no request is counted, a removal may free the device's handle and another drive may get
  // its index. So the looks above prove nothing if we were held up since. And somebody else may
  // have taken the last place.
  const uint32_t outstanding = OS_atomic_increment(&queue.outstanding);
  if ((limit != 0 && outstanding > limit) || device.DevState & DevState::blocked ||
      !path.PALRootPtr || refusal_by_unit_now(request)) {
    return look_again(request, queue);
  }
  address_request(request, path);
  send(request, type, {queue, params, device}, outstanding);
  return reject_none;
}

bool waits_for_removal(const preq_struct& request) {
  return IoPathVars.driver_disabled && !passes_disabled_driver(request);
}

bool rebuild_window_holds(uint32_t drive) {
  return drive_params[drive].rebuild_queue_depth != 0 && !drive_is_ssd(drive) &&
         rebuild_window_is_open();
}

preq_struct* find_outstanding_drive_request(uint32_t drive) {
  spin_guard lock(outstanding_physicals_lock);
  for (preq_struct& request : IoPathVars.outstanding_physicals) {
    if (request.actual_drive == drive) return &request;
  }
  return nullptr;
}

void undo_write_verify(preq_struct& request) {
  if (!request.collected.write_verify_conversion_req) return;
  request.collected.write_verify_conversion_req = 0;
  request.scsi_cdb[0] = has_long_cdb(request) ? SCSI_WRITE_16 : SCSI_WRITE_10;
}
