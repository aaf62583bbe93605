// The settings that configuration tools change, and what the host tells about itself.
#include <gmock/gmock.h>

#include <sstream>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/random_load.h"

using namespace host;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr size_t params_length = 334;
constexpr size_t rebuild_priority_at = 14, drive_flags_at = 125, bypass_limit_at = 224,
                 month_at = 236;
constexpr uint64_t unit_blocks = 8192;

class ControllerParametersTest : public ConfigTest {
 protected:
  ControllerParametersTest() : ConfigTest(server_with_disks(3, 65536)) {
    start();
    create({.level = raid_level::raid5, .members = {0, 1, 2}});
    // The background ends the start some seconds later; it logs, and may save the image.
    sleep_for(std::chrono::seconds(10));
  }
  bytes params() { return ask(BMIC_SENSE_CTLR_PARAMS, params_length); }
  // Sends back what was sensed, up to there, with a byte changed.
  void change(size_t offset, uint8_t value, size_t length = params_length) {
    bytes data = params();
    data[offset] = value;
    data.resize(length);
    const reply answer = send(BMIC_SET_CTLR_PARAMS, data);
    EXPECT_TRUE(answer.good()) << answer.text();
  }
  // Without the counter of saves.
  bytes stored_settings() {
    const StoredCopy copy(server.drive(0));
    EXPECT_TRUE(copy.intact());
    return part_of(copy.bytes, 4096, 4096);
  }
};

TEST_F(ControllerParametersTest, OneSettingChangesAloneAndSurvivesAPowerCut) {
  const bytes before = params();
  bytes expected = stored_settings();
  expected[126] = 5;
  change(rebuild_priority_at, 5, 15);
  EXPECT_EQ(stored_settings(), expected);
  restart_after_power_cut();
  bytes after = params();
  EXPECT_EQ(after[rebuild_priority_at], 5);
  after[rebuild_priority_at] = before[rebuild_priority_at];
  EXPECT_EQ(part_of(after, 0, 228), part_of(before, 0, 228)) << "up to the clock";

  EXPECT_THAT(controller->cli("bmic 0x63 rebuild_priority=2"), Not(HasSubstr("FAILED")));
  EXPECT_EQ(params()[rebuild_priority_at], 2);
}

TEST_F(ConfigTest, SettingsMadeBeforeTheFirstUnitAreKept) {
  start();
  bytes settings = ask(BMIC_SENSE_CTLR_PARAMS, params_length);
  settings[rebuild_priority_at] = 5;
  settings[drive_flags_at] |= 0x20;
  ASSERT_TRUE(send(BMIC_SET_CTLR_PARAMS, settings).good());
  create({.members = {0, 1}});
  restart();
  const bytes kept = ask(BMIC_SENSE_CTLR_PARAMS, params_length);
  EXPECT_EQ(kept[rebuild_priority_at], 5);
  EXPECT_EQ(kept[drive_flags_at], settings[drive_flags_at]);
  EXPECT_EQ(kept[drive_flags_at] & 0x0C, 0x0C) << "rebuilds would skip unused zones";
}

TEST_F(ControllerParametersTest, UnchangedSettingsAreNotSavedAgain) {
  const uint32_t saves = StoredCopy(server.drive(0)).update_count();
  change(0, params()[0]);
  EXPECT_EQ(StoredCopy(server.drive(0)).update_count(), saves);
}

TEST_F(ControllerParametersTest, ImpossibleValuesAreLeftOut) {
  const bytes before = params();
  change(month_at, 200);
  EXPECT_EQ(params()[month_at], before[month_at]);
  change(drive_flags_at, 2);
  EXPECT_EQ(params()[drive_flags_at], 2) << "without a meaning, but possible";
  for (const auto& [asked, kept] : std::map<uint8_t, uint8_t>{{1, 1}, {66, 65}, {0, 65}}) {
    change(bypass_limit_at, asked);
    EXPECT_EQ(params()[bypass_limit_at], kept);
  }
}

TEST_F(ControllerParametersTest, ANewSanitizePolicyTakesEffectAtTheNextStart) {
  constexpr size_t sanitize_policy_at = 279;
  change(sanitize_policy_at, 0x50);
  EXPECT_EQ(params()[sanitize_policy_at], 0x50);
  restart();
  EXPECT_EQ(params()[sanitize_policy_at], 0x55);
}

TEST_F(ControllerParametersTest, MembersCachesFollowTheSettingUnderLoad) {
  RandomLoad load({.blocks = unit_blocks});
  ASSERT_TRUE(load.fill(*controller));
  const auto cache_is_on = [&](uint8_t drive) {
    buffer data(2560);
    EXPECT_TRUE(controller->read_management(BMIC_ID_PHYS_DRIVE, data, {drive}).good());
    return (data.data()[106] & 0x40) != 0;
  };
  for (const uint8_t on : {1, 0}) {
    ASSERT_TRUE(load.run(*controller, 200));
    change(drive_flags_at, on);
    for (const uint8_t drive : {0, 1, 2}) EXPECT_EQ(cache_is_on(drive), on == 1);
  }
  ASSERT_TRUE(load.run(*controller, 200));
  ASSERT_TRUE(load.drain(*controller));
  restart_after_power_cut();
  EXPECT_TRUE(load.verify(*controller));
}

TEST_F(ControllerParametersTest, OnlyDisksThatPredictTheirFailureAreFailedOnRequest) {
  constexpr uint8_t fail_ailing_disks = 0x40;
  change(drive_flags_at, fail_ailing_disks);
  EXPECT_EQ(unit().state(), unit_state::ok);
  server.drive(1).set_health({.failing = true});
  sleep_for(std::chrono::minutes(3));
  change(drive_flags_at, fail_ailing_disks);
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), 55u);
}

TEST_F(ControllerParametersTest, SettingsThatTheNvramDoesntKeepAreNoSuccess) {
  constexpr size_t bootable_drives_at = 223;
  bytes data = params();
  data[bootable_drives_at] = 1;
  data[rebuild_priority_at] = 5;
  server.local_nvram().refuse_from(0);
  const reply answer = send(BMIC_SET_CTLR_PARAMS, data);
  EXPECT_EQ(answer.sense_key(), 3);
  EXPECT_EQ(answer.asc(), 0x11);
  EXPECT_EQ(StoredCopy(server.drive(0)).get(4096 + 126), 5u) << "the other settings are made";
  const bytes overridden_queue_depth = {0, 0, 0, 4};
  EXPECT_EQ(send(BMIC_SET_DIAGS_OPTIONS, overridden_queue_depth).asc(), 0x11);

  server.local_nvram().heal();
  EXPECT_TRUE(send(BMIC_SET_CTLR_PARAMS, data).good());
  restart_after_power_cut();
  EXPECT_EQ(params()[bootable_drives_at], 1);

  constexpr size_t queue_mode_at = 206;  // in the EEPROM of the platform's makers
  data = params();
  data[queue_mode_at] = 1;
  server.bootstrap_nvram().refuse_from(0);
  EXPECT_EQ(send(BMIC_SET_CTLR_PARAMS, data).asc(), 0x11);
  server.bootstrap_nvram().heal();
  server.bootstrap_nvram().refuse_reads();
  EXPECT_EQ(send(BMIC_SET_CTLR_PARAMS, data).asc(), 0x11) << "it may hold another mode";
  change(rebuild_priority_at, 2);
}

TEST_F(ControllerParametersTest, ACommandSucceedsWhenItsOwnSettingIsSaved) {
  const auto boot_logs = [](const bytes& settings) {
    return command{.cdb = {0x27, 0, 0, 0, 0, 25, BMIC_FIRMWARE_DEBUG, 0, 0, 0},
                   .data = buffer(settings)};
  };
  const auto diagnostic_options = [](const bytes& options) {
    return management_command(BMIC_SET_DIAGS_OPTIONS, 0, buffer(options), true);
  };
  const auto scan_period = [](uint16_t seconds) {
    return management_command(BMIC_SET_SURFACE_ANALYSIS_CONFIG, 0,
                              buffer(with(bytes(512), {{4, 2, seconds}})), true);
  };
  const struct {
    const char* name;
    command change, factory_setting;
  } settings[] = {
      {"logs from the next start on", boot_logs(with(bytes(28), {{3, 1, 4}, {7, 1, 100}})),
       boot_logs(bytes(28))},
      {"queue depth override", diagnostic_options({0, 0, 0, 4}),
       diagnostic_options({0x10, 0, 0, 0})},
      {"surface scans", scan_period(100), scan_period(3600)},
  };
  for (const auto& each : settings) {
    EXPECT_TRUE(controller->run(each.change).good()) << each.name;
    server.local_nvram().refuse_from(0);
    EXPECT_FALSE(controller->run(each.factory_setting).good()) << each.name;
    EXPECT_FALSE(controller->run(each.factory_setting).good()) << each.name << ", once more";
    server.local_nvram().heal();
    EXPECT_TRUE(controller->run(each.factory_setting).good()) << each.name;
  }
  server.local_nvram().refuse_reads();
  restart();
  for (const auto& each : settings) {
    EXPECT_TRUE(controller->run(each.factory_setting).good()) << each.name << " need no EEPROM";
  }
}

TEST_F(ControllerParametersTest, AForcedInitialisationIsSaved) {
  const size_t status_at = unit_at(0) + surface_in_unit + 37;
  ASSERT_EQ(StoredCopy(server.drive(0)).get(status_at) & 1, 0u) << "nothing was written yet";
  change(11, 1);
  EXPECT_TRUE(logged("U00 Surface analysis SCAN_COMPLETE bit has been FORCED\n"));
  EXPECT_EQ(StoredCopy(server.drive(0)).get(status_at) & 1, 1u);
}

// Host threads read some settings without a lock; the thread sanitizer sees it here.
class WallClockSettingsTest : public ConfigTest {
 protected:
  WallClockSettingsTest() : ConfigTest(server_with_disks(3, 65536, {}, server_on_wall_clock())) {}
};

TEST_F(WallClockSettingsTest, SettingsChangeUnderLoad) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  RandomLoad load({.blocks = unit_blocks});
  ASSERT_TRUE(load.fill(*controller));
  for (uint8_t round = 0; round < 4; round++) {
    ASSERT_TRUE(load.run(*controller, 50));
    bytes data = ask(BMIC_SENSE_CTLR_PARAMS, params_length);
    // Lists are checked, there is no elevator, and the disks' caches are on; or none of it.
    data[1] = data[10] = data[drive_flags_at] = round % 2;
    data[8] = uint8_t(50 - round);  // the elevator's passes
    data[204] = round;              // and its latency
    ASSERT_TRUE(send(BMIC_SET_CTLR_PARAMS, data).good());
  }
  EXPECT_TRUE(load.verify(*controller));
}

// What the host tells at each boot.

constexpr size_t wellness_length = 16384;
constexpr uint32_t wellness_sector = 0x6320;

struct fact {
  std::string tag;
  bytes value;
  std::optional<uint16_t> claimed_length = {};
};
bytes text(std::string_view characters) { return {characters.begin(), characters.end()}; }

bytes wellness(const std::vector<fact>& facts, std::string_view messages = "") {
  bytes data = text("<HW>");
  for (const fact& each : facts) {
    const auto length = each.claimed_length.value_or(static_cast<uint16_t>(each.value.size()));
    data.insert(data.end(), each.tag.begin(), each.tag.end());
    data.insert(data.end(), {uint8_t(length), uint8_t(length >> 8)});
    data.insert(data.end(), each.value.begin(), each.value.end());
  }
  data.resize(wellness_length);
  std::ranges::copy(messages, data.begin() + 12800);
  return data;
}

TEST_F(ControllerParametersTest, FactsAboutTheHostAreKept) {
  const bytes data = wellness({{"PS", {5, 0}}, {"DV", text("1.0")}, {"SN", text("SERVER1")}},
                              "POST said\r\nhello");
  ASSERT_TRUE(send(BMIC_WRITE_WELLNESS, data).good());
  EXPECT_EQ(ask(BMIC_ID_CTLR, 471)[189], 5);
  const bytes subsystem = ask(BMIC_SENSE_SUBSYS, 1744);
  EXPECT_EQ(part_of(subsystem, 1712, 4), text(std::string_view("1.0", 4)));
  EXPECT_EQ(part_of(subsystem, 4, 8), text(std::string_view("SERVER1", 8)));
  EXPECT_TRUE(logged("POST said\nhello"));
  for (const unsigned drive : {0, 1, 2}) {
    const disk& member = server.drive(drive);
    EXPECT_EQ(member.dump(host::block{block_of(member) - 2048 + wellness_sector}, 32), data)
        << drive;
  }
}

TEST_F(ControllerParametersTest, AFactEndsWithItsListAndItsField) {
  // The local NVRAM but for the server's serial number.
  const auto other_settings = [&] {
    std::istringstream lines(controller->cli("local_nvram show_all"));
    std::string result;
    for (std::string line; std::getline(lines, line);) {
      if (!line.starts_with("  host_serial_number")) result += line + '\n';
    }
    return result;
  };
  ASSERT_TRUE(send(BMIC_WRITE_WELLNESS, wellness({{"PS", {5, 0}}})).good());
  const std::string before = other_settings();
  ASSERT_TRUE(send(BMIC_WRITE_WELLNESS, wellness({{"SN", bytes(500, 'S'), 0xFFFF}})).good());
  EXPECT_EQ(other_settings(), before);
  EXPECT_EQ(part_of(ask(BMIC_SENSE_SUBSYS, 1744), 3, 18),
            text(std::string("\0SSSSSSSSSSSSSSSS\0", 18)));
  // Values that are too short for their field.
  ASSERT_TRUE(
      send(BMIC_WRITE_WELLNESS, wellness({{"PS", {9}}, {"BD", {1, 2}}, {"SO", {1}}, {"TD", {1}}}))
          .good());
  EXPECT_EQ(other_settings(), before);
}

TEST_F(ControllerParametersTest, TheHostsNextBootClearsTheRecordOfALockup) {
  const auto last_lockup = [&] { return number_in(ask(BMIC_ID_CTLR, 471), 224, 4); };
  EXPECT_EQ(last_lockup(), 0u);
  expect_lockup();
  controller->cli("test lockup start 0x1e20");
  restart_after_power_cut();
  EXPECT_EQ(last_lockup(), 0x1E20u);
  ASSERT_TRUE(send(BMIC_WRITE_WELLNESS, wellness({})).good());
  EXPECT_TRUE(logged("Clearing last lockup  code=0x01E20=LOCKUP_FAULT_INJECTION\n"));
  EXPECT_EQ(last_lockup(), 0x1E20u) << "it is known until the next start";
  restart();
  EXPECT_EQ(last_lockup(), 0u);
}

TEST_F(ControllerParametersTest, ABlockMayBringNothingButFacts) {
  const bytes data = wellness({{"PS", {6, 0}}, {"DW", {}}}, "POST said nothing");
  ASSERT_TRUE(send(BMIC_WRITE_WELLNESS, data).good());
  EXPECT_EQ(ask(BMIC_ID_CTLR, 471)[189], 6);
  EXPECT_FALSE(logged("POST said nothing"));
  const disk& member = server.drive(0);
  EXPECT_EQ(member.dump(block{block_of(member) - 2048 + wellness_sector}, 32),
            bytes(wellness_length));
}

}  // namespace
