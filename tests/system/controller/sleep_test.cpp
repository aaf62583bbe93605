// A machine that sleeps: its driver announces that, and calls the stack when it is back.
#include "tests/system/fixtures/unit_fixture.h"

namespace {

using namespace host;
using namespace std::chrono_literals;

class SleepTest : public UnitTest {
 protected:
  explicit SleepTest(const server_options& options = server_with_disks(4)) : UnitTest(options) {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}});
    create({.members = {2, 3}, .cached = false}, 1);
    write(0, 64);
    write(0, 64, 1, 1);
  }

  void power(power_action action) { EXPECT_TRUE(controller->await(announce(action)).good()); }
  void lose_power() {
    for (const auto& adapter : server.ahci()) adapter->power_cycle();
  }
  void expect_all_is_well(uint64_t pattern = 1) {
    sleep_for(60s);
    for (const uint8_t number : {0, 1}) {
      EXPECT_EQ(unit(number).state(), unit_state::ok) << int{number} << log_tail();
      EXPECT_TRUE(holds(0, 64, pattern, number)) << int{number};
    }
  }
};

TEST_F(SleepTest, FurtherPowerActionsTouchNoDiskAndCommandsWaitForTheResume) {
  uint64_t round = 2;
  for (const auto& [first, second] :
       {std::pair{display_off, sleep}, {sleep, sleep}, {hibernate, display_off}}) {
    power(first);
    std::vector<pending_reply> waiting;
    for (const uint8_t number : {0, 1}) {
      const buffer data(pattern(0, 64, round));
      waiting.push_back(controller->begin(unit(number).write_command(0, data)));
    }
    buffer answer(512);
    waiting.push_back(controller->begin(management_command(BMIC_ID_PHYS_DRIVE, 0, answer)));
    sleep_for(5min);
    for (unsigned disk = 0; disk < 4; disk++) server.drive(disk).trace();
    const nanoseconds begin = now();
    power(second);
    EXPECT_LT(now() - begin, 1s);
    for (unsigned disk = 0; disk < 4; disk++) EXPECT_TRUE(server.drive(disk).trace().empty());
    lose_power();
    resume();
    for (const pending_reply& command : waiting) EXPECT_TRUE(controller->await(command).good());
    expect_all_is_well(round++);
  }
}

TEST_F(SleepTest, AMachineMayShutDownOutOfItsSleep) {
  power(hibernate);
  const pending_reply write = controller->begin(unit().write_command(0, buffer(pattern(0, 64, 2))));
  power(shutdown);
  EXPECT_FALSE(controller->await(write).good());
  controller->cut_power();
  start();
  expect_all_is_well();
}

TEST_F(SleepTest, AResumeThatComesTooLateUndoesNoShutdown) {
  power(hibernate);
  const pending_reply flush = announce(unload);
  ASSERT_TRUE(controller->wait_for_log("calling stop_background_ios, stop_all_threads"));
  resume();
  EXPECT_TRUE(controller->await(flush).good());
  sleep_for(1min);
  EXPECT_TRUE(controller->stop()) << server.kernel().threads();
  EXPECT_FALSE(server.logic().may_interrupt()) << "the library is no longer there";
}

// The seeds let threads run on for longer or shorter.
class UnloadTest : public SleepTest, public testing::WithParamInterface<uint64_t> {
 protected:
  UnloadTest() : SleepTest(server_with_disks(4, 16384, {}, {.machine = {.seed = GetParam()}})) {}
};
INSTANTIATE_TEST_SUITE_P(Seeds, UnloadTest, testing::Range<uint64_t>(1, 7));

// The background takes the line, and asks a disk that won't answer any more.
TEST_P(UnloadTest, EndsThoughSomebodyHasTypedADebugLineInTheSleep) {
  for (int lives = 0; lives < 20; lives++) {
    power(hibernate);
    controller->cli("test has_ris 0", 1s);
    ASSERT_TRUE(controller->stop()) << server.kernel().threads();
    start();
  }
}

// A disk that hangs holds the command up that announces the sleep.
TEST_F(SleepTest, AResumeCallsOffASleepThatIsStillUnderWay) {
  for (const auto later : {0ms, 1ms, 1000ms, 5000ms, 30'000ms}) {
    server.drive(3).hang(sata_drive::cure::link_reset);
    const pending_reply flush = announce(sleep);
    sleep_for(later);
    resume();
    controller->await(flush);
    expect_all_is_well();
  }
}

// The sleep doesn't wait for them, and one may end at any moment of its beginning.
TEST_F(SleepTest, ToolsMayReadTheDisksWhenItBegins) {
  for (auto later = 0us; later < 400us; later += 1us) {
    std::vector<pending_reply> reads;
    for (unsigned disk = 0; disk < 4; disk++) {
      reads.push_back(controller->begin(
          {.lun = drive_lun(disk), .cdb = {0x28, 0, 0, 0, 0, 6, 0, 0, 1, 0}, .data = buffer(512)}));
    }
    sleep_for(later);
    power(hibernate);
    resume();
    for (const pending_reply& read : reads) EXPECT_TRUE(controller->await(read).good());
  }
}

TEST_F(SleepTest, DisksHaveHalfAMinuteToSpinUpAgain) {
  for (const nanoseconds delay : {12s, 28s}) {
    power(sleep);
    for (unsigned disk = 0; disk < 4; disk++) server.drive(disk).delay_signature(delay);
    lose_power();
    resume();
    write(0, 64);
    write(0, 64, 1, 1);
    expect_all_is_well();
    for (unsigned disk = 0; disk < 4; disk++) server.drive(disk).delay_signature(0s);
  }
}

TEST_F(SleepTest, WhatAnotherMachineWroteMeanwhileIsReadFromTheDisks) {
  EXPECT_TRUE(holds(0, 64));
  power(hibernate);
  for (const unsigned disk : {0, 1}) server.drive(disk).overwrite({0}, pattern(0, 64, 2));
  resume();
  EXPECT_TRUE(holds(0, 64, 2));
}

TEST_F(SleepTest, ADiskThatWasExchangedMeanwhileIsRebuilt) {
  power(hibernate);
  server.drive(0).replace();
  sleep_for(1min);
  lose_power();
  resume();
  EXPECT_TRUE(holds(0, 64));
  expect_all_is_well();
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 64));
}

// Nobody waits for it. A new one in its place may be slow, and is rebuilt all the same.
TEST_F(SleepTest, ADeadDiskStaysInItsBay) {
  for (const bool exchanged : {false, true}) {
    server.drive(0).hang();
    write(0, 64);
    ASSERT_TRUE(unit().wait_for(unit_state::degraded)) << log_tail();
    power(hibernate);
    if (exchanged) {
      server.drive(0).replace();
      server.drive(0).wake();
      sleep_for(1min);
      server.drive(0).delay_signature(28s);
    }
    lose_power();
    resume();
    const nanoseconds begin = now();
    EXPECT_TRUE(holds(0, 64, 1, 1));
    EXPECT_LT(now() - begin, 5s);
  }
  expect_all_is_well();
}

// Its power was off, which cures most of them.
TEST_F(SleepTest, AFailedDiskIsTakenBackHoweverSlowlyItsMotorStarts) {
  for (const nanoseconds delay : {1s, 13s, 28s}) {
    server.drive(0).hang();
    write(0, 64);
    ASSERT_TRUE(unit().wait_for(unit_state::degraded)) << log_tail();
    power(hibernate);
    server.drive(0).wake();
    server.drive(0).delay_signature(delay);
    lose_power();
    resume();
    EXPECT_TRUE(unit().wait_for(unit_state::ok, 2min)) << delay / 1s;
  }
  expect_all_is_well();
}

TEST_F(SleepTest, TheBoardIsSetUpAgain) {
  constexpr size_t boot_unit = 156;
  const auto change_a_setting = [this] {
    buffer settings(334);
    EXPECT_TRUE(controller->read_management(BMIC_SENSE_CTLR_PARAMS, settings).good());
    settings.data()[boot_unit] ^= 1;
    return controller->run(management_command(BMIC_SET_CTLR_PARAMS, 0, settings, true)).good();
  };
  EXPECT_TRUE(change_a_setting());
  power(hibernate);
  server.logic().power_cycle();
  lose_power();
  resume();
  sleep_for(60s);
  EXPECT_TRUE(change_a_setting());
}

TEST_F(SleepTest, CommandsDontWaitForTheRecoveryOfADeadBoard) {
  power(sleep);
  server.logic().lose_events();
  resume();
  const nanoseconds begin = now();
  EXPECT_TRUE(holds(0, 64));
  EXPECT_LT(now() - begin, 20s);
}

}  // namespace
