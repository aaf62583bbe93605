// What the background does by the clock: the rest of the start, polls, monitoring, the seek test.
#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "tests/support/occurrences.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Gt;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Lt;
using testing::Not;
using testing::SizeIs;

namespace {

using bytes = std::vector<uint8_t>;

constexpr uint8_t SET_MP_DELAY = 0x62;
constexpr uint64_t area = 16384, disk_blocks = area + reserved_blocks;

using PollingTest = UnitTest;

TEST_F(PollingTest, TheHostsPlatformIsTakenInOnce) {
  start();
  sleep_for(5s);
  const std::string log = controller->log();
  EXPECT_THAT(log, HasSubstr("  Vendor: Maker.  BiosVersion: 1.00.\n"));
  EXPECT_THAT(log, HasSubstr("  BiosReleaseDate: 2026-01-01.\n"));
  EXPECT_THAT(log, HasSubstr("  Version: 1.  SN: SIM0001.\n"));
  EXPECT_EQ(occurrences(log, "initialize_sas_enclosures from bkgnd"), 1u);
  EXPECT_EQ(occurrences(log, "init_cache_controller() w/ rac = 1"), 1u);
}

uint32_t records_are_ready;

TEST_F(PollingTest, AFailedDriveIsReportedThoughTheHostHasNoRecordsOfItsPlatform) {
  records_are_ready = 0;
  load();
  controller->call([](const ts_interface& entries) {
    const auto hold_records_back = [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
      static_cast<host_services*>(table)->HOST_platform_info_ready = [] {
        return records_are_ready;
      };
      return 0;
    };
    entries.fill_host_service_table(hold_records_back, 0, 0, 0);
  });
  ASSERT_TRUE(controller->start());
  create({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(1).add_rule({.opcodes = ata_writes, .times = always});
  write(0, 64);
  wait_for(unit_state::degraded);
  const auto reported_failures = [this] {
    return occurrences(controller->cli("show events"), "Physical drive failure");
  };
  sleep_for(70s);
  EXPECT_EQ(reported_failures(), 1u);

  // The records may still come.
  records_are_ready = 1;
  sleep_for(5s);
  EXPECT_THAT(controller->log(), HasSubstr("  Vendor: Maker.  BiosVersion: 1.00.\n"));
  EXPECT_EQ(reported_failures(), 1u);
}

TEST_F(PollingTest, ADriveThatGetsHotIsNoticedWithinMinutes) {
  start();
  controller->new_log();
  server.drive(2).set_health({.temperature = 75});
  sleep_for(125s);
  EXPECT_THAT(controller->new_log(), AllOf(HasSubstr("D002"), HasSubstr("75")));
}

TEST_F(PollingTest, ADriveThatIsPulledWhileItIsAskedHoldsNothingUp) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  sleep_for(10s);
  for (const unsigned drive : {0, 2}) {
    server.drive(drive).add_rule({.action = rule_action::hold});
    for (unsigned second = 0; second < 300 && !server.drive(drive).held(); second++) sleep_for(1s);
    ASSERT_EQ(server.drive(drive).held(), 1u);
    server.drive(drive).unplug();
    EXPECT_THAT(controller->cli("show bkgnd"), HasSubstr("Background info"));
  }
  wait_for(unit_state::degraded);
}

TEST_F(PollingTest, NoPollEndsALongCommandOfTheHost) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  sleep_for(10s);
  server.drive(2).add_rule({.opcodes = {ata_read_verify}, .action = rule_action::hold});
  const pending_reply verify =
      controller->begin({.lun = drive_lun(2), .cdb = {0x2F, 0, 0, 0, 0, 9, 0, 0, 1, 0}});
  sleep_for(1s);
  controller->new_log();
  // Temperatures, links and wear all have their turn, and so has a monitoring pass.
  ASSERT_TRUE(controller->write_management(SET_MP_DELAY, {2, 0}).good());  // minutes
  sleep_for(32min);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("Timeout")));
  EXPECT_EQ(server.drive(2).held(), 1u);
  server.drive(2).release();
  EXPECT_TRUE(controller->await(verify).good());
}

TEST_F(PollingTest, AMonitoringPassWritesTheLogsOfTheConfiguredDrives) {
  constexpr block log_block{area + 0x6200};
  start();
  create({.level = raid_level::raid0, .members = {0, 1}});
  server.drive(0).make_unreadable(block{64});
  sleep_for(1min);
  const bytes before = server.drive(0).dump(log_block, 8);
  EXPECT_FALSE(holds(64, 1));
  sleep_for(2min);
  EXPECT_TRUE(server.drive(0).dump(log_block, 8) == before) << "the next pass isn't due";
  ASSERT_TRUE(controller->write_management(SET_MP_DELAY, {2, 0}).good());  // minutes
  sleep_for(10s);
  EXPECT_FALSE(server.drive(0).dump(log_block, 8) == before);
  EXPECT_THAT(server.drive(2).dump(log_block, 8), Each(0));
}

TEST_F(PollingTest, TheSeekTestMovesEachDriveByItsPatternUntilTheBlinkingEnds) {
  constexpr uint8_t BLINK_DRIVE_LEDS = 0x16;
  start();
  create({.members = {3}});  // without a configuration the background only keeps house
  for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(100ms);
  bytes blink(276);
  blink[0] = 20;  // tenths of a second
  std::ranges::copy(bytes{0x03, 0x04, 0x06, 0x01}, &blink[8]);
  ASSERT_TRUE(controller->write_management(BLINK_DRIVE_LEDS, blink).good());
  sleep_for(3s);

  const auto seeks = [&](unsigned drive) {
    std::vector<uint64_t> blocks;
    for (const received_command& command : server.drive(drive).trace()) {
      if (command.opcode == ata_read_verify) blocks.push_back(command.lba);
    }
    return blocks;
  };
  const auto first_six = [](std::vector<uint64_t> blocks) { return blocks.resize(6), blocks; };
  constexpr uint64_t last = disk_blocks - 1, third = disk_blocks / 3;
  EXPECT_THAT(first_six(seeks(0)), ElementsAre(0, last, 0, last, 0, last));
  EXPECT_THAT(first_six(seeks(1)), ElementsAre(third, 2 * third, last, 2 * third, third, 0));
  const std::vector<uint64_t> random = seeks(2);
  EXPECT_THAT(std::set(random.begin(), random.end()), AllOf(SizeIs(Gt(10)), Each(Lt(disk_blocks))));
  EXPECT_THAT(seeks(3), IsEmpty());
  sleep_for(1s);
  EXPECT_THAT(seeks(0), IsEmpty());
}

TEST_F(PollingTest, ASeekTestWithoutADurationDoesNotKeepARebuildFromRunning) {
  constexpr uint8_t BLINK_DRIVE_LEDS = 0x16, full_stroke = 0x02;
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  std::vector<uint8_t> request(276);
  request[8 + 2] = full_stroke;
  ASSERT_TRUE(controller->write_management(BLINK_DRIVE_LEDS, request).good());
  server.drive(1).replace();
  wait_for(unit_state::degraded);
  sleep_for(20s);
  EXPECT_EQ(unit().state(), unit_state::ok);
}

// The host's clock stands shortly before the end of its first day.
class DailyTest : public UnitTest {
 protected:
  DailyTest() : UnitTest(server_with_disks(2, area, {}, late_in_the_day())) {}

  static server_options late_in_the_day() {
    constexpr uint32_t ticks_a_minute = 6000;
    server_options options = simulated_server();
    options.machine.first_timestamp = (24 * 60 - 10) * ticks_a_minute;
    return options;
  }
};

TEST_F(DailyTest, ScansAreReportedOnceADay) {
  constexpr char passes_reported[] = "C-S-D=0x05-0x02-0x07";
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 1);
  sleep_for(50min);
  EXPECT_THAT(controller->cli("show events"), Not(HasSubstr(passes_reported)));
  sleep_for(20min);
  EXPECT_THAT(controller->cli("show events"), HasSubstr(passes_reported));
}

class WearTest : public UnitTest {
 protected:
  WearTest() : UnitTest(server_with_disks(1, area, {.solid_state = true})) {}
  void start_polling_every_minute() {
    start();
    EXPECT_THAT(controller->cli("set gas_gauge_timer 0"), HasSubstr("30 minutes (Default)"));
    EXPECT_THAT(controller->cli("set gas_gauge_timer 1"), HasSubstr("check time: 1 minutes\n"));
  }
  size_t warnings_after_two_polls() {
    sleep_for(125s);
    constexpr uint8_t NOTIFY_ON_EVENT = 0xD0, at_once = 0x01;
    while (true) {
      buffer event(512);
      EXPECT_TRUE(controller->read_management(NOTIFY_ON_EVENT, event, {0, 0, 0, at_once}).good());
      const bytes head = event.bytes(10), code(head.begin() + 4, head.end());
      if (code == bytes(6)) return warnings_;
      warnings_ += code == bytes{4, 0, 1, 0, 3, 0};
    }
  }

 private:
  size_t warnings_ = 0;
};

TEST_F(WearTest, EachThresholdIsToldOnce) {
  start_polling_every_minute();
  const struct {
    uint8_t percent_used;
    uint32_t hours;
    size_t warnings_so_far;
  } readings[] = {{0, 100, 0}, {94, 60000, 0}, {95, 60000, 1},
                  {98, 10, 2}, {96, 10, 2},    {96, 30000, 3}};
  for (const auto& [percent_used, hours, warnings_so_far] : readings) {
    server.drive(0).set_health({.percent_used = percent_used, .power_on_hours = hours});
    EXPECT_EQ(warnings_after_two_polls(), warnings_so_far) << +percent_used << "% at " << hours;
  }
}

TEST_F(WearTest, APollThatTheDriveFailsSilencesNoLaterWarning) {
  constexpr uint8_t read_log_ext = 0x2F, read_log_dma_ext = 0x47;
  start_polling_every_minute();
  EXPECT_EQ(warnings_after_two_polls(), 0u);
  server.drive(0).add_rule({.opcodes = {read_log_ext, read_log_dma_ext}, .times = always});
  EXPECT_EQ(warnings_after_two_polls(), 0u);
  server.drive(0).clear_rules();
  server.drive(0).set_health({.percent_used = 95, .power_on_hours = 60000});
  EXPECT_EQ(warnings_after_two_polls(), 1u);
}

TEST_F(WearTest, AWorkloadPageIsPreferredAndAReadingOutOfRangeEndsTheWarnings) {
  const auto report = [&](uint16_t used, uint8_t range) {
    bytes page(512);
    page[0] = 0xB6;
    std::ranges::copy(bytes{uint8_t(used >> 8), uint8_t(used), range, range}, &page[26]);
    server.drive(0).set_log(0xB6, page);
  };
  report(9499, 0);
  start_polling_every_minute();
  EXPECT_EQ(warnings_after_two_polls(), 0u);
  report(9500, 0);
  EXPECT_EQ(warnings_after_two_polls(), 1u);
  report(9900, 0xFF);
  EXPECT_EQ(warnings_after_two_polls(), 1u);
}

}  // namespace
