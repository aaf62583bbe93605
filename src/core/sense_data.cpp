/*
 * Reduces the sense data of a finished drive request to one form, so that callers can test key and
 * codes without knowing the format.
 */
#include "src/core/sense_data.h"

#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/resource/preq.h"

namespace {

constexpr uint8_t valid_bit = 0x80;
constexpr uint8_t key_mask = 0x0F;

enum response_code : uint8_t {
  fixed_deferred = 0x71,
  descriptor_current = 0x72,
  descriptor_deferred = 0x73,
};

}  // namespace

bool has_sense_data(const preq_struct& request) {
  return request.iop_error == SMGR_ERR_COMPLETION &&
         request.iop_scsi_status == scsi_check_condition;
}

decoded_sense preq_decode_sense(const preq_struct& request) {
  // The defaults have key 0 and codes 0xFF, so a caller may compare them without asking
  // has_sense_data() first.
  if (!has_sense_data(request)) return {};
  const uint8_t* sense = sense_bytes(request);
  // The top bit isn't part of the code: a first byte of 0xF1 gives 0x71, a deferred error in fixed
  // format, and `valid` is then read from that bit.
  const uint8_t code = sense[0] & ~valid_bit;
  if (code == descriptor_current || code == descriptor_deferred) {
    return {.key = static_cast<uint8_t>(sense[1] & key_mask),
            .asc = sense[2],
            .ascq = sense[3],
            .valid = (sense[10] & valid_bit) != 0,
            .deferred = code == descriptor_deferred,
            .information = from_bytes<be64>(&sense[12])};
  }
  return {.key = static_cast<uint8_t>(request.iop_sense_key & key_mask),
          .asc = request.iop_sense_code,
          .ascq = request.iop_sense_qual,
          .valid = (sense[0] & valid_bit) != 0,
          .deferred = code == fixed_deferred,
          .information = from_bytes<be32>(request.iop_info_dword)};
}

bool flush_has_lost_data(const preq_struct& request) {
  const uint8_t opcode = request.scsi_cdb[0];
  // A flush without sense data has key 0 here and so doesn't count as lost data.
  return (opcode == SCSI_SYNC_CACHE_10 || opcode == SCSI_SYNC_CACHE_16) &&
         preq_decode_sense(request).key == sense_medium_error;
}
