/*
 * Keeps a model of what the unit should hold and checks each read against it. fill() must come
 * first, so that unit and model agree; run() then queues random commands and awaits the oldest
 * when the queue is full or a new command would overlap one in flight. drain() empties the queue,
 * and verify() drains before it reads all blocks back.
 */
#include "tests/system/random_load.h"

#include <algorithm>
#include <cstring>

#include "tests/support/clocks.h"

using namespace host;
using testing::AssertionFailure;
using testing::AssertionResult;
using testing::AssertionSuccess;

RandomLoad::RandomLoad(const load_options& options)
    : options_(options), random_(simulated().seed), model_(pattern(0, options.blocks)) {}

AssertionResult RandomLoad::fill(Controller& controller) {
  const reply answer = Unit(controller, 0).write(0, model_);
  return answer.good() ? AssertionSuccess() : AssertionFailure() << answer.text();
}

AssertionResult RandomLoad::run(Controller& controller, unsigned commands) {
  const Unit unit(controller, 0);
  for (; commands > 0; commands--) {
    // Half of them are short.
    const uint64_t count = 1 + random_() % (random_() % 2 ? options_.longest : 8);
    // The last possible start still fits the count: 4096 blocks and a count of 300 give 0 to 3796.
    // So the longest command must not exceed the unit's blocks, or the subtraction wraps.
    const uint64_t block = random_() % (options_.blocks - count + 1);
    const auto overlaps = [&](const access& other) {
      // The ranges are half open: blocks 10 to 14 do not overlap a command that starts at 15.
      return block < other.block + other.count && other.block < block + count;
    };
    while (in_flight_.size() >= options_.depth || std::ranges::any_of(in_flight_, overlaps)) {
      if (AssertionResult finished = finish_oldest(controller); !finished) return finished;
    }
    const bool reads = random_() % 100 < options_.read_percent;
    const buffer data =
        reads ? buffer(count * unit_block_size) : buffer(pattern(block, count, ++writes_ + 1));
    // The model changes on submission, not on completion. That holds because a later command on
    // these blocks waits until this write has been answered.
    if (!reads) memcpy(&model_[block * unit_block_size], data.data(), data.size());
    const command request =
        reads ? unit.read_command(block, data) : unit.write_command(block, data);
    in_flight_.push_back({block, count, reads, data, controller.begin(request)});
  }
  return AssertionSuccess();
}

AssertionResult RandomLoad::finish_oldest(Controller& controller) {
  const access oldest = in_flight_.front();
  // It leaves the queue before the wait, so a failed command is not awaited twice.
  in_flight_.pop_front();
  const reply answer = controller.await(oldest.reply);
  if (!answer.good()) {
    return AssertionFailure() << (oldest.reads ? "read" : "write") << " of " << oldest.count
                              << " at " << oldest.block << ": " << answer.text();
  }
  if (!oldest.reads) return AssertionSuccess();
  // No overlapping write was submitted since this read, so the model still holds what it should
  // have seen.
  return matches_model(oldest.block, {oldest.data.data(), oldest.data.size()});
}

AssertionResult RandomLoad::drain(Controller& controller) {
  while (!in_flight_.empty()) {
    if (AssertionResult finished = finish_oldest(controller); !finished) return finished;
  }
  return AssertionSuccess();
}

AssertionResult RandomLoad::verify(Controller& controller) {
  if (AssertionResult drained = drain(controller); !drained) return drained;
  std::vector<uint8_t> data(model_.size());
  const reply answer = Unit(controller, 0).read(0, data);
  return answer.good() ? matches_model(0, data) : AssertionFailure() << answer.text();
}

AssertionResult RandomLoad::matches_model(uint64_t block, std::span<const uint8_t> data) const {
  for (size_t at = 0; at < data.size(); at += unit_block_size, block++) {
    if (memcmp(&data[at], &model_[block * unit_block_size], unit_block_size) != 0) {
      return AssertionFailure() << "wrong data in block " << block;
    }
  }
  return AssertionSuccess();
}
