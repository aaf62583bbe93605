// What the heartbeat counts.
#include "src/tasks/runtime/heartbeat.h"

#include "project_ostrel/locks.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/performance_counts.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/print/host_time.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/tasks/io_path.h"
#include "tests/support/pool_fixture.h"

namespace {

class HeartbeatTest : public PoolTest {
 protected:
  // The clock is global, so it is zeroed before and after each test; a date left behind would
  // change what a tick does in the next one.
  HeartbeatTest() { fw_clock = {}; }
  ~HeartbeatTest() override { fw_clock = {}; }

  // Packs a date as the clock holds it: the year from bit 16 up, the month in bits 8 to 15, the
  // day in the low byte. 28 February 2024 becomes 0x07E8021C.
  static constexpr uint32_t date(uint32_t year, uint32_t month, uint32_t day) {
    return year << 16 | month << 8 | day;
  }
};

TEST_F(HeartbeatTest, KnowsTheCalendar) {
  // The century years matter here: 2000 is divisible by 400 and has a 29 February, 2100 is not and
  // has none.
  const struct {
    uint32_t today;
    uint32_t tomorrow;
  } cases[] = {
      {date(2024, 2, 28), date(2024, 2, 29)}, {date(2024, 2, 29), date(2024, 3, 1)},
      {date(2023, 2, 28), date(2023, 3, 1)},  {date(2000, 2, 28), date(2000, 2, 29)},
      {date(2100, 2, 28), date(2100, 3, 1)},  {date(2024, 4, 30), date(2024, 5, 1)},
      {date(2024, 12, 31), date(2025, 1, 1)}, {date(2024, 1, 30), date(2024, 1, 31)},
  };
  for (const auto& [today, tomorrow] : cases) {
    // 86399 is the last second of the day, so a single tick has to move on the date and set the
    // seconds back to 0.
    fw_clock = {.date = today, .seconds = 86399, .uptime = 0};
    heartbeat_tick();
    EXPECT_EQ(fw_clock.date, tomorrow);
    EXPECT_EQ(fw_clock.seconds, 0u);
  }
}

TEST_F(HeartbeatTest, WithoutADateItCountsTheUptime) {
  for (int i = 0; i < 3; i++) heartbeat_tick();
  EXPECT_EQ(fw_clock.date, 0u);
  EXPECT_EQ(fw_clock.seconds, 0u);
  EXPECT_EQ(fw_clock.uptime, 3u);
}

TEST_F(HeartbeatTest, TakesOverTheHostsTimeOnceADay) {
  // The tick completes the first hour of the day, and the clock then takes the host's time. Plain
  // counting would give 3600 instead of noon.
  fw_clock = {.date = date(2024, 2, 28), .seconds = 3599, .uptime = 0};
  heartbeat_tick();
  EXPECT_EQ(fw_clock.seconds, 12u * 3600);  // the machine's own time
}

TEST_F(HeartbeatTest, EveryMinuteTheSectorsOfADriveAreBooked) {
  // Static, because drive_params still points to the table when the test is over.
  static drive_params_entry drives[MAX_BMIC_DRIVES];
  drive_params = drives;
  drive_params_entry& drive = drive_params[2];
  drive = {};
  drive.drive_present = 1;
  for (int i = 0; i < 120; i++) {
    OS_atomic_add(&drive.cached_sectors_read, 2);
    OS_atomic_add(&drive.cached_sectors_written, 1);
    heartbeat_tick();
  }
  // The ticks span two minutes, but where a minute ends is left open. Nothing may get lost: booked
  // and still cached sectors make up 120 * 2 = 240, and at least one minute's 60 * 2 = 120 are
  // booked.
  const uint64_t booked = drive.factory_monitor_data.sectors_read;
  EXPECT_EQ(booked + drive.cached_sectors_read, 240u);
  EXPECT_GE(booked, 120u);
  EXPECT_EQ(drive.power_monitor_data.sectors_written * 2, booked);
  drive = {};
}

TEST_F(HeartbeatTest, CountsDownToInjectedFaults) {
  // The first tick leaves 1 second, the second reaches 0 and loads the interval of 5, and the
  // third counts that down to 4.
  fault_timer = {
      .armed = 1, .time_to_first_error = 2, .time_to_next_error = 0, .time_between_errors = 5};
  heartbeat_tick();
  heartbeat_tick();
  EXPECT_EQ(fault_timer.time_to_next_error, 5u);
  heartbeat_tick();
  EXPECT_EQ(fault_timer.time_to_next_error, 4u);
  fault_timer = {};
}

// A host that waits for events has a command open for as long as nothing happens.
TEST_F(HeartbeatTest, ADayOfOneCommandCountsAsADayOfWork) {
  pms_init();
  pms_clear();
  IoPathVars.pms_running = IoPathVars.cmds = 1;
  pms_command_taken(1);
  for (int hour = 0; hour < 24; hour++) {
    host::sleep_for(std::chrono::hours(1));
    // The lock lives for one round of the loop, so it is free again during the next hour's sleep.
    stack_lock_guard lock;
    pms_periodic_update();
  }
  static pms_counts counts;
  pms_copy_counts(counts);
  // The command never ends, so the busy time can come only from the hourly updates: 24 * 3600 =
  // 86400 seconds.
  EXPECT_EQ(counts.sums.busy_time / timestamps_per_second, 24 * 3600u);
  IoPathVars.pms_running = IoPathVars.cmds = 0;
}

}  // namespace
