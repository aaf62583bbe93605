// Answers for what isn't built yet.
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/devices/phys.h"
#include "src/pal/event_task.h"
#include "src/pal/pal_root.h"
#include "src/pal/request_completion.h"
#include "src/pal/virtual/os_glue.h"
#include "src/pal/virtual_pal.h"
#include "src/tasks/runtime/task_table.h"

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT*) { return nullptr; }
void* VmDriver_CallInitRoutine(PAL_ROOT*, void*, uint32_t) { return nullptr; }
uint32_t PAL_API_Interrupt(uint32_t, uint64_t, uint64_t, uint64_t) { return 0; }

event_group pal_events;
lreq_struct* pal_event_lreq;

void PAL_MGR_EventTask(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&pal_events, event_pal, event_wait_main, &seen, no_time_limit);
  }
}
pal_manager PALMGR;

uint32_t PALInit_VM(PAL_ROOT*, uint32_t) { return 0; }
void PAL_MGR_Init(const pal_manager_configuration& configuration) {
  PALMGR.PALRootCount = configuration.root_count;
  PALMGR.MaxDrivesOnCtlr = configuration.drive_count;
  PALMGR.MaxDirectAttachDevices = configuration.direct_attached_count;
}
uint32_t PAL_API_DevHandleToIndex(uint64_t, uint32_t) { return device_not_found; }
uint32_t PAL_API_AbortTaskSet(uint32_t, uint32_t, uint32_t) { return pal_success; }
uint32_t PAL_API_DeviceITNexusReset(uint32_t, uint32_t) { return pal_success; }
uint32_t PAL_API_ResetDevice(uint32_t, uint32_t) { return pal_success; }
uint32_t PAL_API_ResetAllPorts(uint32_t) { return pal_success; }
uint32_t PAL_API_DeviceHandleSwap(uint32_t, uint32_t) { return pal_success; }
void PAL_API_PostDeviceFailEvent(uint32_t) {}
uint32_t PAL_CO_IssueRequest(void*) { return 1; }
uint32_t PAL_API_AbortTask(uint32_t, uint32_t, uint16_t, PALPhyReq*) { return {}; }
uint32_t PAL_API_ClearTaskSet(uint32_t, uint32_t, uint32_t) { return {}; }
uint32_t PAL_API_QueryTask(uint32_t, uint32_t, PALPhyReq*, void*) { return {}; }
uint32_t PAL_API_QueryTaskSet(uint32_t, uint32_t, uint32_t) { return {}; }
void PAL_API_CompleteDeviceTaskMgmt(uint32_t, uint64_t, uint32_t, uint32_t) {}
void PAL_API_DeviceIoFreeze(uint32_t, uint64_t, uint32_t) {}
void PAL_API_DeviceIoUnfreeze(uint32_t, uint64_t) {}
void PAL_API_ExpanderRfMode(const PALMGR_EVT&, uint32_t) {}
uint32_t PAL_API_DevHandleToPath(uint64_t, uint32_t, uint32_t*) { return {}; }
void PAL_API_SetDeviceState(uint32_t, uint32_t) {}
void PAL_API_ClearDeviceState(uint32_t, uint32_t) {}
uint32_t PAL_API_DiscoverDevices() { return {}; }
void pal_cli_init() {}
uint32_t PAL_MGR_AddDevice(PAL_DEVICE_DESCRIPTOR&) { return {}; }
uint32_t PAL_MGR_AddPath(uint32_t, const PAL_DEVICE_DESCRIPTOR&) { return {}; }
void PAL_MGR_RemovePath(uint32_t, uint32_t, vacated_entry) {}
uint32_t PAL_MGR_MoveToPersistentEntry(uint32_t) { return {}; }
void PAL_MGR_MoveDeviceEntry(uint32_t, uint32_t) {}
uint32_t leave_temporary_entry(uint32_t, uint32_t) { return {}; }
void PAL_MGR_AssignPersistentMap(uint32_t) {}
void PAL_API_SaveFailedExpanderInfo(uint32_t) {}
void PAL_API_AssignExpanderBoxIndex(uint32_t) {}
uint64_t PAL_API_SasAddressBase(uint64_t, uint32_t) { return {}; }
void PAL_API_SetDeviceActivePath(uint32_t) {}
void PAL_API_DeviceSwapActivePath(uint32_t) {}
uint32_t PAL_API_DeviceCtlrPhyMap(const PAL_DEVICE_DESCRIPTOR&) { return {}; }
bool PAL_API_IsExternal(const PAL_DEVICE_DESCRIPTOR&) { return {}; }
uint32_t PAL_API_FindOnBoardExpander(uint32_t, uint32_t) { return {}; }
uint32_t PAL_API_OnBoardExpanderOf(uint32_t, uint32_t*, uint32_t) { return {}; }
uint32_t PAL_API_PathConnector(uint32_t, uint32_t) { return {}; }
void PAL_MGR_UpdatePathConnector(uint32_t, uint32_t) {}
void PAL_MGR_UpdateChildConnectors(uint32_t) {}
void PAL_MGR_SetPhytoIndex(PAL_DEVICE_INFO&, uint32_t) {}
void PAL_MGR_SetParentPhytoIndex(uint32_t, uint32_t) {}
void PAL_API_UpdateCtlrPhyStatus(uint32_t, const controller_phy_status&) {}
void PAL_API_UpdateLinkRates(uint32_t) {}
void PAL_API_PostPhyStatusEvent(uint32_t, uint32_t, phy_link_status, uint64_t) {}
uint32_t PAL_API_ExpanderPhyGroup(uint32_t) { return {}; }
void PAL_API_NarrowExpanderPhyMap(PAL_DEVICE_INFO&) {}
uint64_t PAL_API_GetAttachedDeviceHandle(uint32_t, uint32_t, uint32_t) { return {}; }
uint32_t PAL_API_SetAdapterPhy(const adapter_phy_request&) { return {}; }
uint32_t PAL_API_CompletePhysicalRequest(PAL_ROOT*, PALPhyReq*) { return {}; }
void PAL_API_LogRequestError(preq_struct&) {}
void PAL_API_DumpSense(const preq_struct&) {}
uint32_t PAL_OS_CreateTimer(timer_object**, const char*, timer_routine, uintptr_t, uint32_t,
                            uint32_t, uint32_t) {
  return {};
}
uint32_t PAL_OS_ActivateTimer(timer_object*, uint32_t) { return {}; }
uint32_t PAL_OS_DeleteTimer(timer_object*) { return {}; }
uint32_t PAL_OS_CreateDpc(dpc_object**, dpc_routine, uintptr_t, uintptr_t) { return {}; }
void* PAL_OS_MapRequestAddress(const preq_struct&) { return {}; }
void PAL_OS_AcquireStackLock() {}
void PAL_OS_ReleaseStackLock() {}
uint32_t PAL_OS_IsLockHeld() { return {}; }
void PAL_OS_PrintMessage(uint32_t, const char*, ...) {}
void PAL_OS_Stall(uint32_t) {}
uint64_t PAL_OS_HostService15(uint64_t, uint64_t, uint64_t, uint64_t) { return {}; }
uint32_t PAL_OS_GetHostAdapterInfo(uint8_t (&)[16]) { return {}; }
uint32_t PAL_API_WaitTaskEvent(uint32_t) { return {}; }
uint32_t PAL_API_SignalTaskEvent(uint32_t) { return {}; }
host_adapter_context* adapter_host_context(void*) { return {}; }
void* VPAL_OS_GetMemBARVirtAddr(void*, PAL_ROOT*, uint32_t, uint32_t*) { return {}; }
uint32_t VPAL_OS_GetAdapterLocation(void*, PAL_ROOT*, host_bus_location*) { return {}; }
void VPAL_OS_ReleaseAdapter(void*, PAL_ROOT*) {}
void PAL_MGR_SetEvent(const PALMGR_EVT&) {}
failed_expander PAL_FEI[64];
uint32_t zoning_index_map;
