#include "src/cli/print/format.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <string>

namespace {

template <class... Arguments>
std::string format(const char* text, const Arguments&... arguments) {
  char line[256];
  const uint32_t length = bounded_snprintf(line, sizeof line, text, arguments...);
  EXPECT_EQ(length, strlen(line));
  return line;
}

struct [[gnu::packed]] drive_record {
  uint8_t bay;
  uint16_t blocks;
  char serial_number[4];
  uint8_t revision[4];
};

TEST(Format, ConversionsPrintWhatTheStackExpects) {
  const struct {
    const char* format;
    format_argument argument;
    const char* expected;
  } cases[] = {
      {"%u", 0, "0"},
      {"%u", UINT32_MAX, "4294967295"},
      {"%03u", 7, "007"},
      {"%5u|", 42, "   42|"},
      {"%-5u|", 42, "42   |"},
      {"%05u", 123456, "123456"},
      {"%d", INT_MIN, "-2147483648"},
      {"%05d", -42, "-0042"},
      {"%i", int8_t{-1}, "-1"},
      {"%llu", UINT64_MAX, "18446744073709551615"},
      {"%lld", INT64_MIN, "-9223372036854775808"},
      {"%-16llu|", 5u, "5               |"},
      {"%x", 0xBEEF, "beef"},
      {"%08X", 0xBEEF, "0000BEEF"},
      {"%09llX", 0x123456789AULL, "123456789A"},
      {"%0llx", 0, "0"},
      {"%c", 'x', "x"},
      {"%-18s|", "show", "show              |"},
      {"%6s", "abc", "   abc"},
      {"%.2s", "abc", "ab"},
      {"%3.2s", "abc", " ab"},
      {"%s", nullptr, "(null)"},
      {"100%%", 0, "100%"},
      // The conversion decides how much of a number is shown.
      {"%u", 0x100000001ULL, "1"},
      {"%lu", 0x100000001ULL, "1"},
      {"%08lx", 0x1234567890ULL, "34567890"},
      {"%x", int64_t{-1}, "ffffffff"},
      // Addresses have a width of their own.
      {"%p", reinterpret_cast<void*>(0xABC0), "000000000000ABC0"},
      {"%08p", reinterpret_cast<void*>(0xABC0), "000000000000ABC0"},
      {"0x%08x", reinterpret_cast<void*>(0x112345678), "0x12345678"},
  };
  for (const auto& c : cases) EXPECT_EQ(format(c.format, c.argument), c.expected) << c.format;
}

TEST(Format, WidthAndPrecisionMayBeArguments) {
  EXPECT_EQ(format("%*u|%-*s|", 4, 7, 4, "ab"), "   7|ab  |");
  EXPECT_EQ(format("%*s|", -4, "ab"), "ab  |");
  EXPECT_EQ(format("%.*s", 2, "abc"), "ab");
  EXPECT_EQ(format("%.*s", -1, "abc"), "abc");
  EXPECT_EQ(format("%.*p", 8, nullptr), "0000000000000000");
}

TEST(Format, FixedWidthTextsNeedNoTerminator) {
  // Allocated, so that the sanitizer sees a read past the end.
  auto drive = new drive_record{3, 512, {'A', 'B', 'C', 'D'}, {'1', '.', '0', 0}};
  EXPECT_EQ(format("%u %u %s", drive->bay, drive->blocks, drive->revision), "3 512 1.0");
  auto serial = new char[2][4]{{'a', 'b', 'c', 'd'}, {'e', 'f', 'g', 'h'}};
  EXPECT_EQ(format("%s", serial[1]), "efgh");
  EXPECT_EQ(format("%.2s", serial[1]), "ef");
  delete[] serial;
  delete drive;
}

TEST(Format, WrongFormatsAreHarmless) {
  EXPECT_EQ(format("%u %s", 5), "5 (not text)");
  EXPECT_EQ(format("%s", 5), "(not text)");
  EXPECT_EQ(format("50% done"), "50% done");
  EXPECT_EQ(format("%"), "%");
  EXPECT_EQ(format("%-08"), "%-08");
}

TEST(Format, TextIsCutAtTheRoomAndTerminated) {
  const std::string whole = "ab12345678    c";
  char room[20];
  for (size_t size = 0; size < sizeof room; ++size) {
    memset(room, '#', sizeof room);
    const int32_t length = bounded_snprintf(room, size, "%s%08u%5s", "ab", 12345678, "c");
    EXPECT_EQ(length, whole.size() <= size ? static_cast<int32_t>(whole.size()) : -1) << size;
    if (size > 0) {
      EXPECT_EQ(std::string(room), whole.substr(0, size - 1));
    }
    EXPECT_EQ(room[size], '#') << "wrote past a room of " << size;
  }
  EXPECT_EQ(bounded_snprintf(room, sizeof room, "%*u", INT_MAX, 1), -1);
}

}  // namespace
