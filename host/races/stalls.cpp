#include "host/races/stalls.h"

#include <cmath>
#include <cstdlib>
#include <vector>

#include "host/kernel/kernel.h"

namespace host::races {
namespace {

using namespace std::chrono_literals;

constexpr nanoseconds shortest = 2us;
const nanoseconds longest = std::getenv("STALLS") ? std::atol(std::getenv("STALLS")) * 1us : 20ms;

uint64_t chosen_seed;
uint64_t dice;  // apart from the clock's: without stalls a seed runs as in every other build
uint64_t slow_place_odds;
uint64_t first_visit_odds;
double spread;
std::vector<uint32_t> visits;  // by place

uint64_t roll() { return mix(dice++); }

nanoseconds choose_length() {
  const double share = (roll() >> 11) * 0x1p-53;
  return nanoseconds(std::lround(shortest.count() * std::pow(spread, std::sqrt(share))));
}

}  // namespace

void choose_stalls(uint64_t seed) {
  chosen_seed = seed;
  dice = mix(seed);
  slow_place_odds = 32 << roll() % 4;
  first_visit_odds = 4 << roll() % 5;
  spread = static_cast<double>(longest / shortest) / (1 << 2 * (roll() % 3));
  visits.clear();
}

void maybe_stall(thread& self, stall_allowance& allowance, place at) {
  if (longest == 0ns || !self.way_out || !the_kernel().powered) return;
  if (at >= visits.size()) visits.resize(2 * at + 1);
  const bool slow = mix(hash_of_end(at) + chosen_seed) % slow_place_odds == 0;
  if (roll() % (slow ? 2 : first_visit_odds * ++visits[at]) != 0) return;

  const nanoseconds begin = now();
  allowance = {std::min(allowance.left + (begin - allowance.counted_at) / 3, 2 * longest), begin};
  const nanoseconds length = choose_length();
  if (length > allowance.left) return;
  allowance.left -= length;
  hold_up(self, begin + length);
}

}  // namespace host::races
