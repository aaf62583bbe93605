// What requests do when their data has moved.
#include <utility>

#include "hal_ostrel/misc/dma/dma.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// False when there is nothing to wait for any more.
bool leave_wake_up_call(preq_struct* request, dma_xfer_status& status) {
  stack_lock_guard lock;
  if (status.sequence_count == 0) return false;
  request->dma_awaited = 1;
  status.pal_sequence_request = request;
  status.callback = hal_dma_completion_dispatch;
  status.callback_sub = hal_dma_wake_physical;
  status.flags |= DMA_CALLBACK_PTR_IS_PHYSICAL;
  return true;
}

}  // namespace

void hal_dma_wait_physical(preq_struct* request, dma_xfer_status* status) {
  if (!leave_wake_up_call(request, *status)) return;
  // The count reaches 0 while the completion still uses the record: wait for its own mark.
  do {
    suspend_until_complete();
  } while (request->dma_awaited);
}

void hal_dma_completion_dispatch(dma_xfer_status* status) {
  const auto callback = std::exchange(status->callback_sub, nullptr);
  status->callback = nullptr;
  void* context = nullptr;
  if (status->flags & DMA_CALLBACK_PTR_IS_PHYSICAL) {
    context = std::exchange(status->pal_sequence_request, nullptr);
    status->flags &= ~DMA_CALLBACK_PTR_IS_PHYSICAL;
  } else if (status->flags & DMA_CALLBACK_PTR_IS_NULL) {
    status->flags &= ~DMA_CALLBACK_PTR_IS_NULL;
  } else {
    return;
  }
  if (callback) callback(context);
}

void hal_dma_wake_physical(void* request) {
  auto& physical = *static_cast<preq_struct*>(request);
  const uint16_t task = physical.logical->wake_id;
  physical.dma_awaited = 0;
  wake_suspended_task(task);
}

void cache_no_dma_wait_complete(dma_xfer_status* status) {
  auto* request = reinterpret_cast<lreq_struct*>(reinterpret_cast<uint8_t*>(status) -
                                                 offsetof(lreq_struct, Cache_XOR_Status));
  const auto callback = std::exchange(status->callback_sub, nullptr);
  status->callback = nullptr;
  if (status->status != 0) {
    debug_printf(0, "NO_DMA_WAIT_CACHE completed w/ error=0x%X\n", status->status);
    request->status = logical_fatal;
  }
  if (callback) callback(request);
}

void hal_lreq_dma_callback(void* request) {
  auto* logical = static_cast<lreq_struct*>(request);
  if (logical->failed())
    logical_request_complete(logical);
  else
    return_request_to_host(logical);
}
