#include <gmock/gmock.h>

#include <set>
#include <sstream>

#include "tests/system/fixtures/controller_fixture.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class DebugCommandsTest : public ControllerTest {
 protected:
  DebugCommandsTest() { start(); }
  std::string cli(const std::string& line) { return controller->cli(line.c_str()); }
};

TEST_F(DebugCommandsTest, TheCalculatorKeepsItsResult) {
  EXPECT_EQ(cli("CALC  0X10,*,10H"), "16(0x10) * 16(0x10) = 256(0x100)\n");
  EXPECT_THAT(cli("show globals"),
              HasSubstr("\n  result                           = 0x0000000000000100 = 256"));
  EXPECT_THAT(cli("set global max_lreqs_to_submit 7"), HasSubstr("= 0x00000007 = 7"));
  EXPECT_THAT(cli("show globals"), HasSubstr("\n  max_lreqs_to_submit              = 0x00000007"));
}

TEST_F(DebugCommandsTest, AGroupListsEachCommandOnce) {
  for (const char* group : {"show", "set", "test", "log", "lreq", "ris", "drive", "cache", "hal"}) {
    std::istringstream listing(cli(group));
    std::set<std::string> commands;
    for (std::string line; std::getline(listing, line);) {
      EXPECT_TRUE(commands.insert(line.substr(0, line.find(" : "))).second) << line;
    }
    EXPECT_GT(commands.size(), 2u) << group;
  }
}

TEST_F(DebugCommandsTest, MemoryIsDumpedFromAddressesThatAreShown) {
  const std::string globals = cli("show globals");
  const std::string label = "  physical_pool                    = ";
  const size_t at = globals.find(label);
  ASSERT_NE(at, std::string::npos) << globals;
  const std::string address = globals.substr(at + label.size(), 16);
  EXPECT_THAT(cli("mem_dump 0x" + address + " 32 0"),
              AllOf(HasSubstr(" 0x"), HasSubstr("END OF LIST (maybe)\n")));
  const std::string pointers = cli("show pointers");
  for (const char* name : {"palmgr", "cache", "drive_params", "cfg_table", "shared_memory"}) {
    const size_t place = pointers.find(std::string(" ") + name + " = 0x");
    const std::string shown = pointers.substr(pointers.find("0x", place), 18);
    EXPECT_THAT(cli("mem_dump " + shown + " 16"), HasSubstr(" 0x")) << name;
    EXPECT_THAT(cli("host_mem_dump " + shown + " 16"), Not(HasSubstr("Usage"))) << name;
    EXPECT_THAT(cli("log lreq 8 wrap " + shown), Not(HasSubstr("Usage"))) << name;
  }
  cli("log deallocate");
  EXPECT_THAT(cli("mem_dump 0x10 32"), HasSubstr("   Usage:  mem_dump <addr> <len>"))
      << "nothing of the stack's lies there";
}

TEST_F(DebugCommandsTest, LedsAndTheCascadedRebuildCanBeTried) {
  EXPECT_THAT(cli("test led 3 2"),
              HasSubstr("LED=Activity (3), Action=Toggle (2), status=Not present (1)"));
  EXPECT_THAT(cli("test led 4 7"),
              HasSubstr("LED=Undefined (4), Action=Undefined (7), status=Bad Handle (2)"));
  EXPECT_THAT(cli("test led 0"), AllOf(HasSubstr("  2 - Encryption\n"), HasSubstr("gpio_id")));
  EXPECT_THAT(cli("test cascaded_rebuild force_off=1"), HasSubstr("== Forced Off"));
  EXPECT_THAT(cli("test cascaded_rebuild force_on=0"), HasSubstr("== When Idle"));
}

}  // namespace
