#include "src/parse/recovery/recovery_resources.h"

#include <cstring>

#include "src/core/internal/internal_command.h"
#include "src/core/queues/schedule.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/parse/error_task.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/tasks/runtime/task_table.h"

namespace {

recovery_resources resources[error_task_count];

uint8_t* take_buffer_for_good(uint32_t sectors) {
  xrram_node* node;
  return static_cast<uint8_t*>(XRRAM_Alloc(sectors, &node, 1));
}

void take_for(task_id task, recovery_resources& own) {
  own.logical = lreq_alloc();
  own.logical->lreq_flags |= lreq_reserved;
  own.own = lreq_take_embedded_preq(*own.logical);
  own.second = alloc_physical_startup();
  for (preq_struct*& request : own.member) request = alloc_physical_startup();
  own.buffer = take_buffer_for_good(recovery_buffer_sectors);
  own.area = take_buffer_for_good(recovery_area_sectors);
  own.regeneration_buffer = take_buffer_for_good(regeneration_buffer_sectors);
  own.work_buffer = take_buffer_for_good(recovery_work_sectors);
  XRRAM_Set_Aside(task, 2048);
  SHRAM_Set_Aside(task, 128 * 1024);
}

bool another_attempt_may_help(const preq_struct& request, uint32_t drive) {
  return !(request.transfer.flags & transfer_own_buffer) && request.iop_error != SMGR_ERR_CMD_TMO &&
         drive_params[drive].drive_present && preq_decode_sense(request).key != sense_medium_error;
}

}  // namespace

recovery_resources& recovery() { return resources[place_of_error_task(current_task())]; }

bool is_request_of_recovery(const preq_struct& request) {
  return request.logical == resources[0].logical || request.logical == resources[1].logical;
}

void recovery_take_resources() {
  take_for(task_ERROR, resources[0]);
  if (error_tasks_at_work() > 1) take_for(task_ERROR_2, resources[1]);
}

preq_struct& recovery_take_own_request() {
  lreq_struct& logical = *recovery().logical;
  logical.status = SMGR_OK;
  logical.physical_count = 1;
  preq_struct& own = *lreq_take_embedded_preq(logical);
  own.logical = &logical;
  return own;
}

void recovery_stand_in_for_parent(const preq_struct& failed, uint32_t physical_count) {
  const lreq_struct& parent = *failed.logical;
  lreq_struct& logical = *recovery().logical;
  logical.unit = parent.unit;
  logical.volume_data = parent.volume_data;
  // Either of these two would end the request without waking us.
  logical.request_type =
      (request_type_of(failed) & ~(req_no_waiter | req_reset_check)) | req_recovery;
  logical.status = SMGR_OK;
  logical.physical_count = physical_count;
  logical.wake_id = static_cast<uint16_t>(current_task());
}

void recovery_copy_request(preq_struct& copy, const preq_struct& failed) {
  preq_reset(&copy);
  copy.logical = recovery().logical;
  copy.code = {.stripe_operation = 0, .originator_code = ORIG_INTERNAL_COMMAND, .reject_code = 0};
  copy.operation_type = DISK_OPERATION;
  copy.unlock_count = copy.xor_multiply_count = copy.retry_count = copy.reset_count = 0;
  copy.driver_status = 0;
  copy.abort_on_timeout = failed.abort_on_timeout;

  copy.drive = failed.drive;
  copy.actual_drive = failed.actual_drive;
  copy.parity_drive = failed.parity_drive;
  copy.parity_group_number = failed.parity_group_number;
  copy.path = failed.path;
  copy.scsi_lun = failed.scsi_lun;
  copy.p_request_type = failed.p_request_type;
  copy.q_type = failed.q_type;
  copy.priority = failed.priority;
  copy.timeout_seconds = failed.timeout_seconds;
  copy.block = failed.block;
  copy.cdb_length = failed.cdb_length;
  memcpy(copy.scsi_cdb, failed.scsi_cdb, sizeof copy.scsi_cdb);
  copy.sg_requires_mapping = failed.sg_requires_mapping;
  copy.transfer = failed.transfer;
  // The completion would release these.
  copy.transfer.buffer_index = copy.transfer.datum_staging_buffer_index = nullptr;
}

void recovery_release_copy(preq_struct& copy) {
  copy.transfer.sg_ptr = nullptr;
  copy.transfer.PAL_sg_ptr = nullptr;
  copy.transfer.sg_count = 0;
  copy.sg_requires_mapping = 0;
  preq_reset(&copy);
}

uint8_t internal_command_retry(internal_command_desc command, uint32_t attempts) {
  command.wait = 1;
  command.logical = recovery().logical;
  uint32_t result;
  do {
    command.physical = &recovery_take_own_request();
    command.physical->retry_count = 0;
    result = internal_command(command);
  } while (command_failed(result) && --attempts &&
           another_attempt_may_help(*command.physical, command.drive));
  return static_cast<uint8_t>(result);
}
