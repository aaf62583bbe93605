#include "src/tasks/completion/physical_completion.h"

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/core/bypass/bypass.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_control.h"
#include "src/pal/pal_root.h"
#include "src/parse/error_task.h"
#include "src/raid/common/members.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/lreq.h"
#include "src/resource/xrram.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/cmplt_task.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

void record_spin_up_time(uint32_t drive, uint32_t seconds) {
  drive_params[drive].global_spin_up_time = static_cast<uint16_t>(seconds);
  mp_increment_counter(drive, mp_spin_cycles);
  mp_set_counter(drive, mp_spin_up_time, mp_copy::lifetime, seconds);
}

[[gnu::cold, gnu::noinline]] void note_drive_start(const preq_struct& request) {
  constexpr uint32_t longest_unremarkable_start = 50;
  constexpr uint32_t start_timed_out = 450;
  const uint32_t drive = request.actual_drive;
  stack_lock_guard lock;
  if (!has_failed(request)) {
    const uint32_t began = drive_params[drive].last_time_value;
    drive_update_access_time(drive);
    const uint32_t seconds = (drive_params[drive].last_time_value - began) / timestamps_per_second;
    if (seconds > longest_unremarkable_start) record_spin_up_time(drive, seconds);
  } else if (request.iop_error == SMGR_ERR_CMD_TMO) {
    record_spin_up_time(drive, start_timed_out);
  }
}

void reset_after_overrun(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const uint32_t status = PAL_API_ResetDevice(drive, the_active_path);
  const uint32_t commands = drive_queues[drive].outstanding;
  debug_printf(0, "Overrun on D%03u - Resetting device, cmds=%u\n", drive, commands);
  if (status != pal_success && status != pal_reset_busy) {
    debug_printf(0, "D%03u reset failed, cmds=%u\n", drive, commands);
    lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR);
  }
  request.iop_error = SMGR_ERR_DATA_SPOILED;
}

// The data engine works inside its calls, so the following moves need no completion record.
void move_read_data(preq_struct& read, uint32_t flags, uint64_t destination) {
  HAL_API_DMA_SimpleMove(flags | dma_no_completion, read.transfer.sg[0].address, destination,
                         read.transfer.bytes_to_transfer, &read.wcxc_transfer_status);
}

void release_buffer(xrram_node*& buffer) {
  if (buffer) XRRAM_Free(std::exchange(buffer, nullptr));
}

// The elements behind the first name the targets, each with the flags of its move.
[[gnu::noinline]] void copy_to_further_targets(preq_struct& request) {
  const uint32_t targets = std::exchange(request.xor_multiply_count, 0);
  if (!has_failed(request) && targets < preq_sg_elements) {
    for (const scatter_gather_element& target :
         std::span(request.transfer.sg).subspan(1, targets)) {
      move_read_data(request, target.extension, target.address);
    }
  }
  release_buffer(request.transfer.datum_staging_buffer_index);
}

void xor_into_parity(preq_struct& request) {
  const bool wanted = std::exchange(request.xor_read, 0) == xor_read_when_done;
  if (!wanted || !is_drive_read(request) || has_failed(request)) return;
  move_read_data(request, dma_xor, reinterpret_cast<uint64_t>(request.parity_buffer_address));
}

[[gnu::cold, gnu::noinline]] void complete_failed(preq_struct& request) {
  if (request.iop_scsi_status == scsi_sata_overrun) reset_after_overrun(request);
  if (!error_task_may_help(request)) return physical_post_process(request);
  stack_lock_guard lock;
  recover_queue_physical(request);
}

// A unit that has lost its last good copy of something declares half-rebuilt drives good, to start
// anew with them. Reads that were under way may have been served from there. The lock, because the
// drives' states change a moment before the unit's.
[[gnu::noinline]] bool unit_has_failed(const logical_cfg& unit) {
  stack_lock_guard lock;
  return unit.volume_state == volume_FAILED;
}

// Sent again, the write finds out whether the unit can do without its drive.
bool lost_its_only_drive(const preq_struct& write) {
  return write.collected.needs_its_drive &&
         !service_of(*unit_record_of(write), write.drive).has_data();
}

// The drive stood in for a member when the read was sent. Meanwhile that one may have got its data
// back, and the drive another one's.
bool came_from_released_spare(const preq_struct& read) {
  return read.actual_drive != read.drive && ris_drive_for(read.drive) != read.actual_drive;
}

// The completions of these may take long or wait, which the device layer's threads must not.
constexpr uint32_t completed_by_task = req_flush | req_cache | req_task_waits | req_listed;

[[gnu::cold, gnu::noinline]] void begin_next_part(lreq_struct& request) {
  give_share_back(request);
  queue_for_dispatch(&request);
}

}  // namespace

bool error_task_may_help(const preq_struct& request) {
  const uint32_t type = request_type_of(request);
  if (type & req_physical_device || request.operation_type != DISK_OPERATION) return false;
  // The tasks that look after devices deal with their own failures.
  if (is_firmware_request(request)) {
    return !has_own_memory(request.logical->wake_id) &&
           !(type & (req_reset_check | req_marked_block));
  }
  const uint8_t originator = request.code.originator_code;
  return originator != ORIG_PASS_THROUGH && originator != ORIG_TRANSFER &&
         originator != ORIG_INTERNAL_OTHER;
}

void physical_request_complete(preq_struct& request) {
  if (is_bypass(request)) return complete_bypass_request(request);
  if (request.code.originator_code == ORIG_INTERNAL_COMMAND &&
      request.scsi_cdb[0] == SCSI_START_UNIT && request.scsi_cdb[4] == option_start) {
    note_drive_start(request);
  }
  has_failed(request) ? complete_failed(request) : physical_post_process(request);
}

void physical_post_process(preq_struct& request) {
  if (request.retry_count == sent_by_error_task) [[unlikely]] {
    end_second_try(request);
    request.retry_count = 0;
  }
  if (request.code.originator_code == ORIG_HOST_IO && request.operation_type == DISK_OPERATION &&
      !has_failed(request)) {
    if (member_still_needs_write(request)) {
      request.actual_drive = request.drive;
      request.retry_count = usual_retry_count;
      return queue_drive_request(request);
    }
    const logical_cfg& unit = *unit_record_of(request);
    if (is_drive_read(request) && (came_from_released_spare(request) ||
                                   (unit.volume_state != volume_OK && unit_has_failed(unit)))) {
      request.driver_status = FATAL_ERROR | RETRY;
    }
    if (lost_its_only_drive(request)) request.driver_status = FATAL_ERROR | RETRY;
  }
  if (request.xor_multiply_count != 0) copy_to_further_targets(request);
  if (request.xor_read != 0) xor_into_parity(request);
  release_buffer(request.transfer.buffer_index);
  if (!request.sequence || dma_sequence_complete(request)) queue_physical_completion(request);
}

void queue_physical_completion(preq_struct& request) {
  if (request.driver_status != 0 || is_firmware_request(request) ||
      request_type_of(request) & completed_by_task) {
    return queue_for_cmplt_task(request);
  }
  finish_physical_and_logical(request, *request.logical);
}

uint32_t decrement_physicals_outstanding(lreq_struct& logical) {
  // A request that is still being split counts down from all ones: only 0 has nothing to give.
  const uint32_t left = OS_atomic_decrement(logical.physical_count.word());
  if (left != UINT32_MAX) return left;
  debug_printf(0, "%s LREQ=%p U%02u 0x%08llX/%04X reqType=0x%08X cmd=0x%02X\n", __func__, &logical,
               logical.unit, logical.block, logical.block_count, logical.request_type,
               logical.command);
  lock_up(LOCKUP_REQ_NEGATIVE_CURRENT_COUNT, {__func__, "complete", __LINE__});
}

void finish_physical_and_logical(preq_struct& physical, lreq_struct& logical) {
  preq_free(&physical);
  if (decrement_physicals_outstanding(logical) != 0) return;
  if (logical.next_part != 0 && !logical.failed()) return begin_next_part(logical);
  logical_request_complete(&logical);
}

void fold_physical_status(const preq_struct& request) {
  stack_lock_guard lock;
  uint8_t& status = request.logical->status;
  status |= request.driver_status;
  if (status & FATAL_ERROR) status &= ~NON_FATAL_ERROR;
}
