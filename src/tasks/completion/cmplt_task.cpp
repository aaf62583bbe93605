#include "src/tasks/completion/cmplt_task.h"

#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/hot_plug.h"
#include "src/resource/memory.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/completion/passthru_error_info.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The last command of the logical request is done.
void end_internal_request(preq_struct& physical, lreq_struct& logical) {
  const auto callback = logical.callback;
  const callback_result result = callback ? callback(&logical, logical.private_, logical.status)
                                          : callback_result::answer_host;
  if (result == callback_result::taken_over) return;
  if (result == callback_result::free_request) return lreq_free(&logical);
  if (result != callback_result::answer_host) {
    log_alert("Callback function %p returned invalid value 0x%X\n",
              reinterpret_cast<const void*>(callback), static_cast<uint32_t>(result));
    lock_up(LOCKUP_INVALID_CALLBACK_STATE);
  }
  if (!(logical.request_type & req_no_waiter)) return wake_suspended_task(logical.wake_id);
  preq_free(&physical);
  lreq_free(&logical);
}

void complete_internal_command(preq_struct& physical, lreq_struct& logical) {
  const bool reset_check = logical.request_type & req_reset_check;
  const uint32_t left = decrement_physicals_outstanding(logical);
  if (reset_check) {
    count_consecutive_drive_errors(physical);
  } else if (left == 0) {
    end_internal_request(physical, logical);
  }
}

void complete_internal_physical(preq_struct& request) {
  if (request.driver_status != 0) passthru_error_info(request);
  switch (request.code.originator_code) {
    case ORIG_INTERNAL_COMMAND:
      return complete_internal_command(request, *request.logical);
    case ORIG_INTERNAL_OTHER:
      decrement_physicals_outstanding(*request.logical);
      return;
    case ORIG_RIS_REQUEST:
      return ris_complete_request(request);
    default:
      return finish_physical_and_logical(request, *request.logical);
  }
}

// Each block begins with the address of the next.
void free_deferred_blocks_locked() {
  REQUIRE_STACK_LOCK();
  while (void* block = IoPathVars.deferred_free_lpram) {
    IoPathVars.deferred_free_lpram = *static_cast<void**>(block);
    __mem_free(LPRAM, block);
  }
}

void drain_completion_queue() {
  stack_lock_guard lock;
  while (!IoPathVars.phys_completeq.empty()) {
    auto finished = IoPathVars.phys_completeq.take_all();
    stack_lock_pause outside;
    while (preq_struct* request = finished.pop_front()) complete_internal_physical(*request);
  }
  free_deferred_blocks_locked();
  IoPathVars.complete_task_triggered = 0;
}

// The count is the request's `reset_count`: each drive has a request of its own for this check.
bool too_many_errors(preq_struct& request) {
  constexpr uint8_t error_limit = 3;
  constexpr uint8_t bus_reset_limit = 6;
  if (request.iop_error == SMGR_OK || request.iop_error == SMGR_ERR_COMPLETION) {
    request.reset_count = 0;
    return false;
  }
  const uint8_t limit = request.iop_error == SMGR_ERR_BUS_RESET ? bus_reset_limit : error_limit;
  if (++request.reset_count < limit && drive_params[request.actual_drive].drive_present) {
    return false;
  }
  request.reset_count = 0;
  return true;
}

}  // namespace

void cmplt_task(uintptr_t) {
  while (true) {
    uint32_t seen;
    OS_event_flags_get(&IoPathVars.cmplt_events, event_cmplt, event_wait_main, &seen,
                       no_time_limit);
    if (task_should_exit()) return;
    drain_completion_queue();
  }
}

void queue_for_cmplt_task(preq_struct& request) {
  {
    stack_lock_guard lock;
    IoPathVars.phys_completeq.push_back(request);
    if (std::exchange(IoPathVars.complete_task_triggered, 1)) return;
  }
  stack_lock_pause outside;
  OS_event_flags_set(&IoPathVars.cmplt_events, event_cmplt, event_set);
}

void count_consecutive_drive_errors(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  {
    stack_lock_guard lock;
    drive_queues[drive].tur_after_reset = 0;
    update_port_freeze_state();
    // Whoever sets a new drive up tries again, and fails it himself.
    if (too_many_errors(request) && drive != hot_plug_drive)
      fail_device(drive, &request, failure_too_many_errors);
  }
  restart_drive_queue(drive);
}
