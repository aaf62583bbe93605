// The management commands that configuration tools send, and the table that names their handlers.
#pragma once

#include <array>
#include <cstdint>

#include "src/base/management_codes.h"
#include "src/parse/command_handler.h"

struct management_command {
  command_handler handler;
  const char* name;  // null: no such command
  uint16_t flags;    // bits 0 to 2: management_data; bits 3 to 10: the paired command

  constexpr uint8_t data() const { return flags & 7; }
  constexpr uint8_t paired() const { return static_cast<uint8_t>(flags >> 3); }
};

// Indexed by the command code.
extern const std::array<management_command, 256> bmic_command_table;

// For the SCSI opcodes that carry management commands.
handler_result bmic_dispatch(lreq_struct& request);
// For codes that have no handler.
handler_result bmic_invalid_command(lreq_struct& request);
