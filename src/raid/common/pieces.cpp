#include "src/raid/common/pieces.h"

#include <algorithm>
#include <cstring>

#include "src/base/block.h"
#include "src/bkgnd/transformation.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/scatter_gather.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/resource/xrram.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/intake/pool_share.h"
#include "src/tasks/io_path.h"

namespace {

// The lists of these requests hold bus addresses.
constexpr uint32_t req_bus_addresses =
    req_host_addresses | req_flush | req_transformation | req_write_region;

constexpr uint32_t count_not_known = UINT32_MAX;

}  // namespace

preq_struct& take_physical(lreq_struct& owner, preq_originator originator) {
  preq_struct& request =
      owner.lreq_flags & lreq_physical_used ? *preq_alloc() : *lreq_take_embedded_preq(owner);
  clear_physical(request, owner, originator);
  return request;
}

void clear_physical(preq_struct& request, lreq_struct& owner, preq_originator originator) {
  request.logical = &owner;
  request.collected = {.pre_allocated = request.collected.pre_allocated};
  request.code = {.originator_code = originator};
  request.operation_type = DISK_OPERATION;
  request.iop_error = SMGR_OK;
  request.iop_scsi_status = scsi_good;
  request.abort_on_timeout = 0;
  request.timeout_seconds = 0;
  request.sequence_count = 0;
  request.unlock_count = 0;
  request.parity_drive = no_such_drive;
  request.parity_group_number = 0;
  request.wcxc_transfer_status.sequence_num = 0;
  request.transfer.datum_staging_buffer_index = nullptr;
  request.transfer.sg_offset = 0;
  request.transfer.sg_count = 0;
  request.transfer.sg_ptr = nullptr;
  request.transfer.PAL_sg_ptr = nullptr;
}

// The room for list elements is most of the record, and few requests use much of it.
void copy_physical(preq_struct& copy, const preq_struct& original) {
  constexpr size_t list_begin = offsetof(preq_struct, transfer) + offsetof(physical_transfer, sg);
  constexpr size_t list_end = list_begin + sizeof(physical_transfer::sg);
  const uint8_t pre_allocated = copy.collected.pre_allocated;
  auto* const to = reinterpret_cast<uint8_t*>(&copy);
  const auto* const from = reinterpret_cast<const uint8_t*>(&original);
  memcpy(to, from, list_begin);
  memcpy(to + list_end, from + list_end, sizeof copy - list_end);
  const uint32_t elements = std::min(original.transfer.sg_count, preq_sg_elements);
  std::copy_n(original.transfer.sg, elements, copy.transfer.sg);
  copy.collected = {.pre_allocated = pre_allocated};
}

void address_physical(preq_struct& request, uint8_t command, uint32_t drive, uint64_t block,
                      uint32_t count) {
  request.drive = request.actual_drive = static_cast<uint16_t>(drive);
  request.block = block;
  request.transfer.buffer_size = count;
  request.transfer.bytes_to_transfer = count * block_size;
  build_cdb(command, request, block, count);
}

void use_logical_list(preq_struct& request, uint32_t offset, strip_pattern pattern) {
  request.transfer.host_sg_flags =
      request.logical->request_type & req_bus_addresses ? UINT64_MAX : 0;
  request.transfer.sg_offset = offset * block_size;
  build_sg(request, pattern.first_bytes, pattern.strip_bytes, pattern.gap_bytes);
}

void use_buffer(preq_struct& request, void* data, xrram_node* node) {
  physical_transfer& transfer = request.transfer;
  transfer.buffer_index = node;
  transfer.host_sg_flags = 0;
  transfer.sg_count = 1;
  transfer.sg[0] = {reinterpret_cast<uint64_t>(data), transfer.bytes_to_transfer};
}

void xor_on_completion(preq_struct& read, void* target) {
  read.xor_read = xor_read_when_done;
  read.parity_buffer_address = target;
}

uint8_t* take_buffer(lreq_struct& owner, uint32_t blocks, xrram_node** node, uint32_t holders) {
  count_in_share(owner, 0, blocks);
  return static_cast<uint8_t*>(XRRAM_Alloc(blocks, node, holders));
}

void zero_blocks(void* data, uint32_t count) {
  dma_xfer_status fill = {.sequence_count = 1};
  HAL_API_DMA_ZeroFill(reinterpret_cast<uint64_t>(data), count * block_size, &fill, 0);
}

stripe_order order_for(const lreq_struct& request, stripe_order order) {
  return request.request_type & req_own_stripe_locks ? stripe_order::ignore_locks : order;
}

stripe_order read_order(const lreq_struct& request) {
  const bool being_moved = IoPathVars.expand_running && xp.unit == request.unit;
  return order_for(request, being_moved ? stripe_order::hold_lock : stripe_order::wait_for_locks);
}

void start_chain(preq_struct& first, const request_chain& releasers, stripe_order order) {
  if (order == stripe_order::ignore_locks) return schedule_physical_requests(&first);
  if (order == stripe_order::hold_lock) {
    for (preq_struct* each = releasers.first; each; each = each->next_request) {
      each->sequence = each;
    }
    first.code.stripe_operation = 1;
    first.unlock_count = static_cast<uint8_t>(releasers.length);
  }
  lock_stripe_and_schedule(first);
}

void fail_chain(const request_chain& chain) {
  preq_struct* next = chain.first;
  while (preq_struct* const request = next) {
    next = request->next_request;
    request->sequence = nullptr;
    request->driver_status = FATAL_ERROR;
    request->iop_error = SMGR_ERR_NOT_SENT;
    physical_post_process(*request);
  }
}

void piece_counter::announce(uint32_t requests, uint32_t done) {
  const bool first = announced_ == 0;
  if (const uint32_t from_pool = requests - first) count_in_share(request_, from_pool, 0);
  announced_ += requests;
  const bool has_rest = done != request_.block_count;
  complete_ = !has_rest || request_.pool_share >= most_for_a_part;
  if (has_rest && complete_) {
    const bool ends_here = request_.request_type & req_verify_read;
    (ends_here ? request_.block_count : request_.next_part) = done;
  }
  if (first) {
    request_.physical_count = complete_ ? announced_ : count_not_known;
  } else if (complete_) {
    OS_atomic_add(&request_.physical_count, announced_ - count_not_known);
  }
}
