#include "src/parse/dispatch.h"

#include "project_ostrel/locks.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"

namespace {

// Guarded by the stack lock.
uint32_t dispatches_beside_parse_task;
bool parse_task_awaits_them;

command_handler handler_of(const lreq_struct& request) {
  if (!(request.request_type & (req_controller_lun | req_unit))) {
    return bmic_command_table[request.command].handler;
  }
  if (reads_or_writes(request.command)) return dispatch_read_write;
  return scsi_opcode_table[request.CmdCdb[0]].handler;
}

}  // namespace

void dispatch_logical_request(lreq_struct& request) {
  request.lreq_log_enabled = IoPathVars.lrequest_log_enabled;
  if (request.lreq_log_enabled) request.start_time = OS_timestamp();
  if (handler_of(request)(request) == handler_result::done) logical_request_complete(&request);
}

void dispatch_beside_parse_task(lreq_struct& request) {
  stack_lock_guard lock;
  while (parse_task_awaits_them) sleep_ticks(1);
  dispatches_beside_parse_task++;
  {
    stack_lock_pause outside;
    dispatch_logical_request(request);
  }
  dispatches_beside_parse_task--;
}

// This ends soon: those dispatches wait for nothing but drives.
void await_dispatches_beside_parse_task() {
  parse_task_awaits_them = true;
  while (dispatches_beside_parse_task != 0) sleep_ticks(1);
  parse_task_awaits_them = false;
}
