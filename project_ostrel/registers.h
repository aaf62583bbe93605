// Access to device registers, provided by the host. A register is never read or written through a
// plain pointer: the device must see every access, the second write of the same value included.
// Those of an AHCI controller are accessed with 32 bits only, those of the I2C chip with any width.
#pragma once

#include <cstdint>

extern "C" {
uint8_t register_read8(const void* address);
uint16_t register_read16(const void* address);
uint32_t register_read32(const void* address);
void register_write8(void* address, uint8_t value);
void register_write16(void* address, uint16_t value);
void register_write32(void* address, uint32_t value);
}
