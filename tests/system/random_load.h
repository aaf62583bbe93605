// Random reads and writes of a unit, many at a time, checked against a model. Commands in flight
// share rows and strips but no blocks, so that what each block holds is always known.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "host/driver/controller.h"
#include "host/driver/units.h"

struct load_options {
  uint64_t blocks;  // from the unit's start on
  uint32_t longest = 300;
  size_t depth = 16;
  unsigned read_percent = 30;
};

class RandomLoad {
 public:
  explicit RandomLoad(const load_options& options);

  // Writes all blocks, which reads need.
  testing::AssertionResult fill(host::Controller& controller);
  // Submits so many commands; the last ones stay in flight.
  testing::AssertionResult run(host::Controller& controller, unsigned commands);
  testing::AssertionResult drain(host::Controller& controller);
  // Drains, then reads everything.
  testing::AssertionResult verify(host::Controller& controller);

 private:
  struct access {
    uint64_t block;
    uint64_t count;
    bool reads;
    host::buffer data;
    host::pending_reply reply;
  };
  testing::AssertionResult finish_oldest(host::Controller& controller);
  testing::AssertionResult matches_model(uint64_t block, std::span<const uint8_t> data) const;

  const load_options options_;
  std::mt19937_64 random_;
  std::vector<uint8_t> model_;
  std::deque<access> in_flight_;
  uint64_t writes_ = 0;
};
