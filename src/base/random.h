// Numbers that look random, for tests and for faults that are injected on purpose. Anyone can guess
// them: they are no use for secrets.
#pragma once

#include <cstdint>

class random_numbers {
 public:
  // `noise`, such as a timestamp, makes the numbers differ from run to run.
  uint64_t next(uint64_t noise = 0) {
    state_ = (state_ + noise) * 6364136223846793005u + 1442695040888963407u;
    return state_ ^ state_ >> 32;
  }

 private:
  uint64_t state_ = 0;
};
