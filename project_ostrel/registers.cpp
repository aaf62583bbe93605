// On its real platform the library reaches the registers by itself. There the device sees every
// volatile access.
#ifdef OSTREL_IN_KERNEL
#include "project_ostrel/registers.h"

// Calls, never inlined: so the compiler moves no access to the device's memory past them, and a
// simulated server finds them and puts its own in their place (host/windows). For that each has 16
// bytes of code to itself.
#define REGISTER_ACCESS __attribute__((noipa, aligned(16)))

REGISTER_ACCESS uint8_t register_read8(const void* address) {
  return *static_cast<const volatile uint8_t*>(address);
}
REGISTER_ACCESS uint16_t register_read16(const void* address) {
  return *static_cast<const volatile uint16_t*>(address);
}
REGISTER_ACCESS uint32_t register_read32(const void* address) {
  return *static_cast<const volatile uint32_t*>(address);
}
REGISTER_ACCESS void register_write8(void* address, uint8_t value) {
  *static_cast<volatile uint8_t*>(address) = value;
}
REGISTER_ACCESS void register_write16(void* address, uint16_t value) {
  *static_cast<volatile uint16_t*>(address) = value;
}
REGISTER_ACCESS void register_write32(void* address, uint32_t value) {
  *static_cast<volatile uint32_t*>(address) = value;
}
#endif
