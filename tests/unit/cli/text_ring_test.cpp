#include "src/cli/print/text_ring.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <string_view>

namespace {

template <uint32_t size, uint32_t reader_count>
struct test_ring {
  char buffer[size] = {};
  text_ring_reader readers[reader_count] = {};
  text_ring ring = {.enabled = 1,
                    .active = 1,
                    .overwrite = 1,
                    .size = size,
                    .reader_count = reader_count,
                    .buffer = buffer,
                    .readers = readers};

  void write(std::string_view text) {
    text_ring_write(ring, static_cast<uint32_t>(text.size()), text.data());
  }
  std::string read(uint32_t reader, uint32_t room) {
    std::string text(room, '#');
    text.resize(text_ring_read(ring, reader, text.data(), room));
    return text;
  }
  std::string held() {
    std::string all;
    text_range range = text_ring_held(ring);
    char piece[3];
    while (const uint32_t length = text_ring_copy(ring, range, piece, sizeof piece)) {
      all.append(piece, length);
    }
    return all;
  }
};

TEST(TextRing, ReadsGiveOneLineEach) {
  test_ring<16, 2> log;
  log.readers[0].crlf = 1;
  log.write("ab\ncd");
  EXPECT_EQ(log.read(0, 10), "ab\r\n");
  EXPECT_EQ(log.read(0, 10), "cd");
  EXPECT_EQ(log.read(0, 10), "");
  EXPECT_EQ(log.read(1, 10), "ab\n");
  EXPECT_EQ(log.read(1, 10), "cd");
  EXPECT_EQ(log.read(2, 10), "");
}

TEST(TextRing, ALineEndWaitsForRoomForBothCharacters) {
  test_ring<16, 1> log;
  log.readers[0].crlf = 1;
  log.write("ab\n\n");
  EXPECT_EQ(log.read(0, 3), "ab");
  EXPECT_EQ(log.read(0, 3), "\r\n");
  EXPECT_EQ(log.read(0, 1), "\n") << "a room of one must not stop the reader for good";
}

TEST(TextRing, AFullRingWithoutOverwriteDropsNewText) {
  test_ring<8, 1> log;
  log.ring.overwrite = 0;
  log.write("abcdef");
  log.write("ghi");
  log.write("jk");
  EXPECT_EQ(log.held(), "abcdefjk");
}

TEST(TextRing, TextLongerThanTheRingLeavesItsEnd) {
  test_ring<8, 1> log;
  log.write("abc");
  log.write("0123456789");
  EXPECT_EQ(log.held(), "23456789");
  EXPECT_EQ(log.read(0, 99), "23456789");
}

// Whatever is written and read, a reader sees the text in order, once, and misses only what was
// discarded before it came.
TEST(TextRing, ReadersSeeEveryByteOnceAndInOrder) {
  std::mt19937 random(1);
  test_ring<61, 3> log;
  log.ring.total = UINT32_MAX - 500;  // the totals wrap on the way
  for (text_ring_reader& reader : log.readers) reader.total = log.ring.total;
  std::string written;
  size_t position[3] = {};
  for (int step = 0; step < 20000; ++step) {
    if (random() % 2) {
      std::string text(random() % 20, ' ');
      for (char& c : text) c = random() % 8 ? static_cast<char>('a' + random() % 26) : '\n';
      log.write(text);
      written += text;
    } else {
      const uint32_t reader = random() % (step % 1000 < 900 ? 2 : 3);  // the third one lags behind
      const size_t oldest = written.size() < 61 ? 0 : written.size() - 61;
      position[reader] = std::max(position[reader], oldest);
      const size_t room = random() % 30 + 1;
      const size_t line_end = written.find('\n', position[reader]);
      const size_t length =
          std::min({room, written.size() - position[reader], line_end - position[reader] + 1});
      ASSERT_EQ(log.read(reader, static_cast<uint32_t>(room)),
                written.substr(position[reader], length))
          << "step " << step;
      position[reader] += length;
    }
  }
}

}  // namespace
