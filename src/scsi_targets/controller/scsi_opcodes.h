// The table of SCSI opcodes: who answers them, and what every command to a drive needs to know of
// them.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

enum scsi_flags : uint8_t {
  scsi_no_data = 0x01,
  scsi_data_in = 0x02,
  scsi_data_out = 0x04,
  scsi_writes_medium = 0x08,
};

struct scsi_opcode {
  command_handler handler;
  const char* name;    // may be null
  uint8_t cdb_length;  // 0: not fixed
  uint8_t flags;       // scsi_flags
};

// Indexed by the opcode.
extern const scsi_opcode scsi_opcode_table[256];

handler_result scsi_invalid_command(lreq_struct& request);
// For commands to a unit that came addressed to the controller.
handler_result scsi_invalid_for_req_type(lreq_struct& request);
handler_result scsi_no_op(lreq_struct& request);
