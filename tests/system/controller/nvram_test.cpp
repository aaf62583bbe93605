// The controller's settings, and the EEPROM that keeps them.
#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "host/driver/units.h"
#include "host/hardware/bootstrap_nvram.h"
#include "src/base/management_codes.h"
#include "tests/system/fixtures/controller_fixture.h"

using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

using bytes = std::vector<uint8_t>;

namespace {

class NvramTest : public ControllerTest {
 protected:
  bytes stored(uint32_t offset, uint32_t length) {
    return server.local_nvram().read_back(offset, length);
  }
  uint8_t stored_sum(uint32_t first, uint32_t last) {
    const bytes area = stored(first, last - first + 1);
    return std::accumulate(area.begin(), area.end(), uint8_t{0});
  }
  // The next life, with these settings as an earlier one could have left them.
  void restart_with(uint32_t offset, const bytes& settings) {
    controller.reset();
    server.local_nvram().overwrite(offset, settings);
    for (const uint32_t checksum : {255, 4094}) {
      const uint8_t value = stored(checksum, 1)[0] - stored_sum(6, checksum);
      server.local_nvram().overwrite(checksum, bytes{value});
    }
    start();
  }
  void expect_good_checksums() {
    EXPECT_EQ(stored_sum(6, 255), 0);
    EXPECT_EQ(stored_sum(6, 4094), 0);
  }
};

constexpr const char* set_boot_volume =
    "local_nvram pri_boot_vol_id 00112233445566778899aabbccddeeff";
const bytes boot_volume = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
constexpr uint32_t boot_volume_offset = 266;

TEST_F(NvramTest, ABlankEepromGetsTheFactoryDefaults) {
  start();
  EXPECT_THAT(controller->log(), HasSubstr("Updating slot.  Was 0 (ext= 0)\n"));
  EXPECT_THAT(stored(6, 4), ElementsAre(3, 0, 0, 0));
  EXPECT_THAT(stored(12, 4), ElementsAre(0, 2, 0, 0));
  EXPECT_THAT(stored(371, 4), ElementsAre(0x1F, 1, 0, 7));
  EXPECT_THAT(stored(1447, 16), Each(0x0A));
  EXPECT_THAT(stored(1463, 2), ElementsAre(0x10, 0x0E));
  EXPECT_THAT(stored(1488, 4), ElementsAre(0xFF, 0xFF, 0x1F, 0));
  EXPECT_THAT(stored(255, 1), ElementsAre(0xFB));
  expect_good_checksums();
}

TEST_F(NvramTest, OtherFormatsOfTheImage) {
  start();
  controller->cli("local_nvram set_tdp_level 9");
  restart_with(6, {1});
  EXPECT_THAT(stored(6, 1), ElementsAre(3)) << "brought up to date";
  EXPECT_THAT(stored(30, 1), ElementsAre(9));
  restart_with(6, {4});
  EXPECT_THAT(controller->log(), HasSubstr("data format 4.0 is higher than"));
  EXPECT_THAT(stored(6, 1), ElementsAre(4)) << "left to the newer firmware";
  EXPECT_THAT(stored(30, 1), ElementsAre(9));
  restart_with(6, {0});
  EXPECT_THAT(stored(30, 1), ElementsAre(0));
}

struct stored_setting {
  uint32_t offset;
  bytes before, after;
};

TEST_F(NvramTest, AStartCorrectsWhatItCannotUse) {
  start();
  const stored_setting settings[] = {
      {10, {0x81}, {0}},                   // flags for one life
      {12, {0, 0, 0, 0}, {0, 2, 0, 0}},    // missing spares are looked for
      {1463, {0xFF, 0xFF}, {0x10, 0x0E}},  // a surface scan at least every hour
      {1488, {0, 0}, {0xFF, 0xFF}},        // no limit of the queue depth
  };
  for (const stored_setting& each : settings) {
    restart_with(each.offset, each.before);
    EXPECT_EQ(stored(each.offset, each.after.size()), each.after) << each.offset;
    expect_good_checksums();
  }
}

TEST_F(NvramTest, CertificationOfDrivesTakesAllConnectorsToTheHost) {
  start();
  EXPECT_THAT(controller->cli("local_nvram set_nvram_flags hd_cert=1"),
              HasSubstr("Forcing Connector Modes to HBA since hd_cert_mode Flag is set.\n"));
  EXPECT_THAT(stored(1174, 16), Each(1));
}

TEST_F(NvramTest, TheBoardTakesItsPowerSettingsFromTheBootstrapNvram) {
  server.bootstrap_nvram().overwrite(0, host::bootstrap_nvram({{{22, {0, 1, 0, 1, 0}}}}));
  start();
  EXPECT_THAT(controller->cli("hw board power"),
              AllOf(HasSubstr("power_mode_enabled               = 0x01"),
                    HasSubstr("pci_changes_enabled              = 0x00"),
                    HasSubstr("default_survival_mode_enabled    = 0x01")));
}

TEST_F(NvramTest, ASettingSurvivesAPowerCut) {
  start();
  controller->cli(set_boot_volume);
  EXPECT_EQ(stored(boot_volume_offset, 16), boot_volume);
  const uint32_t pages = server.local_nvram().pages_written();
  restart_after_power_cut();
  EXPECT_EQ(server.local_nvram().pages_written(), pages) << "a start changes nothing";
  EXPECT_THAT(controller->cli("local_nvram pri_boot_vol_id"),
              HasSubstr("unique_ID        = 00112233445566778899AABBCCDDEEFF\n"));
}

TEST_F(NvramTest, ATornSaveIsRepeated) {
  start();
  server.local_nvram().refuse_from(2000);
  EXPECT_THAT(controller->cli(set_boot_volume), HasSubstr("ERROR: Local NVRAM not saved"));
  EXPECT_NE(stored_sum(6, 4094), 0) << "the save wasn't torn";
  server.local_nvram().heal();
  controller->cli(set_boot_volume);
  EXPECT_EQ(stored(boot_volume_offset, 16), boot_volume);
  expect_good_checksums();
}

TEST_F(NvramTest, ASettingThatCouldNotBeSavedIsSavedWhenItIsTypedAgain) {
  const struct {
    const char* line;
    uint32_t offset;
    bytes value;
  } settings[] = {
      {"log lreq persistent 600", 1222, {0x58, 0x02}},
      {"postmsg test 0x1703", 1440, {0x03, 0x17}},
      {"set max_drive_queue_depth 7", 1488, {7, 0}},
      {"set surface_scan_period 100", 1463, {100, 0}},
      {"set big_block_bypass 9", 1214, {9}},
      {"set kivo disable persistent", 10, {0x10}},
      {"local_nvram set_nvram_flags value=0x40", 10, {0x40}},
      {"local_nvram set_more_nvram_flags value=0x201", 12, {0x01, 0x02}},
  };
  start();
  for (const auto& each : settings) {
    server.local_nvram().refuse_from(0);
    controller->cli(each.line);
    EXPECT_NE(stored(each.offset, each.value.size()), each.value) << each.line;
    server.local_nvram().heal();
    controller->cli(each.line);
    EXPECT_EQ(stored(each.offset, each.value.size()), each.value) << each.line;
  }
}

TEST_F(NvramTest, NoPowerCutInASaveOrInItsRepairLosesASetting) {
  std::minstd_rand random(simulated().seed);
  start();
  controller->cli(set_boot_volume);
  int torn = 0;
  for (int round = 1; round <= 12; round++) {
    const uint32_t pages = server.local_nvram().pages_written() + 1 + random() % 256;
    const auto cut_at = [&](uint32_t page) {
      server.kernel().spawn("power", [this, page] {
        const auto end = host::now() + std::chrono::seconds(20);
        while (server.local_nvram().pages_written() < page && host::now() < end) {
          host::sleep_for(std::chrono::microseconds(100));
        }
        server.kernel().cut_power();
      });
    };
    cut_at(pages);
    controller->cli(
        "local_nvram sec_boot_vol_id " + std::string(30, '0') + std::to_string(10 + round),
        std::chrono::seconds(2));
    server.kernel().join_spawned();
    torn += stored_sum(6, 4094) != 0 || stored_sum(4096 + 6, 4096 + 4094) != 0;

    load();
    cut_at(pages + 1 + random() % 128);
    controller->start();
    server.kernel().join_spawned();

    start();
    ASSERT_EQ(stored(boot_volume_offset, 16), boot_volume) << round;
    EXPECT_EQ(stored(6, 4090), stored(4096 + 6, 4090)) << "the start left the copies different";
  }
  EXPECT_GT(torn, 6);
}

TEST_F(NvramTest, AStartThatMisreadsOrCannotReadTheSettingsLeavesThemAlone) {
  start();
  controller->cli(set_boot_volume);
  const uint32_t before = server.local_nvram().bytes_read();
  restart();
  const uint32_t read_in_a_start = server.local_nvram().bytes_read() - before;
  for (uint32_t byte = 7 + simulated().seed % 1500; byte <= read_in_a_start; byte += 1500) {
    server.local_nvram().misread_byte(byte);
    restart();
    ASSERT_THAT(controller->cli("local_nvram pri_boot_vol_id"), HasSubstr("00112233")) << byte;
  }

  server.local_nvram().refuse_reads();
  restart();
  server.local_nvram().heal();
  EXPECT_THAT(controller->cli("local_nvram set_tdp_level 9"), HasSubstr("Local NVRAM not saved"));
  restart();
  EXPECT_THAT(controller->cli("local_nvram pri_boot_vol_id"), HasSubstr("00112233"));
}

TEST_F(NvramTest, SettingsThatTheStartCouldNotReadAreTakenIntoUseLater) {
  start();
  controller->cli(set_boot_volume);
  server.local_nvram().refuse_reads();
  restart();
  EXPECT_THAT(controller->cli("local_nvram pri_boot_vol_id"), Not(HasSubstr("00112233")));
  server.local_nvram().heal();
  host::sleep_for(std::chrono::minutes(11));
  EXPECT_THAT(controller->cli("local_nvram pri_boot_vol_id"), HasSubstr("00112233"));
  controller->cli("local_nvram sec_boot_vol_id 00112233445566778899aabbccddeeff");
  EXPECT_EQ(stored(boot_volume_offset, 16), boot_volume);
  EXPECT_EQ(stored(boot_volume_offset + 16, 16), boot_volume);
}

TEST_F(NvramTest, AToolThatAsksForTheSettingsGetsTheStoredOnesOnceTheyCanBeRead) {
  start();
  controller->cli(set_boot_volume);
  server.local_nvram().refuse_reads();
  restart();
  server.local_nvram().heal();
  constexpr size_t boot_unit = 156;
  host::buffer settings(334);
  ASSERT_TRUE(controller->read_management(BMIC_SENSE_CTLR_PARAMS, settings).good());
  EXPECT_EQ(bytes(settings.data() + boot_unit, settings.data() + boot_unit + 16), boot_volume);
  ASSERT_TRUE(
      controller->run(host::management_command(BMIC_SET_CTLR_PARAMS, 0, settings, true)).good());
  EXPECT_EQ(stored(boot_volume_offset, 16), boot_volume);
}

TEST_F(NvramTest, WhatDidNotChangeIsNotWritten) {
  start();
  controller->cli(set_boot_volume);
  const uint32_t pages = server.local_nvram().pages_written();
  controller->cli(set_boot_volume);
  EXPECT_EQ(server.local_nvram().pages_written(), pages);
}

}  // namespace
