// Memory that devices may reach. Bus addresses equal virtual ones, but a device sees only what the
// host handed out: everything else is a driver's mistake.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host {

// Zeroed; aligned to `alignment` (a power of two, at least 16).
void* hand_out_memory(size_t size, size_t alignment = 4096);
void take_back_memory(void* block);
// Hides a block from devices, or shows it again: for memory that waits for its next use.
void set_reachable(void* block, bool reachable);

// The memory behind a bus address, or null when any of its bytes was not handed out.
void* device_memory(uint64_t bus_address, size_t length);

}  // namespace host
