// Storms count what has happened in them, and go on from seed to seed until they have seen all that
// they are there for: any change to the stack changes the course of a seed.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

// How often each thing happened.
using tally = std::map<std::string, uint64_t>;

// SEED=first SEEDS=count runs any range instead.
void run_seeds(uint64_t usual_seeds, const std::vector<std::string>& wanted,
               const std::function<void(uint64_t seed, tally& counts)>& storm);
