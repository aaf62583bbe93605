// The SCSI opcodes: what the stack and every command to a drive need to know of them, and the table
// that names their handlers.
#pragma once

#include <array>
#include <cstdint>

#include "src/base/scsi_codes.h"
#include "src/parse/command_handler.h"

struct scsi_opcode {
  command_handler handler;
  const char* name;  // may be null
  uint8_t cdb_length;
  uint8_t flags;
};

// Indexed by the opcode.
extern const std::array<scsi_opcode, 256> scsi_opcode_table;

handler_result scsi_invalid_command(lreq_struct& request);
// For commands to a unit that came addressed to the controller.
handler_result scsi_invalid_for_req_type(lreq_struct& request);
handler_result scsi_no_op(lreq_struct& request);
