// Each set of vectors against plain loops.
#include "hal_ostrel/misc/dma/bulk_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "hal_ostrel/misc/dma/dma.h"

namespace {

using bytes = std::vector<uint8_t>;

// Runs each test once for each set of vectors. The set in use is global, so the destructor goes
// back to sse2 for whatever runs next.
class BulkMemoryTest : public testing::TestWithParam<vector_set> {
 protected:
  ~BulkMemoryTest() override { use_vectors(vector_set::sse2); }
  void SetUp() override {
    // Relies on vector_set being declared from the least to the most demanding. The skip leaves
    // SetUp() before the set is switched and keeps the test body from running.
    if (GetParam() > best_vectors()) GTEST_SKIP() << "not on this processor";
    use_vectors(GetParam());
  }

  // The generator starts from its default seed in each test, so a failure comes back with the same
  // bytes.
  bytes noise(size_t size) {
    bytes result(size);
    for (uint8_t& byte : result) byte = static_cast<uint8_t>(random_());
    return result;
  }

 private:
  std::minstd_rand random_;
};

constexpr size_t most_sources = 33;
constexpr size_t margin = 64;  // before and behind a destination

// Around the widths of vectors and loops, and of the pieces in which many sources are taken.
std::vector<size_t> word_sizes() {
  std::vector<size_t> result;
  for (size_t size = 0; size <= 600; size += 8) result.push_back(size);
  // All are multiples of 8. 12552 is three times 4096 and 264 more, so it has several full pieces
  // and a rest.
  for (size_t size : {4088, 4096, 4104, 4600, 8192, 12552}) result.push_back(size);
  return result;
}

TEST_P(BulkMemoryTest, ParityOfAnySizeAlignmentAndNumberOfSources) {
  constexpr size_t largest = 12552;
  std::vector<bytes> memory;
  // Source offsets stay below margin, so even the largest size ends inside its buffer.
  for (size_t i = 0; i < most_sources; i++) memory.push_back(noise(largest + margin));
  for (const size_t size : word_sizes()) {
    for (size_t count = 1; count <= most_sources; count++) {
      // Moves the destination by one byte from one size or count to the next. With 16 bytes and 3
      // sources it is 5, and the sources start at 25, 32 and 39, so their alignments differ too.
      const size_t shift = (size / 8 + count) % margin;
      std::vector<const void*> sources;
      bytes expected = noise(size + 2 * margin);
      // Both start with the same noise. Old contents that get into the parity show up, and so does
      // a write outside the destination, which has at least 65 bytes behind it.
      bytes result = expected;
      std::fill_n(&expected[shift], size, uint8_t{0});
      for (size_t i = 0; i < count; i++) {
        const uint8_t* source = &memory[i][(shift * 5 + i * 7) % margin];
        sources.push_back(source);
        for (size_t at = 0; at < size; at++) expected[shift + at] ^= source[at];
      }
      HalDmaSoftParity(&result[shift], sources, size);
      ASSERT_EQ(result, expected) << size << " bytes of " << count << " sources";
    }
  }
}

// The expected parity is computed before the call, which destroys one of its own sources. That
// source must be read before it is written over, wherever it stands in the list.
TEST_P(BulkMemoryTest, TheDestinationMayBeAnySource) {
  for (size_t itself : {0, 1, 7, 8, 20, 31}) {
    std::vector<bytes> memory;
    std::vector<const void*> sources;
    for (size_t i = 0; i < 32; i++) memory.push_back(noise(5000));
    bytes expected(5000);
    for (const bytes& source : memory) {
      sources.push_back(source.data());
      for (size_t at = 0; at < 5000; at++) expected[at] ^= source[at];
    }
    HalDmaSoftParity(memory[itself].data(), sources, 5000);
    ASSERT_EQ(memory[itself], expected) << itself;
  }
}

TEST_P(BulkMemoryTest, XorTakesWholeWordsInTheirOrder) {
  struct {
    size_t source, destination, count;
  } const cases[] = {{0, 1000, 12},  {0, 1000, 7},   {0, 1000, 999}, {0, 8, 800},
                     {8, 0, 800},    {0, 100, 800},  {3, 0, 800},    {0, 0, 800},
                     {500, 20, 480}, {500, 20, 481}, {20, 500, 481}, {0, 64, 1024}};
  for (const auto& each : cases) {
    bytes memory = noise(2048);
    bytes expected = memory;
    // The model reads back what it has just written, so overlaps count. From 0 into 8, word 0
    // changes word 1, and the changed word 1 goes into word 2. A rest below 8 bytes is left alone:
    // 12 means 8 bytes, and 7 means none.
    for (size_t at = 0; at + 8 <= each.count; at += 8) {
      uint64_t a, b;
      std::memcpy(&a, &expected[each.source + at], 8);
      std::memcpy(&b, &expected[each.destination + at], 8);
      b ^= a;
      std::memcpy(&expected[each.destination + at], &b, 8);
    }
    HalDmaSoftXor(&memory[each.destination], &memory[each.source], each.count);
    EXPECT_EQ(memory, expected) << each.source << " into " << each.destination;
  }
}

// In little-endian memory these are the bytes 0 to 15 in order, so the byte at any offset is the
// offset modulo 16.
constexpr memory_pattern pattern = {0x0706050403020100, 0x0F0E0D0C0B0A0908};

TEST_P(BulkMemoryTest, FillsAndFindsAnyDifference) {
  for (size_t size = 0; size <= 700; size += size < 300 ? 1 : 16) {
    const size_t shift = size % margin;
    bytes expected = noise(size + 2 * margin);
    bytes result = expected;
    for (size_t at = 0; at < size; at++) expected[shift + at] = at % 16;
    bulk_fill(&result[shift], pattern, size);
    ASSERT_EQ(result, expected) << size;
    ASSERT_TRUE(bulk_matches(&result[shift], pattern, size)) << size;
    for (size_t at = 0; at < size; at++) {
      // Pattern bytes are below 0x10, so this sets a clear bit. It is undone below so that just
      // one byte is wrong at a time.
      result[shift + at] ^= 0x10;
      ASSERT_FALSE(bulk_matches(&result[shift], pattern, size)) << at << " of " << size;
      result[shift + at] ^= 0x10;
    }
  }
}

std::string name_of(const testing::TestParamInfo<vector_set>& set) {
  // Indexed by the value of the enum, so the names must stand in its order; at() throws for a set
  // without one.
  return std::vector{"sse2", "avx2", "avx512"}.at(static_cast<size_t>(set.param));
}
INSTANTIATE_TEST_SUITE_P(Vectors, BulkMemoryTest,
                         testing::Values(vector_set::sse2, vector_set::avx2, vector_set::avx512),
                         name_of);

}  // namespace
