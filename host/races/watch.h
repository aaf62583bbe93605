// The race watch. The library is compiled as for the thread sanitizer, but runs on the simulated
// clock and tells its accesses to us. Only the stack's own means order two threads: its locks,
// events, queues and interlocked words. The simulated server's mutexes, which hide races from the
// sanitizer on the wall clock, don't. A race, or two locks taken in both orders, is a complaint.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host::races {

enum class atomic_step : uint8_t { load, store, change };

// `code` is where the library goes on afterwards.
void function_begins(const void* code);
void function_ends();
void plain_access(const volatile void* address, size_t size, uint8_t kind, const void* code);
void atomic_access(const volatile void* address, size_t size, atomic_step step, int order,
                   const void* code);
void allow_races(const volatile void* address, size_t size);
// Between them the thread may read what others are changing.
void torn_reads_begin();
void torn_reads_end();

}  // namespace host::races
