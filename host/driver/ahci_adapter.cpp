#include "host/driver/ahci_adapter.h"

namespace host {

namespace {

constexpr uint32_t register_window = 5;

void* map_registers(void* host, uint32_t window, uint32_t* length, uint32_t) {
  const auto& controller = *static_cast<ahci_controller*>(host);
  if (window != register_window) return nullptr;
  *length = controller.register_size();
  return controller.registers();
}

uint32_t bus_location(void* host, host_bus_location* out, pal_manager*) {
  const uint8_t bus = static_cast<ahci_controller*>(host)->options().bus;
  *out = {.bus = bus, .slot = bus};
  return 0;
}

}  // namespace

// The controllers are there before the stack and stay behind it, and their interrupts come through
// PAL_API_Interrupt: so most questions need no answer.
host_adapter_context adapter_context(ahci_controller& controller) {
  constexpr host_adapter_service nothing_to_do = [](uint32_t, void*, uintptr_t,
                                                    uintptr_t) -> uint64_t { return 0; };
  return {.interface = host_interface_routines,
          .host = &controller,
          .map_registers = map_registers,
          .release = [](void*, PAL_ROOT*) {},
          .bus_location = bus_location,
          .connect = [](void*, PAL_ROOT*, uint32_t (*)()) {},
          .control = nothing_to_do};
}

}  // namespace host
