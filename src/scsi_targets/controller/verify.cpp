#include "src/scsi_targets/controller/verify.h"

#include <cstring>
#include <utility>

#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/cache/host_requests.h"
#include "src/parse/dispatch.h"
#include "src/raid/common/pieces.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_state.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/io_path.h"

namespace {

constexpr sense_code sense_miscompared = {sense_miscompare, 0x1D};
constexpr sense_code sense_read_with_effort = {sense_recovered_error, 0x18};
constexpr uint8_t second_tries = 3;  // of each part

// BYTCHK
enum class comparison : uint8_t { none, each_block, none_either, one_block_with_all };

comparison comparison_of(const lreq_struct& request) {
  return static_cast<comparison>(request.CmdCdb[1] >> 1 & 3);
}

// The intake has taken the range from the longer forms.
void decode_short_range(lreq_struct& request) {
  if (request.CmdCdb[0] != SCSI_VERIFY_6) return;
  request.block = from_bytes<be16>(&request.CmdCdb[2]);
  request.block_count = request.CmdCdb[4];
}

bool has_invalid_field(const lreq_struct& request) {
  constexpr uint8_t group_number = 0x1F;
  constexpr uint8_t protection = 0xE0;
  const uint8_t* cdb = request.CmdCdb;
  return (cdb[0] == SCSI_VERIFY_10 && cdb[6] & group_number) ||
         (cdb[0] == SCSI_VERIFY_16 && cdb[14] & group_number) || cdb[1] & protection ||
         request.block_count > max_bkgnd_transfer_blocks() / 2;
}

bool compares(const lreq_struct& request) {
  const comparison kind = comparison_of(request);
  return kind == comparison::each_block || kind == comparison::one_block_with_all;
}

// The buffer begins with what the blocks are compared with. The status then says that they differ:
// no read ends with it by itself.
void compare(lreq_struct* read, void*) {
  const uint8_t* const expected = read->xrram_buffer_index->start;
  const auto* const found = reinterpret_cast<const uint8_t*>(read->transfer.sg[0].address);
  if (read->failed() || memcmp(found, expected, read->block_count * block_size) == 0) return;
  read->status = SMGR_ERR_DATA_SPOILED;
}

bool fetch_expected(lreq_struct& request, const lreq_struct& read, uint8_t* buffer) {
  const bool has_each_block = comparison_of(request) == comparison::each_block;
  const auto offset = static_cast<uint32_t>(has_each_block ? read.block - request.block : 0);
  return fetch(request, buffer, read.block_count * block_size, sense_transfer_failed,
               offset * block_size);
}

callback_result hand_over(lreq_struct*, void* command, uint8_t) {
  queue_for_dispatch(static_cast<lreq_struct*>(command));
  return callback_result::taken_over;
}

// The command's handler is called again after the read, so that nobody waits for the drives. The
// buffer is gone by then: the PARSE task, which calls the handler, may be waiting for memory.
handler_result send_read(lreq_struct& request, lreq_struct& read) {
  const uint32_t length = read.block_count * block_size;
  uint8_t* buffer = take_buffer(read, compares(request) ? 2 * read.block_count : read.block_count,
                                &read.xrram_buffer_index, 1);
  if (compares(request)) {
    if (!fetch_expected(request, read, buffer)) {
      XRRAM_Free(std::exchange(read.xrram_buffer_index, nullptr));
      return handler_result::done;
    }
    buffer += length;
  }
  read.callback = hand_over;
  read.private_ = &request;
  read.callback2 = compares(request) ? compare : nullptr;
  read.transfer.sg = read.transfer.simple_array;
  read.transfer.sg[0] = {reinterpret_cast<uint64_t>(buffer), length, 0};
  read.transfer.sg_count = 1;
  dispatch_logical_request(read);
  return handler_result::kept;
}

// From `read.block` on. A read of very many pieces ends after a part of them.
handler_result read_on(lreq_struct& request, lreq_struct& read) {
  const bool one_by_one = comparison_of(request) == comparison::one_block_with_all;
  const uint64_t rest = request.block + request.block_count - read.block;
  read.block_count = one_by_one ? 1 : static_cast<uint32_t>(rest);
  read.request_type = req_unit | req_verify_read;
  read.retry_count = second_tries;
  read.single_retries = 0;
  return send_read(request, read);
}

handler_result refuse_with_status(lreq_struct& request, sense_code sense, uint8_t status) {
  refuse(request, sense);
  request.status = status;
  return handler_result::done;
}

handler_result report_troubled_read(lreq_struct& request, uint8_t status) {
  if (!ris_volume_is_online(*request.volume_data)) {
    set_unit_state_sense(request, request.volume_data->volume_state);
    return handler_result::done;
  }
  if (status > last_good_status)
    return refuse_with_status(request, sense_medium_failed, FATAL_ERROR);
  return refuse_with_status(request, sense_read_with_effort, NON_FATAL_ERROR);
}

// The host's commands may have all requests: then this one is begun again later.
handler_result begin_read(lreq_struct& request) {
  lreq_struct* const read = lreq_alloc_no_wait();
  if (!read) {
    dispatch_a_tick_later(request);
    return handler_result::kept;
  }
  request.private_ = read;
  read->unit = request.unit;
  read->command = BMIC_READ;
  read->block = request.block;
  read->status = SMGR_OK;  // and from then on that of all parts
  return read_on(request, *read);
}

handler_result begin_verify(lreq_struct& request) {
  if (!global_ris || request.unit >= unit_count) return refuse(request, sense_no_such_unit);
  logical_cfg& unit = ris_unit(request.unit);
  request.volume_data = &unit;
  decode_short_range(request);
  if (!ris_volume_is_online(unit)) {
    set_unit_state_sense(request, unit.volume_state);
    return handler_result::done;
  }
  if (request.block > unit.blocks_on_volume ||
      request.block_count > unit.blocks_on_volume - request.block) {
    return refuse(request, sense_out_of_range);
  }
  if (request.block_count == 0) return good(request);
  if (has_invalid_field(request)) return refuse(request, sense_invalid_field);

  prepare_cache_bypass(request, compute_cache_line_span(request));
  return begin_read(request);
}

handler_result continue_verify(lreq_struct& request) {
  auto& read = *static_cast<lreq_struct*>(request.private_);
  give_share_back(read);
  const bool miscompared = read.status == SMGR_ERR_DATA_SPOILED;
  if (!miscompared && lreq_begin_second_try(read)) return send_read(request, read);
  // The host is told the same of a first part that can't be read.
  if (miscompared || (read.failed() && read.block == request.block)) {
    return refuse_with_status(request, sense_miscompared, FATAL_ERROR);
  }
  read.block += read.block_count;
  if (!read.failed() && read.block != request.block + request.block_count) {
    return read_on(request, read);
  }
  return read.status == SMGR_OK ? good(request) : report_troubled_read(request, read.status);
}

}  // namespace

handler_result scsi_verify(lreq_struct& request) {
  const handler_result result = request.private_ ? continue_verify(request) : begin_verify(request);
  if (result == handler_result::done) {
    lreq_free(static_cast<lreq_struct*>(std::exchange(request.private_, nullptr)));
  }
  return result;
}
