// The clocks that tests run on.
#pragma once

#include <cstdlib>
#include <vector>

#include "host/kernel/machine.h"

// The environment variable SEED chooses another order of events.
inline host::machine_options simulated() {
  const char* seed = std::getenv("SEED");
  return {.clock = host::clock_kind::simulated, .seed = seed ? std::strtoull(seed, nullptr, 0) : 1};
}

// For a test that runs with several seeds: they begin at SEED, and SEEDS says how many there are.
inline std::vector<uint64_t> seeds(uint64_t count) {
  if (const char* chosen = std::getenv("SEEDS")) count = std::strtoull(chosen, nullptr, 0);
  std::vector<uint64_t> all;
  for (uint64_t i = 0; i < count; i++) all.push_back(simulated().seed + i);
  return all;
}

inline host::machine_options on_wall_clock() { return {.clock = host::clock_kind::wall}; }
