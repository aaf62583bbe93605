
/*
 * Runs the core commands of the command line as an operator would type them and compares the
 * printed text character for character. The fixture hands the stack a segment of memory and points
 * memory_ at its transfer area; tests write bytes or list links there and then have the dump
 * commands read them by address. Expected lines are built from the real address where the output
 * shows it. Results stay in globals such as cli_scratch and IoPathVars, so the order of calls
 * within a test matters.
 */
#include <cstring>
#include <sstream>
#include <vector>

#include "host/kernel/memory.h"
#include "src/cli/command_table.h"
#include "src/cli/globals.h"
#include "src/resource/memory.h"
#include "src/tasks/io_path.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

class CoreCommandsTest : public CliTest {
 protected:
  // shared_memory.transfer_start is read only after mem_use_segment has taken the segment over;
  // before that it would not point into this segment.
  CoreCommandsTest() : segment_(static_cast<uint8_t*>(host::hand_out_memory(segment_size))) {
    EXPECT_TRUE(mem_use_segment(segment_, segment_size));
    memory_ = shared_memory.transfer_start;
  }
  // shared_memory is cleared before the segment goes back to the host, so that the stack's record
  // never names memory it no longer has.
  ~CoreCommandsTest() override {
    shared_memory = {};
    host::take_back_memory(segment_);
  }

  // Words as the command line hands them over; a word in quotes may hold blanks.
  std::string run(std::vector<std::string> words) {
    std::vector<char*> pointers;
    // The pointers lead into the strings of the by-value parameter, so a command gets writable
    // characters, and they stay valid until run returns.
    for (std::string& word : words) pointers.push_back(word.data());
    return printed(
        [&] { cli_run_command(static_cast<uint32_t>(pointers.size()), pointers.data()); });
  }
  static std::string number(const void* address) {
    std::ostringstream text;
    text << "0x" << std::hex << reinterpret_cast<uintptr_t>(address);
    return text.str();
  }

  // 5 << 20 is 5242880 bytes, 5 MiB.
  static constexpr uint64_t segment_size = 5 << 20;
  uint8_t* memory_;  // of the stack's, all zero

 private:
  uint8_t* segment_;
};

// The table pins the 64-bit arithmetic: 5 - 7 wraps to 2^64 - 2, and a shift by 65 acts as a shift
// by 65 mod 64 = 1, so 1 becomes 2. The row order matters for the check after the loop: 5 | 2 = 7
// is the last sum with a result, and the unrecognized operation that follows must leave that 7 in
// place.
TEST_F(CoreCommandsTest, Calculates) {
  const struct {
    const char* x;
    const char* operation;
    const char* y;
    const char* output;
  } cases[] = {
      {"0x10", "*", "10h", "16(0x10) * 16(0x10) = 256(0x100)\n"},
      {"7", "/", "0", "7(0x7) / 0(0x0) = Div-by-0\n"},
      {"7", "%", "0", "7(0x7) % 0(0x0) = Div-by-0\n"},
      {"1", "<<", "65", "1(0x1) << 65(0x41) = 2(0x2)\n"},
      {"8", ">>", "2", "8(0x8) >> 2(0x2) = 2(0x2)\n"},
      {"5", "-", "7", "5(0x5) - 7(0x7) = 18446744073709551614(0xFFFFFFFFFFFFFFFE)\n"},
      {"5", "|", "2", "5(0x5) | 2(0x2) = 7(0x7)\n"},
      {"5", "d*", "2", "5(0x5) d* 2(0x2) = Unrecognized operation\n"},
  };
  for (const auto& sum : cases) EXPECT_EQ(run({"calc", sum.x, sum.operation, sum.y}), sum.output);
  EXPECT_EQ(cli_scratch.result, 7u) << "a sum without a result changes nothing";
  EXPECT_EQ(run({"calc"}).substr(0, 16), "   Usage:  calc ");
}

TEST_F(CoreCommandsTest, DumpsMemoryOfTheStack) {
  // All 19 characters are copied without a terminator. The first dump asks for 18, so the Z must
  // not appear, and its second row holds just two bytes.
  memcpy(memory_, "0123456789abcdefXYZ", 19);
  // Row labels show only the low 32 bits of the address, with at least four hex digits.
  const uint32_t shown = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory_));
  char first[16];
  char second[16];
  snprintf(first, sizeof first, " 0x%04X:", shown);
  snprintf(second, sizeof second, " 0x%04X:", shown + 16);
  EXPECT_EQ(run({"mem_dump", number(memory_), "18"}),
            std::string(first) +
                "30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66  0123456789abcdef\n" + second +
                "58 59                                            XY\n");
  // Double words are read as little-endian numbers: the bytes 30 31 32 33 print as 33323130.
  EXPECT_EQ(run({"mem_dump_dw", number(memory_), "8"}),
            std::string(first) + "33323130 37363534 \n");
  // The host variant labels its rows from zero rather than by address. Offset 14 also makes the
  // four bytes run from "ef" into "XY".
  EXPECT_EQ(run({"host_mem_dump", number(memory_ + 14), "4"}),
            " 0x0000:65 66 58 59                                      efXY\n");
  // An address that is not a multiple of four is rounded down: from memory_ + 3 the dump still
  // begins with bytes 0 to 3. Without rounding it would print 36353433.
  EXPECT_EQ(run({"host_mem_dump_dw", number(memory_ + 3), "4"}), " 0x0000:33323130 \n");
}

TEST_F(CoreCommandsTest, RefusesMemoryOfOthers) {
  const std::string usage =
      "   Usage:  mem_dump <addr> <len> [next_ptr_offset]\n"
      "  (use next_ptr_offset to dump an entire linked list)\n";
  // The last four bytes of IoPathVars mark the edge of what may be dumped: a length of 4 ends
  // exactly at the edge and passes, while 5 reaches one byte beyond and is refused.
  const std::string last_record = number(reinterpret_cast<uint8_t*>(&IoPathVars + 1) - 4);
  EXPECT_EQ(run({"mem_dump", "0", "16"}), usage);
  // Address plus length wraps past 2^64 here and in the next check, so a plain comparison of the
  // end address would let both through.
  EXPECT_EQ(run({"mem_dump", "0xffffffffffffffff", "16"}), usage);
  EXPECT_EQ(run({"mem_dump", number(memory_), "0xffffffffffffffff"}), usage);
  EXPECT_EQ(run({"mem_dump", last_record, "5"}), usage);
  EXPECT_NE(run({"mem_dump", last_record, "4"}), usage);
  EXPECT_EQ(run({"host_mem_dump", "1000", "16"}),
            "   Usage:  host_mem_dump <addr64> <len> [grep=word]\n");
}

// Elements lie at offsets 0, 64 and 32, so following the links is not the same as walking upwards
// through memory. The test changes just the last link and checks how the listing ends for null, a
// return to the start, a foreign address and a loop that leaves out the start.
TEST_F(CoreCommandsTest, FollowsListsToTheirEnd) {
  // Stores the pointer eight bytes into the element, which matches the next_ptr_offset of 8 that
  // the dumps below are given.
  const auto link = [&](uint32_t from, const void* to) { memcpy(memory_ + from + 8, &to, 8); };
  const std::string end = "   END OF LIST (maybe)\n";
  // Counts the "(#" markers, not the elements. The marker for memory_ + 64, the second element,
  // has number 2, so two markers fit a list of three. Each call also checks that the listing
  // closes with the end line, even when the links form a loop.
  const auto elements = [&] {
    const std::string output = run({"mem_dump", number(memory_), "4", "8"});
    EXPECT_EQ(output.substr(output.size() - end.size()), end);
    uint32_t count = 0;
    for (size_t at = 0; (at = output.find("(#", at)) != std::string::npos; ++at) ++count;
    return count;
  };
  link(0, memory_ + 64);
  link(64, memory_ + 32);
  EXPECT_EQ(elements(), 2u) << "ends with null";
  // The distance in brackets is the jump from the element at 0 to the one at 64, which is 0x40.
  char second[64];
  snprintf(second, sizeof second, "\n   (#2) NextPtr=0x%016lX (+0x40)\n",
           reinterpret_cast<uintptr_t>(memory_ + 64));
  EXPECT_NE(run({"mem_dump", number(memory_), "4", "8"}).find(second), std::string::npos);
  link(32, memory_);
  EXPECT_EQ(elements(), 2u) << "comes back to its first element";
  link(32, reinterpret_cast<void*>(0x4000));
  EXPECT_EQ(elements(), 2u) << "leads out of the stack's memory";
  // The chain now runs 0, 64, 32, 64, 32 and so on. Only a return to the first element counts as
  // the end, so elements repeat, yet the listing must still finish; the test leaves open after how
  // many.
  link(32, memory_ + 64);
  EXPECT_GT(elements(), 2u) << "never comes back to its first element";
}

TEST_F(CoreCommandsTest, FindsTextInMemory) {
  // The second text fills bytes 92 to 99, the very end of the 100 bytes searched. Both are found
  // although their case differs from the word's, and the labels 0x0005 and 0x005C are the offsets
  // 5 and 92.
  memcpy(memory_ + 5, "Big Disk", 8);
  memcpy(memory_ + 92, "big disk", 8);
  EXPECT_EQ(run({"host_mem_dump", number(memory_), "100", "grep=\"big DISK\""}),
            " 0x0005:42 69 67 20 44 69 73 6B                          Big Disk\n"
            " 0x005C:62 69 67 20 64 69 73 6B                          big disk\n"
            "Search complete\n");
  // With 99 bytes the k at offset 99 is just outside, so only the one at 5 + 7 = 12 = 0x0C is
  // reported.
  EXPECT_EQ(run({"host_mem_dump", number(memory_), "99", "grep=k"}),
            " 0x000C:6B                                               k\nSearch complete\n");
  EXPECT_EQ(run({"host_mem_dump", number(memory_), "2", "grep=disk"}),
            "   Search length must be >= grep string length\n");
  // An empty word, with or without quotes, a lone quote and a word without the grep= prefix all
  // get the usage text.
  for (const char* word : {"grep=", "grep=\"", "grep=\"\"", "disk"}) {
    EXPECT_EQ(run({"host_mem_dump", number(memory_), "100", word}),
              "   Usage:  host_mem_dump <addr64> <len> [grep=word]\n");
  }
}

TEST_F(CoreCommandsTest, ShowsAndSetsGlobals) {
  const auto set = [&](std::vector<std::string> words) {
    std::vector<char*> pointers;
    for (std::string& word : words) pointers.push_back(word.data());
    return printed([&] { cli_set_global(static_cast<uint32_t>(words.size()), pointers.data()); });
  };
  // The width of the variable decides the format: result prints 16 hex digits, max_lreqs_to_submit
  // prints 8.
  EXPECT_EQ(set({"result", "0x10"}),
            "  result                           = 0x0000000000000010 = 16              \n");
  EXPECT_EQ(set({"max_lreqs_to_submit", "5"}),
            "  max_lreqs_to_submit              = 0x00000005 = 5       \n");
  EXPECT_EQ(IoPathVars.max_lreqs_to_submit, 5u);
  // A name has to match in full; "results" is not taken for "result".
  EXPECT_EQ(set({"results", "1"}),
            "  Unrecognized global variable 'results', use 'show globals' for list\n");
  // The name is known, but a field of 16 bytes cannot be set from one number, so an alert appears
  // instead of a value.
  EXPECT_EQ(set({"physical_req_lock", "1"}), "ALERT: Unsupported field length 16\n");
  EXPECT_EQ(set({"result"}),
            "   Usage: set global <variable_name> <#>\n   Use 'show globals' for list\n");

  // The listing comes after the assignments, so it must show 0x10 and 5 from above.
  const std::string shown = printed([] { cli_show_globals(0, nullptr); });
  EXPECT_EQ(shown.substr(0, 28), "  Power-on minutes          ");
  // Each excerpt begins with a line feed, so its first line must match from the left margin.
  // Excerpts of several lines also fix the order of neighbours.
  for (const char* line : {
           "\n  interrupts                = Enabled\n  logical_io_count          = 0\n"
           "  performant_mode                  = 0x00       = 0       \n"
           "  lockup_code                      = 0x00000000 = 0       \n",
           "\n  par-degrad-rd-opt-hits           = 0x00000000 = 0       \n",
           "\n  result                           = 0x0000000000000010 = 16              \n",
           "\n  scratch1                         = 0x0000000000000000 = 0               \n"
           "  driver_disabled                  = 0x00       = 0       \n",
           "\n  max_lreqs_to_submit              = 0x00000005 = 5       \n",
           "\n  queued_for_dispatch:\n    head                             = 0000000000000000\n",
       }) {
    EXPECT_NE(shown.find(line), std::string::npos) << line << "\nis missing in:\n" << shown;
  }
  // IoPathVars outlives the test, so the value goes back to zero for those that run later.
  IoPathVars.max_lreqs_to_submit = 0;
}

TEST_F(CoreCommandsTest, SwitchesTheSoftwareBypass) {
  // The bypass is expected to be on at the start; disabling it first and enabling it second leaves
  // it as it was.
  EXPECT_EQ(run({"swraid", "bypass", "disable"}), "Turning SW Bypass from on to off\n");
  EXPECT_EQ(run({"swraid", "bypass", "enable"}), "Turning SW Bypass from off to on\n");
  EXPECT_EQ(run({"swraid", "bypass"}),
            "   Syntax:  swraid bypass enable\n"
            "   Syntax:  swraid bypass disable\n"
            "   Syntax:  swraid bypass print [clear]\n");
}

}  // namespace
