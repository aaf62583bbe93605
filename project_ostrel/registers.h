// Access to device registers, provided by the host. A register is never read or written through a
// plain pointer: the device must see every access, the second write of the same value included.
#pragma once

#include <cstdint>

#ifdef OSTREL_IN_KERNEL
// On real hardware the device sees every volatile access.
// What the device wrote to memory is there only once a register says so: the compiler may not read
// it earlier.
template <class Word>
Word register_read(const void* address) {
  const Word value = *static_cast<const volatile Word*>(address);
  __atomic_signal_fence(__ATOMIC_SEQ_CST);
  return value;
}
inline uint8_t register_read8(const void* address) { return register_read<uint8_t>(address); }
inline uint16_t register_read16(const void* address) { return register_read<uint16_t>(address); }
inline uint32_t register_read32(const void* address) { return register_read<uint32_t>(address); }
// The device must see what was written to memory before: the compiler may not move that behind.
template <class Word>
void register_write(void* address, Word value) {
  __atomic_signal_fence(__ATOMIC_SEQ_CST);
  *static_cast<volatile Word*>(address) = value;
}
inline void register_write8(void* address, uint8_t value) { register_write(address, value); }
inline void register_write16(void* address, uint16_t value) { register_write(address, value); }
inline void register_write32(void* address, uint32_t value) { register_write(address, value); }
#else
extern "C" {
uint8_t register_read8(const void* address);
uint16_t register_read16(const void* address);
uint32_t register_read32(const void* address);
void register_write8(void* address, uint8_t value);
void register_write16(void* address, uint16_t value);
void register_write32(void* address, uint32_t value);
}
#endif
