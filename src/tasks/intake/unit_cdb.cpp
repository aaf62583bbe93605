#include "src/tasks/intake/unit_cdb.h"

#include "src/parse/management_commands.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/io_path.h"

namespace {

struct cdb_field {
  uint8_t first;
  uint8_t length;
};

// The commands of one CDB length that name a range of blocks.
struct range_cdb {
  uint8_t read;
  uint8_t write;
  uint16_t verify;
  cdb_field block;
  cdb_field count;
};

constexpr uint16_t no_opcode = 0x100;
constexpr range_cdb range_cdbs[] = {
    {SCSI_READ_6, SCSI_WRITE_6, no_opcode, {1, 3}, {4, 1}},
    {SCSI_READ_10, SCSI_WRITE_10, SCSI_VERIFY_10, {2, 4}, {7, 2}},
    {SCSI_READ_12, SCSI_WRITE_12, SCSI_VERIFY_12, {2, 4}, {6, 4}},
    {SCSI_READ_16, SCSI_WRITE_16, SCSI_VERIFY_16, {2, 8}, {10, 4}},
};

constexpr uint8_t force_unit_access = 0x08;

uint64_t big_endian(const uint8_t* cdb, cdb_field field) {
  uint64_t value = 0;
  for (uint8_t i = 0; i < field.length; i++) value = value << 8 | cdb[field.first + i];
  return value;
}

uint8_t write_command(const uint8_t (&cdb)[16]) {
  const bool may_force = cdb[0] == SCSI_WRITE_10 || cdb[0] == SCSI_WRITE_16;
  const bool forces = may_force && cdb[1] & force_unit_access && IoPathVars.fua_write_through;
  return forces ? BMIC_WRITE_TO_MEDIA : BMIC_WRITE;
}

}  // namespace

unit_cdb decode_unit_cdb(const uint8_t (&cdb)[16]) {
  unit_cdb result = {.command = BMIC_SCSI_OP, .block = 0, .block_count = 0};
  for (const range_cdb& form : range_cdbs) {
    if (cdb[0] != form.read && cdb[0] != form.write && cdb[0] != form.verify) continue;
    if (cdb[0] == form.read) result.command = BMIC_READ;
    if (cdb[0] == form.write) result.command = write_command(cdb);
    result.block = big_endian(cdb, form.block);
    result.block_count = static_cast<uint32_t>(big_endian(cdb, form.count));
    if (form.read == SCSI_READ_6) {
      result.block &= 0x1FFFFF;
      if (result.block_count == 0) result.block_count = 256;
    }
  }
  return result;
}
