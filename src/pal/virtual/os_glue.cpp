#include "src/pal/virtual/os_glue.h"

#include <cstring>

#include "hal_ostrel/hw/shared_info.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/tasks/intake/host_transport.h"
#include "src/tasks/runtime/task_table.h"

namespace {

bool root_is_virtual() { return pal_roots[0].Protocol == protocol_virtual; }

// Another instance of the stack has found the adapters. An adapter's context is then that
// instance's record of it.
bool adapters_are_shared() { return PALMGR.HostSWType == host_software_shared_adapters; }

uint32_t ticks_of(uint64_t time, uint32_t units_per_second) {
  return static_cast<uint32_t>(time * ticks_per_second / units_per_second);
}

void* ask_for_register_window(const host_adapter_context& host, uint32_t window, uint32_t* length) {
  switch (host.interface) {
    case host_interface_routines:
      return host.map_registers(host.host, window, length, window);
    case host_interface_service:
      return reinterpret_cast<void*>(host.service(host_operation_map_registers, host.host, window,
                                                  reinterpret_cast<uintptr_t>(length)));
    default:
      return nullptr;
  }
}

const CommandList_struct* host_command_of(const preq_struct& request) {
  if (request.code.originator_code == ORIG_BYPASS) return request.pHostCissObj;
  if (!request.logical || request.logical->host_object.type != transport_ciss) return nullptr;
  const ciss_cmd* const command = request.logical->host_object.transport.data;
  return command ? command->command_list : nullptr;
}

}  // namespace

uint32_t PAL_OS_CreateTimer(timer_object** timer, const char* name, timer_routine routine,
                            uintptr_t argument, uint32_t initial_microseconds,
                            uint32_t period_milliseconds, uint32_t activate) {
  *timer = allocate_host_object<timer_object>();
  if (!*timer) return pal_failed;
  if (OS_timer_create(*timer, name, routine, argument, ticks_of(initial_microseconds, 1000000),
                      ticks_of(period_milliseconds, 1000), activate) == 0) {
    return pal_success;
  }
  release_host_object(std::exchange(*timer, nullptr));
  return pal_failed;
}

uint32_t PAL_OS_ActivateTimer(timer_object* timer, uint32_t microseconds) {
  return OS_timer_activate(timer, microseconds);
}

uint32_t PAL_OS_DeleteTimer(timer_object* timer) {
  if (OS_timer_delete(timer)) return pal_failed;
  release_host_object(timer);
  return pal_success;
}

uint32_t PAL_OS_CreateDpc(dpc_object** dpc, dpc_routine routine, uintptr_t context,
                          uintptr_t context2) {
  *dpc = allocate_host_object<dpc_object>();
  return *dpc ? OS_dpc_create(*dpc, routine, context, context2) : uint32_t{pal_failed};
}

void* PAL_OS_MapRequestAddress(const preq_struct& request) {
  const CommandList_struct* const command = host_command_of(request);
  if (is_mailbox_command(command)) return kivo_command_data();
  return command ? OS_map_command_buffer(command->tag, command_data_buffer, 0) : nullptr;
}

void PAL_OS_AcquireStackLock() { OS_stack_lock_control(0, OS_stack_lock_handle()); }
void PAL_OS_ReleaseStackLock() { OS_stack_lock_control(1, OS_stack_lock_handle()); }
uint32_t PAL_OS_IsLockHeld() { return OS_stack_lock_not_held() == 0; }

void PAL_OS_PrintMessage(uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  OS_debug_vprint(level, format, arguments);
  va_end(arguments);
}

void PAL_OS_Stall(uint32_t microseconds) { OS_stall_us(microseconds); }

uint64_t PAL_OS_HostService15(uint64_t a, uint64_t b, uint64_t c, uint64_t d) {
  return OS_adapter_passthrough(a, b, c, d);
}

uint32_t PAL_OS_GetHostAdapterInfo(uint8_t (&information)[16]) {
  memcpy(information, host_shared_info->adapter_information, sizeof information);
  return pal_success;
}

uint32_t PAL_API_WaitTaskEvent(uint32_t task) {
  if (task >= task_count || task != current_task()) return pal_bad_task_id;
  return task_queue_receive(task) ? pal_failed : pal_success;
}

uint32_t PAL_API_SignalTaskEvent(uint32_t task) {
  stack_lock_pause outside;
  return task_queue_send(task) ? pal_failed : pal_success;
}

host_adapter_context* adapter_host_context(void* context) {
  if (!root_is_virtual() || adapters_are_shared()) return nullptr;
  return static_cast<host_adapter_context*>(context);
}

void* VPAL_OS_GetMemBARVirtAddr(void* context, PAL_ROOT* adapter, uint32_t window,
                                uint32_t* length) {
  if (!root_is_virtual()) {
    debug_printf(0, "Unexpected call to VPAL_OS_GetMemBARVirtAddr!\n");
    return nullptr;
  }
  *length = 0;
  void* registers;
  if (adapters_are_shared()) {
    const auto& original = *static_cast<const PAL_ROOT*>(context);
    registers = reinterpret_cast<void*>(original.MemBaseAddr);
    *length = original.register_window_length;
  } else {
    registers = ask_for_register_window(*adapter_host_context(context), window, length);
  }
  adapter->MemBaseAddr = reinterpret_cast<uintptr_t>(registers);
  adapter->register_window_length = *length;
  return registers;
}

uint32_t VPAL_OS_GetAdapterLocation(void* context, PAL_ROOT* adapter, host_bus_location* location) {
  constexpr uint32_t host_cannot_tell = 0xFFFFFFFF;
  if (!root_is_virtual()) return pal_failed;
  uint32_t status = host_cannot_tell;
  const host_adapter_context* const host = adapter_host_context(context);
  if (!host) {
    *location = static_cast<const PAL_ROOT*>(context)->bus_location;
    status = pal_success;
  } else if (host->interface == host_interface_routines && host->bus_location) {
    status = host->bus_location(host->host, location, adapter->PALMGR);
  }
  adapter->bus_location = *location;
  return status;
}

void VPAL_OS_ReleaseAdapter(void* context, PAL_ROOT* adapter) {
  const host_adapter_context* const host = adapter_host_context(context);
  if (!host) return;
  if (host->interface == host_interface_routines) {
    host->release(host->host, adapter);
  } else if (host->interface == host_interface_service) {
    host->service(host_operation_release, host->host, reinterpret_cast<uintptr_t>(adapter), 0);
  }
  if (host->service) host->service(host_operation_finished, context, 0, 0);
}
