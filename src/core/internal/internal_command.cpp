#include "src/core/internal/internal_command.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_cdb.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/port_reset.h"
#include "src/core/queues/schedule.h"
#include "src/core/sense_data.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/xrram.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/task_management/task_management.h"
#include "src/tasks/completion/cmplt_task.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint8_t enclosure_retry_count = 4;
constexpr uint8_t informational_exceptions_page = 0x6F;  // with the control for cumulative values

// The other opcodes have all of `options` in their CDB, and so no room for option_keep_unit and
// option_keep_request_type.
bool may_keep_context(const internal_command_desc& command) {
  switch (command.opcode) {
    case SCSI_READ_10:
    case SCSI_READ_16:
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
    case SCSI_START_UNIT:
    case SCSI_SEND_DIAG:
      return true;
    default:
      return command.opcode == SMP_REQUEST_OPCODE &&
             command.physical->p_request_type == platform_SMP;
  }
}

void prepare_logical(const internal_command_desc& command, lreq_struct& logical) {
  const uint8_t keeps = may_keep_context(command) ? command.options : 0;
  if (!(keeps & option_keep_unit)) {
    logical.unit = controller_unit;
    logical.volume_data = nullptr;
  }
  if (&logical == reset_logical_request) {
    logical.request_type = req_reset_check;
    logical.wake_id = task_ERROR;
  } else {
    // The completions of its earlier commands may be reading both: write only what changes.
    const auto task = static_cast<uint16_t>(current_task());
    if (!(keeps & option_keep_request_type) && logical.request_type != 0) logical.request_type = 0;
    if (logical.wake_id != task) logical.wake_id = task;
  }
}

bool has_plain_cdb(const internal_command_desc& command) {
  const uint8_t kind = command.physical->p_request_type;
  return (kind == platform_SSP || kind > platform_adapter) &&
         command.opcode != SCSI_KR_SEP_PASS_THRU_10;
}

// The ERROR tasks start drives themselves, when they say that they need it. One that stands still
// has flushed its cache.
bool needs_spin_up(const internal_command_desc& command) {
  return drive_params[command.drive].drive_spin_state != drive_spinning &&
         command.logical->request_type != req_reset_check &&
         !is_error_task(command.logical->wake_id) && command.opcode != SCSI_TEST_UNIT_READY &&
         command.opcode != SCSI_START_UNIT && command.opcode != SCSI_SYNC_CACHE_10;
}

void prepare_physical(const internal_command_desc& command, preq_struct& request) {
  request.actual_drive = static_cast<uint16_t>(command.drive);
  request.block = command.lba;
  request.operation_type = DISK_OPERATION;
  request.next_request = nullptr;
  request.sequence = nullptr;
  request.code.originator_code = ORIG_INTERNAL_COMMAND;
  request.code.stripe_operation = 0;
  request.xor_multiply_count = 0;
  request.transfer.buffer_index = nullptr;
  request.transfer.sg_offset = 0;
  request.transfer.host_sg_flags = 0;
}

// The drive's queue waits for the answer to this check, so the check goes past it. A drive that
// can't be asked now has made no error, unless it is gone.
void issue_reset_check(preq_struct& request) {
  if (submit_drive_request(request) == reject_none) return;
  decrement_physicals_outstanding(*reset_logical_request);
  request.driver_status = FATAL_ERROR;
  request.iop_error =
      drive_params[request.actual_drive].drive_present ? SMGR_OK : SMGR_ERR_NOT_SENT;
  count_consecutive_drive_errors(request);
}

// Sends the command once: to learn how long a reply is, it is sent several times. False: nothing
// was started.
bool start_pass(const internal_command_desc& command, uint32_t length) {
  preq_struct& request = *command.physical;
  if (!build_internal_cdb(command, length)) return false;
  if (!(command.flags & keep_retry_count)) {
    const bool enclosure = pal_device(command.drive).DeviceType == device_SES;
    request.retry_count = enclosure ? enclosure_retry_count : usual_retry_count;
  }
  IoPathVars.controller_io = 1;
  if (command.logical == reset_logical_request) {
    issue_reset_check(request);  // its `reset_count` lasts from one bus reset to the next
  } else {
    request.reset_count = 0;
    queue_drive_request(request);
  }
  return true;
}

uint32_t run_pass(const internal_command_desc& command, uint32_t length) {
  if (!start_pass(command, length)) return FATAL_ERROR;
  wait_for_internal_commands(*command.logical);
  return command.physical->driver_status;
}

uint64_t announced_length(const void* reply, const reply_header& header) {
  const auto* field = static_cast<const uint8_t*>(reply) + header.length_offset;
  uint64_t value = 0;
  for (uint32_t i = 0; i < header.length_width; i++) value = value << 8 | field[i];
  return value + header.length_offset + header.length_width + header.uncounted;
}

// First the header, then as much as it announces. The reply may have grown in between.
uint32_t read_announced_length(internal_command_desc& command, const reply_header& header) {
  constexpr uint32_t most_repeats = 3;
  const uint32_t room = std::min(command.length, header.longest);
  // This page is read so often that its length is remembered.
  const bool remembers =
      command.opcode == SCSI_LOG_SENSE && command.options == informational_exceptions_page;
  uint16_t& remembered = drive_params[command.drive].remembered_len_inf_excpt;
  if (remembers && remembered >= header.size) {
    return run_pass(command, std::min<uint32_t>(remembered, room));
  }

  uint32_t asked = header.size;
  for (uint32_t repeats = 0;; repeats++) {
    const uint32_t result = run_pass(command, asked);
    if (command_failed(result)) return result;
    const uint64_t total = announced_length(command.buffer, header);
    if (remembers) remembered = static_cast<uint16_t>(std::min<uint64_t>(total, UINT16_MAX));
    const auto target = static_cast<uint32_t>(std::min<uint64_t>(room, total));
    if (target <= asked) return result;
    if (repeats == most_repeats) {
      debug_printf(0, "D%03u internal_command op=0x%02X inconsistent header len (bc=%u,sg=%u)\n",
                   command.drive, command.opcode, target, asked);
      command.length = asked;
      return result;
    }
    OS_atomic_increment(&command.logical->physical_count);
    memset(command.buffer, 0, command.length);
    asked = target;
  }
}

lreq_struct& given_or_own(lreq_struct* logical) {
  return logical ? *logical : *get_thread_logical();
}

}  // namespace

uint32_t __internal_command(internal_command_desc& command) {
  if (lockup_code != 0 || command.drive >= MAX_BMIC_DRIVES) return FATAL_ERROR;
  if (stopped == without_drives) {
    mark_not_sent(*command.physical);
    return FATAL_ERROR;
  }
  prepare_logical(command, *command.logical);
  if (has_plain_cdb(command)) {
    memset(command.physical->scsi_cdb, 0, sizeof command.physical->scsi_cdb);
    if (needs_spin_up(command)) spin_drive(command.drive, spin_direction::up);
  }
  prepare_physical(command, *command.physical);

  const reply_header header = reply_header_of(command);
  if (header.size != 0 && command.length > header.size)
    return read_announced_length(command, header);
  if (command.wait) return run_pass(command, command.length);
  return start_pass(command, command.length) ? 0 : uint32_t{FATAL_ERROR};
}

uint32_t internal_command(internal_command_desc& command) {
  if (!command.logical || !command.physical) return FATAL_ERROR;
  preq_struct& request = *command.physical;
  if (!request.collected.pre_allocated) request.logical = command.logical;
  return request.logical == command.logical ? __internal_command(command) : uint32_t{FATAL_ERROR};
}

void wait_for_internal_commands(const lreq_struct& logical) {
  do {
    suspend_until_complete();
  } while (logical.physical_count != 0);
}

bool begin_internal_command(uint8_t opcode, uint32_t drive,
                            callback_result (*ended)(lreq_struct*, void* context, uint8_t),
                            void* context) {
  lreq_struct& logical = *lreq_alloc();
  logical.callback = ended;
  logical.private_ = context;
  logical.retry_count = 1;
  logical.physical_count = 1;
  internal_command_desc command = {.opcode = opcode,
                                   .drive = drive,
                                   .logical = &logical,
                                   .physical = lreq_take_embedded_preq(logical)};
  if (internal_command(command) == 0) return true;
  lreq_free(&logical);
  return false;
}

uint32_t run_internal_command(internal_command_desc command) {
  lreq_struct& logical = given_or_own(command.logical);
  command.logical = &logical;
  command.physical = lreq_take_embedded_preq(logical);
  command.physical->drive = static_cast<uint16_t>(command.drive);
  command.wait = 1;
  logical.physical_count = 1;
  const uint32_t result = internal_command(command);
  logical.lreq_flags &= ~lreq_physical_used;
  return result;
}

uint32_t internal_test_unit_ready(uint32_t drive, lreq_struct* logical) {
  return run_internal_command({.opcode = SCSI_TEST_UNIT_READY, .drive = drive, .logical = logical});
}

uint32_t test_unit_ready_after_reset(uint32_t drive, lreq_struct* logical) {
  const uint32_t result = internal_test_unit_ready(drive, logical);
  if (!command_failed(result)) return result;
  const decoded_sense sense = preq_decode_sense(*given_or_own(logical).physical);
  const bool reports_reset = sense.key == sense_unit_attention && sense.asc == asc_reset_occurred;
  return reports_reset ? internal_test_unit_ready(drive, logical) : result;
}

uint32_t test_unit_ready_with_retries(uint32_t drive, lreq_struct* logical, bool retry) {
  constexpr uint32_t seconds_between_tries = 5;
  uint32_t result = test_unit_ready_after_reset(drive, logical);
  // The host waits for a removal, which waits for the caller: there is no time for retries.
  const auto may_retry = [&] { return command_failed(result) && !IoPathVars.driver_disabled; };
  for (uint32_t tries = retry ? 2 : 0; tries > 0 && may_retry(); tries--) {
    debug_printf(0, "%03u first TUR failed. Retrying in %d secs\n", drive, seconds_between_tries);
    sleep_ticks(seconds_between_tries * ticks_per_second);
    result = internal_test_unit_ready(drive, logical);
  }
  if (!may_retry() || drive >= MAX_BMIC_DRIVES) return result;

  // A SAS drive waits to be started.
  const decoded_sense sense = preq_decode_sense(*given_or_own(logical).physical);
  if (pal_device(drive).DeviceType == device_SAS && sense.key == sense_not_ready &&
      sense.asc == asc_not_ready) {
    return 0;
  }
  send_initiator_target_reset(drive);
  return test_unit_ready_after_reset(drive, logical);
}

uint32_t internal_request_sense(uint32_t drive, lreq_struct* logical) {
  constexpr uint32_t most_tries = 10;
  const preq_struct& request = *given_or_own(logical).physical;
  uint32_t result = FATAL_ERROR;
  for (uint32_t tries = 1; tries <= most_tries && drive < MAX_BMIC_DRIVES; tries++) {
    result = run_internal_command({.opcode = SCSI_REQ_SENSE, .drive = drive, .logical = logical});
    if (!command_failed(result) || drive_params[drive].init_failure_reason != 0 ||
        (tries > 1 && request.iop_error == SMGR_ERR_CMD_TMO)) {
      break;
    }
  }
  return result;
}

uint32_t internal_command_with_sense(uint32_t drive, lreq_struct* logical, uint8_t opcode,
                                     uint8_t options, void* copy_out, void* buffer, uint32_t length,
                                     internal_sense_result* sense_result) {
  if (drive >= MAX_BMIC_DRIVES) return BAD_REQUEST;
  xrram_node* own_buffer = nullptr;
  if (!buffer) {
    buffer = XRRAM_Alloc(std::max(2u, (length + block_size - 1) / block_size), &own_buffer, 1);
  }
  const preq_struct& request = *given_or_own(logical).physical;
  uint32_t result;
  decoded_sense sense;
  uint32_t attempts = 2;
  for (uint32_t attempt = 0; attempt < attempts; attempt++) {
    if (scsi_opcode_table[opcode].flags & scsi_data_in) memset(buffer, 0, length);
    result = run_internal_command({.opcode = opcode,
                                   .drive = drive,
                                   .options = options,
                                   .buffer = buffer,
                                   .length = length,
                                   .logical = logical});
    sense = preq_decode_sense(request);
    if (!command_failed(result) || sense.key == sense_illegal_request) break;
    // The drive begins anew, and its motor may take longer than the next attempt waits for it.
    if (request.iop_error == SMGR_ERR_BUS_RESET) attempts = 3;
  }
  if (copy_out && copy_out != buffer) memcpy(copy_out, buffer, length);
  if (own_buffer) XRRAM_Free(own_buffer);
  if (sense_result) {
    *sense_result = {.iop_error = request.iop_error,
                     .scsi_status = request.iop_scsi_status,
                     .asc = sense.asc,
                     .sense_key = sense.key,
                     .information = sense.valid ? static_cast<uint32_t>(sense.information) : 0,
                     .ascq = sense.ascq};
  }
  return result;
}

uint32_t internal_raw_cdb_command(uint32_t drive, const uint8_t (&cdb)[10], void* buffer,
                                  uint32_t length) {
  if ((buffer != nullptr) != (length != 0) || drive >= MAX_BMIC_DRIVES ||
      !drive_params[drive].krv_vendor_id) {
    return FATAL_ERROR;
  }
  lreq_struct* const logical = lreq_alloc_for_context();
  memcpy(logical->physical->scsi_cdb, cdb, sizeof cdb);
  logical->physical->transfer.buffer_size = (length + block_size - 1) / block_size;
  const uint32_t result = run_internal_command({.opcode = SCSI_KR_SEP_PASS_THRU_10,
                                                .drive = drive,
                                                .buffer = buffer,
                                                .length = length,
                                                .logical = logical});
  const bool is_reserved = has_own_memory(current_task());
  if (!is_reserved) lreq_free(logical);
  return result;
}
