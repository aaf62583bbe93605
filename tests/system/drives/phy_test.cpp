// The quality of the links to SATA disks, and the debug commands of the group "phy".
#include <gmock/gmock.h>

#include "host/hardware/bootstrap_nvram.h"
#include "tests/system/fixtures/phy_events.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Transfer error counts are set on two simulated disks, and the tests check when the command line
// or the background reports them and what the other "phy" commands print. The controller isn't
// started by the constructor, because some tests must first prepare a disk's health or the
// bootstrap NVRAM. Reports depend on the rise since an earlier count, so the order of the checks
// within a test matters.
class PhyTest : public UnitTest {
 protected:
  PhyTest() : UnitTest(server_with_disks(2)) {}

  std::string check_with_crc_errors(uint32_t count) {
    server.drive(0).set_health({.transfer_errors = count});
    return controller->cli("phy check_errors");
  }

  // Puts the table into the bootstrap NVRAM as an entry of type 11 and starts a new controller on
  // it. The old controller goes first, so the function can be called repeatedly within a test.
  std::string setting_table_of(std::vector<uint8_t> table) {
    controller.reset();
    std::vector<bootstrap_entry> entries = standard_bootstrap_entries();
    entries.push_back({11, std::move(table)});
    server.bootstrap_nvram().overwrite(0, bootstrap_nvram(entries));
    start();
    return controller->cli("phy setting_table");
  }
};

const auto no_report = Not(HasSubstr("num_interface_crc_errors"));

TEST_F(PhyTest, RisingCrcErrorsAreReportedEverMoreRarely) {
  start();
  EXPECT_THAT(check_with_crc_errors(50), no_report);
  EXPECT_THAT(check_with_crc_errors(51),
              HasSubstr("drive = 0 num_interface_crc_errors = 51 delta = 51 \n"));
  // A silent check leaves the base alone: 151 - 51 = 100 is not reported, and 152 - 51 = 101 is.
  // The fall to 3 does move the base, so the last report has 204 - 3 = 201.
  EXPECT_THAT(check_with_crc_errors(151), no_report);
  EXPECT_THAT(check_with_crc_errors(152), HasSubstr("= 152 delta = 101 \n"));
  EXPECT_THAT(check_with_crc_errors(3), no_report) << "a count that fell is no error";
  EXPECT_THAT(check_with_crc_errors(204), HasSubstr("= 204 delta = 201 \n"));
  EXPECT_EQ(phy_error_events(*controller).size(), 3u);
  EXPECT_THAT(controller->cli("phy show_info"), HasSubstr("SAS device phy errors: D000 p0, \n"));
}

TEST_F(PhyTest, TheBackgroundReportsOnlyErrorsSinceTheStart) {
  // Set before the start, these 9000 errors are the base for drive 0. ElementsAre below allows one
  // event only, the one for drive 1 in bay 2.
  server.drive(0).set_health({.transfer_errors = 9000});
  start();
  server.drive(1).set_health({.transfer_errors = 60});
  ASSERT_TRUE(controller->wait_for_log("drive = 1 num_interface_crc_errors = 60", 12min));
  EXPECT_THAT(phy_error_events(*controller),
              ElementsAre("Phy Err Thresh Exceeded, DeviceType=1 Port=1I Box=0 Bay=2"));
}

TEST_F(PhyTest, TheCommandsShowTheLinksAndChangeNone) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_THAT(controller->log(), HasSubstr("SAS phy bandwidth (MB/s) = 996\n"));
  const std::pair<const char*, const char*> answers[] = {
      {"show_bandwidth", "Useful SAS Phy bandwidth = 996MB/s\nMax SAS Phy bandwidth = 1200MB/s\n"},
      {"throttled", "Phy rates are not throttled\n"},
      {"show_info", " Link Rates    : AA000000000000000000000000\n"},
      {"show_info logical", "Logical  Phy:    0123"},
      {"analog_index", "Conn,Name,Index\n  00,  1I,0x00 internal\n"},
      {"lengths_table", "show_phy_settings_id_lengths_table: invalid inputs\n"},
      {"setting_table", "Table not found\n"},
      {"enable_index 0 1", "enable SAS phy  0.  It is already on!\nPhy map is not saved for"},
      {"enable_index 0 0", "Enable Map:0x0\n"},
      {"enable_index 99 1", "Phy number is invalid!"},
      {"test_error 29 0", "Invalid expander and/or phy\n"},
      {"test_error 0 0", "invalid expander index"},
  };
  for (const auto& [command, answer] : answers) {
    EXPECT_THAT(controller->cli(std::string("phy ") + command), HasSubstr(answer));
  }
  // After the commands, among them those that switch a phy on and off, the mirror must still take
  // a write and stay ok.
  write(0, 8);
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(PhyTest, TheSettingTableIsShownAsFarAsItIsSound) {
  std::vector<uint8_t> table = {3, 22, 0, 0, 0};  // the version; three records with SATA's
  // Three records of 28 bytes bring the table to 5 + 84 = 89 bytes. The last byte is 0x77, so that
  // the end of the third record can be recognised in the output.
  table.resize(table.size() + 3 * 28, 0x11);
  table.back() = 0x77;
  table.insert(table.end(), {5, 1, 0, 0});  // one without
  table.resize(table.size() + 16, 0x22);

  // A further header with zero sizes: the records before it are still shown, then the output ends
  // with an error.
  table.insert(table.end(), {0, 0, 0, 0});
  const std::string shown = setting_table_of(table);
  // [^\n]* keeps the marker bytes 77 and 22 on the line of their field.
  EXPECT_THAT(shown, ContainsRegex("format_version = 0x3\n.*For Phy 0:.*For Phy 2:.*"
                                   "sata_impedance_1_5G[^\n]*77.*For All Phys:.*"
                                   "sas_amplitue_12G[^\n]*22.*Invalid table size\n"));
  EXPECT_THAT(shown.substr(shown.find("All Phys")), Not(HasSubstr("sata_")));

  // Changes the first byte of that last header from 0 to 2. It now announces 8 bytes where only 4
  // are left.
  table[table.size() - 4] = 2;
  EXPECT_THAT(setting_table_of(table), HasSubstr("table_size=4, sub_table_size=8\n"));
}

}  // namespace
