// The "hal i2c" debug commands, and through them the I2C layer of a running controller.
#include <gmock/gmock.h>

#include <algorithm>

#include "host/driver/units.h"
#include "host/hardware/bootstrap_nvram.h"
#include "src/base/management_codes.h"
#include "tests/system/fixtures/controller_fixture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

using bytes = std::vector<uint8_t>;

namespace {

class HalI2cTest : public ControllerTest {
 protected:
  std::string cli(const char* line) { return controller->cli(line); }
};

TEST_F(HalI2cTest, ADeadBusIsAnErrorUntilItRevives) {
  start();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("Init QVD5 SnA device\n"), HasSubstr("Arch:Vox10. Hal=3 Detail:QVD5"),
                    HasSubstr("Sanity check: PASSED (0x0)\n"),
                    HasSubstr("2 total i2c devices were discovered on i2c bus\n")));
  server.logic().lose_events();
  // It takes so long that the heartbeat serves the next line meanwhile.
  cli("hal i2c read 7 0 16");
  EXPECT_TRUE(controller->wait_for_log("   Error! (0x0)\n", std::chrono::minutes(5)));
  server.logic().heal();
  EXPECT_THAT(cli("hal i2c read 7 6 4"), HasSubstr(" 0x0000:03 00 00 00"));
  EXPECT_THAT(controller->log(), HasSubstr("Re-enabling i2c_working feature\n"));
}

TEST_F(HalI2cTest, OnlyTheToolWaitsThatAsksForSettingsOnADeadBus) {
  start();
  server.logic().lose_events();
  for (const uint8_t question : {BMIC_SENSE_CTLR_PARAMS, BMIC_SENSE_LOCAL_NVRAM}) {
    const host::pending_reply asked =
        controller->begin(host::management_command(question, 0, host::buffer(4096)));
    const auto begin = host::now();
    EXPECT_TRUE(
        controller->run(host::management_command(BMIC_ID_CTLR, 0, host::buffer(512))).good());
    EXPECT_LT(host::now() - begin, std::chrono::seconds(1));
    EXPECT_FALSE(controller->await(asked).lost);
    EXPECT_GT(host::now() - begin, std::chrono::seconds(5)) << "the bus isn't dead";
  }
}

TEST_F(HalI2cTest, TheBootstrapNvramIsProtected) {
  std::vector<host::bootstrap_entry> entries = host::standard_bootstrap_entries();
  constexpr uint8_t carrier_values = 10;
  std::ranges::find(entries, carrier_values, &host::bootstrap_entry::id)->data = bytes(33, 0x5C);
  server.bootstrap_nvram().overwrite(0, host::bootstrap_nvram(entries));
  const bytes before = server.bootstrap_nvram().read_back(0, 8192);
  start();
  EXPECT_THAT(cli("hal i2c write 1 300 5"),
              HasSubstr("   Write command to handle 1 is disabled.\n"));
  for (const char* line : {"hal i2c direct_write 1 0xac 0 2 300 5",
                           "hal i2c direct_write 1 0xad 0 2 300 5"})  // its address for reading
    EXPECT_THAT(cli(line), HasSubstr("   Write command to handle 1 is disabled.\n"));
  // The device itself would go on at its start.
  EXPECT_THAT(cli("hal i2c write 1 8192 5"), HasSubstr("   Error! (0x0)\n"));
  EXPECT_THAT(cli("hal i2c direct_write 1 0xac 0 2 8500 5"), HasSubstr("I2C write Failed\n"));
  EXPECT_EQ(server.bootstrap_nvram().read_back(0, 8192), before);

  EXPECT_THAT(cli("hal i2c read 1 264 100"), AllOf(HasSubstr("07 02 F7"), Not(HasSubstr("5C"))));
  for (const char* line :
       {"hal i2c direct_read 1 0xac 0 2 8192 400", "hal i2c direct_read 1 0xad 0 2 0 400",
        "bmic_hex 0x42 count=0xd4 cdb[0]=0x26 cdb[2]=8 cdb[3]=1 cdb[4]=100 cdb[9]=1",
        "bmic 0x46 cdb[0]=0x26 cdb[2]=3 cdb[4]=1 cdb[5]=8 cdb[8]=100"})
    EXPECT_THAT(cli(line), AllOf(HasSubstr("07 02 F7"), Not(HasSubstr("5C"))));
}

struct line_case {
  const char* line;
  const char* answer;
};

TEST_F(HalI2cTest, CommandsCheckTheirArguments) {
  start();
  const line_case cases[] = {
      {"hal i2c read 7 0 0", "Invalid length\n"},
      {"hal i2c read 7 8190 3", "Invalid offset and len combination\n"},
      {"hal i2c read 3 0 1", "Invalid offset and len combination\n"},
      {"hal i2c read 7", "   Usage:  hal i2c read  <handle#> <offset> <#bytes>\n"},
      {"hal i2c write 3 0 1", "   Unable to get handle(3) information\n"},
      {"hal i2c direct_write 1 0xa4 0 2 5000 1 9", "size needs to be between 1 and 8\n"},
      {"hal i2c scan sideways", "   OK\n"},
      {"hal i2c scan bus", "missing arg\n"},
      {"hal i2c mux reset", "hal_i2c_reset_mux: not initialized!\n"},
      {"hal i2c flags set 1", "HAL flags: old=0x0. new=0x1\n"},
      {"hal i2c mpi read", "Platform uses in-line MUX\n"},
  };
  for (const line_case& each : cases)
    EXPECT_THAT(cli(each.line), HasSubstr(each.answer)) << each.line;
}

TEST_F(HalI2cTest, ANumberIsWrittenMostSignificantByteFirst) {
  start();
  EXPECT_THAT(cli("hal i2c direct_write 1 0xa4 0 2 5000 0x010203 3"),
              HasSubstr("I2C write Succeeded\n"));
  EXPECT_EQ(server.local_nvram().read_back(5000, 4), (bytes{1, 2, 3, 0}));
}

struct platform {
  host::logic_device_kind logic_device;
  bool line_interrupts;
  uint32_t start_options;
};

// What a controller that starts with a blank EEPROM and gets a setting leaves in it.
bytes settings_stored_on(const platform& wanted) {
  host::server_options options = simulated_server();
  options.logic_device = wanted.logic_device;
  options.line_interrupts = wanted.line_interrupts;
  options.start_options = wanted.start_options;
  host::Server server(options);
  host::Controller controller(server);
  EXPECT_TRUE(controller.start());
  controller.cli("local_nvram pri_boot_vol_id 00112233445566778899aabbccddeeff");
  EXPECT_THAT(controller.log(), Not(HasSubstr("timed out")));
  return server.local_nvram().read_back(0, 4096);
}

TEST(I2cPlatforms, StoreTheSameSettings) {
  constexpr auto fet = host::logic_device_kind::qvd4_fet;
  constexpr auto mux = host::logic_device_kind::qvd4_mux;
  constexpr auto qvd5 = host::logic_device_kind::qvd5;
  const bytes expected = settings_stored_on({qvd5, false, 0});
  EXPECT_EQ(expected[266 + 15], 0xFF) << "nothing was stored";
  constexpr platform others[] = {{qvd5, true, 0},
                                 {qvd5, false, start_option_crash},
                                 {fet, false, 0},
                                 {mux, true, 0},
                                 {mux, false, start_option_crash}};
  for (const platform& each : others) EXPECT_EQ(settings_stored_on(each), expected);
}

}  // namespace
