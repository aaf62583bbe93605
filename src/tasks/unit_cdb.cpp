#include "src/tasks/unit_cdb.h"

#include "src/parse/management_commands.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/io_path.h"

namespace {

struct cdb_field {
  uint8_t first;
  uint8_t length;
};

// A command with a range of blocks.
struct range_cdb {
  uint8_t opcode;
  uint8_t command;
  cdb_field block;
  cdb_field count;
};

constexpr range_cdb range_cdbs[] = {
    {SCSI_READ_6, BMIC_READ, {1, 3}, {4, 1}},        //
    {SCSI_WRITE_6, BMIC_WRITE, {1, 3}, {4, 1}},      //
    {SCSI_READ_10, BMIC_READ, {2, 4}, {7, 2}},       //
    {SCSI_WRITE_10, BMIC_WRITE, {2, 4}, {7, 2}},     //
    {SCSI_VERIFY_10, BMIC_SCSI_OP, {2, 4}, {7, 2}},  //
    {SCSI_READ_12, BMIC_READ, {2, 4}, {6, 4}},       //
    {SCSI_WRITE_12, BMIC_WRITE, {2, 4}, {6, 4}},     //
    {SCSI_VERIFY_12, BMIC_SCSI_OP, {2, 4}, {6, 4}},  //
    {SCSI_READ_16, BMIC_READ, {2, 8}, {10, 4}},      //
    {SCSI_WRITE_16, BMIC_WRITE, {2, 8}, {10, 4}},    //
    {SCSI_VERIFY_16, BMIC_SCSI_OP, {2, 8}, {10, 4}},
};

constexpr uint8_t force_unit_access = 0x08;

uint64_t big_endian(const uint8_t* cdb, cdb_field field) {
  uint64_t value = 0;
  for (uint8_t i = 0; i < field.length; i++) value = value << 8 | cdb[field.first + i];
  return value;
}

bool writes_through(const uint8_t (&cdb)[16]) {
  const bool has_the_bit = cdb[0] == SCSI_WRITE_10 || cdb[0] == SCSI_WRITE_16;
  return has_the_bit && cdb[1] & force_unit_access && IoPathVars.fua_write_through;
}

}  // namespace

unit_cdb decode_unit_cdb(const uint8_t (&cdb)[16]) {
  for (const range_cdb& row : range_cdbs) {
    if (row.opcode != cdb[0]) continue;
    unit_cdb result = {.command = writes_through(cdb) ? uint8_t{BMIC_WRITE_TO_MEDIA} : row.command,
                       .block = big_endian(cdb, row.block),
                       .block_count = static_cast<uint32_t>(big_endian(cdb, row.count))};
    if (row.count.length == 1) {  // the 6-byte commands
      result.block &= 0x1FFFFF;
      if (result.block_count == 0) result.block_count = 256;
    }
    return result;
  }
  return {.command = BMIC_SCSI_OP, .block = 0, .block_count = 0};
}
