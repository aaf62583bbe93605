// The table of management commands.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

enum management_flags : uint16_t {
  management_no_data = 1,
  management_to_host = 2,
  management_from_host = 4,
  management_both_ways = 6,
};

struct management_command {
  command_handler handler;
  const char* name;  // null: no such command
  // Bits 0 to 2: management_flags. Bits 3 to 10: the command that reads back what this one sets.
  uint16_t flags;

  constexpr uint8_t paired() const { return static_cast<uint8_t>(flags >> 3); }
};

// Indexed by the command code.
extern const management_command bmic_command_table[256];

// The SCSI opcodes that carry management commands.
handler_result bmic_dispatch(lreq_struct& request);
handler_result bmic_invalid_command(lreq_struct& request);
