#include "tests/system/unit_fixture.h"

#include <algorithm>

using namespace host;

server_options server_with_disks(unsigned count, uint64_t data_blocks, disk_options model,
                                 server_options options) {
  model.size = (data_blocks + reserved_blocks) * unit_block_size;
  options.disks.assign(count, model);
  return options;
}

void UnitTest::create(const unit_layout& layout, uint8_t number) {
  const reply answer = unit(number).create(layout);
  ASSERT_TRUE(answer.good()) << answer.text() << '\n' << log_tail();
}

void UnitTest::write(uint64_t block, uint64_t count, uint64_t pattern, uint8_t number) {
  const reply answer = unit(number).write(block, host::pattern(block, count, pattern));
  ASSERT_TRUE(answer.good()) << answer.text() << '\n' << log_tail();
}

void UnitTest::wait_for(unit_state state, uint8_t number) {
  ASSERT_TRUE(unit(number).wait_for(state))
      << "the unit is " << unit(number).state() << ", not " << state << '\n'
      << log_tail();
}

testing::AssertionResult UnitTest::holds(uint64_t block, uint64_t count, uint64_t pattern,
                                         uint8_t number) {
  std::vector<uint8_t> data(count * unit_block_size);
  const reply answer = unit(number).read(block, data);
  if (!answer.good()) return testing::AssertionFailure() << answer.text() << '\n' << log_tail();
  const std::vector<uint8_t> expected = host::pattern(block, count, pattern);
  if (data == expected) return testing::AssertionSuccess();
  const auto at = std::ranges::mismatch(data, expected).in1 - data.begin();
  return testing::AssertionFailure() << "differs at block " << block + at / unit_block_size;
}

testing::AssertionResult UnitTest::xor_is_zero(const drive_set& disks, uint64_t first,
                                               uint64_t count) {
  std::vector<uint64_t> sum(count * unit_block_size / sizeof(uint64_t));
  for (const unsigned disk : disks) {
    const std::vector<uint8_t> data = server.drive(disk).dump(block{first}, count);
    const auto* words = reinterpret_cast<const uint64_t*>(data.data());
    for (size_t i = 0; i < sum.size(); i++) sum[i] ^= words[i];
  }
  const auto wrong = std::ranges::find_if(sum, [](uint64_t word) { return word != 0; });
  if (wrong == sum.end()) return testing::AssertionSuccess();
  return testing::AssertionFailure()
         << "not 0 at block " << first + (wrong - sum.begin()) * sizeof sum[0] / unit_block_size;
}
