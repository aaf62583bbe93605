// A test with a simulated machine under the stack's code. A failed one names the seed that repeats
// it.
#pragma once

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <vector>

#include "tests/support/clocks.h"

// Use it as the base of a fixture. A test calls the stack and its services directly:
//
//   TEST_F(QueueTest, KeepsMessages) {
//     machine.spawn("sender", [] { OS_queue_send(&queue, &message, 0); });
//     ...
//     EXPECT_THAT(lines(), testing::ElementsAre("got it"));
//   }
class MachineTest : public testing::Test {
 protected:
  explicit MachineTest(const host::machine_options& options = simulated());
  ~MachineTest() override;

  // Everything printed since the last call of text() or lines().
  std::string text();
  std::vector<std::string> lines();

  host::machine machine;

 private:
  const uint64_t seed_;
  std::mutex guard_;
  std::string printed_;
};
