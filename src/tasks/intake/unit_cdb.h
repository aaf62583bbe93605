// What a host's CDB to a unit asks for.
#pragma once

#include <cstdint>

struct unit_cdb {
  uint8_t command;  // BMIC_READ, BMIC_WRITE, BMIC_WRITE_TO_MEDIA, or BMIC_SCSI_OP for all others
  uint64_t block;
  uint32_t block_count;
};

unit_cdb decode_unit_cdb(const uint8_t (&cdb)[16]);
