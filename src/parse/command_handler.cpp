#include "src/parse/command_handler.h"

#include <algorithm>
#include <cstring>

#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/core/scatter_gather.h"
#include "src/parse/management_task.h"
#include "src/resource/lreq.h"
#include "src/ris/image/write_hold.h"
#include "src/tasks/intake/host_transport.h"

namespace {

bool copy(lreq_struct& request, void* buffer, uint32_t length, sg_copy_option direction,
          uint32_t offset = 0) {
  return copy_sg_data(request, buffer, length, offset, direction | copy_by_processor) == 0;
}

}  // namespace

handler_result good(lreq_struct& request) {
  host_set_command_status(request.host_object, command_success, 0);
  request.status = SMGR_OK;
  return handler_result::done;
}

handler_result good_when_saved(lreq_struct& request) {
  return leave_to_management_task(request, [](lreq_struct& changed) {
    return ris_save_change_for_host() ? good(changed) : refuse(changed, sense_medium_failed);
  });
}

handler_result refuse(lreq_struct& request, sense_code sense, command_status status) {
  lreq_set_sense(&request, status, 0, sense.key, sense.asc, sense.ascq);
  return handler_result::done;
}

bool fetch(lreq_struct& request, void* parameters, uint32_t length, sense_code failure,
           uint32_t offset) {
  if (sg_data_length(request) >= uint64_t{offset} + length &&
      copy(request, parameters, length, copy_from_list, offset)) {
    return true;
  }
  refuse(request, failure);
  return false;
}

bool fetch_available(lreq_struct& request, void* buffer, uint32_t room, uint32_t& fetched,
                     sense_code failure) {
  memset(buffer, 0, room);
  fetched = static_cast<uint32_t>(std::min<uint64_t>(room, sg_data_length(request)));
  return fetch(request, buffer, fetched, failure);
}

handler_result reply(lreq_struct& request, const void* data, uint32_t length) {
  if (!copy(request, const_cast<void*>(data), length, copy_to_list)) {
    return refuse(request, sense_transfer_failed);
  }
  return good(request);
}

handler_result reply_allocated(lreq_struct& request, const void* data, uint32_t length,
                               uint32_t allocation_length) {
  const handler_result result = reply(request, data, std::min(length, allocation_length));
  if (request.status != SMGR_OK || allocation_length <= length) return result;
  lreq_set_sense(&request, command_underrun, allocation_length - length, 0, 0, 0);
  return result;
}

management_cdb management_cdb_of(const lreq_struct& request) {
  management_cdb cdb = {};
  memcpy(cdb.byte, request.CmdCdb, sizeof cdb.byte);
  if (!is_long_management(cdb[0])) return cdb;
  const be32 block = static_cast<uint32_t>(request.block);
  const be16 length = static_cast<uint16_t>(request.block_count);
  cdb = {.byte = {cdb[0], request.unit}};
  memcpy(&cdb.byte[2], &block, sizeof block);
  cdb.byte[6] = request.command;
  memcpy(&cdb.byte[7], &length, sizeof length);
  return cdb;
}
