// For each byte of memory, the accesses that a later one could still race with.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/races/places.h"

namespace host::races {

// For each thread, the last of its moments that comes for sure before the owner's next access.
using vector_clock = std::vector<uint32_t>;

enum access_kind : uint8_t { reads = 0, writes = 1, in_one_step = 2, frees = 4 };

struct access {
  place caller;
  uint32_t offset;
  uint16_t who;
  uint8_t kind;
};

// Records the access, and calls report_race() for each earlier one that it races with. Any
// use of freed memory counts as one.
void check_access(uintptr_t address, size_t size, const access& made, const vector_clock& clock);
void report_race(uintptr_t address, const access& earlier, const access& later);

void forget_accesses(uintptr_t address, size_t size);
void forget_all_accesses();

}  // namespace host::races
