/*
 * Fills in the READ or WRITE CDB of a drive request from a block address and a count, in the short
 * form where both fit and in the long form elsewhere.
 */
#include "src/core/read_write_cdb.h"

#include "src/base/management_codes.h"
#include "src/cli/print/debug_print.h"

void build_cdb(uint8_t command, preq_struct& request, uint64_t lba, uint32_t blocks,
               uint32_t flags) {
  const bool read = command == BMIC_READ || command == SCSI_READ_10;
  if (!read && command != BMIC_WRITE && command != BMIC_WRITE_TO_MEDIA &&
      command != SCSI_WRITE_10) {
    debug_printf(0, "build_cdb: Command not supported. command 0x%X\n", command);
    return;
  }
  uint8_t* const cdb = request.scsi_cdb;
  cdb[1] = 0;
  // Subtracting from the maximum can't wrap, as adding `blocks` to a huge `lba` could. With 16
  // blocks, address 0xFFFFFFEF still takes the 10-byte form and 0xFFFFFFF0 the 16-byte one.
  if (blocks > UINT16_MAX || lba > UINT32_MAX - blocks) {
    cdb[0] = read ? SCSI_READ_16 : SCSI_WRITE_16;
    to_bytes<be64>(&cdb[2], lba);
    to_bytes<be32>(&cdb[10], blocks);
    cdb[14] = cdb[15] = 0;
    request.cdb_length = 16;
  } else {
    cdb[0] = read ? SCSI_READ_10 : SCSI_WRITE_10;
    to_bytes<be32>(&cdb[2], static_cast<uint32_t>(lba));
    to_bytes<be16>(&cdb[7], static_cast<uint16_t>(blocks));
    cdb[6] = cdb[9] = 0;
    request.cdb_length = 10;
  }
  request.transfer.flags = flags | (read ? transfer_from_drive : transfer_to_drive);
}
