#include "src/scsi_targets/controller/verify.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/cache/host_requests.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/dispatch.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_state.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr sense_code sense_miscompared = {sense_miscompare, 0x1D};
constexpr sense_code sense_read_with_effort = {sense_recovered_error, 0x18};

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
  const uint32_t transfer_budget = shared_memory.transfer_sectors / 8;
  return (cdb[0] == SCSI_VERIFY_10 && cdb[6] & group_number) ||
         (cdb[0] == SCSI_VERIFY_16 && cdb[14] & group_number) || cdb[1] & protection ||
         request.block_count > transfer_budget / 2;
}

// Returns the status of the read.
uint8_t read_unit(const lreq_struct& request, uint64_t block, uint32_t count, void* buffer) {
  lreq_struct& read = *lreq_alloc();
  read.request_type = req_unit | req_task_waits;
  read.volume_data = request.volume_data;
  read.unit = request.unit;
  read.command = BMIC_READ;
  read.status = SMGR_OK;
  read.block = block;
  read.block_count = count;
  read.retry_count = 3;
  read.wake_id = static_cast<uint16_t>(current_task());
  read.transfer.sg = read.transfer.simple_array;
  read.transfer.sg[0] = {reinterpret_cast<uint64_t>(buffer), count * block_size, 0};
  read.transfer.sg_count = 1;

  // The read may have to wait for a transformation, which would wait for our lock.
  const bool locks = !IoPathVars.expand_needed;
  if (locks) read.request_type |= req_own_stripe_locks;
  const uint16_t lock = locks ? lock_stripe_range_wait(block, count, request.unit, read) : 0;
  dispatch_logical_request(read);
  wait_for_logical_request(read);
  if (locks) unlock_stripe(request.unit, lock);
  const uint8_t status = read.status;
  lreq_free(&read);
  return status;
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

// `expected` is null when there is nothing to compare.
handler_result verify_in_chunks(lreq_struct& request, uint32_t chunk, void* found, void* expected) {
  const uint32_t length = chunk * block_size;
  if (expected && !fetch(request, expected, length)) return handler_result::done;
  for (uint32_t done = 0; done < request.block_count; done += chunk) {
    const uint8_t status = read_unit(request, request.block + done, chunk, found);
    const bool miscompared =
        status > last_good_status ? done == 0 : expected && memcmp(found, expected, length) != 0;
    if (miscompared) return refuse_with_status(request, sense_miscompared, FATAL_ERROR);
    if (status != SMGR_OK) return report_troubled_read(request, status);
  }
  return good(request);
}

handler_result verify_range(lreq_struct& request) {
  const comparison kind = comparison_of(request);
  const bool compares = kind == comparison::each_block || kind == comparison::one_block_with_all;
  const uint32_t chunk = kind == comparison::one_block_with_all ? 1 : request.block_count;
  const uint32_t length = chunk * block_size;
  const transfer_buffer memory(compares ? 2 * length : length);
  uint8_t* const found = memory.bytes().data();
  return verify_in_chunks(request, chunk, found, compares ? found + length : nullptr);
}

}  // namespace

handler_result scsi_verify(lreq_struct& request) {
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
  return verify_range(request);
}
