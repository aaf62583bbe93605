// How the host stops the stack, in steps and for good, and has it go on again.
#include <gmock/gmock.h>

#include <thread>

#include "tests/system/fixtures/backplane_fixture.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/unit_fixture.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using namespace host;
using namespace std::chrono_literals;

class StopTest : public ControllerTest {
 protected:
  explicit StopTest(const host::server_options& options = simulated_server())
      : ControllerTest(options) {}

  // FLUSH_CACHE with a system power action; the stack's answer in the log.
  std::string power_action(uint8_t action) {
    controller->new_log();
    EXPECT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, {0, action, 0, 0}).good());
    return controller->new_log();
  }

  static size_t count(const std::string& text, const std::string& part) {
    size_t found = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) found++;
    return found;
  }
};

TEST_F(StopTest, EveryTaskLeavesAndTheNextLifeStarts) {
  for (int life = 0; life < 2; life++) {
    start();
    stop();
    const std::string log = controller->log();
    for (const char* task : {"PAL_EVENT", "ERROR", "PARSE", "FLUSH", "BKGND", "SERVICES",
                             "HEARTBEAT", "CMPLT", "IDLE", "MANAGEMENT", "LEDS"}) {
      EXPECT_EQ(count(log, std::string("(") + task + "). Num left="), 1u) << task;
    }
    EXPECT_EQ(count(log, "Num left=0\n"), 1u);
    EXPECT_EQ(count(log, "Shutting down adapter...\n"), 1u);
    EXPECT_THAT(log, HasSubstr("free_os_resources\n"));
    EXPECT_EQ(server.kernel().threads(), "");
    controller.reset();
  }
}

TEST_F(StopTest, APauseKeepsTheStackAlive) {
  start();
  const std::string log = power_action(3);
  EXPECT_THAT(log, HasSubstr("calling stop_background_ios...\n"));
  EXPECT_THAT(log, HasSubstr("Stop background I/O: cache flush succeeded!\n"));
  resume();
  EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management"));
}

TEST_F(StopTest, AToolThatAsksForTheFirmwareOfSleepingDrivesIsRefused) {
  start();
  power_action(2);
  const host::command question = {.cdb = {0x26, 0, 0, 0, 0, 0, BMIC_SENSE_DRIVE_FW_STATUS, 2, 0, 0},
                                  .data = host::buffer(512)};
  EXPECT_FALSE(controller->run(question).good());
  resume();
  EXPECT_TRUE(controller->run(question).good());
}

TEST_F(StopTest, APowerActionThatCameInPartStopsNothing) {
  start();
  const host::reply answer = controller->write_management(BMIC_FLUSH_CACHE, {0, 5});
  EXPECT_EQ(answer.command_status, 1);
  EXPECT_EQ(answer.sense[2], 3);
  EXPECT_EQ(answer.sense[12], 0x11);
  EXPECT_THAT(controller->new_log(), Not(HasSubstr("stop_background_ios")));
  EXPECT_TRUE(controller->run({.cdb = {0x27, 0, 0, 0, 0, 0, BMIC_FLUSH_CACHE, 0, 0, 0}}).good())
      << "a plain flush needs no data";
}

TEST_F(StopTest, TheCacheControllerStartsAgain) {
  start();
  const std::string log = power_action(22);
  EXPECT_THAT(log, HasSubstr("Enter function: init_cache_controller() w/ rac = 0\n"));
  EXPECT_THAT(log, HasSubstr("PASSED: I2C Initialization\n"));
  EXPECT_THAT(log, HasSubstr("PASSED: Cache Controller Initialization\n"));
  // The I2C layer works as before.
  controller->cli("services disable 0");
  EXPECT_EQ(server.local_nvram().read_back(302, 1)[0], 0x80);
}

class BackplaneStopTest : public StopTest {
 protected:
  BackplaneStopTest() : StopTest(with_backplanes({host::backplane_kind::tarvo})) {}
};

TEST_F(BackplaneStopTest, TheHardwareLayerStopsAloneAndStartsAgain) {
  start();
  for (const auto& [action, shown] : {std::pair<uint8_t, const char*>{17, "0x11"}, {21, "0x15"}}) {
    EXPECT_THAT(power_action(action),
                HasSubstr(std::string("calling stop_hal_adapter for SPA=") + shown + "...\n"));
    // Backplanes are polled, and settings saved, whether or not somebody drives the I2C buses.
    controller->cli("services disable 0");
    host::sleep_for(std::chrono::minutes(3));
    EXPECT_EQ(server.local_nvram().read_back(302, 1)[0], 0);

    EXPECT_THAT(power_action(22), HasSubstr("PASSED: I2C Initialization\n"));
    controller->cli("services disable 0");
    EXPECT_EQ(server.local_nvram().read_back(302, 1)[0], 0x80);
    controller->cli("services enable 0");
    EXPECT_EQ(server.local_nvram().read_back(302, 1)[0], 0);
  }
}

using LateCommandsTest = UnitTest;

// At the end a tool may still wait for events, another one ask, a task read or write, and the reset
// of a unit wait for its commands.
TEST_F(LateCommandsTest, AreAnsweredWithAnErrorOnceTheStackStops) {
  for (const auto action : {unload, shutdown}) {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}});
    create({.members = {2, 3}, .cached = false}, 1);
    write(0, 8);
    write(0, 8, 1, 1);

    const pending_reply event =
        controller->begin(management_command(BMIC_NOTIFY_ON_EVENT, 0, buffer(512)));
    const pending_reply read = controller->begin(unit(1).read_command(0, buffer(4096)));
    const pending_reply reset = controller->begin(reset_unit(1));
    const pending_reply flush = announce(action);
    std::vector<pending_reply> late;
    for (const nanoseconds pause : {1ms, 100ms, 10'000ms}) {
      sleep_for(pause);
      late.push_back(controller->begin(unit(0).read_command(0, buffer(4096))));
      late.push_back(controller->begin(unit(1).write_command(0, buffer(pattern(0, 8, 2)))));
      late.push_back(controller->begin(management_command(BMIC_CLEAR_CONFIG, 0, {}, true)));
    }
    EXPECT_TRUE(controller->await(flush).good());
    for (const pending_reply& earlier : {event, read, reset}) {
      EXPECT_TRUE(controller->await(earlier).good());
    }
    for (const pending_reply& command : late) {
      const reply answer = controller->await(command);
      EXPECT_TRUE(answer.error_written) << answer.text();
    }
    controller->cut_power();
    start();
    EXPECT_TRUE(holds(0, 8));
    EXPECT_TRUE(holds(0, 8, 1, 1));
  }
}

using LateDisksTest = UnitTest;

// The configuration of disks that come after the start is loaded half a minute after the last one.
TEST_F(LateDisksTest, AreLeftAloneOnceTheStackStops) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  bool were_loaded = false, came_too_late = false;
  for (nanoseconds pause = 29'900ms; pause < 30'100ms; pause += 5ms) {
    SCOPED_TRACE(std::to_string(pause / 1ms) + " ms");
    controller.reset();
    for (const unsigned disk : {0, 1}) server.drive(disk).unplug();
    start();
    for (const unsigned disk : {0, 1}) server.drive(disk).plug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug D001")) << log_tail();
    sleep_for(pause);
    stop();
    const std::string log = controller->log();
    const size_t loads = log.find("Disks with a configuration have come after the start");
    const bool is_loaded = loads != log.npos;
    EXPECT_TRUE(!is_loaded || loads < log.find("PAL_VM_DisableAdapter")) << log_tail();
    (is_loaded ? were_loaded : came_too_late) = true;
  }
  EXPECT_TRUE(were_loaded && came_too_late);
}

class WallClockStopTest : public StopTest {
 protected:
  WallClockStopTest() : StopTest(server_on_wall_clock()) {}
};

TEST_F(WallClockStopTest, TasksStartAndLeaveSideBySide) {
  start();
  controller->cli("services start 0");
  std::this_thread::sleep_for(std::chrono::seconds(2));  // two beats of the heartbeat
  stop();
}

}  // namespace
