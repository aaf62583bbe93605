#include "tests/system/storm/tally.h"

#include <gtest/gtest.h>

#include <iostream>

#include "tests/support/clocks.h"

namespace {

// The first of them that has not happened yet.
std::optional<std::string> not_yet_met(const std::vector<std::string>& wanted,
                                       const tally& counts) {
  for (const std::string& what : wanted) {
    if (!counts.contains(what) || counts.at(what) == 0) return what;
  }
  return {};
}

}  // namespace

void run_seeds(uint64_t usual_seeds, const std::vector<std::string>& wanted,
               const std::function<void(uint64_t seed, tally& counts)>& storm) {
  constexpr uint64_t most_seeds = 200;
  const bool range_is_given = std::getenv("SEEDS");
  tally counts;
  uint64_t done = 0;
  for (const uint64_t seed : seeds(most_seeds)) {
    storm(seed, counts);
    if (testing::Test::HasFailure()) break;
    if (!range_is_given && ++done >= usual_seeds && !not_yet_met(wanted, counts)) break;
  }
  for (const auto& [what, count] : counts) std::cout << count << ' ' << what << '\n';
  if (range_is_given || testing::Test::HasFailure()) return;
  EXPECT_EQ(not_yet_met(wanted, counts), std::nullopt);
}
