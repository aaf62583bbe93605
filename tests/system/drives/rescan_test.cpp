// Disks that come and go while the host holds their events back, and the rescan that follows.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <iostream>
#include <map>

#include "project_ostrel/interface.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/random_load.h"
#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/dice.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;

namespace {

// Disks are pulled, plugged, exchanged or made to flicker while hot-plug events are held, and the
// release then starts a rescan that must leave the units' data intact. Most tests build a mirror
// on disks 0 and 1 and use disk 3, outside the unit, to give the rescan something to find.
// rescan() waits for the release to finish; tests that need I/O or a fault during the rescan begin
// the command themselves and await it later. expect_whole_mirror() then checks the data and both
// copies. A seeded random test mixes these events, and the last test repeats the situation on the
// wall clock.
constexpr uint64_t data_blocks = 2048;  // of each disk
constexpr const char* rescan_begins = "Starting back-end device discovery";

class RescanTest : public UnitTest {
 protected:
  explicit RescanTest(const machine_options& machine = simulated())
      : UnitTest(server_with_disks(4, data_blocks, {}, {.machine = machine})) {}

  void start_with_mirror() {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}});
    write(0, data_blocks);
    sleep_for(60s);  // until its copies have been made equal
  }
  void hold_events() { ASSERT_TRUE(controller->run(hold_hot_plug_events()).good()); }
  void rescan() {
    // Called for its side effect: lines logged earlier are consumed, so the check below can only
    // match this rescan.
    controller->new_log();
    ASSERT_TRUE(controller->run(release_hot_plug_events()).good());
    ASSERT_THAT(controller->new_log(), HasSubstr(rescan_begins));
  }
  // The 5s wait is longer than the 3s given to plug(), so the disk is back when this returns.
  void bounce(unsigned disk) {
    server.drive(disk).unplug();
    server.drive(disk).plug(3s);
    sleep_for(5s);
  }
  // Of pattern 2, on disk 0 of a mirror.
  void lose_cached_writes_while_events_are_held() {
    // Pattern 1 is on both disks before the drive flags change; pattern 2 comes after. With events
    // held, disk 0 then loses power and its unflushed writes, so it may return with old data.
    start_with_mirror();
    controller->cli("set drive_cfg_flags 1");
    write(0, data_blocks, 2);
    hold_events();
    server.drive(0).at_power_loss(unflushed::lost);
    bounce(0);
  }
  // A read can be answered from one good member, so it doesn't show that the other is right. The
  // XOR compares both copies, but only after the unit is ok and a rebuild has ended.
  void expect_whole_mirror(uint64_t pattern = 1) {
    EXPECT_TRUE(holds(0, data_blocks, pattern));
    wait_for(unit_state::ok);
    EXPECT_TRUE(xor_is_zero({0, 1}, 0, data_blocks));
  }
};

// Waits and timers end at the next tick.
class CoarseClockTest : public RescanTest, public testing::WithParamInterface<nanoseconds> {
 protected:
  CoarseClockTest() : RescanTest(with_clock_period(GetParam())) {}

  // Static because its result is an argument for the base class, at a time when this object isn't
  // constructed yet.
  static machine_options with_clock_period(nanoseconds period) {
    machine_options machine = simulated();
    machine.clock_period = period;
    return machine;
  }
};
INSTANTIATE_TEST_SUITE_P(Ticks, CoarseClockTest, testing::Values(0ms, 15'600us));

TEST_F(RescanTest, ARescanKeepsUnitsAndTheirDataWhileADriveStopsAnswering) {
  // Absent at the start, so that plugging it in during the hold is a real arrival.
  server.drive(3).unplug();
  start();
  create({.level = raid_level::raid1, .members = {0, 1}});
  create({.members = {2}}, 1);
  write(0, data_blocks);
  write(0, data_blocks, 2, 1);
  sleep_for(60s);  // until the mirror's copies have been made equal
  // Dumps all four disks directly. Reading through the units would not reveal a stray write to
  // disk 3, which belongs to none.
  const auto data_areas = [&] {
    std::vector<std::vector<uint8_t>> areas;
    for (unsigned disk = 0; disk < 4; disk++) {
      areas.push_back(server.drive(disk).dump(block{0}, data_blocks));
    }
    return areas;
  };
  const auto before = data_areas();

  hold_events();
  server.drive(3).plug();
  sleep_for(5s);
  // Disk 2 is the only member of unit 1, so that unit must fail, while the mirror and the listing
  // of the other disks must not suffer from it.
  server.drive(2).hang();
  rescan();
  sleep_for(5s);
  EXPECT_TRUE(data_areas() == before);
  EXPECT_TRUE(holds(0, data_blocks));
  EXPECT_EQ(unit(0).state(), unit_state::ok);
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  EXPECT_THAT(controller->cli("show devices"), AllOf(HasSubstr("D000  p0|0x1 [??] 1I:00:001,"),
                                                     HasSubstr("D001  p0|0x1 [??] 1I:00:002,"),
                                                     HasSubstr("D003  p0|0x1 [??] 1I:00:004,")));
  server.drive(2).wake();
  restart();
  EXPECT_TRUE(holds(0, data_blocks));
}

TEST_F(RescanTest, WritesThatAreUnderWayOutlastARescan) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  hold_events();
  server.drive(3).unplug();
  sleep_for(5s);
  // The slow member keeps many of the 128 writes (1024 / 8) unfinished when the rescan begins.
  server.drive(1).delay(20ms);
  std::vector<pending_reply> writes;
  for (uint64_t at = 0; at < 1024; at += 8) {
    writes.push_back(controller->begin(unit().write_command(at, buffer(pattern(at, 8)))));
  }
  rescan();
  for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(RescanTest, ADiskWhoseLinkFlickersMeanwhileStays) {
  start();
  // RAID 0 has no redundancy, so dropping disk 0 even once would show in the read below.
  create({.level = raid_level::raid0, .members = {0, 1}});
  write(0, data_blocks);
  // Twelve rounds, with pauses from 0 to 55ms, let the link go away at different points of the
  // scan.
  for (nanoseconds pause = 0ms; pause < 60ms; pause += 5ms) {
    const pending_reply scanned = controller->begin(scan_for_devices());
    sleep_for(pause);
    server.drive(0).flicker(500ms);
    controller->await(scanned);
    sleep_for(10s);
    ASSERT_TRUE(holds(0, data_blocks)) << log_tail();
  }
}

// The disk belongs to no unit.
TEST_P(CoarseClockTest, ALinkThatFlickersForEverHoldsUpNeitherRescanNorStart) {
  start_with_mirror();
  nanoseconds begin = now();
  const auto begin_to_flicker = [&] {
    server.drive(3).flicker(1h);
    sleep_for(1s);
    begin = now();
  };
  for (int round = 0; round < 4; round++) {
    begin_to_flicker();
    controller->await(controller->begin(scan_for_devices()));
    // The division gives whole seconds. The link flickers for an hour, so a rescan that waited for
    // it to settle would far exceed this limit.
    EXPECT_LT((now() - begin) / 1s, 30);
    sleep_for(1ms);
  }

  load();
  begin_to_flicker();
  // The 2h only let a slow start finish; the actual limit is the 90 seconds checked below, counted
  // from just before the start.
  ASSERT_TRUE(controller->start(2h));
  EXPECT_TRUE(holds(0, data_blocks));
  EXPECT_LT((now() - begin) / 1s, 90);
}

TEST_F(RescanTest, ADiskPulledJustBeforeIsGoneAfterwards) {
  start_with_mirror();
  server.drive(3).unplug();
  // The scan is meant to begin only 10ms after the pull, and must still not list the disk
  // afterwards.
  sleep_for(10ms);
  controller->await(controller->begin(scan_for_devices()));
  EXPECT_THAT(controller->cli("show pal_device_info all"), Not(HasSubstr("  D003")));
}

// The rescan waits for disk 0, whose link is away for a moment.
TEST_F(RescanTest, ADiskThatComesAndGoesMeanwhileIsForgottenOnce) {
  start_with_mirror();
  server.drive(3).unplug();
  sleep_for(5s);
  server.drive(0).flicker(1s);
  const pending_reply scanned = controller->begin(scan_for_devices());
  // Disk 3 arrives 200ms into the scan and leaves again at 500ms. Both fall within the second for
  // which disk 0's link is away, so the rescan is still waiting.
  sleep_for(200ms);
  server.drive(3).plug();
  sleep_for(300ms);
  server.drive(3).unplug();
  EXPECT_TRUE(controller->await(scanned).good());
  expect_whole_mirror();
}

TEST_F(RescanTest, ADiskExchangedWhileEventsAreHeldIsRebuiltAndNotTrusted) {
  start_with_mirror();
  hold_events();
  server.drive(0).replace();
  sleep_for(10s);
  const buffer data(data_blocks * unit_block_size);
  // The read is begun before the rescan and has to return the mirror's data, never the contents of
  // the new disk.
  const pending_reply waiting = controller->begin(unit().read_command(0, data));
  rescan();
  EXPECT_TRUE(controller->await(waiting).good());
  EXPECT_TRUE(std::ranges::equal(std::span(data.data(), data.size()), pattern(0, data_blocks)));
  expect_whole_mirror();
}

TEST_F(RescanTest, ADiskPluggedIntoAnEmptyBayIsRebuiltButAFailedOneThatStayedIsNot) {
  start_with_mirror();
  controller->cli("test fail_drive 0");
  wait_for(unit_state::degraded);
  hold_events();
  // Disk 3 only provides the event that makes the release rescan. Disk 0 stayed in its bay after
  // being failed, so the unit must remain degraded.
  bounce(3);
  rescan();
  sleep_for(30s);
  EXPECT_EQ(unit().state(), unit_state::degraded);

  server.drive(0).unplug();
  sleep_for(5s);
  hold_events();
  // This time bay 0 was emptied before the hold, and a new disk in it must be taken for the
  // rebuild.
  server.drive(0).replace();
  sleep_for(5s);
  rescan();
  expect_whole_mirror();
}

// What the hold is for: a tool loads new firmware into the disks, and they start anew.
TEST_F(RescanTest, MembersThatAreBackInTimeGoOnWithTheWritesThatWaitedForThem) {
  start_with_mirror();
  hold_events();
  bounce(0);
  bounce(1);
  const pending_reply waiting =
      controller->begin(unit().write_command(0, buffer(pattern(0, data_blocks, 2))));
  sleep_for(5s);
  rescan();
  EXPECT_TRUE(controller->await(waiting).good());
  // Checked before expect_whole_mirror(), which waits for ok and would therefore hide a rebuild.
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_THAT(controller->log(), testing::Not(HasSubstr("Fail device")));
  expect_whole_mirror(2);
}

TEST_F(RescanTest, AMemberThatLostItsWriteCacheIsRebuilt) {
  lose_cached_writes_while_events_are_held();
  // Makes sure that the copies really differ; without that, the rebuild would have nothing to put
  // right.
  ASSERT_FALSE(xor_is_zero({0, 1}, 0, data_blocks));
  rescan();
  expect_whole_mirror(2);
}

TEST_F(RescanTest, AMemberThatLostItsWriteCacheIsRebuiltByARestart) {
  lose_cached_writes_while_events_are_held();
  // The hold is never released here, so the start itself has to notice the stale copy.
  restart();
  expect_whole_mirror(2);
}

TEST_P(CoarseClockTest, AMemberThatLosesItsWriteCacheJustAsTheRescanBeginsIsRebuilt) {
  start_with_mirror();
  controller->cli("set drive_cfg_flags 1");
  server.drive(0).at_power_loss(unflushed::lost);
  // Sixteen rounds, 2 to 17, try delays of 0 to 3 microseconds four times each. The round is also
  // the pattern, so a copy left over from the previous round differs from the new one.
  for (uint64_t round = 2; round < 18 && !HasFailure(); round++) {
    write(0, 8, round);
    hold_events();
    bounce(3);
    const pending_reply released = controller->begin(release_hot_plug_events());
    sleep_for(1us * (round % 4));
    server.drive(0).lose_contact(0s);
    EXPECT_TRUE(controller->await(released).good());
    sleep_for(15s);
    wait_for(unit_state::ok);
    EXPECT_TRUE(xor_is_zero({0, 1}, 0, 8)) << "round " << round;
  }
}

// Waking from sleep lets the background go on, while events are still held.
TEST_F(RescanTest, ARebuildThatRunsAgainAfterSleepRestsForTheRescan) {
  start_with_mirror();
  controller->cli("set rebuild_priority 200");
  for (nanoseconds later = 0ms; later < 100ms && !HasFailure(); later += 7ms) {
    server.drive(1).replace();
    // Slows down the disk that the rebuild reads from, so that it is still running when the rescan
    // comes. The loop below waits until the first block has been copied to the new disk.
    server.drive(0).delay(20ms);
    while (server.drive(1).dump(block{0}) != pattern(0, 1)) sleep_for(5ms);
    hold_events();
    bounce(3);
    ASSERT_TRUE(controller->await(announce(sleep)).good());
    resume();
    sleep_for(later);
    // A rebuild that had already ended would make the round pointless, so this is checked before
    // the rescan.
    ASSERT_EQ(unit().state(), unit_state::rebuilding);
    rescan();
    expect_whole_mirror();
  }
}

TEST_F(RescanTest, WritesThatWaitForAMemberAndForMemoryDoNotStopTheRescanForGood) {
  constexpr uint16_t strip = 512;
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = strip});
  write(0, 2 * data_blocks);
  sleep_for(60s);  // until its parity is made
  hold_events();
  bounce(0);
  std::vector<pending_reply> writes;
  for (int i = 0; i < 200; i++) {
    // All 200 writes carry the same data to the same place, so their order doesn't matter. Being
    // one block short of a strip, none of them covers a full stripe, and together they hold
    // 102,200 blocks.
    writes.push_back(controller->begin(unit().write_command(0, buffer(pattern(0, strip - 1)))));
  }
  const pending_reply released = controller->begin(release_hot_plug_events());
  sleep_for(60s);
  // If commands are still stuck after a minute, the power is cut so that the awaits below come to
  // an end.
  if (controller->commands_in_flight() != 0) controller->cut_power();
  ASSERT_TRUE(controller->await(released).good());
  for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 2 * data_blocks));
}

// The flush waits for the write, and the write for the member's removal, which is held.
TEST_F(RescanTest, NothingWaitsForEverForAMemberThatStaysAway) {
  start_with_mirror();
  hold_events();
  server.drive(0).unplug();
  sleep_for(2s);
  const pending_reply waiting =
      controller->begin(unit().write_command(0, buffer(pattern(0, data_blocks, 2))));
  EXPECT_TRUE(unit().synchronize().good());
  EXPECT_TRUE(controller->await(waiting).good());
  // The state is read while events are still held: the member must be given up without waiting for
  // the release.
  EXPECT_EQ(unit().state(), unit_state::degraded);

  server.drive(0).plug();
  sleep_for(3s);
  rescan();
  expect_whole_mirror(2);
}

TEST_F(RescanTest, FindsTheConfigurationOfDisksThatCameAfterTheStart) {
  start_with_mirror();
  controller->cut_power();
  for (const unsigned disk : {0, 1}) server.drive(disk).unplug();
  start();
  hold_events();
  for (const unsigned disk : {0, 1}) server.drive(disk).plug();
  sleep_for(5s);
  rescan();
  // Refused because the unit read from the returning disks already exists; this shows that the
  // rescan found the configuration.
  EXPECT_FALSE(unit().create({.members = {0}}).good());
  sleep_for(60s);
  expect_whole_mirror();
}

// One member and a disk outside the unit come and go at any moment of holds and rescans.
class RandomRescans : public RescanTest {
 public:
  RandomRescans(uint64_t seed, std::map<std::string, unsigned>& counts)
      : RescanTest({.seed = seed}), dice_(seed), counts_(counts) {}

  void TestBody() override {
    start();
    const bool mirror = dice_.one_in(2);
    // Disk 0 is a member and disk 3 an outsider at either level, which is what the steps below
    // rely on.
    const drive_set members = mirror ? drive_set{0, 1} : drive_set{0, 1, 2};
    create({.level = mirror ? raid_level::raid1 : raid_level::raid5,
            .members = members,
            .strip = 16,
            .cached = dice_.one_in(2)});
    if (dice_.one_in(3)) controller->cli("set drive_cfg_flags 1");
    ASSERT_TRUE(load_.fill(*controller));
    for (unsigned disk = 0; disk < 4; disk++)
      server.drive(disk).delay(dice_.of<nanoseconds>({0ms, 1ms, 20ms}));

    for (unsigned round = 0; round < 6 && !testing::Test::HasFailure(); round++) {
      // Begun without waiting, so that pulls, exchanges and I/O can overlap with the hold and the
      // release. The replies are collected and checked after the last round.
      commands_.push_back(controller->begin(hold_hot_plug_events()));
      disturb();
      commands_.push_back(controller->begin(release_hot_plug_events()));
      disturb();
    }
    for (const pending_reply& each : commands_) EXPECT_TRUE(controller->await(each).good());
    // The member must be plugged in and free of rules before the data is verified, otherwise the
    // unit could not become ok.
    member().clear_rules();
    if (!member().plugged()) member().plug();
    ASSERT_TRUE(load_.verify(*controller)) << log_tail();
    sleep_for(30s);
    wait_for(unit_state::ok);
    ASSERT_TRUE(unit().synchronize().good());
    ASSERT_TRUE(load_.verify(*controller)) << log_tail();
    count_rare_moments(controller->log());
    restart();
    // With disk 1 gone, reads depend on disk 0, the member that was disturbed. Wrong data there
    // would now come to light.
    server.drive(1).unplug();
    EXPECT_TRUE(load_.verify(*controller)) << "the member was not rebuilt";
    controller.reset();
  }

 private:
  disk& member() { return server.drive(0); }

  void disturb() {
    for (auto steps = dice_.between(1, 4); steps > 0; steps--) {
      rest();
      take_step();
    }
    rest();
  }
  void rest() {
    // Picks a scale and takes 0 to 99 percent of it: 12s with a roll of 50 gives 6s. Very short
    // and very long pauses both occur.
    sleep_for(dice_.of<nanoseconds>({30us, 1ms, 10ms, 300ms, 3s, 12s}) * dice_.below(100) / 100);
  }
  void take_step() {
    // Out of eight rolls one exchanges the member, two toggle it and two toggle disk 3. The other
    // three run the load, one of them after arming a single read error.
    switch (dice_.below(8)) {
      case 0:
        return member().replace();
      case 1:
      case 2:
        return toggle(member());
      case 3:
      case 4:
        return toggle(server.drive(3));
      case 5:
        member().clear_rules();  // several errors in a row would fail it
        member().add_rule({.opcodes = ata_reads, .times = 1});
        [[fallthrough]];
      default:
        ASSERT_TRUE(load_.run(*controller, 12)) << log_tail();
    }
  }
  static void toggle(disk& disk) { disk.plugged() ? disk.unplug() : disk.plug(); }

  void count_rare_moments(const std::string& log) {
    for (size_t at = 0; (at = log.find(rescan_begins, at + 1)) != log.npos;) {
      // Cuts out one rescan, from its first line to the TUR total. If that total is missing, the
      // length is so large that substr() takes the rest of the log.
      const std::string rescan = log.substr(at, log.find("Total TUR time", at) - at);
      counts_["rescans"]++;
      if (rescan.find("Hot adding") != rescan.npos) counts_["arrivals during a rescan"]++;
      if (rescan.find("hot removed") != rescan.npos) counts_["pulls during a rescan"]++;
    }
  }

  dice dice_;
  std::map<std::string, unsigned>& counts_;
  RandomLoad load_{{.blocks = data_blocks, .longest = 64}};
  std::vector<pending_reply> commands_;
};

TEST(Rescans, KeepTheDataWhateverComesAndGoesMeanwhile) {
  constexpr unsigned usual_seeds = 4;
  std::map<std::string, unsigned> counts;
  // An entry exists only once its event has been counted, so contains() is enough.
  const auto met_all = [&] {
    return counts.contains("arrivals during a rescan") && counts.contains("pulls during a rescan");
  };
  const bool range_is_given = std::getenv("SEEDS");
  unsigned done = 0;
  for (const uint64_t seed : seeds(24)) {
    RandomRescans(seed, counts).TestBody();
    // By default at least four seeds run, and more until both rare situations have occurred. With
    // SEEDS set, the whole range runs and the rare situations are not required. A failure ends the
    // loop in either case.
    if (HasFailure() || (!range_is_given && ++done >= usual_seeds && met_all())) break;
  }
  for (const auto& [what, count] : counts) std::cout << count << ' ' << what << '\n';
  EXPECT_TRUE(range_is_given || met_all());
}

class WallClockRescanTest : public RescanTest {
 protected:
  WallClockRescanTest() : RescanTest(on_wall_clock()) {}
};

TEST_F(WallClockRescanTest, AUnitOnTheBypassIsServedThroughout) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  RandomLoad load({.blocks = data_blocks, .longest = 16});
  ASSERT_TRUE(load.fill(*controller));
  hold_events();
  // Gives the release something to rescan. The loop below waits for the background state 0x81
  // before the load goes on.
  server.drive(3).unplug();
  while (controller->cli("show bkgnd").find("= 0x81") == std::string::npos) sleep_for(10ms);
  ASSERT_TRUE(load.run(*controller, 100));
  const pending_reply released = controller->begin(release_hot_plug_events());
  // Runs while the release is still pending, so the unit has to serve I/O during the rescan and
  // not just after it.
  ASSERT_TRUE(load.run(*controller, 500));
  EXPECT_TRUE(controller->await(released).good());
  EXPECT_THAT(controller->log(), HasSubstr(rescan_begins));
  EXPECT_TRUE(load.verify(*controller));
}

}  // namespace
