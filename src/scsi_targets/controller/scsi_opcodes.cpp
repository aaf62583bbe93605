#include "src/scsi_targets/controller/scsi_opcodes.h"

#include "src/cli/print/severity.h"
#include "src/parse/dispatch.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/scsi_targets/controller/inquiry.h"
#include "src/scsi_targets/controller/logical_luns.h"
#include "src/scsi_targets/controller/mode_pages.h"
#include "src/scsi_targets/controller/physical_luns.h"
#include "src/scsi_targets/controller/unit_commands.h"
#include "src/scsi_targets/controller/verify.h"

namespace {

struct handled_opcode {
  scsi_opcode_value opcode;
  command_handler handler;
};

template <command_handler handler>
handler_result units_only(lreq_struct& request) {
  if (request.request_type & req_controller_lun) return scsi_invalid_for_req_type(request);
  return handler(request);
}

// All others are refused.
constexpr handled_opcode handlers[] = {
    {SCSI_TEST_UNIT_READY, scsi_test_unit_ready},
    {SCSI_REZERO_UNIT, scsi_no_op},
    {SCSI_REQ_SENSE, scsi_request_sense},
    {SCSI_READ_6, dispatch_read_write},
    {SCSI_WRITE_6, dispatch_read_write},
    {SCSI_INQUIRY, scsi_inquiry},
    {SCSI_VERIFY_6, units_only<scsi_verify>},
    {SCSI_RESERVE, units_only<scsi_reserve_release>},
    {SCSI_RELEASE, units_only<scsi_reserve_release>},
    {SCSI_MODE_SENSE_6, units_only<scsi_mode_sense>},
    {SCSI_START_UNIT, scsi_start_stop_unit},
    {SCSI_PREVENT_REMOVAL, scsi_no_op},
    {SCSI_RD_CAPACITY_10, units_only<scsi_read_capacity_10>},
    {SCSI_BMIC_DATA_IN, bmic_dispatch},
    {SCSI_BMIC_DATA_OUT, bmic_dispatch},
    {SCSI_READ_10, dispatch_read_write},
    {SCSI_WRITE_10, dispatch_read_write},
    {SCSI_VERIFY_10, units_only<scsi_verify>},
    {SCSI_SYNC_CACHE_10, units_only<scsi_sync_cache>},
    {SCSI_MODE_SENSE_10, units_only<scsi_mode_sense>},
    {SCSI_READ_16, dispatch_read_write},
    {SCSI_WRITE_16, dispatch_read_write},
    {SCSI_VERIFY_16, units_only<scsi_verify>},
    {SCSI_SRV_ACTION_IN, units_only<scsi_service_action_in>},
    {SCSI_REPORT_LUNS, scsi_report_luns},
    {SCSI_MAINT_IN, units_only<scsi_maintenance_in>},
    {SCSI_MAINT_OUT, units_only<scsi_maintenance_out>},
    {SCSI_READ_12, dispatch_read_write},
    {SCSI_WRITE_12, dispatch_read_write},
    {SCSI_VERIFY_12, units_only<scsi_verify>},
    {SCSI_CISS_DATA_IN, bmic_dispatch},
    {SCSI_CISS_DATA_OUT, bmic_dispatch},
    {SCSI_CISS_REPORT_LOG_LUNS, scsi_report_luns},
    {SCSI_CISS_REPORT_PHYS_LUNS, ciss_report_physical_luns},
    {SCSI_DROP_DEAD, scsi_drop_dead},
};

// The CDB lengths of the opcodes without a name, by the opcode's group.
constexpr uint8_t group_cdb_length[8] = {6, 10, 10, 0, 16, 12, 0, 0};

constexpr std::array<scsi_opcode, 256> build_table() {
  std::array<scsi_opcode, 256> table = {};
  for (uint32_t opcode = 0; opcode < table.size(); opcode++) {
    table[opcode] = {scsi_invalid_command, nullptr, group_cdb_length[opcode >> 5], 0};
  }
#define SCSI_ROW(name, opcode, cdb_length, flags) \
  table[opcode] = {scsi_invalid_command, #name, cdb_length, flags};
  SCSI_OPCODES(SCSI_ROW)
#undef SCSI_ROW
  for (const handled_opcode& row : handlers) table[row.opcode].handler = row.handler;
  return table;
}

handler_result refuse_opcode(lreq_struct& request, const char* complaint) {
  const uint8_t opcode = request.CmdCdb[0];
  const char* name = scsi_opcode_table[opcode].name;
  log_alert("%s: name=%s req_type=0x%08X cmd=0x%02X opcode=0x%02X\n", complaint, name ? name : "",
            request.request_type, request.command, opcode);
  return refuse(request, sense_invalid_opcode);
}

}  // namespace

constinit const std::array<scsi_opcode, 256> scsi_opcode_table = build_table();

handler_result scsi_invalid_command(lreq_struct& request) {
  return refuse_opcode(request, "Invalid SCSI command");
}

handler_result scsi_invalid_for_req_type(lreq_struct& request) {
  return refuse_opcode(request, "Invalid SCSI command based on req type");
}

handler_result scsi_no_op(lreq_struct& request) { return good(request); }
