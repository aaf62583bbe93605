#include "src/tasks/intake/unit_cdb.h"

#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t force_unit_access = 0x08;

uint8_t write_command(const uint8_t (&cdb)[16]) {
  const bool may_force = cdb[0] == SCSI_WRITE_10 || cdb[0] == SCSI_WRITE_16;
  const bool forces = may_force && cdb[1] & force_unit_access && IoPathVars.fua_write_through;
  return forces ? BMIC_WRITE_TO_MEDIA : BMIC_WRITE;
}

uint8_t command_of(const uint8_t (&cdb)[16], uint8_t read, uint8_t write) {
  if (cdb[0] == read) return BMIC_READ;
  return cdb[0] == write ? write_command(cdb) : uint8_t{BMIC_SCSI_OP};
}

}  // namespace

unit_cdb decode_unit_cdb(const uint8_t (&cdb)[16]) {
  switch (cdb[0]) {
    case SCSI_READ_6:
    case SCSI_WRITE_6:
      return {.command = command_of(cdb, SCSI_READ_6, SCSI_WRITE_6),
              .block = from_bytes<be32>(&cdb[0]) & 0x1FFFFF,
              .block_count = cdb[4] == 0 ? 256u : cdb[4]};
    case SCSI_READ_10:
    case SCSI_WRITE_10:
    case SCSI_VERIFY_10:
      return {.command = command_of(cdb, SCSI_READ_10, SCSI_WRITE_10),
              .block = from_bytes<be32>(&cdb[2]),
              .block_count = from_bytes<be16>(&cdb[7])};
    case SCSI_READ_12:
    case SCSI_WRITE_12:
    case SCSI_VERIFY_12:
      return {.command = command_of(cdb, SCSI_READ_12, SCSI_WRITE_12),
              .block = from_bytes<be32>(&cdb[2]),
              .block_count = from_bytes<be32>(&cdb[6])};
    case SCSI_READ_16:
    case SCSI_WRITE_16:
    case SCSI_VERIFY_16:
      return {.command = command_of(cdb, SCSI_READ_16, SCSI_WRITE_16),
              .block = from_bytes<be64>(&cdb[2]),
              .block_count = from_bytes<be32>(&cdb[10])};
    default:
      return {.command = BMIC_SCSI_OP, .block = 0, .block_count = 0};
  }
}
