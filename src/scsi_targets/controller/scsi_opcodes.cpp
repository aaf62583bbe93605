#include "src/scsi_targets/controller/scsi_opcodes.h"

#include "src/cli/print/severity.h"
#include "src/parse/dispatch.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/scsi_targets/controller/unit_state.h"

namespace {

struct handled_opcode {
  scsi_opcode_value opcode;
  command_handler handler;
};

handler_result scsi_test_unit_ready(lreq_struct& request) {
  if (request.request_type & req_controller_lun) return good(request);
  const logical_cfg* unit = resolve_request_unit(request);
  if (!unit) return handler_result::done;
  switch (unit->volume_state) {
    case volume_FAILED:
    case volume_WRONG_REPLACE:
    case volume_LOOSE_CABLE:
      return refuse(request, {sense_not_ready, 0x3E, 0x01});
    case volume_NOT_AVAILABLE:
    case volume_ERASING:
    case volume_RPI_ONGOING:
    case volume_RPI_PENDING:
      return refuse(request, {sense_not_ready, 0x04, 0x04});
    default:
      return good(request);
  }
}

// All others are refused.
constexpr handled_opcode handlers[] = {
    {SCSI_TEST_UNIT_READY, scsi_test_unit_ready}, {SCSI_REZERO_UNIT, scsi_no_op},
    {SCSI_READ_6, dispatch_read_write},           {SCSI_WRITE_6, dispatch_read_write},
    {SCSI_PREVENT_REMOVAL, scsi_no_op},           {SCSI_BMIC_DATA_IN, bmic_dispatch},
    {SCSI_BMIC_DATA_OUT, bmic_dispatch},          {SCSI_READ_10, dispatch_read_write},
    {SCSI_WRITE_10, dispatch_read_write},         {SCSI_READ_16, dispatch_read_write},
    {SCSI_WRITE_16, dispatch_read_write},         {SCSI_READ_12, dispatch_read_write},
    {SCSI_WRITE_12, dispatch_read_write},         {SCSI_CISS_DATA_IN, bmic_dispatch},
    {SCSI_CISS_DATA_OUT, bmic_dispatch},
};

// Of the opcodes without a name, by the opcode's group.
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
