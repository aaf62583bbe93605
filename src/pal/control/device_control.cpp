#include "src/pal/device_control.h"

#include <algorithm>
#include <cstring>

#include "src/bkgnd/work_list.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/heartbeat.h"

using namespace DevState;

namespace {

// How a root knows a device on one path.
struct root_device {
  root_device(uint32_t device, uint32_t number) {
    stack_lock_guard lock;
    path = path_number(pal_device(device), number);
    root_index = device_path(device, path).RootIndex;
    handle = device_path(device, path).Handle;
  }

  // An operation that the root lacks counts as refused.
  template <class Operation, class... Arguments>
  uint32_t ask(Operation PAL_ROOT::*slot, Arguments... arguments) const {
    const Operation operation = PALMGR.PALRootPtr[root_index]->*slot;
    return operation ? operation(root_index, handle, arguments...) : uint32_t{pal_invalid};
  }

  uint32_t path;
  uint32_t root_index;
  uint64_t handle;
};

// The root clears `running` with its report; a root that refuses reports nothing.
template <class Operation, class... Arguments>
uint32_t start_function(uint32_t device, uint32_t path, uint32_t running, Operation PAL_ROOT::*slot,
                        Arguments... arguments) {
  PAL_API_SetDeviceState(device, running);
  const uint32_t status = root_device(device, path).ask(slot, arguments...);
  if (status != pal_success) {
    PAL_API_ClearDeviceState(device, running);
    restart_drive_queue(device);
  }
  return status;
}

// If the device has no requests, failing it is all that the caller of a refused reset could want.
uint32_t reset_result(uint32_t device, uint32_t status) {
  if (status == pal_success) return status;
  if (!device_is(device, FAILED)) PAL_API_PostDeviceFailEvent(device);
  return drive_queues[device].outstanding ? status : uint32_t{pal_success};
}

void have_reset_watched(uint32_t device) {
  pal_device(device).DevResetTime = std::max<uint32_t>(heartbeat_seconds, 1);
  PALMGR.AddnlFlags |= addnl_flag_device_reset;
}

// False: one is under way.
bool begin_reset(uint32_t device, uint32_t path) {
  stack_lock_guard lock;
  PAL_API_ClearDeviceState(device, TO_RESET);
  if (device_is(device, FAILED)) return true;
  if (device_is(device, UNDER_RESET)) {
    if (pal_device(device).DevResetTime == 0) have_reset_watched(device);
    return false;
  }
  note_reset_start(device, path);
  return true;
}

bool begin_nexus_reset(uint32_t device) {
  stack_lock_guard lock;
  if (device_is(device, FAILED)) return true;
  if (device_is(device, UNDER_RESET)) return false;
  PAL_API_SetDeviceState(device, UNDER_RESET);
  PAL_API_ClearDeviceState(device, UNDER_ABORT_TASK_SET | ABORT_TS_FAILED | I_T_NEXUS_RESET_FAILED);
  return true;
}

constexpr uint32_t handle_swap_limit =
    std::extent_v<decltype(drive_params_entry::previous_device_handles)>;

void begin_handle_swap(uint32_t device, uint64_t old_handle) {
  stack_lock_guard lock;
  drive_params_entry& drive = drive_params[device];
  drive.previous_device_handles[drive.device_handle_swaps++] = old_handle;
  PAL_API_SetDeviceState(device, UNDER_HANDLE_SWAP);
  PAL_API_ClearDeviceState(device, TO_HANDLE_SWAP);
}

uint32_t ask_for_new_handle(uint32_t device, const root_device& at, uint64_t* handle) {
  stack_lock_pause outside;
  debug_printf(0, "Device handle swap for D%03u\n", device);
  return at.ask(&PAL_ROOT::HandleSwap, handle) == pal_success ? pal_success : pal_failed;
}

bool may_go_on_with(uint32_t device, uint64_t handle) {
  const drive_params_entry& drive = drive_params[device];
  if (drive.device_handle_swaps == handle_swap_limit) {
    debug_printf(0, "Max device handle swaps (%u) for D%03u reached, attempting to fail device\n",
                 handle_swap_limit, device);
    return false;
  }
  for (uint32_t swap = 0; swap < drive.device_handle_swaps; swap++) {
    if (drive.previous_device_handles[swap] != handle) continue;
    debug_printf(0, "Device handle swap for D%03u was a duplicate, attempting to fail device.\n",
                 device);
    return false;
  }
  return true;
}

}  // namespace

uint32_t PAL_API_AbortTask(uint32_t device, uint32_t path, uint16_t lun, PALPhyReq* request) {
  return root_device(device, path).ask(&PAL_ROOT::AbortTask, lun, request);
}

uint32_t PAL_API_AbortTaskSet(uint32_t device, uint32_t path, uint32_t tag) {
  PAL_API_ClearDeviceState(device, TO_ABORT_TASK_SET);
  return start_function(device, path, UNDER_ABORT_TASK_SET, &PAL_ROOT::AbortTaskSet, tag);
}

uint32_t PAL_API_ClearTaskSet(uint32_t device, uint32_t path, uint32_t tag) {
  return start_function(device, path, UNDER_ABORT_TASK_SET, &PAL_ROOT::ClearTaskSet, tag);
}

uint32_t PAL_API_QueryTask(uint32_t device, uint32_t path, PALPhyReq* request, void* context) {
  return start_function(device, path, QUERY_TASK_PENDING, &PAL_ROOT::QueryTask, request, context);
}

uint32_t PAL_API_QueryTaskSet(uint32_t device, uint32_t path, uint32_t tag) {
  return start_function(device, path, QUERY_TS_PENDING, &PAL_ROOT::QueryTaskSet, tag);
}

void note_reset_start(uint32_t device, uint32_t path) {
  PAL_API_SetDeviceState(device, UNDER_RESET);
  PAL_API_ClearDeviceState(device, UNDER_ABORT_TASK_SET | ABORT_TS_FAILED);
  pal_device(device).stored_path_for_action = path;
  have_reset_watched(device);
  std::ranges::fill(device_path(device, path).LastErrorCheckTime, 0);
}

void have_write_cache_checked(uint32_t device) {
  if (device >= PALMGR.MaxDrivesOnCtlr || !drive_params[device].drive_present) return;
  drive_queues[device].recheck_write_cache = 1;
  bkgnd_queue_work(drive_recheck_write_cache);
}

uint32_t PAL_API_ResetDevice(uint32_t device, uint32_t path) {
  const root_device at(device, path);
  if (!begin_reset(device, at.path)) return pal_reset_busy;
  if (!device_is(device, FAILED)) have_write_cache_checked(device);
  debug_printf(0, "%s: D%03u, handle=0x%08X, path=%u\n", __func__, device, at.handle, at.path);
  return reset_result(device, at.ask(&PAL_ROOT::ResetTarget));
}

uint32_t PAL_API_DeviceITNexusReset(uint32_t device, uint32_t path) {
  PAL_API_ClearDeviceState(device, TO_IT_NEXUS_RESET | TO_RESET);
  if (pal_device(device).DeviceType == device_SATA) return PAL_API_ResetDevice(device, path);
  if (!begin_nexus_reset(device)) return pal_reset_busy;
  const root_device at(device, path);
  if (at.handle == no_handle) return reset_result(device, pal_no_device);
  return reset_result(device, at.ask(&PAL_ROOT::DeviceITNexusReset));
}

uint32_t PAL_API_ResetAllPorts(uint32_t root_index) {
  if (root_index != 0) return pal_invalid;
  freeze_port(root_index);
  const uint32_t status = PALMGR.PALRootPtr[root_index]->ResetAllPorts(root_index);
  if (status != pal_success) unfreeze_port(root_index);
  return status;
}

void PAL_API_PostDeviceFailEvent(uint32_t device) {
  stack_lock_guard lock;
  PAL_MGR_SetEvent(event_of_device(pal_event_device_failed, device));
}

void retry_failed_drives() {
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (pal_device(drive).DevPresStatus == 1 && device_is(drive, FAILED)) {
      PAL_MGR_SetEvent(event_of_device(pal_event_retry_drive, drive));
    }
  }
}

uint32_t PAL_API_DeviceHandleSwap(uint32_t device, uint32_t path) {
  if (device >= device_count || !pal_device(device).DevPresStatus) return pal_failed;
  const root_device at(device, path);
  if (!has_path(pal_device(device), at.path)) return pal_failed;
  if (drive_params[device].device_handle_swaps >= handle_swap_limit) {
    fail_device(device, nullptr, failure_too_many_handle_swaps);
    return pal_failed;
  }
  begin_handle_swap(device, at.handle);
  uint64_t handle = no_handle;
  if (ask_for_new_handle(device, at, &handle) != pal_success) {
    debug_printf(0, "Device handle swap for D%03u failed, attempting to fail device.\n", device);
    fail_device(device, nullptr, failure_too_many_handle_swaps);
    return pal_failed;
  }
  device_path(device, at.path).Handle = handle;
  if (!may_go_on_with(device, handle)) {
    fail_device(device, nullptr, failure_too_many_handle_swaps);
    return pal_success;
  }
  if (aio_drive_path_allowed(device)) aio_notify_host(aio_change::other);
  PAL_API_ClearDeviceState(device, UINT32_MAX);
  stack_lock_pause outside;
  restart_drive_queue(device);
  return pal_success;
}
