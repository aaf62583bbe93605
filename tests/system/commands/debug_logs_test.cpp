// The logs of requests and allocations, as a service engineer uses them.
#include <gmock/gmock.h>

#include <sstream>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

constexpr uint64_t unit_blocks = 8192;

class DebugLogTest : public ConfigTest {
 protected:
  explicit DebugLogTest(const server_options& options = server_with_disks(3, unit_blocks))
      : ConfigTest(options) {}
  std::string cli(const std::string& line) { return controller->cli(line); }
  bytes nvram(uint32_t offset, uint32_t length) {
    return server.local_nvram().read_back(offset, length);
  }
};

// The lines of a listing that begin with a number, each from its second column on.
std::vector<std::string> rows_of(const std::string& listing) {
  std::vector<std::string> rows;
  std::istringstream lines(listing);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    if (unsigned number; words >> number) rows.push_back(line);
  }
  return rows;
}
uint32_t completion_time(const std::string& row) {
  std::istringstream words(row);
  uint32_t number, submit_time, latency;
  words >> number >> submit_time >> latency;
  return submit_time + latency;
}

TEST_F(DebugLogTest, RequestsAreLoggedWithTheirPlaceAndTime) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 2000);
  EXPECT_THAT(cli("log lreq 64"), HasSubstr("Logging next 64 host requests (2560 bytes"));
  EXPECT_TRUE(holds(1000, 8));
  EXPECT_THAT(cli("show lreq block=1000"), HasSubstr(" U00 0x20 0x00000003E8 "));
  EXPECT_EQ(rows_of(cli("show lreq block=5000")).size(), 0u);

  cli("log preq 4 wrap");
  for (const uint64_t block : {1200, 1300, 1400, 1500, 1600, 1700}) write(block, 8);
  const std::vector<std::string> rows = rows_of(cli("show preq"));
  ASSERT_EQ(rows.size(), 4u);
  for (size_t i = 1; i < rows.size(); i++)
    EXPECT_LE(completion_time(rows[i - 1]), completion_time(rows[i]));
  EXPECT_THAT(cli("log stop"), HasSubstr("Preq logging ALREADY stopped"));
  cli("log deallocate");
  EXPECT_THAT(cli("show lreq"), HasSubstr("Logical request logging is not enabled."));
}

TEST_F(DebugLogTest, ASlowRequestStopsTheLogs) {
  start();
  create({.level = raid_level::raid0, .members = {0}, .cached = false});
  write(0, 8);
  cli("log lreq 100 wrap:max_lat=100000");
  EXPECT_TRUE(holds(0, 8));
  server.drive(0).delay(2s);
  EXPECT_TRUE(holds(0, 8));
  server.drive(0).delay(0s);
  // A command on the bypass has no logical request.
  cli("log preq 100 wrap:max_lat=100000");
  server.drive(0).delay(2s);
  EXPECT_TRUE(holds(0, 8));
  EXPECT_TRUE(logged("Logging stopped (max preq latency exceeded)"));
  cli("log deallocate");
}

TEST_F(DebugLogTest, SettingsForTheNextStartAreKeptAndApplied) {
  start();
  cli("log lreq persistent 500 wrap");
  EXPECT_EQ(nvram(1218, 8), bytes({6, 0, 0, 0, 0xF4, 1, 0, 0}));
  restart();
  EXPECT_TRUE(logged("Logging next 500 host requests (20000 bytes LPRAM needed)."));
  EXPECT_THAT(cli("log boot_logging show"),
              HasSubstr("lreq_num_entries                 = 0x000001F4"));
  cli("log lreq persistent stop");
  EXPECT_EQ(nvram(1218, 8), bytes(8));
  cli("log deallocate");
}

TEST_F(DebugLogTest, SizesFromOutsideAreCapped) {
  start();
  EXPECT_THAT(cli("log boot_logging set flags=1 lreq_num_entries=0x06666667"),
              HasSubstr("Logging next 100000 host requests"));
  EXPECT_THAT(cli("log lreq d5"), HasSubstr("Usage:"));
  EXPECT_THAT(cli("log preq 8 wrap:fatal"), HasSubstr("Usage:")) << "only of logical requests";
  EXPECT_THAT(cli("log lreq 8 wrap 0x10"), HasSubstr("Usage:")) << "no memory of the stack";
  cli("log deallocate");
}

TEST_F(DebugLogTest, ALogFullOfLeaksStopsItselfOnce) {
  start();
  create({.members = {0}});  // a scan would fill the log with its buffers
  write(0, 8);
  cli("log boot_logging set flags=0x210000 malloc_num_entries=4");
  std::vector<std::string> blocks;
  for (int i = 0; i < 5; i++) {
    const std::string taken = cli("test alloc lpram 64");
    blocks.push_back(taken.substr(taken.find("0x"), 18));
  }
  const std::string log = controller->log();
  const size_t told = log.find("Log is full of leaked memory");
  ASSERT_NE(told, log.npos);
  EXPECT_EQ(log.find("Log is full of leaked memory", told + 1), log.npos);
  EXPECT_TRUE(holds(0, 8));
  EXPECT_THAT(cli("show malloc unfreed_memory"), HasSubstr(" Alloc  1    " + blocks[0]));
  cli("log deallocate");
  EXPECT_THAT(cli("test free lpram 0x1234"), HasSubstr("hasn't handed that out"));
  for (const std::string& block : blocks) {
    EXPECT_THAT(cli("test free lpram " + block), StartsWith(" OK\n"));
    EXPECT_THAT(cli("test free lpram " + block), HasSubstr("hasn't handed that out"));
  }
}

class WallClockDebugLogTest : public DebugLogTest {
 protected:
  WallClockDebugLogTest()
      : DebugLogTest(server_with_disks(3, unit_blocks, {}, server_on_wall_clock())) {}
};

TEST_F(WallClockDebugLogTest, LogsComeAndGoUnderLoad) {
  start();
  for (const bool cached : {true, false}) {
    create({.level = raid_level::raid1, .members = {0, 1}, .cached = cached});
    RandomLoad load({.blocks = unit_blocks, .longest = 16});
    ASSERT_TRUE(load.fill(*controller));
    for (int i = 0; i < 10; i++) {
      for (const char* line :
           {"log lreq 50 wrap", "log preq 50 wrap", "log malloc log_size=100", "show queues all",
            "show lreq", "show preq", "show malloc", "log stop", "log deallocate"}) {
        ASSERT_TRUE(load.run(*controller, 30));
        cli(line);
      }
    }
    EXPECT_TRUE(load.verify(*controller));
    ASSERT_TRUE(unit().remove().good());
  }
}

}  // namespace
