#include "src/tasks/completion/passthru_error_info.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/scsi_codes.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/queues/schedule.h"
#include "src/drive/common/drive_params.h"
#include "src/scsi_targets/controller/pass_through.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/host_transport.h"

namespace {

constexpr uint32_t host_wants_extended_errors = 0x20;  // in `host_request` of the table

// This model reports an error for every firmware download that it has taken.
constexpr char misreporting_model[] = "Quenby 7R640D2";
constexpr uint32_t misreporting_model_flash_ticks = 300;

uint8_t verbose_tseer_output;  // written by the debug command line only

error_information* ciss_error_of(const lreq_struct& request) {
  const host_object& host = request.host_object;
  return host.type == transport_ciss && host.transport.data ? &host.transport.data->error : nullptr;
}

bool is_hosts_own_command(const preq_struct& request) {
  const uint32_t type = request_type_of(request);
  const uint8_t originator = request.code.originator_code;
  if (originator == ORIG_PASS_THROUGH) return type & (req_physical_device | req_peripheral);
  return type & req_physical_device && originator != ORIG_INTERNAL_COMMAND;
}

command_status command_status_of(uint8_t iop_error) {
  switch (iop_error) {
    case SMGR_ERR_ABORTED:
    case SMGR_ERR_BUS_RESET:
    case SMGR_ERR_BDR_SENT:
    case SMGR_ERR_LUR_SENT:
    case SMGR_ERR_NOT_SENT:
      return command_aborted;
    case SMGR_ERR_COMPLETION:
      return command_target_status;
    case SMGR_ERR_SEL_TMO:
    case SMGR_ERR_HW:
      return command_hardware_error;
    case SMGR_ERR_OVER_RUN:
      return command_overrun;
    case SMGR_ERR_SEQUENCE:
      return command_protocol_error;
    case SMGR_ERR_UNDERFLOW:
      return command_underrun;
    case SMGR_ERR_UNSOL_RST:
      return command_no_record;
    default:
      return command_timed_out;
  }
}

bool misreports_download(const preq_struct& request) {
  return request.scsi_cdb[0] == SCSI_WR_BUFFER &&
         memcmp(drive_params[request.actual_drive].inquiry.product_id, misreporting_model,
                sizeof misreporting_model - 1) == 0;
}

uint32_t reported_sense_length(const preq_struct& request) {
  constexpr uint32_t header_length = 8;
  constexpr uint32_t ata_status_length = 22;  // with the descriptor of the ATA registers
  if (request.iop_scsi_status != scsi_check_condition) return 0;
  const uint8_t opcode = request.scsi_cdb[0];
  if (opcode == SCSI_ATA_PASSTHRU_16 || opcode == SCSI_ATA_PASSTHRU_12) return ata_status_length;
  return std::min(request.iop_sense_addl_length + header_length, sense_length);
}

void pass_on_device_status(const preq_struct& request, command_status status) {
  lreq_struct& logical = *request.logical;
  if (misreports_download(request)) {
    debug_printf(0, "Flashing Quenby drive\n");
    host_set_command_status(logical.host_object, command_success, 0);
    logical.status = SMGR_OK;
    return sleep_ticks(misreporting_model_flash_ticks);
  }
  const uint32_t length = reported_sense_length(request);
  if (uint8_t* sense = host_get_sense_buffer(logical.host_object, request.iop_scsi_status,
                                             static_cast<uint8_t>(length))) {
    memcpy(sense, sense_bytes(request), std::min<size_t>(length, sizeof(error_information::sense)));
  }
  if (status == command_target_status) {
    csmi_ssp_status_block(logical, request.iop_scsi_status, sense_bytes(request), length);
  }
}

void report_device_error(const preq_struct& request) {
  host_object& host = request.logical->host_object;
  if (error_information* error = ciss_error_of(*request.logical)) {
    error->more_value = request.iop_error;
  }
  host_get_sense_buffer(host, scsi_good, 0);
  if (request.iop_error == SMGR_OK) return;

  const command_status status = command_status_of(request.iop_error);
  const bool has_residual = status == command_target_status || status == command_underrun;
  host_set_command_status(host, status, has_residual ? request.iop_residual : 0);
  if (status == command_target_status || status == command_timed_out)
    pass_on_device_status(request, status);
}

// Statuses above those of SCSI come from the adapter.
void report_extended_error(const preq_struct& request) {
  const uint8_t originator = request.code.originator_code;
  error_information* const error = ciss_error_of(*request.logical);
  if (!error || !cfg_table || !(cfg_table->host_request & host_wants_extended_errors) ||
      (originator != ORIG_HOST_IO && originator != ORIG_PASS_THROUGH) ||
      request.iop_scsi_status <= scsi_task_aborted) {
    return;
  }
  const PALPhyReq& platform = request.PALPhyReq;
  error->more_reserved = platform.EER_Status ? platform.Retried << 8 | platform.EER_Status
                                             : 0xFF00 | request.iop_scsi_status;
  error->more_code = error->command_status;
  error->more_value = request.iop_error;
  if (!verbose_tseer_output) return;

  constexpr uint32_t more_offset = offsetof(error_information, more_reserved);
  debug_printf(0, "TSEER: lreq=0x%08X, preq=0x%08X\nErrorInfo:\n", request.logical, &request);
  cli_print_record(*error);
  debug_printf(0, "MoreErrorInfo:\n");
  cli_hex_dump(reinterpret_cast<const uint8_t*>(error) + more_offset,
               offsetof(error_information, sense) - more_offset, dump_no_text);
}

}  // namespace

void passthru_error_info(const preq_struct& request) {
  fold_physical_status(request);
  if (is_hosts_own_command(request)) report_device_error(request);
  report_extended_error(request);
}

void cli_set_verbose_tseer_output(uint32_t argc, char** argv) {
  if (argc > 0 && cli_are_numbers(1, argv)) {
    verbose_tseer_output = cli_parse_number(argv[0]) == 1;
  } else {
    debug_printf(0, "   Usage:set verbose_tseer_output <0/1>\n");
  }
}
