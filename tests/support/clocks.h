// The clocks that tests run on.
#pragma once

#include <cstdlib>

#include "host/kernel/machine.h"

// The environment variable SEED chooses another order of events.
inline host::machine_options simulated() {
  const char* seed = std::getenv("SEED");
  return {.clock = host::clock_kind::simulated, .seed = seed ? std::strtoull(seed, nullptr, 0) : 1};
}

inline host::machine_options on_wall_clock() { return {.clock = host::clock_kind::wall}; }
