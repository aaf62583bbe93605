// The debug commands that send commands to the stack as the host does.
#include <gmock/gmock.h>

#include <algorithm>

#include "tests/system/fixtures/unit_fixture.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

class ManagementDebugTest : public ControllerTest {
 protected:
  ManagementDebugTest() {
    start();
    // The background ends the start later, and prints much: that must not get into a command's
    // text.
    EXPECT_TRUE(controller->wait_for_log("Shared Memory Avail"));
  }
  std::string cli(const std::string& line) { return controller->cli(line); }
};

TEST_F(ManagementDebugTest, CommandsAreSentByCodeOrName) {
  EXPECT_EQ(cli("calc 1 + 2"), "1(0x1) + 2(0x2) = 3(0x3)\n");
  EXPECT_EQ(cli("bmic 0xA3"),
            "ALERT: Invalid BMIC command: name=SENSE_TH_STATUS req_type=0x00010000 cmd=0xA3 "
            "opcode=0x26 BMIC Cmd=0xA3\n"
            "   Command=0xA3 opcode=0x26 U00 block=0x0 count=0x0 status=0x10\n"
            "   Command 0xA3 FAILED!\n");
  EXPECT_EQ(cli("bmic no_op"),
            "   Command=0x93 opcode=0x26 U00 block=0x0 count=0x0 status=0x00\n"
            "   Data buffer is NULL\n");
  EXPECT_EQ(cli("ciss test_unit_ready"),
            "   Command=0x90 opcode=0x00 U00 block=0x0 count=0x0 status=0x00\n");
  EXPECT_THAT(cli("ciss 0x28 unit=1 block=2 count=3"),
              HasSubstr("Command=0x20 opcode=0x28 U01 block=0x2 count=0x3 status=0x10\n"));
  for (const std::string unknown : {"nonsense", "0x77", "0x1a3"}) {
    EXPECT_EQ(cli("bmic " + unknown), "   Unknown bmic command " + unknown + "\n");
  }
  EXPECT_EQ(cli("ciss nonsense"), "   Unknown ciss command nonsense\n") << "it isn't opcode 0";
}

TEST_F(ManagementDebugTest, ArgumentsFillTheCommandAndItsData) {
  EXPECT_THAT(cli("bmic flush_cache disable_flag=2"),
              AllOf(HasSubstr("disable_flag                     = 0x02"), HasSubstr("FAILED!")));
  // Either way to give the block value: the handler sees it.
  for (const char* line : {"bmic 0xD0 block=0x200001", "bmic 0xD0 cdb[3]=0x20 cdb[5]=1"}) {
    EXPECT_THAT(cli(line), HasSubstr("block=0x200001 count=0x0 status=0x00")) << line;
  }
  EXPECT_THAT(cli("ciss 0x26 cdb[5]=1 cdb[6]=0xd0"), HasSubstr("Command=0xD0 opcode=0x26"));
  EXPECT_THAT(cli("bmic flush_cache no_such_field=1"), HasSubstr("Field name is not defined"));
}

TEST_F(ManagementDebugTest, TheAdapterItselfCanBeAsked) {
  EXPECT_THAT(cli("bmic pal_pass_thru"), HasSubstr("Command=0x6B"));
  EXPECT_THAT(cli("calc 1 + 2"), HasSubstr("= 3"));
}

TEST_F(ManagementDebugTest, NothingIsSetWhenItsPresentValuesCantBeRead) {
  EXPECT_THAT(cli("bmic set_drive_fw_status pdrive=5"),
              AllOf(HasSubstr("Command 0x27 FAILED!"), Not(HasSubstr("Command=0x37"))));
}

TEST_F(ManagementDebugTest, EveryReplyIsShownFieldByField) {
  const std::string shown = cli("bmic all");
  for (const char* part :
       {"### 'bmic ID_UNIT' ###", "    bios_unit ", "    configured_logical_drive_count ", "D000\n",
        "    cfg_sig ", "    led_control_field ", "    timer_remaining ", "box:0\n",
        "    pcie_ssc_requirement ", "### 'bmic GET_RAID_LAYOUT_MAP' ###"}) {
    EXPECT_THAT(shown, HasSubstr(part));
  }
}

TEST_F(ManagementDebugTest, TheHostsCountOfCommandsStaysRight) {
  cli("bmic 0xD0 block=1");
  EXPECT_THAT(cli("show globals"), HasSubstr("  logical_io_count          = 0\n"));
}

// The background task serves the command line, so it can't pause while it waits for the command.
TEST_F(ManagementDebugTest, APauseDoesntWaitForItself) {
  const host::nanoseconds begin = host::now();
  EXPECT_THAT(cli("bmic bkgnd_disable"), HasSubstr("status=0x00"));
  EXPECT_THAT(cli("bmic flush_cache system_power_action=3"), HasSubstr("status=0x00"));
  EXPECT_THAT(cli("show bkgnd"), HasSubstr("  background_paused_by_host         = 1\n"));
  EXPECT_LT(host::now() - begin, 2s);
  controller->cut_power();  // a stop would wait for hours: asleep, the stack answers no commands
}

TEST_F(UnitTest, ATypedReadOrWriteHarmsNoUnit) {
  start();
  create({.level = host::raid_level::raid5, .members = {0, 1, 2}});
  restart();  // the cache comes with the units of a start
  EXPECT_THAT(controller->cli("ciss 0x26 cdb[6]=0x20 cdb[8]=1"),
              HasSubstr("count=0x1 status=0x00"));
  EXPECT_THAT(controller->cli("ciss 0x8a unit=0 block=0xffffffffffffffff"), HasSubstr("FAILED!"));
  EXPECT_EQ(unit().state(), host::unit_state::ok);
}

// Both of them wait for all commands to end.
TEST_F(UnitTest, ACommandTypedDuringASetConfigWaitsForItsEnd) {
  using namespace host;
  start();
  create({.members = {0, 1}});
  const std::string line = "bmic 0x51\n";
  buffer typed(256);
  std::ranges::copy(line, typed.data());

  sleep_for(2min);  // the background asks the disks first, and must not wait for this one
  server.drive(0).add_rule({.opcodes = ata_reads, .count = 8, .action = rule_action::hold});
  const pending_reply read = controller->begin(unit().read_command(0, buffer(4096)));
  sleep_for(1s);
  ASSERT_EQ(server.drive(0).held(), 1u);
  const pending_reply cli =
      controller->begin(management_command(BMIC_CLI_PASS_THRU, 0, typed, true));
  const pending_reply set_config = controller->begin(
      management_command(BMIC_SET_CONFIG, 1, buffer(configuration_buffer({.members = {2}})), true));
  sleep_for(5s);
  server.drive(0).release();
  for (const pending_reply& reply : {read, cli, set_config}) {
    EXPECT_TRUE(controller->await(reply).good());
  }
  EXPECT_TRUE(controller->wait_for_log("Command=0x51 opcode=0x27"));
}

}  // namespace
