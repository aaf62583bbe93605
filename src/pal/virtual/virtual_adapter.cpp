#include "src/pal/virtual/virtual_adapter.h"

#include <atomic>
#include <cstring>

#include "hal_ostrel/hw/shared_info.h"
#include "src/base/intrusive.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_id.h"
#include "src/pal/ahci/adapter.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/descriptor.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/pal/request_completion.h"
#include "src/pal/virtual/os_glue.h"
#include "src/pal/virtual/vm_task.h"
#include "src/resource/preq.h"
#include "src/tasks/runtime/task_table.h"

namespace {

uint32_t virtual_adapter_count;  // guarded by the stack lock

// A completion restarts the device's queue, and an adapter may finish the next request within its
// submission: behind a dead link that would nest once for every queued request. So whoever finds
// the device's completion running leaves the request here for the thread that runs it.
struct alignas(64) completion_line {
  // Null while no completion runs; else the latest request left, linked to the earlier ones and at
  // last to line_end.
  std::atomic<PALPhyReq*> latest;
};
completion_line completion_lines[device_count];
PALPhyReq line_end;

// False: the request has been left in the line.
bool take_turn(completion_line& line, PALPhyReq& request) {
  PALPhyReq* latest = nullptr;
  do {
    request.NextComplete = latest;
  } while (!line.latest.compare_exchange_weak(latest, latest ? &request : &line_end));
  return !latest;
}

bool end_turn_unless_awaited(completion_line& line) {
  PALPhyReq* nobody = &line_end;
  return line.latest.compare_exchange_strong(nobody, nullptr);
}

auto take_waiting(completion_line& line) {
  intrusive_queue<PALPhyReq, &PALPhyReq::NextComplete> earliest_first = {};
  for (PALPhyReq* request = line.latest.exchange(&line_end); request != &line_end;) {
    earliest_first.push_front(*std::exchange(request, request->NextComplete));
  }
  return earliest_first;
}

[[gnu::noinline]] void complete_waiting(completion_line& line) {
  for (PALPhyReq& next : take_waiting(line))
    PAL_API_CompletePhysicalRequest(next.PALRootPtr, &next);
}

uint32_t PAL_VMCI_AddDevice(PAL_DEVICE_DESCRIPTOR& device) {
  // A rescan reports a device under the handle that it has, and with the adapter as its root.
  if (device.PALRootPtr->bVirtualRootFlag) device.PALRootPtr = device.PALRootPtr->pParentRoot;
  stack_lock_guard lock;
  return PAL_MGR_AddDevice(device);
}

void PAL_VMCI_CompleteRequest(PAL_ROOT* adapter, PALPhyReq* request) {
  if (!request) return;
  // The time-out ladder may be reading the handle.
  write_interlocked<uint64_t>(request->Handle, reinterpret_cast<uintptr_t>(request->TsHandle));
  request->PALRootPtr = adapter->pParentRoot;
  complete_in_turn(*request);
}

void PAL_VMCI_SetEvent(PALMGR_EVT& event) {
  if (event.type == pal_event_arrival) event.handle = event.device->Handle;
  PAL_MGR_SetEvent(event);
}

uint64_t PAL_VM_AddDevice(PAL_DEVICE_DESCRIPTOR& device, uint64_t local_handle) {
  PAL_ROOT* const adapter = device.PALRootPtr;
  PAL_ROOT* const root = adapter->pParentRoot;
  auto* const handle =
      static_cast<PAL_VM_HANDLE*>(root->AllocMemory(pal_general_pool, sizeof(PAL_VM_HANDLE)));
  if (!handle) {
    debug_printf(0, "%s:  PAL_VM_AddDevice insufficient resource while attempting to add device.\n",
                 virtual_driver_name);
    return 0;
  }
  *handle = {.adapter = adapter, .local_handle = local_handle, .task = adapter->vm_task};
  device.Handle = reinterpret_cast<uintptr_t>(handle);
  device.PALRootPtr = root;
  return device.Handle;
}

void PAL_VMCI_StartVmTask(PAL_ROOT* adapter, uint64_t handle) {
  if (adapter->task_per_device == 1) vm_handle_of(handle)->task = VM_CreateTask(adapter);
}

uint32_t PAL_VMCI_GetDeviceIndex(uint64_t) {
  debug_printf(0, "%s:  Unable to provide TS index from local Handle!\n", virtual_driver_name);
  return device_not_found;
}

void PAL_VMCI_UpdateExpanderPhyStatus() {
  debug_printf(0, "%s:  %s Not Implemented.\n", virtual_driver_name, __func__);
}

void PAL_VMCI_CompleteDeviceTaskMgmt() {
  debug_printf(0, "%s:  %s Not Implemented.\n", virtual_driver_name, __func__);
}

constexpr adapter_up_calls up_calls = {
    .add_device = PAL_VMCI_AddDevice,
    .complete_request = PAL_VMCI_CompleteRequest,
    .post_event = PAL_VMCI_SetEvent,
    .make_handle = PAL_VM_AddDevice,
    .start_device_task = PAL_VMCI_StartVmTask,
    .device_index = PAL_VMCI_GetDeviceIndex,
    .expander_phy_status = PAL_VMCI_UpdateExpanderPhyStatus,
    .complete_device_task_management = PAL_VMCI_CompleteDeviceTaskMgmt,
    .set_register_window = PAL_CO_SetMemBARVirtAddr,
    .complete_task_management = PAL_API_CompleteDeviceTaskMgmt,
    .debug_print = debug_print_arguments,
    .enter_stack_lock = PAL_OS_AcquireStackLock,
    .leave_stack_lock = PAL_OS_ReleaseStackLock,
    .stack_lock_held = PAL_OS_IsLockHeld,
    .host_print = PAL_OS_PrintMessage,
    .stall = PAL_OS_Stall,
    .controller_phy_changed = PAL_API_UpdateCtlrPhyStatus,
    .create_timer = PAL_OS_CreateTimer,
    .activate_timer = PAL_OS_ActivateTimer,
    .map_request_buffer = PAL_OS_MapRequestAddress,
    .spare = [] {},
    .host_service_15 = PAL_OS_HostService15,
    .current_task = current_task,
    .signal_task = PAL_API_SignalTaskEvent,
    .wait_for_signal = PAL_API_WaitTaskEvent,
    .delete_timer = PAL_OS_DeleteTimer,
    .host_adapter_info = PAL_OS_GetHostAdapterInfo,
};

// The link that points to `adapter`; for null, the one at the end of the list.
PAL_ROOT*& link_to(PAL_ROOT& root, const PAL_ROOT* adapter) {
  PAL_ROOT** link = &root.ProtocolRootPtr;
  while (*link && *link != adapter) link = &(*link)->pNext;
  return *link;
}

void connect_to_host(PAL_ROOT* adapter, void* context) {
  const host_adapter_context* const host = adapter_host_context(context);
  if (host && host->interface == host_interface_routines && host->connect) {
    host->connect(host->host, adapter, []() -> uint32_t { return 0; });
  }
}

}  // namespace

PAL_VM_HANDLE* vm_handle_of(uint64_t handle) {
  return handle == no_handle ? nullptr : reinterpret_cast<PAL_VM_HANDLE*>(handle);
}

void complete_in_turn(PALPhyReq& request) {
  completion_line& line = completion_lines[request.UserCmdPtr->actual_drive];
  if (!take_turn(line, request)) return;
  PAL_API_CompletePhysicalRequest(request.PALRootPtr, &request);
  while (!end_turn_unless_awaited(line)) complete_waiting(line);
}

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT* root) {
  auto* const adapter =
      static_cast<PAL_ROOT*>(root->AllocMemory(pal_general_pool, sizeof(PAL_ROOT)));
  if (!adapter) {
    debug_printf(
        0, "VmDriver_AddDevice: Insufficient resources while attempting to init virtual root.\n");
    return nullptr;
  }
  memset(adapter, 0, sizeof *adapter);
  adapter->bVirtualRootFlag = 1;
  adapter->pParentRoot = root;
  adapter->PALMGR = &PALMGR;
  adapter->AllocMemory = root->AllocMemory;
  adapter->FreeMemory = root->FreeMemory;
  adapter->vcallout = up_calls;
  {
    stack_lock_guard lock;
    virtual_adapter_count++;
    write_interlocked(link_to(*root, nullptr), adapter);
  }
  // The host's texts may fill their fields.
  debug_printf(0, "Comp. Info:       %.28s\n", host_shared_info->component_info);
  debug_printf(0, "Adapt. Instance:  %.28s\n", host_shared_info->adapter_instance);
  return adapter;
}

void* VmDriver_CallInitRoutine(PAL_ROOT* adapter, void* context, uint32_t board_id) {
  debug_printf(4, "%s:  Enter VM_CallInitRoutine: Board=0x%x\n", virtual_driver_name, board_id);
  connect_to_host(adapter, context);
  const board_id_entry* const board = board_find_id(board_id);
  if (!board || board->primary_device_type != device_ahci) {
    debug_printf(0, "VM_CallInitRoutine failed! BoardId=0x%x\n", board_id);
    return RemoveVirtualPal(adapter);
  }
  adapter->vBoardID = board_id;
  AhciInitAdapter(adapter, context);
  adapter->vm_task = VM_CreateTask(adapter);
  return adapter->vm_task;
}

PAL_ROOT* RemoveVirtualPal(PAL_ROOT* adapter) {
  debug_printf(0, "%s:  RemoveVirtualPal: virtual root %p\n", virtual_driver_name, adapter);
  PAL_ROOT& root = *adapter->pParentRoot;
  PAL_ROOT* following;
  {
    stack_lock_guard lock;
    following = adapter->pNext;
    write_interlocked(link_to(root, adapter), following);
    virtual_adapter_count--;
  }
  await_adapter_walks();
  root.FreeMemory(pal_general_pool, adapter);
  return following;
}
