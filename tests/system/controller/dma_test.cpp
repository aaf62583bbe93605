// The DMA and XOR engine of a running controller, through its debug commands.
#include <gmock/gmock.h>

#include "tests/system/fixtures/controller_fixture.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

class DmaCommandsTest : public ControllerTest {
 protected:
  DmaCommandsTest() { start(); }
  std::string cli(const std::string& line) { return controller->cli(line); }
};

// What a sequence test says after its settings, when it found nothing.
constexpr const char* passed = " Lockup            =no\nFinished DMA test\n";

TEST_F(DmaCommandsTest, TheEnginePassesItsTests) {
  EXPECT_THAT(controller->log(), AllOf(HasSubstr("XOR Verify: "), HasSubstr("PASSED!\n")));
  EXPECT_THAT(cli("hal xor 1"), AllOf(HasSubstr("Will try to re-init XOR with size=1, use_sse=1\n"),
                                      HasSubstr("XOR Verify: PASSED!\n"), HasSubstr("Status=0\n")));
  for (const char* options : {"", " dma_sendcdb", " dynamic_pat"}) {
    const std::string line = "test dma_xor 50 buffers=4 random_size" + std::string(options);
    EXPECT_THAT(cli(line), EndsWith(passed)) << line;
  }
}

TEST_F(DmaCommandsTest, TheSequenceTestKeepsToItsLimits) {
  EXPECT_THAT(cli("test dma_xor 5 buffers=3 size=5000 cpu_verify"),
              AllOf(HasSubstr(" Buffers           =4\n"),
                    HasSubstr(" Max Size          =1024 (bytes=524288)\n"),
                    HasSubstr(" Pattern Check     =no\n"), HasSubstr(" CPU Verify        =yes\n"),
                    EndsWith(passed)));
  EXPECT_THAT(cli("test dma_xor 1 buffers=99 size=0"),
              AllOf(HasSubstr(" Buffers           =32\n"), HasSubstr("=1 (bytes=512)\n"),
                    EndsWith(passed)));
  EXPECT_THAT(cli("test dma_xor"), HasSubstr("  Usage:  test dma_xor <iterations>\n"));
}

TEST_F(DmaCommandsTest, OnlyMemoryOfTheStackIsMoved) {
  const auto& segments = server.adapter_table().segment;
  const uint64_t read_cache = segments[1].virtual_address;
  const uint64_t processor = segments[2].virtual_address;
  auto* bytes = reinterpret_cast<uint8_t*>(read_cache);
  bytes[5] = 77;
  const auto dma = [&](uint64_t source, uint64_t destination, uint64_t count) {
    return cli("hal dma LOCAL " + std::to_string(source) + ' ' + std::to_string(destination) + ' ' +
               std::to_string(count));
  };
  EXPECT_THAT(dma(read_cache, read_cache + 4096, 100), HasSubstr("HAL_DMA_status=0x0\n"));
  EXPECT_EQ(bytes[4096 + 5], 77);

  const auto refused = HasSubstr("   Usage:  hal dma <LOCAL|TO_HOST|FROM_HOST> <src> <dest>");
  EXPECT_THAT(dma(read_cache, processor, 8), refused);
  EXPECT_THAT(dma(processor, read_cache, 8), refused);
  EXPECT_THAT(dma(read_cache, read_cache + segments[1].size - 8, 9), refused);
  EXPECT_THAT(dma(read_cache, read_cache + 8192, 1ull << 32), refused);
  EXPECT_THAT(dma(0, 0, 0), refused);
  EXPECT_THAT(cli("hal dma sideways 1 2 3"), refused);
}

struct line_case {
  const char* line;
  const char* answer;
};

TEST_F(DmaCommandsTest, TheOtherHardwareCommandsAnswer) {
  const line_case cases[] = {
      {"hal gpio show_handles", "   [25] Encryption LED\n   [12] Backplane_type (ro)\n"},
      {"hal gpio read 11", "   GPIO read: 0\n"},
      {"hal gpio read 12", "   GPIO read: 0\n"},
      {"hal gpio read 10", "   GPIO read error\n"},
      {"hal gpio read 3", "Unknown GPIO request 3\n   GPIO read error\n"},
      {"hal gpio write 9 0", "   OK\n"},
      {"hal gpio write 9 1", "Unexpected battery enable!\n   Invalid device handle!\n"},
      {"hal batt 1", "   Battery state set to 0x1\n"},
      {"hal batt on", "   Battery state set to 0x1\n"},
      {"hal pswc get_status", "Error calling gb_get_flash_status.\n"},
      {"hal pswc erase", "Error calling gb_start_flash_erase. status = 0x1\n"},
      {"hal dma local 1 2 3 4 5", "ENCRYPTION_SUPPORT is disabled\n"},
      {"hal xor", "   Syntax:  hal xor <size> [<0/1 for sse>]\n"},
      {"hal ram rac", "No cache found!\n"},
      {"hal ram", "   Syntax:  hal ram rac [<pattern>]\n"},
      {"hal cpu matrix", "Matrix support not enabled!\n"},
      {"hal cpu", "CPU Stats not enabled!\n   Syntax:  hal cpu matrix\n"},
  };
  for (const line_case& each : cases)
    EXPECT_THAT(cli(each.line), HasSubstr(each.answer)) << each.line;
  EXPECT_EQ(cli("hal reg"), "");
}

}  // namespace
