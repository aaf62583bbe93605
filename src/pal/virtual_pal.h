// The host's entries into the device layer, and what it hands over with each of its AHCI
// controllers.
#pragma once

#include <cstdint>

struct PAL_ROOT;
struct pal_manager;

struct host_bus_location {
  uint8_t bus;  // the first three are never all 0
  uint8_t device;
  uint8_t function;
  uint8_t reserved;
  uint32_t slot;
};
static_assert(sizeof(host_bus_location) == 8);

// How the adapter's driver asks its host.
enum host_adapter_interface : uint32_t {
  host_interface_routines = 0,  // by the routines of the context
  host_interface_service = 1,   // everything by `service`
};

// Operations with their arguments a and b.
enum host_adapter_operation : uint32_t {
  host_operation_map_registers = 1,      // window, uint32_t* length; the address comes back
  host_operation_connect_interrupt = 2,  // interrupt routine, adapter
  host_operation_prepare = 3,
  host_operation_enable = 4,
  host_operation_release = 64,  // adapter
  host_operation_disconnect_interrupt = 65,
  host_operation_finished = 255,  // in place of `host` the context; for both interfaces
};
using host_adapter_service = uint64_t (*)(uint32_t operation, void* host, uintptr_t a, uintptr_t b);

struct host_adapter_context {
  uint32_t interface;  // host_adapter_interface
  void* host;          // passed with each call
  host_adapter_service service;
  // The rest is there with host_interface_routines only.
  // Only window 5 is asked for: the AHCI registers. Returns their address.
  void* (*map_registers)(void* host, uint32_t window, uint32_t* length, uint32_t same_window);
  void (*release)(void* host, PAL_ROOT* adapter);
  uint32_t (*bus_location)(void* host, host_bus_location* out, pal_manager* manager);
  void (*connect)(void* host, PAL_ROOT* adapter, uint32_t (*unused)());
  host_adapter_service control;  // operations 2, 3, 4 and 65
};

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT* root);
// `context` stays there until the stack has stopped.
void* VmDriver_CallInitRoutine(PAL_ROOT* adapter, void* context, uint32_t board_id);
uint32_t PAL_API_Interrupt(uint32_t root_index, uint64_t message, uint64_t b, uint64_t c);
