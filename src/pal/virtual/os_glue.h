// What an adapter's driver uses in place of the host's own services.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/pal/virtual_pal.h"
#include "src/resource/memory.h"

struct preq_struct;  // src/resource/preq.h

// Storage for a timer, a thread or the like; null when there is no memory.
template <class Object>
Object* allocate_host_object() {
  return static_cast<Object*>(__mem_alloc(LPRAM, false, sizeof(Object)));
}
inline void release_host_object(void* object) { __mem_free(LPRAM, object); }

// 0, or 1 and a null timer.
uint32_t PAL_OS_CreateTimer(timer_object** timer, const char* name, timer_routine routine,
                            uintptr_t argument, uint32_t initial_microseconds,
                            uint32_t period_milliseconds, uint32_t activate);
uint32_t PAL_OS_ActivateTimer(timer_object* timer, uint32_t microseconds);
// 0, or 1 when the host refuses: the timer then stays.
uint32_t PAL_OS_DeleteTimer(timer_object* timer);
// The host's status; 1 and a null object without memory. release_host_object gives it back.
uint32_t PAL_OS_CreateDpc(dpc_object** dpc, dpc_routine routine, uintptr_t context,
                          uintptr_t context2);

// The whole data buffer of the host command behind a request; null when there is none.
void* PAL_OS_MapRequestAddress(const preq_struct& request);

void PAL_OS_AcquireStackLock();
void PAL_OS_ReleaseStackLock();
uint32_t PAL_OS_IsLockHeld();
void PAL_OS_PrintMessage(uint32_t level, const char* format, ...);
void PAL_OS_Stall(uint32_t microseconds);
uint64_t PAL_OS_HostService15(uint64_t a, uint64_t b, uint64_t c, uint64_t d);
uint32_t PAL_OS_GetHostAdapterInfo(uint8_t (&information)[16]);

// Outside the stack lock. 0 woken, 1 the host failed, 4 the caller is not that task.
uint32_t PAL_API_WaitTaskEvent(uint32_t task);
// 0 sent, 1 not. Leaves the stack lock meanwhile.
uint32_t PAL_API_SignalTaskEvent(uint32_t task);

// The host's context of an adapter, from its `pPsaContext`. Null when the host must not be asked:
// the root isn't virtual, or the adapters belong to another instance of the stack.
host_adapter_context* adapter_host_context(void* context);

// `context` is the adapter's `pPsaContext`. What the host answers is recorded in the adapter.
void* VPAL_OS_GetMemBARVirtAddr(void* context, PAL_ROOT* adapter, uint32_t window,
                                uint32_t* length);
uint32_t VPAL_OS_GetAdapterLocation(void* context, PAL_ROOT* adapter, host_bus_location* location);
void VPAL_OS_ReleaseAdapter(void* context, PAL_ROOT* adapter);
