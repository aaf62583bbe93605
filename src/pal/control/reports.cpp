// What adapters report about their devices, and the I/O freezes that follow from it.
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/expanders.h"
#include "src/task_management/task_management.h"
#include "src/tasks/runtime/lockup.h"

using namespace DevState;

namespace {

constexpr uint32_t freeze_seconds = 120;
constexpr uint32_t seconds_to_answer_after_reset = 3;
constexpr uint32_t reset_retries = 2;

constexpr uint32_t frozen_by_others = IO_FREEZE_BY_PALMGR | IO_FREEZE_BY_PL_REQ;

uint32_t requests_outstanding(uint32_t index) { return drive_queues[index].outstanding; }

void freeze(uint32_t index) {
  stack_lock_guard lock;
  uint32_t& countdown = pal_device(index).ioFreezeCountdown;
  const bool frozen = device_is(index, IO_FREEZE);
  if (frozen || countdown == 0) countdown = freeze_seconds;
  if (!frozen) PALMGR.IoFreezeOutstanding++;
  PAL_API_SetDeviceState(index, IO_FREEZE);
  if (device_is(index, IO_FREEZE_RETRY_REQ) && !device_is(index, frozen_by_others)) {
    countdown = seconds_to_answer_after_reset;
  }
}

void thaw_unless_held(uint32_t index) {
  {
    stack_lock_guard lock;
    if (!device_is(index, IO_FREEZE) || device_is(index, frozen_by_others | IO_FREEZE_RETRY_REQ)) {
      return;
    }
    PAL_API_ClearDeviceState(index, IO_FREEZE);
    pal_device(index).ioFreezeCountdown = 0;
    if (PALMGR.IoFreezeOutstanding) PALMGR.IoFreezeOutstanding--;
  }
  restart_drive_queue(index);
}

void note_well_again(uint32_t index) {
  stack_lock_guard lock;
  if (device_is(index, FAILED)) return;
  PAL_API_ClearDeviceState(index, UINT32_MAX);
  pal_device(index).ResetRetryCnt = 0;
}

void note_removal(uint32_t index) {
  {
    stack_lock_guard lock;
    if (pal_device(index).PathsPresent > 1) {
      PAL_API_ClearDeviceState(index, HOT_REMOVED);
    } else {
      PAL_API_SetDeviceState(index, HOT_REMOVED);
    }
  }
  tmf_remove_device_records(index);
}

void end_reset(uint32_t index) {
  PAL_API_ClearDeviceState(index, UNDER_RESET);
  pal_device(index).DevResetTime = 0;
}

// Also ends the reset that failed. False: the device has had its retries.
bool count_reset_retry(uint32_t index) {
  stack_lock_guard lock;
  end_reset(index);
  if (pal_device(index).ResetRetryCnt >= reset_retries) return false;
  pal_device(index).ResetRetryCnt++;
  return true;
}

void reset_again(uint32_t index) {
  const uint32_t status = PAL_API_ResetDevice(index, the_active_path);
  if (status == pal_success || status == pal_reset_busy) return;
  debug_printf(0, "ERROR: PAL_API_CDTM D%03u reset-retry failed with cmds=%u, locking up\n", index,
               requests_outstanding(index));
  lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_RETRY, {"PAL_API_CompleteDeviceTaskMgmt", "palapi", 4386});
}

void reset_failed(uint32_t index, uint32_t tag) {
  if (const uint32_t requests = requests_outstanding(index)) {
    log_error("D%03u reset failed with cmds=%u\n", index, requests);
  }
  if (count_reset_retry(index)) {
    reset_again(index);
  } else {
    PAL_API_PostDeviceFailEvent(index);
  }
  tmf_device_complete(index, tag, RESET_FAILED);
  if (!device_is(index, UNDER_RESET)) restart_drive_queue(index);
}

// The reset took the link down: the phy checks must not count that against it.
void mark_parent_phys_changed(uint32_t index) {
  const PAL_DEVICE_PATH& path = device_path(index);
  if (path.NumHops < 2 || !is_expander(path.ParentDevIndex)) return;
  for (uint32_t word = 0; word < std::size(path.ParentPhyMap); word++) {
    expander_info(path.ParentDevIndex).PhyStsChgdMap[word] |= path.ParentPhyMap[word];
  }
}

void reset_completed(uint32_t index, uint32_t tag) {
  if (const uint32_t requests = requests_outstanding(index)) {
    debug_printf(0, "D%03u reset completed with cmds=%u\n", index, requests);
  }
  {
    stack_lock_guard lock;
    // The freeze comes first: no request may slip through between the two.
    if (!is_expander(index) && !device_is(index, HOT_REMOVED | IO_FREEZE | FAILED)) {
      PAL_API_SetDeviceState(index, IO_FREEZE_RETRY_REQ);
      freeze(index);
    }
    end_reset(index);
    pal_device(index).ResetRetryCnt = 0;
    mark_parent_phys_changed(index);
  }
  tmf_device_complete(index, tag, RESET_COMPLETED);
  if (!device_is(index, UNDER_RESET | IO_FREEZE)) restart_drive_queue(index);
}

void nexus_reset_failed(uint32_t index, uint32_t tag) {
  debug_printf(0, "WARNING: D%03u I_T Nexus reset failed\n", index);
  PAL_API_SetDeviceState(index, I_T_NEXUS_RESET_FAILED);
  PAL_API_ClearDeviceState(index, UNDER_RESET);
  tmf_device_complete(index, tag, I_T_NEXUS_RESET_FAILED);
  restart_drive_queue(index);
}

void abort_task_set_failed(uint32_t index, uint32_t tag) {
  {
    stack_lock_guard lock;
    if (requests_outstanding(index) && !device_is(index, UNDER_RESET)) {
      PAL_API_SetDeviceState(index, ABORT_TS_FAILED);
    }
    PAL_API_ClearDeviceState(index, UNDER_ABORT_TASK_SET);
  }
  tmf_device_complete(index, tag, ABORT_TS_FAILED);
  if (requests_outstanding(index)) return;
  // The last request may have completed before it could see the bit.
  PAL_API_ClearDeviceState(index, ABORT_TS_FAILED);
  restart_drive_queue(index);
}

void abort_task_set_completed(uint32_t index, uint32_t tag) {
  if (const uint32_t requests = requests_outstanding(index)) {
    debug_printf(0, "D%03u Abort Task Set completed with cmds=%u\n", index, requests);
  }
  PAL_API_ClearDeviceState(index, UNDER_ABORT_TASK_SET);
  tmf_device_complete(index, tag, ABORT_TS_COMPLETED);
  restart_drive_queue(index);
}

// An adapter reports a reset of its own this way.
void take_as_state(uint32_t index, uint32_t status) {
  debug_printf(0, "%s: Unknown status %08X\n", "PAL_API_CompleteDeviceTaskMgmt", status);
  PAL_API_SetDeviceState(index, status);
  if (status & UNDER_RESET) have_write_cache_checked(index);
}

}  // namespace

void PAL_API_CompleteDeviceTaskMgmt(uint32_t root_index, uint64_t handle, uint32_t tag,
                                    uint32_t status) {
  const uint32_t index = PAL_API_DevHandleToIndex(handle, root_index);
  if (index == device_not_found) return;
  switch (status) {
    case 0:
      return note_well_again(index);
    case HOT_REMOVED:
      return note_removal(index);
    case IO_FREEZE:
      return freeze(index);
    case IO_UNFREEZE:
      return thaw_unless_held(index);
    case RESET_FAILED:
      return reset_failed(index, tag);
    case RESET_COMPLETED:
      return reset_completed(index, tag);
    case I_T_NEXUS_RESET_FAILED:
      return nexus_reset_failed(index, tag);
    case ABORT_TS_FAILED:
      return abort_task_set_failed(index, tag);
    case ABORT_TS_COMPLETED:
      return abort_task_set_completed(index, tag);
    case QUERY_TASK_FAILED:
    case QUERY_TASK_COMPLETED:
      return PAL_API_ClearDeviceState(index, QUERY_TASK_PENDING);
    case QUERY_TS_FAILED:
    case QUERY_TS_COMPLETED:
      return PAL_API_ClearDeviceState(index, QUERY_TS_PENDING);
    case QUERY_ASYNC_EVENT_FAILED:
    case QUERY_ASYNC_EVENT_COMPLETED:
      return PAL_API_ClearDeviceState(index, QUERY_ASYNC_EVENT_PENDING);
    default:
      take_as_state(index, status);
  }
}

void PAL_API_DeviceIoFreeze(uint32_t root_index, uint64_t handle, uint32_t reason) {
  stack_lock_guard lock;
  const uint32_t index = PAL_API_DevHandleToIndex(handle, root_index);
  if (index == device_not_found) return;
  PAL_API_SetDeviceState(index, reason);
  freeze(index);
}

void PAL_API_DeviceIoUnfreeze(uint32_t root_index, uint64_t handle) {
  const uint32_t index = PAL_API_DevHandleToIndex(handle, root_index);
  if (index != device_not_found) unfreeze_device(index);
}

void unfreeze_device(uint32_t index) {
  PAL_API_ClearDeviceState(index, frozen_by_others | IO_FREEZE_RETRY_REQ | IO_FREEZE_EXP_RF_MODE);
  thaw_unless_held(index);
}
