#include "src/parse/dispatch.h"

#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"

namespace {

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
