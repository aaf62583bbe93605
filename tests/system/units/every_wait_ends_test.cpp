// Whatever the host and its tools have the controller do at the same time, each command ends, and
// the units that have nothing to do with it go on.
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/long_command.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/module_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

class EveryWaitEndsTest : public UnitTest {
 protected:
  explicit EveryWaitEndsTest(
      const server_options& options = server_with_disks(4, 16384, {.solid_state = true}))
      : UnitTest(options) {
    start();
  }

  // Of small reads, one after the other, among the first blocks.
  nanoseconds slowest_read(uint8_t number, nanoseconds time, uint64_t blocks = 8) {
    nanoseconds slowest{};
    uint64_t next = 0;
    for (const nanoseconds end = now() + time; now() < end; sleep_for(10ms)) {
      const nanoseconds begun = now();
      EXPECT_TRUE(holds(next++ * 8 % blocks, 8, 1, number));
      slowest = std::max(slowest, now() - begun);
    }
    return slowest;
  }
};

// They have to be reset after each error in a queue, since they don't tell whose it is.
class SilentDisksTest : public EveryWaitEndsTest {
 protected:
  SilentDisksTest()
      : EveryWaitEndsTest(server_with_disks(4, 16384,
                                            {.solid_state = true,
                                             .queue_errors_logged = false,
                                             .pace = {.link = 500ms, .signature = 500ms}})) {}
};

class UnhurriedDisksTest : public EveryWaitEndsTest {
 protected:
  UnhurriedDisksTest()
      : EveryWaitEndsTest(server_with_disks(4, 16384, {.pace = {.question = 100ms}})) {}
};

// Each copy has a block that the other one serves. The second pair stays bad whatever is written.
TEST_F(EveryWaitEndsTest, AVerifyOfAMirrorWhoseCopiesAreBothDamaged) {
  create({.level = raid_level::raid1, .members = {0, 1}, .strip = 512});
  write(0, 1024);
  const command verify = {.lun = unit_lun(0), .cdb = {0x2F, 0, 0, 0, 0, 0, 0, 2, 0, 0}};
  for (const bool for_good : {false, true}) {
    for (const unsigned disk : {0, 1}) {
      const uint64_t block = 100 + 100 * disk;
      server.drive(disk).make_unreadable({block});
      if (!for_good) continue;
      server.drive(disk).add_rule({.opcodes = ata_reads,
                                   .first = block,
                                   .count = 1,
                                   .times = always,
                                   .error = error_uncorrectable});
    }
    const nanoseconds begun = now();
    const reply answer = controller->run(verify);
    EXPECT_LT(now() - begun, 10s);
    EXPECT_EQ(answer.sense_key(), for_good ? 0xE : 1);
  }
}

// One of the disk itself is refused: all units would wait for it.
TEST_F(EveryWaitEndsTest, UnitsAreMadeWhileAToolChecksADisk) {
  create({.members = {0}});
  write(0, 8);
  for (const tool_road road : {tool_road::scsi, tool_road::csmi_frame}) {
    server.drive(3).add_rule({.opcodes = {ata_read_verify}, .action = rule_action::hold});
    const pending_reply checked = controller->begin(check_medium(3, road));
    sleep_for(5s);
    const nanoseconds begun = now();
    EXPECT_FALSE(unit(1).create({.members = {3}, .blocks = 2048}).good());
    create({.members = {2}}, 1);
    EXPECT_LT(now() - begun, 10s);
    EXPECT_TRUE(unit(1).remove().good());
    server.drive(3).release();
    EXPECT_TRUE(controller->await(checked).good());
  }
}

// They wait a minute for the other tool, and then give way.
TEST_F(EveryWaitEndsTest, ScansWhileAToolChecksADisk) {
  create({.members = {0}});
  write(0, 8);
  for (const nanoseconds check : {30s, 100s}) {
    server.drive(3).add_rule({.opcodes = {ata_read_verify}, .action = rule_action::hold});
    const pending_reply checked = controller->begin(check_medium(3));
    std::vector<pending_reply> scans;
    for (int i = 0; i < 4; i++) scans.push_back(controller->begin(scan_for_devices()));
    EXPECT_LT(slowest_read(0, check), 1s);
    server.drive(3).release();
    EXPECT_TRUE(controller->await(checked).good());
    for (const pending_reply& each : scans) EXPECT_EQ(controller->await(each).good(), check < 60s);
  }
}

// All units would rest until the slow disk has answered some 35 commands.
TEST_F(EveryWaitEndsTest, AScanBesideASlowDisk) {
  create({.members = {0}});
  write(0, 8);
  server.drive(3).delay(3s);
  const pending_reply scanned = controller->begin(scan_for_devices());
  EXPECT_LT(slowest_read(0, 30s), 1s);
  EXPECT_FALSE(controller->await(scanned).good());
  server.drive(3).delay(0s);
  EXPECT_TRUE(controller->run(scan_for_devices()).good());
}

// Somebody misses the disk that he has just plugged in. To set it up, or to give it up, takes
// minutes.
TEST_F(EveryWaitEndsTest, AScanForANewDiskThatIsSlowOrDead) {
  create({.members = {0}});
  write(0, 8);
  disk& fresh = server.drive(3);
  for (const bool is_dead : {false, true}) {
    fresh.unplug();
    sleep_for(10s);
    fresh.delay(is_dead ? 0s : 3s);
    if (is_dead) fresh.add_rule({.times = always, .action = rule_action::hold});
    fresh.plug();
    sleep_for(30s);
    const pending_reply scanned = controller->begin(scan_for_devices());
    EXPECT_LT(slowest_read(0, 100s), 1s);
    EXPECT_FALSE(controller->await(scanned).good());
  }
  sleep_for(10min);
  const pending_reply scanned = controller->begin(scan_for_devices());
  EXPECT_LT(slowest_read(0, 100s), 1min);
  EXPECT_TRUE(controller->await(scanned).good());
}

// Somebody misses it, and asks again and again. All units rest in each scan until it is given up.
TEST_F(UnhurriedDisksTest, ManyScansBesideADeadDisk) {
  create({.members = {0}});
  write(0, 8);
  disk& dead = server.drive(3);
  dead.unplug();
  sleep_for(10s);
  dead.add_rule({.times = always, .action = rule_action::hold});
  dead.plug();
  sleep_for(10min);
  std::vector<pending_reply> scans;
  for (int i = 0; i < 4; i++) scans.push_back(controller->begin(scan_for_devices()));
  EXPECT_LT(slowest_read(0, 5min), 1min);
  for (const pending_reply& each : scans) EXPECT_TRUE(controller->await(each).good());
}

// While all units rest, the slow disk answers the six commands that a new unit takes, and no other.
TEST_F(EveryWaitEndsTest, AUnitIsMadeBesideASlowDisk) {
  create({.members = {0}});
  create({.members = {3}}, 1);
  write(0, 8);
  server.drive(3).delay(3s);
  const unit_layout layout = {.members = {2}};
  server.kernel().spawn("tool", [&] { EXPECT_TRUE(unit(2).create(layout).good()); });
  EXPECT_LT(slowest_read(0, 60s), 19s);
  server.kernel().join_spawned();
}

// The background asks it for its temperature, and a new unit waits for the background.
TEST_F(EveryWaitEndsTest, AUnitIsMadeBesideAnUnusedDiskThatIsDead) {
  create({.members = {0}});
  write(0, 8);
  sleep_for(40s);
  server.drive(3).add_rule({.times = always, .action = rule_action::hold});
  server.kernel().spawn("tool", [&] { create({.members = {2}}, 1); });
  EXPECT_LT(slowest_read(0, 100s), 1s);
  server.kernel().join_spawned();
}

TEST_F(EveryWaitEndsTest, AUnitIsMadeBesideADeadMemberAndAnUnusedDiskThatIsDead) {
  create({.members = {0}, .blocks = 2048});
  create({.level = raid_level::raid1, .members = {1, 2}}, 1);
  write(0, 8);
  sleep_for(40s);
  for (const unsigned dead : {2, 3}) {
    server.drive(dead).add_rule({.times = always, .action = rule_action::hold});
  }
  server.kernel().spawn("tool",
                        [&] { create({.members = {0}, .blocks = 2048, .first_block = 4096}, 2); });
  EXPECT_LT(slowest_read(0, 100s), 1s);
  server.kernel().join_spawned();
}

// The cable or the power is to blame: the unused disk is good, too.
TEST_F(EveryWaitEndsTest, AUnitIsMadeOnAnUnusedDiskThatWasSilentWithMembers) {
  create({.members = {0}});
  create({.level = raid_level::raid1, .members = {1, 2}}, 1);
  sleep_for(40s);
  for (const unsigned silent : {1, 2, 3}) {
    server.drive(silent).add_rule({.times = always, .action = rule_action::hold});
  }
  server.kernel().spawn("tool", [&] { create({.members = {3}}, 2); });
  sleep_for(90s);
  for (const unsigned silent : {1, 2, 3}) server.drive(silent).clear_rules();
  server.kernel().join_spawned();
  EXPECT_EQ(unit(1).state(), unit_state::ok);
}

// It answers everything else, and nobody has written to its unit since.
TEST_F(EveryWaitEndsTest, AUnitIsMadeBesideAMemberThatTakesNoWrites) {
  create({.members = {0}});
  create({.level = raid_level::raid1, .members = {2, 3}}, 1);
  write(0, 8);
  sleep_for(40s);
  server.drive(3).add_rule({.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  server.kernel().spawn("tool", [&] { create({.members = {1}}, 2); });
  EXPECT_LT(slowest_read(0, 100s), 1min);
  server.kernel().join_spawned();
  EXPECT_EQ(unit(1).state(), unit_state::degraded);
}

// No other disk could stand in for it, so it stays.
TEST_F(EveryWaitEndsTest, AUnitIsMadeAndDeletedOnADiskThatTakesNoWrites) {
  create({.members = {0}});
  write(0, 8);
  server.drive(1).add_rule({.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  server.kernel().spawn("tool", [&] {
    create({.members = {1}}, 1);
    sleep_for(10s);
    EXPECT_TRUE(unit(1).remove().good());
  });
  EXPECT_LT(slowest_read(0, 200s), 1min);
  server.kernel().join_spawned();
}

// Only the unit's own writes wait for the save that tells that it goes on alone.
TEST_F(EveryWaitEndsTest, AStartBesideADegradedUnitWhoseLastDiskTakesNoWrites) {
  create({.members = {0}});
  create({.level = raid_level::raid1, .members = {1, 2}}, 1);
  write(0, 8);
  server.drive(2).unplug();
  sleep_for(20s);
  load();
  server.drive(1).add_rule({.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  EXPECT_TRUE(controller->start(5s)) << log_tail();
  EXPECT_LT(slowest_read(0, 100s), 1s);
}

// The power may be to blame, or the enclosure.
TEST_F(EveryWaitEndsTest, MembersThatAllTakeNoWritesForAMinuteOutlastAChangeOfTheUnits) {
  create({.members = {0}, .blocks = 2048});
  create({.level = raid_level::raid1, .members = {1, 2}}, 1);
  sleep_for(10s);
  for (const unsigned paused : {1, 2}) {
    server.drive(paused).add_rule(
        {.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  }
  server.kernel().spawn("tool",
                        [&] { create({.members = {0}, .blocks = 2048, .first_block = 4096}, 2); });
  sleep_for(1min);
  for (const unsigned paused : {1, 2}) server.drive(paused).clear_rules();
  server.kernel().join_spawned();
  EXPECT_EQ(unit(1).state(), unit_state::ok);
}

// Units may wait for the disk that was away.
TEST_F(EveryWaitEndsTest, AScanForMissedEventsEndsAToolsCheck) {
  create({.members = {0}});
  write(0, 8);
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(2).lose_contact(2500ms);
  sleep_for(10s);
  server.drive(3).add_rule({.opcodes = {ata_read_verify}, .action = rule_action::hold});
  const pending_reply checked = controller->begin(check_medium(3));
  sleep_for(1s);
  const pending_reply scanned = controller->begin(release_hot_plug_events());
  EXPECT_LT(slowest_read(0, 60s), 20s);
  EXPECT_TRUE(controller->await(scanned).good());
  EXPECT_FALSE(controller->await(checked).good());
}

// A disk loses a write, and is reset. Before it gets that write again, the devices are scanned,
// since a disk came and went while a tool held such events back.
TEST_F(EveryWaitEndsTest, AScanBeforeASecondTry) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  create({.members = {2}}, 1);
  write(0, 8);
  sleep_for(60s);
  server.drive(2).add_rule({.opcodes = ata_writes, .action = rule_action::hold});
  const pending_reply written = controller->begin(unit(1).write_command(0, buffer(pattern(0, 8))));
  ASSERT_TRUE(controller->run(hold_hot_plug_events()).good());
  server.drive(3).lose_contact(2500ms);
  ASSERT_TRUE(controller->wait_for_log("D002 p0: device reset status=Success"));
  sleep_for(1s);
  const pending_reply scanned = controller->begin(release_hot_plug_events());
  EXPECT_LT(slowest_read(0, 10s), 5s);
  EXPECT_TRUE(controller->await(scanned).good());
  EXPECT_TRUE(controller->await(written).good());
}

// The loss is saved on all disks, and only the mirror's writes wait for that.
TEST_F(EveryWaitEndsTest, AMirrorLosesADiskWhileAnotherUnitsDiskHangs) {
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  create({.members = {2}}, 1);
  write(0, 2048);
  write(0, 8, 1, 1);
  sleep_for(30s);
  server.drive(2).hang();
  server.drive(0).add_rule({.opcodes = ata_writes, .times = always});
  const pending_reply written = controller->begin(unit().write_command(64, buffer(pattern(64, 8))));
  EXPECT_LT(slowest_read(0, 60s, 2048), 1s);
  EXPECT_TRUE(controller->await(written).good());
}

// What came later may pass it.
TEST_F(EveryWaitEndsTest, TheResetOfAUnitWaitsForItsOwnOlderCommandsAlone) {
  create({.members = {1}}, 1);
  write(0, 8, 1, 1);
  for (const bool cached : {false, true}) {
    create({.members = {0}, .cached = cached});
    write(0, 64);
    std::string answered;
    const auto note = [&](char name) { return [&, name](const reply&) { answered += name; }; };
    server.drive(0).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
    controller->submit(unit().read_command(0, buffer(4096)), note('r'));
    sleep_for(10ms);
    controller->submit(reset_unit(0), note('R'));
    sleep_for(10ms);
    controller->submit(unit().read_command(32, buffer(4096)), note('l'));
    EXPECT_LT(slowest_read(1, 5s), 100ms);
    EXPECT_EQ(answered, "l");
    server.drive(0).release();
    sleep_for(1s);
    EXPECT_EQ(answered, "lrR");
    EXPECT_TRUE(unit().remove().good());
  }
}

// Some of them wait for an event that never comes, or for all of the host's commands to end.
TEST_F(EveryWaitEndsTest, TheResetOfAUnitWhoseDeviceGotAToolsCommand) {
  create({.members = {0}});
  create({.members = {1}}, 1);
  write(0, 8, 1, 1);
  const buffer layout(configuration_buffer(*unit().layout()));
  const buffer every_device(std::vector<uint8_t>{1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF});
  const auto to_device = [](uint8_t opcode, uint8_t code, const buffer& data) -> command {
    return {.lun = unit_lun(0), .cdb = {opcode, code, 0, 0, 0, 0, 0, 8, 0, 0, 2, 0}, .data = data};
  };
  for (const command& from_tool : {to_device(0xC0, BMIC_NOTIFY_ON_EVENT, buffer(512)),
                                   to_device(0xC1, BMIC_SET_CONFIG, layout),
                                   to_device(0xC1, BMIC_PERFORM_DEVICE_MANAGEMENT, every_device)}) {
    const pending_reply first = controller->begin(from_tool);
    const pending_reply reset = controller->begin(reset_unit(0));
    sleep_for(10ms);
    const pending_reply made = controller->begin(management_command(
        BMIC_SET_CONFIG, 2, buffer(configuration_buffer({.members = {2}, .blocks = 2048})), true));
    EXPECT_LT(slowest_read(1, 10s), 3s);
    EXPECT_TRUE(controller->await(made).good());
    EXPECT_TRUE(controller->await(reset).good());
    EXPECT_TRUE(controller->await(first).good());
  }
}

// The flush waits for the reset, that for the read, and the read's second try for the PARSE task.
TEST_F(ModuleTest, AFlushBehindTheResetOfAUnitWithABadBlock) {
  start_with({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  write(0, 8);
  controller->cli("set diags_options 0x800000");  // its reads go to drive 0
  disk& drive = server.drive(0);
  drive.add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  const nanoseconds begun = now();
  std::vector<pending_reply> answers;
  for (const command& each :
       {unit().read_command(0, buffer(4096)), reset_unit(0), unit().synchronize_command()}) {
    answers.push_back(controller->begin(each));
    sleep_for(100ms);
  }
  ASSERT_EQ(drive.held(), 1u);
  drive.make_unreadable({0});
  drive.release();
  for (const pending_reply& each : answers) EXPECT_TRUE(controller->await(each).good());
  EXPECT_LT(now() - begun, 10s);
}

class OwnCachesTest : public EveryWaitEndsTest {
 protected:
  OwnCachesTest()
      : EveryWaitEndsTest(
            server_with_disks(4, 16384, {.solid_state = true, .keeps_cache_on = true})) {}
};

TEST_F(OwnCachesTest, AFlushOfEverythingWhileAToolChecksADisk) {
  create({.members = {0}});
  server.drive(3).add_rule({.opcodes = {ata_read_verify}, .action = rule_action::hold});
  const pending_reply checked = controller->begin(check_medium(3));
  sleep_for(1s);
  const buffer plain(std::vector<uint8_t>(4));
  const pending_reply flushed =
      controller->begin(management_command(BMIC_FLUSH_CACHE, 0, plain, true));
  sleep_for(100s);
  server.drive(3).release();
  EXPECT_TRUE(controller->await(flushed).good());
  EXPECT_TRUE(controller->await(checked).good()) << "the flush has ended it";
}

// Solid-state disks end like this.
TEST_F(SilentDisksTest, AUnitIsMadeBesideOneWhoseDisksRefuseAllWrites) {
  for (const raid_level level : {raid_level::raid0, raid_level::raid1}) {
    SCOPED_TRACE(name_of(level));
    for (const unsigned disk : {0, 1}) server.drive(disk).clear_rules();
    create({.level = level, .members = {0, 1}, .strip = 16});
    for (const unsigned disk : {0, 1}) {
      server.drive(disk).add_rule({.opcodes = ata_writes, .times = always});
    }
    std::vector<pending_reply> writes;
    for (uint64_t at = 0; at < 64 * 64; at += 64) {
      writes.push_back(controller->begin(unit().write_command(at, buffer(pattern(at, 64)))));
    }
    const nanoseconds begun = now();
    create({.members = {2}}, 1);
    EXPECT_LT(now() - begun, 1min);
    for (const pending_reply& each : writes) EXPECT_FALSE(controller->await(each).good());
  }
}

class ShortQueuesTest : public EveryWaitEndsTest {
 protected:
  ShortQueuesTest() : EveryWaitEndsTest(server_with_disks(2, 16384, {.queue_places = 4})) {}

  void expect_many_writes_to_end() {
    const nanoseconds begun = now();
    std::vector<pending_reply> writes;
    for (uint64_t at = 0; at < 500 * 32; at += 32) {
      writes.push_back(controller->begin(unit().write_command(at, buffer(pattern(at, 8)))));
    }
    for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
    EXPECT_LT(now() - begun, 100s);
  }
};

// The disk's queue could let hundreds of them fail three times before it is given up.
TEST_F(ShortQueuesTest, ManyWritesToAMirrorWhoseDiskHangs) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  for (uint64_t zone = 0; zone < 16; zone++) write(zone * 1024, 8);
  sleep_for(10s);
  server.drive(1).hang();
  expect_many_writes_to_end();
}

// The direct road could let them time out, a few at a time.
TEST_F(ShortQueuesTest, ManyWritesToAnUncachedMirrorWhoseDiskTakesNone) {
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  write(0, 8);
  sleep_for(10s);
  server.drive(1).add_rule({.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  expect_many_writes_to_end();
}

class NoQueuesTest : public EveryWaitEndsTest {
 protected:
  NoQueuesTest() : EveryWaitEndsTest(server_with_disks(2, 16384, {.queued_commands = false})) {}
};

// The tools set no limit, and have all of the disk's places: no other command could time out.
TEST_F(NoQueuesTest, AWriteBehindToolsQuestionsToADiskThatHangs) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  sleep_for(1min);
  server.drive(1).hang();
  std::vector<pending_reply> asked;
  for (int tools = 0; tools < 3; tools++) asked.push_back(controller->begin(smart_data(1)));
  sleep_for(1s);
  const pending_reply written = controller->begin(unit().write_command(0, buffer(pattern(0, 8))));
  sleep_for(2min);
  ASSERT_EQ(controller->commands_in_flight(), 0u);
  EXPECT_TRUE(controller->await(written).good());
}

// The unit's first write there waits until all disks have the configuration.
TEST_F(NoQueuesTest, AnotherUnitsWriteBehindAnEraseAndAQuestion) {
  create({.members = {0}});
  create({.members = {1}}, 1);
  sleep_for(1min);
  server.drive(1).add_rule({.opcodes = {ata_erase}, .action = rule_action::hold});
  const pending_reply erase = controller->begin(erase_disk(1)),
                      asked = controller->begin(smart_data(1)),
                      written = controller->begin(unit().write_command(0, buffer(pattern(0, 8))));
  sleep_for(2min);
  ASSERT_EQ(controller->commands_in_flight(), 0u);
  EXPECT_TRUE(controller->await(written).good());
}

class RotatingDisksTest : public EveryWaitEndsTest {
 protected:
  RotatingDisksTest()
      : EveryWaitEndsTest(server_with_disks(4, 1 << 17, {.takes_real_time = true})) {}
};

// The tool itself sets no limit.
TEST_F(RotatingDisksTest, AWriteBehindAToolsQuestionToADiskThatHangs) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  restart();
  sleep_for(1min);
  server.drive(1).hang();
  const pending_reply asked = controller->begin(is_awake(1));
  sleep_for(1s);
  const nanoseconds begun = now();
  write(0, 8, 2);
  EXPECT_LT(now() - begun, 100s);
  controller->await(asked);
}

// Which ends for it.
TEST_F(RotatingDisksTest, AWriteBehindACaptiveSelfTest) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 8);
  restart();
  sleep_for(1min);
  server.drive(1).add_rule({.opcodes = {ata_smart}, .action = rule_action::hold});
  const pending_reply tested =
      controller->begin(begin_self_test(1, self_test::brief_captive, 3600));
  sleep_for(1s);
  const nanoseconds begun = now();
  write(0, 8, 2);
  EXPECT_LT(now() - begun, 10s);
  EXPECT_FALSE(controller->await(tested).good());
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(RotatingDisksTest, AReadWhileAUnitWithASlowDiskIsScanned) {
  constexpr uint64_t blocks = 3 << 16, step = 2048;
  create({.level = raid_level::raid5, .members = {0, 1, 2, 3}, .blocks = blocks, .cached = false});
  for (uint64_t at = 0; at < blocks; at += step) write(at, step);
  while (!unit().scans()->initialised) sleep_for(10s);
  controller->cli("set continuous_scan 1");
  server.drive(1).delay(3s);
  for (uint64_t at = 0; at < blocks; at += step, sleep_for(10s)) {
    const nanoseconds begun = now();
    EXPECT_TRUE(holds(at, 8));
    EXPECT_LT(now() - begun, 1min);
  }
}

class CachedStripsTest : public EveryWaitEndsTest {
 protected:
  CachedStripsTest()
      : EveryWaitEndsTest(
            server_with_disks(5, 1 << 17, {.solid_state = true, .takes_real_time = true})) {}
};

// The reads fill the cache, each in so many pieces that it is served in parts.
TEST_F(CachedStripsTest, AUnitIsDeletedBesideStreamsFromTinyStrips) {
  constexpr uint64_t blocks = 1 << 18, step = 512;
  create({.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 2, .blocks = blocks});
  for (uint64_t zone = 0; zone < 16; zone++) write(zone * blocks / 16, 8);
  restart();
  uint64_t next = 0;
  for (int i = 0; i < 16; i++) {
    server.kernel().spawn("host", [&] {
      const buffer data(step * 512);
      while (next < blocks) controller->run(unit().read_command((next += step) - step, data));
    });
  }
  while (next < blocks) {
    create({.members = {4}}, 1);
    controller->cli("show cache");
    EXPECT_TRUE(unit(1).remove().good());
  }
  server.kernel().join_spawned();
}

}  // namespace
