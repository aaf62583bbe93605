// The one root of this system. It does no device work itself: it hands each operation to the
// adapter that has the device.
#include <atomic>
#include <optional>

#include "hal_ostrel/hw/shared_info.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/virtual/virtual_adapter.h"
#include "src/pal/virtual/vm_task.h"
#include "src/resource/preq.h"
#include "src/ris/logical_cfg.h"

namespace {

std::atomic<bool> virtual_pal_initialised;
std::atomic<uint32_t> adapter_walks;  // of for_each_ready_adapter, under way

[[gnu::cold, gnu::noinline]] void answer_nobody_there(PALPhyReq& request) {
  preq_struct& owner = *request.UserCmdPtr;
  owner.driver_status = FATAL_ERROR;
  owner.iop_error = SMGR_ERR_SEL_TMO;
  owner.iop_scsi_status = scsi_good;
  complete_in_turn(request);
}

bool goes_to_worker(const preq_struct& request) {
  const uint32_t originator = request.code.originator_code;
  return originator == ORIG_HOST_IO ||
         (originator == ORIG_BYPASS && request.pVolumeData->fault_tolerance_mode == raid_mirror);
}

uint32_t PAL_VM_SubmitRequest(PAL_ROOT*, PALPhyReq* request) {
  PAL_VM_HANDLE* const device = vm_handle_of(request->Handle);
  if (!device) {
    answer_nobody_there(*request);
    return pal_success;
  }
  PAL_ROOT* const adapter = device->adapter;
  request->TsHandle = device;
  write_interlocked(request->Handle, device->local_handle);
  request->PALRootPtr = adapter;
  if (device->task && goes_to_worker(*request->UserCmdPtr)) {
    vm_task_submit(*device->task, *request);
  } else {
    adapter->SubmitRequest(adapter, request);
  }
  return pal_success;
}

// No adapter is cleaned up meanwhile.
template <class Call>
void for_each_ready_adapter(const PAL_ROOT& root, Call call) {
  adapter_walks++;
  for (PAL_ROOT* adapter = first_adapter(root); adapter; adapter = next_adapter(*adapter))
    if (adapter->ready) call(adapter);
  adapter_walks--;
}

uint32_t PAL_VM_Interrupt(PAL_ROOT* root, uint64_t message) {
  uint32_t ours = 0;
  for_each_ready_adapter(*root, [&](PAL_ROOT* adapter) {
    if (adapter->vCallIn.interrupt) ours |= adapter->vCallIn.interrupt(adapter, message);
  });
  return ours;
}

void PAL_VM_OneSecTimer(PAL_ROOT* root) {
  for_each_ready_adapter(*root, [](PAL_ROOT* adapter) {
    if (adapter->OneSecTimer) adapter->OneSecTimer(adapter);
  });
}

uint32_t PAL_VM_ScanDevices(PAL_ROOT* root) {
  for (PAL_ROOT* adapter = first_adapter(*root); adapter; adapter = next_adapter(*adapter)) {
    if (adapter->ScanDevices) adapter->ScanDevices(adapter);
  }
  return scan_done;
}

void call_every_adapter(uint32_t root_index, void (*adapter_call_ins::*call_in)(PAL_ROOT*)) {
  for (PAL_ROOT* adapter = first_adapter(pal_roots[root_index]); adapter;
       adapter = next_adapter(*adapter)) {
    if (const auto routine = adapter->vCallIn.*call_in) routine(adapter);
  }
}

void PAL_VM_DisableAdapter(uint32_t root_index) {
  debug_printf(0, "%s: \n", __func__);
  call_every_adapter(root_index, &adapter_call_ins::disable);
}

void PAL_VM_EnableAdapter(uint32_t root_index) {
  debug_printf(0, "%s:  PAL_VM_EnableAdapter implemented.\n", virtual_driver_name);
  call_every_adapter(root_index, &adapter_call_ins::enable);
}

// The stack may go on without its adapters, and their devices' handles point to them.
void withdraw_handles(PAL_ROOT& root) {
  stack_lock_guard lock;
  for (uint32_t index = 0; index <= sgpio_device; index++) {
    for (PAL_DEVICE_PATH& path : pal_device(index).Path) {
      PAL_VM_HANDLE* const handle = vm_handle_of(path.Handle);
      if (!handle || path.PALRootPtr != &root) continue;
      path.Handle = no_handle;
      root.FreeMemory(pal_general_pool, handle);
    }
  }
}

void PAL_VM_ShutdownAdapter(uint32_t root_index) {
  debug_printf(0, "%s:  PAL_VM_ShutdownAdapter\n", virtual_driver_name);
  PAL_ROOT& root = pal_roots[root_index];
  withdraw_handles(root);
  for (PAL_ROOT* adapter = first_adapter(root); adapter; adapter = RemoveVirtualPal(adapter)) {
    adapter->ready = 0;
    await_adapter_walks();
    if (adapter->vCallIn.clean_up) adapter->vCallIn.clean_up(adapter);
  }
}

// A copy, since the event task may free the handle as soon as the lock is left.
std::optional<PAL_VM_HANDLE> find_device(uint32_t root_index, uint64_t handle) {
  stack_lock_guard lock;
  if (!vm_handle_of(handle) || PAL_API_DevHandleToIndex(handle, root_index) == device_not_found) {
    return {};
  }
  return *vm_handle_of(handle);
}

// True when the adapter has done it and reported it.
bool reset_device(uint32_t root_index, uint64_t handle) {
  const auto device = find_device(root_index, handle);
  return device && device->adapter->vCallIn.reset_target &&
         device->adapter->vCallIn.reset_target(device->adapter, device->local_handle) == 0;
}

// The heartbeat notices a reset that is never reported.
uint32_t PAL_VM_ResetTarget(uint32_t root_index, uint64_t handle) {
  debug_printf(0, "%s:  PAL_VM_ResetTarget.\n", virtual_driver_name);
  reset_device(root_index, handle);
  return pal_success;
}

// A SATA device is its LUN 0. The adapter's report is about the device, so the LUN needs its own.
uint32_t PAL_VM_ResetLU(uint32_t root_index, uint64_t handle, uint64_t lun) {
  if (lun != 0 || !reset_device(root_index, handle)) return pal_failed;
  PAL_API_CompleteDeviceTaskMgmt(root_index, handle, 0, DevState::RESET_COMPLETED);
  return pal_success;
}

uint64_t handle_of_device(uint32_t index) {
  stack_lock_guard lock;
  return pal_device(index).DevPresStatus ? device_path(index).Handle : no_handle;
}

uint32_t PAL_VM_ResetAllPorts(uint32_t root_index) {
  for (uint32_t index = 0; index <= sgpio_device; index++) {
    reset_device(root_index, handle_of_device(index));
  }
  stack_lock_guard lock;
  pal_roots[root_index].AdapterState = adapter_reset_finished;
  return pal_success;
}

uint32_t not_implemented(const char* operation) {
  debug_printf(0, "%s:  PAL_VM_%s not implemented.\n", virtual_driver_name, operation);
  return pal_failed;
}

uint32_t PAL_VM_AbortTaskSet(uint32_t root_index, uint64_t handle, uint32_t tag) {
  // Only the function ends: the commands stay outstanding, and nobody may take them for aborted.
  not_implemented("AbortTaskSet");
  PAL_API_CompleteDeviceTaskMgmt(root_index, handle, tag, DevState::ABORT_TS_COMPLETED);
  return pal_success;
}

uint32_t PAL_VM_RemoveHandle(PAL_ROOT* root, uint64_t handle) {
  PAL_VM_HANDLE* const device = vm_handle_of(handle);
  if (!device) return pal_no_device;
  if (device->adapter->RemoveHandle) {
    device->adapter->RemoveHandle(device->adapter, device->local_handle);
  }
  root->FreeMemory(pal_general_pool, device);
  return pal_success;
}

uint32_t PAL_VM_GetDeviceInfo(PAL_ROOT* root, uint64_t handle, host_bus_location* location,
                              void* context) {
  const auto device = find_device(root->RootIndex, handle);
  if (!device || !device->adapter->GetDeviceInfo) return pal_failed;
  const uint32_t status =
      device->adapter->GetDeviceInfo(device->adapter, device->local_handle, location, context);
  return location->bus || location->device || location->function ? status : uint32_t{pal_failed};
}

uint32_t PAL_VM_GetPhyErrorCounters(PAL_ROOT*, phy_error_counters* counters) {
  counters->InvalidDwordCount = counters->RunningDisparityErrorCount = 0;
  counters->LossOfDwordSync = counters->PhyResetProblem = 0;
  return pal_success;
}

uint32_t PAL_VM_PALSetAccelAccess(PAL_ROOT*, uint64_t handle, uint32_t enable) {
  debug_printf(0, "%s: Handle=%x. Enable=%d. Stubbed.\n", __func__, handle, enable);
  return pal_success;
}

uint32_t PAL_VM_PALGetAccelAccess(PAL_ROOT*, uint64_t handle) {
  debug_printf(0, "%s: Handle=%x. Returning TRUE.\n", __func__, handle);
  return true;
}

uint32_t PAL_VM_PALGetAccelIOCount(PAL_ROOT*, uint64_t handle) {
  debug_printf(0, "%s: Handle=%x. Stubbed.\n", __func__, handle);
  return 0;
}

uint32_t PAL_VM_PALAccelIORcvd(PAL_ROOT*) {
  debug_printf(0, "%s: Stubbed.\n", __func__);
  return false;
}

void fill_operations(PAL_ROOT& root) {
  root.SubmitRequest = PAL_VM_SubmitRequest;
  root.Interrupt = PAL_VM_Interrupt;
  root.OneSecTimer = PAL_VM_OneSecTimer;
  root.ScanDevices = PAL_VM_ScanDevices;
  root.AbortTaskSet = PAL_VM_AbortTaskSet;
  root.ResetLU = PAL_VM_ResetLU;
  root.ResetTarget = PAL_VM_ResetTarget;
  root.ResetAllPorts = PAL_VM_ResetAllPorts;
  root.RemoveHandle = PAL_VM_RemoveHandle;
  root.ShutdownAdapter = PAL_VM_ShutdownAdapter;
  root.DisableAdapter = PAL_VM_DisableAdapter;
  root.EnableAdapter = PAL_VM_EnableAdapter;
  root.GetDeviceInfo = PAL_VM_GetDeviceInfo;
  root.GetPhyErrorCounters = PAL_VM_GetPhyErrorCounters;
  root.PALSetAccelAccess = PAL_VM_PALSetAccelAccess;
  root.PALGetAccelAccess = PAL_VM_PALGetAccelAccess;
  root.PALGetAccelIOCount = PAL_VM_PALGetAccelIOCount;
  root.PALAccelIORcvd = PAL_VM_PALAccelIORcvd;
  root.SgpioNotify = [](auto...) -> uint32_t { return pal_success; };
  root.AllocRequest = []() -> uint32_t { return 0x12345678; };
}

// What SATA ports can't do. An abort in particular must not look done: the host would use the
// buffer again.
void fill_missing_operations(PAL_ROOT& root) {
  root.AbortTask = [](auto...) { return not_implemented("AbortTask"); };
  root.SoftResetChip = [](auto...) { return not_implemented("SoftResetChip"); };
  root.ScanPort = [](auto...) { return not_implemented("ScanPort"); };
  root.DumpAdapterInfo = [](auto...) { not_implemented("DumpAdapterInfo"); };
  root.CSMIGetPhyInfo = [](auto...) { not_implemented("CSMIGetPhyInfo"); };
  root.PLEventHandler = [](auto...) { not_implemented("PLEventHandler"); };
  root.PALSetAdapterPhy = [](auto...) -> uint32_t {
    not_implemented("PALSetAdapterPhy");
    return pal_success;
  };
}

// Another instance of the stack has left its root in the shared block.
void share_adapters(PAL_ROOT* root) {
  const auto* const other_root = reinterpret_cast<const PAL_ROOT*>(host_shared_info->pal_root);
  if (!other_root) return;
  for (PAL_ROOT* other = first_adapter(*other_root); other; other = next_adapter(*other)) {
    if (PAL_ROOT* const adapter = VmDriver_AddDevice(root)) {
      VmDriver_CallInitRoutine(adapter, other, other->vBoardID);
    }
  }
}

}  // namespace

void await_adapter_walks() {
  while (adapter_walks.fetch_add(0) != 0) sleep_ticks(1);
}

uint32_t PALInit_VM(PAL_ROOT* root, uint32_t) {
  debug_printf(0, "%s:  PALInit_VM for TS PALRootPtr=%p\n", virtual_driver_name, root);
  fill_operations(*root);
  fill_missing_operations(*root);
  virtual_pal_initialised = true;
  if (PALMGR.HostSWType == host_software_shared_adapters) {
    share_adapters(root);
  } else {
    HOST_register_pal_root(root, 0);
    host_shared_info->pal_root = reinterpret_cast<uintptr_t>(root);
  }
  return pal_success;
}

uint32_t PAL_API_Interrupt(uint32_t root_index, uint64_t message, uint64_t, uint64_t) {
  if (!virtual_pal_initialised || root_index >= pal_root_limit) return 0;
  PAL_ROOT& root = pal_roots[root_index];
  return root.Interrupt(&root, message);
}

bool PAL_API_DevicesAreStarting() {
  bool starting = false;
  for_each_ready_adapter(pal_roots[0], [&](PAL_ROOT* adapter) {
    const auto ask = adapter->vCallIn.devices_are_starting;
    starting |= ask && ask(adapter);
  });
  return starting;
}

void PAL_API_OneSecTimer() {
  if (!virtual_pal_initialised) return;
  for (PAL_ROOT& root : pal_roots)
    if (root.OneSecTimer) root.OneSecTimer(&root);
}
