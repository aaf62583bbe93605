#include "src/core/queues/schedule.h"

#include "src/base/block.h"
#include "src/bkgnd/rebuild.h"
#include "src/cache/host_requests.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/read_write_cdb.h"
#include "src/core/scatter_gather.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/error_task.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/raid/common/row_copy.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/runtime/lockup.h"

dma_wait_list wait_physical;

namespace {

void resume_waiting_physical(void* context) {
  auto* request = static_cast<preq_struct*>(context);
  {
    stack_lock_guard lock;
    preq_struct* const before = std::exchange(request->prev_wait_dma, nullptr);
    preq_struct* const after = std::exchange(request->next.wait_dma, nullptr);
    (before ? before->next.wait_dma : wait_physical.head) = after;
    (after ? after->prev_wait_dma : wait_physical.tail) = before;
  }
  queue_all_requests(request);
}

// False: the data has moved meanwhile.
bool park_until_data_has_moved(preq_struct& request) {
  stack_lock_guard lock;
  if (request.wcxc_transfer_status.sequence_count == 0) return false;
  preq_struct* const before = std::exchange(wait_physical.tail, &request);
  request.prev_wait_dma = before;
  request.next.wait_dma = nullptr;
  (before ? before->next.wait_dma : wait_physical.head) = &request;
  continue_after_dma(request.wcxc_transfer_status, resume_waiting_physical, request);
  return true;
}

void boost_if_cache_waits(const preq_struct& request) {
  if ((request_type_of(request) & (req_boosted | req_foreground | req_flush)) == req_flush &&
      cache_waits_for_flush(*request.logical)) {
    mark_boosted(*request.logical);
  }
}

[[gnu::always_inline]] inline uint16_t target_drive(const preq_struct& request,
                                                    const logical_cfg& unit) {
  const member_service service = service_of(unit, request.drive);
  if (!service.has_substitute()) [[likely]]
    return service.member;
  return is_drive_write(request) ? service.first_writer() : service.reader();
}

// Parity that is made during a rebuild has to fit the blocks that the target will serve: in zones
// that the rebuild has skipped, these aren't the ones that the old parity gives.
[[gnu::noinline]] bool reads_rebuilt_blocks(const preq_struct& read) {
  stack_lock_guard lock;
  return rebuild_is_past_locked(*unit_record_of(read), read.actual_drive, read.drive, cdb_lba(read),
                                cdb_blocks(read));
}

// Anywhere else on the drive lies another unit, or the configuration.
bool lies_in_its_unit(const preq_struct& request) {
  const logical_cfg* const unit = unit_record_of(request);
  if (!unit) return true;
  const uint64_t offset = cdb_lba(request) - unit->offset_to_data;
  return offset < unit->blocks_per_drive && offset + cdb_blocks(request) <= unit->blocks_per_drive;
}

// Whoever changes blocks with redundancy holds them from the first read to the last write.
bool holds_its_stripe(const preq_struct& write) {
  const uint32_t number = unit_number_of(write);
  const logical_cfg& unit = *unit_record_of(write);
  return unit.fault_tolerance_mode == raid_0 ||
         stripe_is_locked(number, unit, write.stripe, write.stripe_length);
}

void finish_unsent(preq_struct& request, uint8_t driver_status) {
  mark_not_sent(request, driver_status);
  physical_request_complete(request);
}

void copy_host_buffer(preq_struct& request) {
  const physical_transfer& transfer = request.transfer;
  const uint32_t failure =
      copy_sg_data(*request.logical, reinterpret_cast<void*>(transfer.sg[0].address),
                   transfer.buffer_size * block_size, transfer.sg_offset,
                   is_drive_read(request) ? copy_to_list : copy_from_list);
  if (failure) mark_not_sent(request);
  physical_post_process(request);
}

void start_zero_check(preq_struct& request) {
  dma_xfer_status& record = request.wcxc_transfer_status;
  record.sequence_count = 1;
  continue_after_dma(record, zero_check_dma_done, request);
  const uint32_t bytes = request.transfer.buffer_size * block_size;
  if (HAL_API_DMA_PatternCheck(0, 0, 0, request.transfer.sg[0].address, bytes, &record) == 0)
    return;
  record.callback = nullptr;
  record.callback_sub = nullptr;
  mark_not_sent(request);
  physical_post_process(request);
}

void dispatch_to_recovery(preq_struct& request) {
  if (!is_bypass(request)) request.actual_drive = target_drive(request, *unit_record_of(request));
  stack_lock_guard lock;
  recover_queue_physical(request);
}

// XORs the further segments into the first one, which is the request's own. Then it goes on alone.
void start_multi_segment_dma(preq_struct& request, preq_operation then) {
  physical_transfer& transfer = request.transfer;
  for (uint32_t i = 1; i < transfer.sg_count; i++) {
    HAL_API_DMA_SimpleMove(dma_xor | dma_no_completion, transfer.sg[i].address,
                           transfer.sg[0].address, transfer.sg[0].length,
                           &request.wcxc_transfer_status);
  }
  transfer.sg_count = 1;
  request.operation_type = then;
  request.next_request = nullptr;
  queue_all_requests(&request);
}

void dispatch(preq_struct& request) {
  switch (request.operation_type) {
    case DISK_OPERATION:
      return dispatch_to_drive(request);
    case HOST_BUFFER_OPERATION:
      return copy_host_buffer(request);
    case ZERO_CHECK_OPERATION:
    case ZERO_CHECK_OPERATION_FIND_MM:
      return start_zero_check(request);
    case RECOVER_OPERATION:
      return dispatch_to_recovery(request);
    case DATUM_TO_WRITE_OPERATION:
      return start_multi_segment_dma(request, DISK_OPERATION);
    case DATUM_TO_ZERO_CHECK_OPERATION:
      return start_multi_segment_dma(request, ZERO_CHECK_OPERATION);
    case DATUM_TO_ZERO_CHECK_OPERATION_FIND_MM:
      return start_multi_segment_dma(request, ZERO_CHECK_OPERATION_FIND_MM);
    case LOCK_OPERATION:
      return queue_physical_completion(request);
    default:
      lock_up(LOCKUP_REQ_INVALID_PHYSICAL_OP);
  }
}

}  // namespace

void schedule_physical_requests(preq_struct* chain) {
  const bool moving = read_interlocked(chain->wcxc_transfer_status.sequence_count) != 0;
  if (moving && park_until_data_has_moved(*chain)) return;
  queue_all_requests(chain);
}

void queue_all_requests(preq_struct* chain) {
  if (chain) boost_if_cache_waits(*chain);
  while (chain) dispatch(*std::exchange(chain, chain->next_request));
}

void dispatch_to_drive(preq_struct& request) {
  request.retry_count = usual_retry_count;
  request.reset_count = 0;
  const bool internal = request.code.originator_code == ORIG_INTERNAL_COMMAND;
  const logical_cfg* const unit = unit_record_of(request);
  if (internal && !unit) return queue_drive_request(request);
  if (!internal) request.actual_drive = target_drive(request, *unit);

  if (const uint8_t state = unit->drive_state[request.actual_drive]; state != drive_good) {
    const uint8_t status = refusal_by_drive_state(request, state);
    if (status) return finish_unsent(request, status);
  }
  REQUIRE_IN_TESTS(lies_in_its_unit(request), LOCKUP_REQ_INVALID_PHYSICAL_OP);
  REQUIRE_IN_TESTS(!is_drive_write(request) || holds_its_stripe(request),
                   LOCKUP_REQ_INVALID_PHYSICAL_OP);
  queue_drive_request(request);
}

uint8_t refusal_by_drive_state(const preq_struct& request, uint8_t state) {
  if (state == drive_failed) {
    // The other members keep what a lost one was to get.
    const bool dropped =
        is_drive_write(request) && unit_record_of(request)->volume_state != volume_FAILED;
    return dropped ? NON_FATAL_ERROR : FATAL_ERROR;
  }
  const bool reads_for_host =
      is_drive_read(request) && request.code.originator_code != ORIG_INTERNAL_COMMAND;
  return state == drive_rebuilding && reads_for_host && !reads_rebuilt_blocks(request) ? FATAL_ERROR
                                                                                       : 0;
}

void continue_after_dma(dma_xfer_status& record, void (*routine)(void* request),
                        preq_struct& request) {
  record.callback = hal_dma_completion_dispatch;
  record.callback_sub = routine;
  record.pal_sequence_request = &request;
  record.flags |= DMA_CALLBACK_PTR_IS_PHYSICAL;
}

bool member_still_needs_write(const preq_struct& request) {
  if (request.actual_drive == request.drive || !is_drive_write(request)) return false;
  return unit_record_of(request)->drive_state[request.drive] != drive_failed;
}

void boost_low_priority_range(const lreq_struct& request) {
  constexpr uint32_t cache_line_blocks = 32;
  const logical_cfg& unit = *request.volume_data;
  const uint32_t step =
      unit.fault_tolerance_mode == raid_0 ? cache_line_blocks : unit.blocks_per_row;
  const uint64_t start = request.block / step * step;
  const uint64_t end = (request.block + request.block_count + step - 1) / step * step;
  boost_queued_requests_in(request.unit, start, end);
  boost_stripe_lock_waiters(request.unit, start, end);
}
