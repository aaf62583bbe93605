// A real thread may lose its processor anywhere, and for longer than a drive takes. So the seed
// holds threads up before interlocked words and services: often where they seldom come by, and
// every other time at a few places of its choice. STALLS=microseconds is the longest; 0: none.
#pragma once

#include "host/kernel/thread.h"
#include "host/races/places.h"

namespace host::races {

// No thread spends more than a third of its time in stalls.
struct stall_allowance {
  nanoseconds left = for_ever / 2;
  nanoseconds counted_at{};
};

void choose_stalls(uint64_t seed);
void maybe_stall(thread& self, stall_allowance& allowance, place at);

}  // namespace host::races
