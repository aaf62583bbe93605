// The READ and WRITE commands that physical requests carry: always of 10 or of 16 bytes.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/resource/preq.h"

// `command` is that of a logical read or write, or SCSI_READ_10 or SCSI_WRITE_10. Sets the CDB, its
// length, and the transfer flags: `flags` and the direction. It doesn't set `block`.
void build_cdb(uint8_t command, preq_struct& request, uint64_t lba, uint32_t blocks,
               uint32_t flags = 0);

inline bool is_drive_read(const preq_struct& request) {
  return request.scsi_cdb[0] == SCSI_READ_10 || request.scsi_cdb[0] == SCSI_READ_16;
}
inline bool is_drive_write(const preq_struct& request) {
  return request.scsi_cdb[0] == SCSI_WRITE_10 || request.scsi_cdb[0] == SCSI_WRITE_16;
}

// The range of a READ, WRITE or VERIFY of either length.
inline bool has_long_cdb(const preq_struct& request) { return request.scsi_cdb[0] >> 5 == 4; }
inline uint64_t cdb_lba(const preq_struct& request) {
  if (has_long_cdb(request)) return from_bytes<be64>(&request.scsi_cdb[2]);
  return from_bytes<be32>(&request.scsi_cdb[2]);
}
inline uint32_t cdb_blocks(const preq_struct& request) {
  if (has_long_cdb(request)) return from_bytes<be32>(&request.scsi_cdb[10]);
  return from_bytes<be16>(&request.scsi_cdb[7]);
}
