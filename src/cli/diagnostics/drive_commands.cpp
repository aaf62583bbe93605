#include "src/cli/diagnostics/drive_commands.h"

#include "src/cli/print/debug_print.h"

uint32_t diags_scsi_command(internal_command_desc command) {
  lreq_struct& request = *lreq_alloc();
  command.logical = &request;
  uint32_t status = run_internal_command(command);
  if (!command_failed(status) || request.physical->iop_error == SMGR_ERR_UNDERFLOW) status = 0;
  if (status) debug_printf(0, "SCSI STATUS = 0x%08X\n", status);
  lreq_free(&request);
  return status;
}
