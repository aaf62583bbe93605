/*
 * Chooses the place of each command and times a load by counting the commands that end.
 */
#include "bench/data_path/load.h"

#include <cstdio>
#include <cstdlib>

block_chooser::block_chooser(const load& work, uint64_t capacity, unsigned seed)
    : work_(work), blocks_(work.span ? work.span : capacity), random_(seed) {}

uint64_t block_chooser::next(unsigned stream) {
  if (work_.order == access_order::sequential)
    return chosen_++ % (blocks_ / work_.blocks()) * work_.blocks();
  constexpr uint64_t strip_blocks = strip / 512;
  const uint64_t round = random_() % (blocks_ / strip_blocks / work_.cycle);
  const uint64_t within = random_() % (strip / work_.bytes) * work_.blocks();
  // A strip has 128 blocks. With a cycle of 12, round 3 and stream 17 give strip 3 * 12 + 5 = 41,
  // which begins at block 5248.
  return (round * work_.cycle + stream % work_.cycle) * strip_blocks + within;
}

void meter::count() {
  const unsigned warm_up = work_.commands / 4;
  counted_++;
  // For 20,000 commands the clock runs from the 5000th end to the 25,000th.
  if (counted_ == warm_up) {
    at_begin();
    begin_ = host::now();
  } else if (counted_ == warm_up + work_.commands) {
    end_ = host::now();
    // Comes before `finished_`, so whoever sees that finds its results stored.
    at_end();
    finished_ = true;
  }
}

double meter::commands_a_second() const {
  return work_.commands / std::chrono::duration<double>(end_ - begin_).count();
}

void give_up(const std::string& reason) {
  std::fflush(stdout);
  std::fprintf(stderr, "The measurement failed: %s\n", reason.c_str());
  std::_Exit(EXIT_FAILURE);
}
