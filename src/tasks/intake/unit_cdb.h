// What a host's CDB to a unit asks for.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/tasks/intake/command_list.h"

// A command, not a message, with the address of a unit; lun[0] is the unit's number.
inline bool is_unit_command(const CommandList_struct& list) {
  return (from_bytes<le32>(list.lun) & 0xC0FFFF00) == 0x40000000 && (list.type & 7) == 0;
}

struct unit_cdb {
  uint8_t command;  // BMIC_READ, BMIC_WRITE, BMIC_WRITE_TO_MEDIA, or BMIC_SCSI_OP for all others
  uint64_t block;
  uint32_t block_count;
};

unit_cdb decode_unit_cdb(const uint8_t (&cdb)[16]);
