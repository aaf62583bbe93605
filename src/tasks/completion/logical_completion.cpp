#include "src/tasks/completion/logical_completion.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/host_requests.h"
#include "src/cli/logs/request_log.h"
#include "src/cli/print/severity.h"
#include "src/event/event_log.h"
#include "src/resource/lreq.h"
#include "src/resource/xrram.h"
#include "src/ris/image/write_hold.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t chain_head = req_reset_check | req_physical_device;
constexpr uint8_t reported_status = 0x36;  // what the host is told of a failed request's status

bool has_bits(const lreq_struct& request, uint32_t bits) {
  return (request.request_type & bits) == bits;
}

void log_request(const lreq_struct& request) {
  if (IoPathVars.lrequest_log_enabled) log_lreq(request);
}

void account_request(const lreq_struct& request) {
  const bool stamped = request.host_object.type && request.host_object.pms_running;
  if (stamped && IoPathVars.pms_running) pms_account_request(request);
}

void run_first_callback(lreq_struct& request) {
  if (auto* callback = std::exchange(request.callback2, nullptr)) {
    callback(&request, request.private2);
  }
}

// The waiting task frees the request, perhaps before it is even woken.
void wake_waiter(lreq_struct& request) {
  if (request.request_type & req_transformation) {
    run_first_callback(request);
  } else if (lreq_begin_second_try(request)) {
    return retry_logical_request(request);
  }
  const uint16_t task = request.wake_id;
  request.wake_id = wake_nobody;
  wake_suspended_task(task);
}

// The data move and the owner of a request both have to be done with it: the first leaves `mark`
// for the second, which finds it as `other` and frees the request.
void free_unless_moving(lreq_struct* request, uint16_t mark, uint16_t other) {
  uint16_t& flags = request->Cache_XOR_Status.flags;
  if (read_interlocked(flags) & CACHE_DMA_NO_WAIT) {
    stack_lock_guard lock;
    if (!(flags & other)) return write_interlocked(flags, static_cast<uint16_t>(flags | mark));
  }
  lreq_free(request);
}

// The dispatcher of a no-wait transfer may still hold the request.
void free_completed(lreq_struct* request) {
  free_unless_moving(request, CACHE_DMA_ISR_COMPLETE, CACHE_DMA_ISR_WAIT);
}

// After a step of the completion: the request goes on to the next, or was freed or handed over.
enum class step_result : uint8_t { goes_on, gone };

step_result finish_cache_part(lreq_struct& request) {
  complete_cache_request(request);
  if (request.cache_fill_req) {
    lreq_free(&request);
    return step_result::gone;
  }
  request.request_type &= ~req_cache;
  if (request.status & logical_fatal) request.mark_retry();
  return step_result::goes_on;
}

// The host couldn't map the command's data when the cache wanted to move them.
bool lacked_host_buffer(const lreq_struct& request) {
  return request.request_type & req_host && request.Cache_XOR_Status.status & dma_fatal_error;
}

void answer_busy(host_object& host) {
  host_set_command_status(host, command_target_status, 0);
  host_get_sense_buffer(host, scsi_busy, 0);
}

void log_drive_failure(const lreq_struct& request) {
  const bool drive_known = request.fatal_phys_drive != 0xFF;
  if (!(request.request_type & req_host) || !(request.status & logical_fatal) || !drive_known) {
    return;
  }
  _log_event(event_fatal_drive_error,
             {request.unit, request.fatal_phys_drive, static_cast<uint32_t>(request.block >> 32),
              static_cast<uint32_t>(request.block),
              (uint32_t{request.command} << 24) + request.block_count});
}

step_result finish_logical_status(lreq_struct& request) {
  if (!request.failed() || request.request_type & req_verify_read) return step_result::goes_on;
  if (lacked_host_buffer(request)) {
    answer_busy(request.host_object);
    return step_result::goes_on;
  }
  if (lreq_begin_second_try(request)) {
    retry_logical_request(request);
    return step_result::gone;
  }
  request.status &= reported_status;
  // Other bits only say what to try, and that has been tried.
  if (!request.failed()) request.status = logical_fatal;
  if (request.host_object.type == transport_ciss) {
    request.host_object.transport.data->bad_request |= request.status;
  }
  log_drive_failure(request);
  return step_result::goes_on;
}

step_result run_callback(lreq_struct& request) {
  if (!request.callback) return step_result::goes_on;
  const auto callback = request.callback;
  switch (const callback_result answer = callback(&request, request.private_, request.status)) {
    case callback_result::taken_over:
      return step_result::gone;
    case callback_result::free_request:
      lreq_free(&request);
      return step_result::gone;
    case callback_result::answer_host:
      return step_result::goes_on;
    default:
      log_alert("Callback function %p returned invalid value 0x%X\n",
                reinterpret_cast<const void*>(callback), static_cast<uint32_t>(answer));
      lock_up(LOCKUP_INVALID_CALLBACK_STATE,
              {"logical_request_complete", "logical_completion", __LINE__});
  }
}

void answer_host(lreq_struct& request) {
  host_object& host = request.host_object;
  if (!host.type) return;
  if (!host.transport.command_status_set && !request.failed()) {
    host_set_command_status(host, command_success, 0);
  }
  // Once it counts as completed, a flagged command would hide another from quiesce_logical_io.
  lreq_uncount_flagged(request);
  complete_host_request(host);
}

// Returns the request that is to be completed next.
lreq_struct* complete_one(lreq_struct& request) {
  if (ris_keep_write_until_saved(request)) return nullptr;
  log_request(request);
  if (request.request_type & req_listed) expand_request_done(request);
  if (request.request_type & req_task_waits && !(request.request_type & req_foreground)) {
    wake_waiter(request);
    return nullptr;
  }
  if (request.request_type & req_cache && finish_cache_part(request) == step_result::gone)
    return nullptr;
  account_request(request);
  if (finish_logical_status(request) == step_result::gone) return nullptr;

  run_first_callback(request);
  if (xrram_node* buffer = std::exchange(request.xrram_buffer_index, nullptr)) XRRAM_Free(buffer);
  if (run_callback(request) == step_result::gone) return nullptr;
  answer_host(request);
  lreq_struct* next =
      has_bits(request, chain_head) ? std::exchange(request.next_outst, nullptr) : nullptr;
  free_completed(&request);
  return next;
}

}  // namespace

void logical_request_complete(lreq_struct* request) {
  while (request) request = complete_one(*request);
}

void wait_for_logical_request(lreq_struct& request) {
  do suspend_until_complete();
  while (request.wake_id != wake_nobody);  // woken for something else
}

void return_request_to_host(lreq_struct* request) {
  complete_cache_dma(*request);
  log_request(*request);
  account_request(*request);
  answer_host(*request);
  free_completed(request);
}

void free_logical_after_dma(lreq_struct* request) {
  free_unless_moving(request, CACHE_DMA_ISR_WAIT, CACHE_DMA_ISR_COMPLETE);
}
