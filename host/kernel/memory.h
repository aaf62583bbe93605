// Memory that devices may reach. They know it by bus addresses, which differ from virtual ones, and
// see only what the host handed out: everything else is a driver's mistake.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host {

// Zeroed; aligned to `alignment` (a power of two, at least 16).
void* hand_out_memory(size_t size, size_t alignment = 4096);
void take_back_memory(void* block);
// For good: memory that only the processor uses.
void hide_from_devices(void* block);

// What a device or a scatter-gather list calls this memory. The processor faults on such an
// address.
uint64_t bus_address(const void* memory);
bool handed_out(const void* memory);

// The memory behind a bus address, or null when any of its bytes was not handed out.
void* device_memory(uint64_t address, size_t length);

}  // namespace host
