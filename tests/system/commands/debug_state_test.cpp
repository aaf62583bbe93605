// Displays of the whole state, and debug commands that hold the stack up or pretend something.
#include <gmock/gmock.h>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint64_t unit_blocks = 8192;

class DebugStateTest : public ConfigTest {
 protected:
  DebugStateTest() : ConfigTest(server_with_disks(3, unit_blocks)) {}
  std::string cli(const std::string& line) { return controller->cli(line, 5min); }
};

TEST_F(DebugStateTest, AllDisplaysRunToTheirEndInEveryState) {
  const auto whole =
      AllOf(HasSubstr("### 'show version' ###"), HasSubstr("### 'show queues' ###"),
            HasSubstr("### 'show xrram_pool' ###"), HasSubstr("### 'show all' done ###"));
  start();
  EXPECT_THAT(cli("show all"), AllOf(whole, HasSubstr("RIS is not present")));
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  write(0, 8);
  cli("log lreq 10");
  EXPECT_THAT(cli("show all"), AllOf(whole, HasSubstr("Request logging automatically stopped")));
  EXPECT_THAT(cli("!show all"), whole);
  const std::string pointers = cli("show pointers");
  const std::string image = pointers.substr(pointers.find("0x", pointers.find("global_ris")), 18);
  EXPECT_THAT(cli("mem_dump " + image + " 64"), Not(HasSubstr("Usage")));
  EXPECT_THAT(cli("log lreq 8 wrap " + image), HasSubstr("Usage")) << "it may be released";
  EXPECT_THAT(cli("show most -globals -queues"),
              AllOf(HasSubstr("'show most' done"), Not(HasSubstr("'show globals'")),
                    Not(HasSubstr("'show queues'"))));
  cli("log deallocate");
  expect_lockup();
  cli("test lockup");
  EXPECT_THAT(cli("show all"), whole);
  EXPECT_THAT(cli("hal i2c discover 5"), HasSubstr("   OK\n"));
}

TEST_F(DebugStateTest, ALongCommandHoldsUpNeitherAChangeOfTheUnitsNorAStop) {
  for (const char* line :
       {"test sleep 3600", "test dma_xor 100000000", "test leak_memory shram=1 length=3600",
        "hal i2c discover 1000000", "yc_test reset_bus 5 3600000",
        "bmic 0x42 count=0xd1 cdb[9]=1 test_id=12 sub_test_id=1 iteration=0xffffffff"}) {
    SCOPED_TRACE(line);
    start();
    controller->cli(line, 1s);
    const nanoseconds begin = now();
    create({.members = {0}});
    EXPECT_TRUE(controller->stop());
    EXPECT_LT(now() - begin, 10s);
  }
}

// It runs in the heartbeat, which then watches no time-outs.
TEST_F(DebugStateTest, AForcedLineAsksNoDiskOrBus) {
  start();
  for (const char* line : {"!drive temp_check 0", "!drive show_workload_page 0",
                           "!hal i2c discover", "!hal i2c scan gpo", "!hw board start"}) {
    EXPECT_THAT(cli(line), HasSubstr("disallowed in lock-up & forced contexts")) << line;
  }
  server.logic().lose_events();
  for (const char* line : {"!hal i2c read 1 0 4", "!set big_block_bypass 7", "!hw board info"}) {
    const nanoseconds begin = now();
    cli(line);
    EXPECT_LT(now() - begin, 5s) << line;
  }
  server.logic().heal();
}

TEST_F(DebugStateTest, AHangOfTheWholeStackCostsNoDriveAndNoBlock) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  RandomLoad load({.blocks = unit_blocks, .longest = 16});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 50));
  EXPECT_THAT(
      cli("test hang length=30"),
      AllOf(HasSubstr("Heartbeat stopped; Waiting 30s; Lockup:none"), HasSubstr("Resumed")));
  ASSERT_TRUE(load.run(*controller, 50));
  EXPECT_TRUE(load.verify(*controller));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DebugStateTest, ATestOfAPowerOnMessageForgesItsReplyUntilItIsCleared) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  const auto status = [&] { return ask(BMIC_SENSE_UNIT_STATUS, 1240)[0]; };
  EXPECT_THAT(cli("postmsg test 0x1729"), HasSubstr("require error type value"));
  EXPECT_EQ(status(), 0);
  cli("postmsg test 0x1738");
  EXPECT_EQ(server.local_nvram().read_back(1439, 5), bytes({0, 0x38, 0x17, 0, 0}));
  EXPECT_EQ(status(), 0x0B);
  restart();
  EXPECT_EQ(status(), 0x0B);
  cli("postmsg clear_test");
  EXPECT_EQ(server.local_nvram().read_back(1439, 5), bytes(5));
  EXPECT_EQ(status(), 0);
}

TEST_F(DebugStateTest, ATypingErrorChangesNothing) {
  start();
  create({.level = raid_level::raid0, .members = {0}});
  write(0, 16);
  cli("set drive_cfg_flags 1");
  cli("set rebuild_priority 3");
  cli("set continuous_scan 1");
  for (const char* line :
       {"test fail_drive d2", "test unfail_drive x", "test force_rebuild d0", "test mark_ure d0 8",
        "test mark_ure 0 xyz", "test alloc lpram 0", "!set drive_cfg_flags 0",
        "test report_zones 9", "test start_rpi u0", "set rebuild_priority high",
        "phy enable_map none", "phy enable_index p0 0", "test spin down d0",
        "ctrlr set_connector all hba", "set global diags_options x",
        "ciss 0x2a unit=0 block=10O count=1", "ciss 0x2a cdb[x]=1 unit=0 count=1",
        "bmic 0x63 rebuild_priority=x", "set continuous_scan x"}) {
    const std::string text = cli(line);
    EXPECT_EQ(unit().state(), unit_state::ok) << line << ": " << text;
  }
  EXPECT_THAT(cli("show cfg_flags"), HasSubstr("drive_cfg_flags=0x01"));
  EXPECT_THAT(cli("set continuous_scan"), HasSubstr("Current value is: 1"));
  EXPECT_THAT(cli("show ris_priority"), HasSubstr("rebuild_priority=3"));
  EXPECT_TRUE(holds(0, 16));
  EXPECT_TRUE(unit().write(0, pattern(0, 16)).good());
}

TEST_F(DebugStateTest, WhatATestTakesLeavesEnoughForTheStack) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  for (const char* what : {"lpram 2000000", "shram 200000", "xrram 8000", "lreq 99", "preq 99"}) {
    SCOPED_TRACE(what);
    const std::string type(what, 5);
    std::vector<std::string> taken;
    const std::string nothing = "0x0000000000000000";
    while (true) {
      const std::string text = cli(std::string("test alloc ") + what);
      for (size_t at = 0; (at = text.find("0x", at)) != text.npos; at += nothing.size()) {
        const std::string address = text.substr(at, nothing.size());
        if (address != nothing) taken.push_back(address);
      }
      if (text.find(nothing) != text.npos) break;
    }
    EXPECT_FALSE(taken.empty());
    write(0, unit_blocks);
    EXPECT_THAT(cli("test dma_xor 1 buffers=32 size=1024"), HasSubstr("Finished DMA test"));
    for (const std::string& each : taken) cli("test free " + type + " " + each);
  }
}

// The command comes while the device table is half built.
TEST_F(DebugStateTest, ACommandThatComesDuringARescanRunsAfterIt) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(2).unplug();
  server.drive(2).plug();
  sleep_for(5s);
  server.drive(0).delay(500ms);
  const pending_reply released = controller->begin(release_hot_plug_events());
  sleep_for(100ms);
  cli("test force_rebuild 1");
  EXPECT_TRUE(controller->await(released).good());
  server.drive(0).delay(0s);
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
  EXPECT_EQ(unit().status().failed, 0u);
}

}  // namespace
