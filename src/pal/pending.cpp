// Answers for what isn't built yet.
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/pal/pal_root.h"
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
