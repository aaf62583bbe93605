// Plays a request's instructions to its drive.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drivefw/job.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_control.h"
#include "src/pal/pal_root.h"
#include "src/parse/command_handler.h"
#include "src/raid/common/pieces.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t shortest_timeout_seconds = 80;
constexpr uint32_t ticks_after_reset = 3 * ticks_per_second;

const ddff_instruction& current_instruction(const ddff_job& job) {
  return job.model->instructions[job.current];
}

uint32_t last_index(const ddff_job& job) {
  return static_cast<uint32_t>(job.model->instructions.size() - 1);
}

void wait_ticks(ddff_job& job, uint32_t ticks) { job.due_time = OS_time_get() + ticks; }

void wait_milliseconds(ddff_job& job, uint32_t milliseconds) {
  wait_ticks(job, milliseconds * ticks_per_second / 1000);
}

bool reset_drive(uint32_t drive) {
  const uint32_t result = PAL_API_ResetDevice(drive, the_active_path);
  return result == pal_success || result == pal_reset_busy;
}

void fail_job(ddff_job& job, uint8_t completion_status, const decoded_sense& sense,
              ddff_header_buffer& buffer) {
  ddff_state |= ddff_postponed | ddff_trouble_seen;
  const ddff_failure_record record = {
      .instruction_offset = job.current * uint32_t{sizeof(ddff_instruction)},
      .drive = static_cast<uint8_t>(job.drive),
      .box = drive_params[job.drive].box_index,
      .unit = controller_unit,
      .completion_status = completion_status,
      .sense_key = sense.key,
      .asc = sense.asc,
      .ascq = sense.ascq};
  ddff_status_write(job.drive, ddff_failed, &record, ddff_write_mode::deferred, buffer);
  job.current = last_index(job) + 1;
}

void fail_as_undefined(ddff_job& job, ddff_header_buffer& buffer) {
  fail_job(job, SMGR_OK,
           {.key = sense_invalid_opcode.key, .asc = sense_invalid_opcode.asc, .ascq = 0}, buffer);
}

void print_instruction(const ddff_instruction& instruction) {
  char text[2 * sizeof instruction + 1] = {};
  char* next = text;
  for (const std::byte byte : std::as_bytes(std::span(&instruction, 1))) {
    constexpr char digits[] = "0123456789ABCDEF";
    *next++ = digits[std::to_integer<uint8_t>(byte) >> 4];
    *next++ = digits[std::to_integer<uint8_t>(byte) & 0xF];
  }
  debug_printf(0, "%s\n", text);
}

bool is_playable_command(const ddff_instruction& instruction, const ddff_model& model) {
  const uint64_t end = uint64_t{instruction.data_offset} + instruction.data_length;
  return instruction.type == ddff_scsi_instruction && instruction.cdb_length != 0 &&
         instruction.cdb_length <= sizeof instruction.cdb &&
         (instruction.data_length == 0 || end <= model.image.size());
}

bool reads_from_drive(const uint8_t (&cdb)[16]) {
  constexpr uint8_t ata_direction_in = 0x08;
  if (cdb[0] == SCSI_ATA_PASSTHRU_12 || cdb[0] == SCSI_ATA_PASSTHRU_16) {
    return cdb[2] & ata_direction_in;
  }
  return (scsi_opcode_table[cdb[0]].flags & (scsi_data_in | scsi_data_out)) == scsi_data_in;
}

void attach_data(const ddff_job& job, const ddff_instruction& instruction,
                 physical_transfer& transfer) {
  const uint32_t length = instruction.data_length;
  transfer.bytes_to_transfer = length;
  transfer.sg_count = length != 0;
  if (length != 0 || instruction.flags & ddff_always_transfers) {
    transfer.flags = reads_from_drive(instruction.cdb) ? transfer_from_drive : transfer_to_drive;
  }
  if (length == 0) return;
  const void* data = job.model->image.data() + instruction.data_offset;
  if (instruction.cdb[0] != SCSI_WR_BUFFER) data = memcpy(job.scratch, data, length);
  transfer.sg[0] = {.address = reinterpret_cast<uintptr_t>(data), .length = length};
}

// Any command may be the one after which the drive begins anew with its new firmware, and so with
// its cache on. From the first one until the job has ended, flushes must not skip the drive.
void expect_cache_on(const ddff_job& job) { drive_expect_cache_on(drive_params[job.drive]); }

// Nobody sleeps on these commands: a wake-up would end the task's next wait too early.
callback_result note_completion(lreq_struct*, void* record, uint8_t) {
  ddff_job& job = *static_cast<ddff_job*>(record);
  expect_cache_on(job);
  job.command_outstanding = 0;
  return callback_result::taken_over;
}

// The list says how often a command is tried, so the stack neither repeats nor recovers it.
void issue_command(ddff_job& job) {
  const ddff_instruction& instruction = current_instruction(job);
  lreq_struct& logical = *job.request;
  logical.unit = controller_unit;
  logical.volume_data = nullptr;
  logical.request_type = req_marked_block;
  logical.status = SMGR_OK;
  logical.physical_count = 1;
  logical.wake_id = static_cast<uint16_t>(current_task());
  logical.callback = note_completion;
  logical.private_ = &job;

  preq_struct& request = *lreq_take_embedded_preq(logical);
  clear_physical(request, logical, ORIG_INTERNAL_COMMAND);
  request.drive = request.actual_drive = static_cast<uint16_t>(job.drive);
  request.retry_count = 0;
  request.collected.update_timeout = 1;
  request.timeout_seconds =
      std::max<uint32_t>(instruction.timeout_seconds, shortest_timeout_seconds);
  request.cdb_length = instruction.cdb_length;
  memset(request.scsi_cdb, 0, sizeof request.scsi_cdb);
  memcpy(request.scsi_cdb, instruction.cdb, instruction.cdb_length);
  attach_data(job, instruction, request.transfer);

  expect_cache_on(job);
  job.attempts++;
  job.command_outstanding = 1;
  queue_drive_request(request);
}

void run_controller_command(ddff_job& job, ddff_header_buffer& buffer) {
  const auto operation = from_bytes<ddff_controller_operation>(current_instruction(job).cdb);
  switch (operation.command) {
    case ddff_pause:
      wait_milliseconds(job, operation.pause_milliseconds);
      break;
    case ddff_reset_device:
      if (!reset_drive(job.drive)) {
        debug_printf(0, "DDFF: PAL_API ResetDev failure on D%03u!!\n", job.drive);
        lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_DDFF);
      }
      wait_ticks(job, ticks_after_reset);
      break;
    default:
      debug_printf(0, "DDFF: Controller command not defined: 0x%02X\n", operation.command);
      return fail_as_undefined(job, buffer);
  }
  job.attempts++;
}

void start_instruction(ddff_job& job, ddff_header_buffer& buffer) {
  const ddff_instruction& instruction = current_instruction(job);
  debug_printf(0, "DDFF: D%03u: Doing command %u of %u\n", job.drive, job.current, last_index(job));
  if (instruction.type == ddff_controller_instruction) return run_controller_command(job, buffer);
  if (is_playable_command(instruction, *job.model)) return issue_command(job);
  debug_printf(0, "DDFF: Invalid flash instruction; %u of %u\n", job.current, last_index(job));
  fail_as_undefined(job, buffer);
}

void start_next_instruction(ddff_job& job, ddff_header_buffer& buffer) {
  job.current++;
  job.attempts = 0;
  job.pauses_before_reissue = false;
  if (!job.finished()) start_instruction(job, buffer);
}

void pause_or_reissue(ddff_job& job) {
  job.pauses_before_reissue = !job.pauses_before_reissue;
  if (!job.pauses_before_reissue) return issue_command(job);
  wait_milliseconds(job, current_instruction(job).reissue_milliseconds);
}

bool outcome_is_expected(const ddff_instruction& instruction, const preq_struct& request) {
  if (has_failed(request) && !has_sense_data(request)) return false;
  const decoded_sense sense = preq_decode_sense(request);
  const bool key = sense.key == instruction.expected_key;
  const bool asc = sense.asc == instruction.expected_asc;
  switch (instruction.outcome_check) {
    case ddff_accept_any:
      return true;
    case ddff_match_key:
      return key;
    case ddff_match_key_asc:
      return key && asc;
    case ddff_match_key_asc_ascq:
      return key && asc && sense.ascq == instruction.expected_ascq;
    default:
      return false;
  }
}

// Some drives begin anew with their new firmware, and drop the link, before they have answered.
bool has_begun_anew(const ddff_job& job) {
  const preq_struct& request = *job.request->physical;
  const bool link_has_held =
      request.iop_error == SMGR_ERR_COMPLETION || request.iop_error == SMGR_ERR_CMD_TMO;
  drive_inquiry inquiry;
  if (link_has_held || current_instruction(job).cdb[0] != SCSI_WR_BUFFER ||
      !ddff_read_inquiry(job.drive, inquiry)) {
    return false;
  }
  const auto& before = drive_params[job.drive].inquiry.product_revision;
  return std::ranges::equal(inquiry.product_revision, job.model->target_revision) &&
         !std::ranges::equal(inquiry.product_revision, before);
}

// Some drives take their new firmware and then stay silent until they are reset.
void handle_failed_command(ddff_job& job, ddff_header_buffer& buffer) {
  const preq_struct& request = *job.request->physical;
  const uint8_t status = request.iop_error;
  const decoded_sense sense = preq_decode_sense(request);
  const bool download_timed_out =
      current_instruction(job).cdb[0] == SCSI_WR_BUFFER && status == SMGR_ERR_CMD_TMO;
  if (download_timed_out) {
    debug_printf(0, "DDFF: D%03u: Write buffer timeout; resetting\n", job.drive);
    if (reset_drive(job.drive)) return start_next_instruction(job, buffer);
    debug_printf(0, "DDFF: D%03u: Write buffer failed; reset failed\n", job.drive);
  }
  debug_printf(0, "DDFF: D%03u: DDFF failed; instruction %u\n", job.drive, job.current);
  debug_printf(0, "DDFF: \tCAM=0x%02X %sKCQ=0x%1X:%02X:%02X\n", status,
               download_timed_out ? "" : "Sense ", sense.key, sense.asc, sense.ascq);
  fail_job(job, status, sense, buffer);
}

}  // namespace

bool ddff_job_is_due(const ddff_job& job) {
  return !job.command_outstanding && static_cast<int32_t>(OS_time_get() - job.due_time) >= 0;
}

void ddff_execute_command(ddff_job& job, ddff_retries retries, ddff_header_buffer& buffer) {
  debug_printf(0, "ddff_execute_command D%03u\n", job.drive);
  const ddff_instruction& instruction = current_instruction(job);
  if (job.list_only) {
    print_instruction(instruction);
    job.current++;
    return;
  }
  if (job.attempts == 0) return start_instruction(job, buffer);

  const preq_struct& request = *job.request->physical;
  // Not has_failed(): the list judges an outcome that the stack would take as settled.
  if (instruction.type == ddff_controller_instruction || request.driver_status == 0 ||
      has_begun_anew(job)) {
    return start_next_instruction(job, buffer);
  }
  if (retries == ddff_retries::as_listed && job.attempts < instruction.attempts) {
    return pause_or_reissue(job);
  }
  if (outcome_is_expected(instruction, request)) return start_next_instruction(job, buffer);
  handle_failed_command(job, buffer);
}
