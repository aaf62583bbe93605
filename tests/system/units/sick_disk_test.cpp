// A sick disk costs only its own units: the host's commands to all others are soon answered.
#include <map>

#include "src/base/management_codes.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

// The tests upset a disk with a hang, a delay, a rule or a pull, begin some command meanwhile, and
// then bound the slowest round of I/O on a unit that should not suffer. The fixture gives disks 0,
// 1 and 2 a unit of the same number each, so one constant names both the drive and its unit, and
// leaves 3 and 4 free for mirrors, spares and exchanges. Commands that may get stuck are begun as
// pending replies and awaited after the measurement, so the measuring thread itself is not caught
// behind them.
constexpr uint8_t sick = 0, other = 1, third = 2;  // units and their disks; two have none
// The fixture takes the numbers 0 to 2 and the configuring deed passes 3, so 4 is free. Two tests
// below use it for a mirror on disks 3 and 4, which then shares nothing with the sick disk.
constexpr uint8_t neighbour = 4;                   // a second unit on the sick disk

// What a tool or an operator does meanwhile.
std::map<std::string, command> deeds() {
  // The keys serve as trace texts and for lookups with at(), which throws if a test spells one
  // differently. A loop over the map runs in the order of the keys, so saving a setting comes
  // first and flushing all units last, whatever the order here.
  return {
      {"a tool asks for the firmware's state",
       {.cdb = {0x26, 0, 0, 0, 0, 0, BMIC_SENSE_DRIVE_FW_STATUS, 2, 0, 0}, .data = buffer(512)}},
      {"a unit is configured",
       management_command(BMIC_SET_CONFIG, 3,
                          buffer(configuration_buffer({.members = {3}, .blocks = 2048})), true)},
      {"a setting is saved", management_command(BMIC_SET_MP_DELAY, 0, buffer(2), true)},
      {"a unit is reset", reset_unit(other)},
      {"all units are flushed",
       management_command(BMIC_FLUSH_CACHE, 0, buffer(std::vector<uint8_t>(4)), true)},
  };
}

// With the disks' own caches off, and on.
class SickDiskTest : public UnitTest, public testing::WithParamInterface<bool> {
 protected:
  SickDiskTest()
      : UnitTest(server_with_disks(5, 16384, {.solid_state = true, .takes_real_time = true})) {
    start();
    for (const uint8_t number : {sick, other, third}) {
      create({.members = {number}}, number);
      // slowest_of_other() later reads blocks 0 to 7 back and expects pattern 1 in them. A test
      // that creates its measured unit again has to repeat this write.
      write(0, 64, 1, number);
    }
    if (GetParam()) controller->cli("set drive_cfg_flags 1");
    // Without this pause, a disk that a test upsets at once could be caught while it takes the
    // configuration, and the test would measure that as well.
    sleep_for(5s);  // the configuration is saved
  }

  // To a RAID 5 with a disk that hangs.
  std::vector<pending_reply> write_more_than_fits() {
    // The fixture's unit has to go first, as it has the same number and lies on the same disk.
    EXPECT_TRUE(unit(sick).remove().good());
    create({.level = raid_level::raid5, .members = {sick, 3, 4}, .strip = 128}, sick);
    // The disk hangs before the first write is sent, so its share of the data can't drain away
    // while the writes pile up.
    server.drive(sick).hang();
    std::vector<pending_reply> writes;
    for (uint64_t i = 0; i < 200; i++) {
      // Each write has 1024 blocks of 512 bytes, so 200 of them bring 100 MiB. The place wraps
      // after 16 writes: number 16 goes to 16384 % 16384 = 0 again, with the same data as number
      // 0.
      const uint64_t at = i * 1024 % 16384;
      writes.push_back(controller->begin(unit(sick).write_command(at, buffer(pattern(at, 1024)))));
    }
    return writes;
  }

  // The slowest of the other unit's reads, writes and flushes in that time.
  nanoseconds slowest_of_other(nanoseconds time) {
    nanoseconds slowest = 0ns;
    // The time bounds the start of the last round and not its end, so a stuck round makes the call
    // last longer. Callers also use the call as their clock, to let a disk be sick for that long.
    for (const nanoseconds end = now() + time; now() < end; sleep_for(100ms)) {
      const nanoseconds begun = now();
      EXPECT_TRUE(holds(0, 8, 1, other));
      // These are blocks 64 to 71, right behind those the fixture filled, so the writes don't
      // disturb what the next round reads.
      write(64, 8, 1, other);
      EXPECT_TRUE(unit(other).synchronize().good());
      // One figure covers a read, a write and a flush together, without the pause between rounds.
      // A limit of 1 s is thus for their sum.
      slowest = std::max(slowest, now() - begun);
    }
    return slowest;
  }
};

// Every test of the class runs twice, first with false and then with true.
INSTANTIATE_TEST_SUITE_P(DiskCaches, SickDiskTest, testing::Bool());

TEST_P(SickDiskTest, AFlushWaitsForItsOwnUnitsDisksAndOnlyOneOfAllUnitsForOpenWrites) {
  server.drive(sick).delay(3s);
  std::string answered;
  // Each reply appends its letter, so the string shows the order of the answers. The callbacks
  // refer to the local string, which is why all five must have arrived before the test ends.
  const auto note = [&](char name) { return [&, name](const reply&) { answered += name; }; };
  controller->submit(unit(sick).write_command(0, buffer(pattern(0, 8, 2))), note('w'));
  controller->submit(unit(sick).synchronize_command(), note('f'));
  sleep_for(100ms);
  controller->submit(unit(sick).write_command(8, buffer(pattern(8, 8, 2))), note('W'));
  controller->submit(unit(sick).synchronize_command(), note('F'));
  sleep_for(100ms);
  controller->submit(deeds().at("all units are flushed"), note('A'));
  // About 2.2 s have passed by the end of this, less than the 3 s the disk takes, so neither write
  // can have reached the disk and been answered.
  EXPECT_LT(slowest_of_other(2s), 1s);
  // With the disks' caches off both flushes are answered while the writes before them are still
  // open. With the caches on a flush has to go to the slow disk, so no letter is there yet.
  EXPECT_EQ(answered, GetParam() ? "" : "fF");
  sleep_for(20s);
  EXPECT_EQ(answered.size(), 5u) << answered;
  // The flush of all units comes after both writes too, and so has to be the last of the five.
  EXPECT_TRUE(answered.ends_with('A')) << answered;
}

// How many commands fail before the first of them has the disk reset depends on the threads' turns.
TEST_P(SickDiskTest, OneResetServesAllTheCommandsThatFailedWithALink) {
  nanoseconds slowest = 0ns;
  // Each round has 256 / 8 = 32 writes under way when the link drops. As the number that fails
  // together varies, many rounds are needed to meet the awkward cases, and the worst of them
  // counts.
  for (int round = 0; round < 16; round++) {
    std::vector<pending_reply> writes;
    for (uint64_t at = 0; at < 256; at += 8) {
      writes.push_back(controller->begin(unit(sick).write_command(at, buffer(pattern(at, 8)))));
    }
    server.drive(sick).flicker(1500ms);
    const nanoseconds begun = now();
    for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
    slowest = std::max(slowest, now() - begun);
    sleep_for(5s);
  }
  // The limit has room for the flicker of 1.5 s and a reset after it, but not for a long row of
  // resets, one for each failed write.
  EXPECT_LT(slowest, 8s);
  EXPECT_EQ(unit(sick).state(), unit_state::ok);
}

TEST_P(SickDiskTest, APulledDiskHoldsUpItsOwnUnitsWhileANewOneHangs) {
  auto& added = server.drive(3);
  added.unplug();
  sleep_for(5s);
  // This is set before replace(), so that the new disk hangs from the moment it is put in and the
  // controller meets it in that state.
  added.on_replace = [&] { added.hang(); };
  added.replace();
  sleep_for(3s);
  // By now the new disk has been hanging for 3 s. The pull of another one gives the controller a
  // second change to look into while it is still busy with the first.
  server.drive(third).unplug();
  sleep_for(2s);
  // The stack's question to each disk has to wait, but nothing else behind it.
  const pending_reply reset = controller->begin(reset_unit(other));
  EXPECT_LT(slowest_of_other(20s), 1s);
  EXPECT_EQ(unit(other).state(), unit_state::ok);
  // The reset may take its time behind the hanging disk, so it is awaited after the measurement
  // and merely has to succeed.
  EXPECT_TRUE(controller->await(reset).good());
}

TEST_P(SickDiskTest, APulledDiskHoldsUpNobodyWhileANewOneSettles) {
  ASSERT_TRUE(unit(other).remove().good());
  create({.level = raid_level::raid1, .members = {other, 4}}, other);
  // The unit is a new one, so it needs the pattern again that slowest_of_other() checks.
  write(0, 64, 1, other);
  server.drive(3).unplug();
  sleep_for(5s);
  server.drive(3).plug();
  sleep_for(1s);
  // Disk 3 has been back for 1 s and is still settling when the mirror that is measured loses its
  // own member. That is why the limit below is 2 s and not 1 s.
  server.drive(4).unplug();
  // It is a disk of this very unit, and its link might have come back.
  EXPECT_LT(slowest_of_other(12s), 2s);
}

TEST_P(SickDiskTest, NobodyElseWaitsWhenAnotherDiskIsPulledBesideOneThatHangs) {
  // The read is begun before the hang, so that the disk has a command open when it stops
  // answering.
  const pending_reply held = controller->begin(unit(sick).read_command(0, buffer(8 * 512)));
  server.drive(sick).hang();
  server.drive(third).unplug();
  EXPECT_LT(slowest_of_other(40s), 1s);
  // Whether the read succeeds doesn't matter here. It is awaited so that no command is left open
  // at the end.
  controller->await(held);
}

// The image is being saved meanwhile, which waits for the sick disk.
TEST_P(SickDiskTest, ASpareThatIsLostAtWorkHoldsUpItsOwnUnitsOnly) {
  ASSERT_TRUE(unit(third).remove().good());
  create({.level = raid_level::raid1, .members = {third, 3}, .spares = {4}}, third);
  // With its writes held, the sick disk can't take the image, so the saving that the next losses
  // cause stays unfinished during the whole measurement.
  server.drive(sick).add_rule(
      {.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  server.drive(3).unplug();
  sleep_for(800ms);
  // The spare goes 800 ms after the member it replaces, when it has just been put to work.
  server.drive(4).unplug();
  EXPECT_LT(slowest_of_other(40s), 1s);
  server.drive(sick).release();
}

TEST_P(SickDiskTest, ANewDiskIsRebuiltThoughTheFailureOfTheOldOneIsStillBeingSaved) {
  ASSERT_TRUE(unit(third).remove().good());
  create({.level = raid_level::raid1, .members = {third, 3}}, third);
  write(0, 8, 1, third);
  sleep_for(5s);
  // The record that disk 3 has failed can't be completed while these writes are held. It is
  // released only after the new disk has been noticed, so the arrival surely falls into the
  // saving.
  server.drive(sick).add_rule(
      {.opcodes = ata_writes, .times = always, .action = rule_action::hold});
  server.drive(3).add_rule({.times = always});
  // Every command to disk 3 now fails, and this write gives the controller a reason to send it
  // some. The other half of the mirror lets the write succeed in the end.
  const pending_reply load = controller->begin(unit(third).write_command(0, buffer(pattern(0, 8))));
  ASSERT_TRUE(controller->wait_for_log("Fail device: D003")) << log_tail();
  // The rule is taken away before the exchange, or the new disk would fail its commands like the
  // old one.
  server.drive(3).clear_rules();
  server.drive(3).replace();
  ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug D003")) << log_tail();
  server.drive(sick).release();
  EXPECT_TRUE(controller->await(load).good());
  EXPECT_TRUE(controller->wait_for_log("Ending rebuild U02 D003 status=0x0")) << log_tail();
}

// Right after it was given a command.
TEST_P(SickDiskTest, NothingThatIsDoneToOthersWaitsForADiskThatHangs) {
  // All five deeds run on the same controller one after the other. Waking the disk, collecting
  // both replies and resting for 10 s keeps one round's trouble out of the next.
  for (const auto& [name, deed] : deeds()) {
    SCOPED_TRACE(name);
    const pending_reply held = controller->begin(unit(sick).read_command(0, buffer(8 * 512)));
    server.drive(sick).hang();
    const pending_reply done = controller->begin(deed);
    EXPECT_LT(slowest_of_other(15s), 1s);
    server.drive(sick).wake();
    EXPECT_TRUE(controller->await(done).good());
    EXPECT_TRUE(controller->await(held).good());
    sleep_for(10s);
  }
}

// What a tool asks about the disk itself, or has written to all disks.
TEST_P(SickDiskTest, OnlyTheToolWaitsThatAsksAboutADiskThatHangs) {
  // Bytes 7 and 8 hold the length of the transfer, high byte first: 2 and 0 are 2 * 256 = 512, the
  // size of the buffer. The two background commands transfer nothing.
  const std::map<std::string, std::vector<uint8_t>> questions = {
      {"its identity", {0x26, 0, 0, 0, 0, 0, BMIC_TAPE_INQ, 2, 0, 0}},
      {"its monitoring afresh", {0x26, 0, 0, 0, 0x80, 0, BMIC_MON_PERF, 2, 0, 0}},
      {"everybody's monitoring log", {0x26, 0, 1, 0, 0x08, 0, BMIC_MON_PERF, 2, 0, 0}},
      {"its new firmware", {0x26, 0, 0, 1, 1, 0, BMIC_READ_DRIVE_FW_UPDATE, 2, 0, 0}},
      {"its error log cleared", {0x26, 0, 0, 0, 0x80, 0, BMIC_DRV_ERRLOG, 2, 0, 0}},
      {"its control words", {0x27, 0, 0, 0, 0, 1, BMIC_MP_PARAM_CTL, 2, 0, 0}},
      {"the host's messages", {0x27, 0, 0, 0, 0, 0, BMIC_WRITE_WELLNESS, 2, 0, 0}},
      {"a bad block", {0x27, 0, 0, 0, 0, 0, BMIC_MARK_BAD_SECTOR, 2, 0, 0}},
      {"the background at rest", {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_DISABLE, 0, 0, 0}},
      {"the background again", {0x26, 0, 0, 0, 0, 0, BMIC_BKGND_ENABLE, 0, 0, 0}},
  };
  for (const auto& [name, cdb] : questions) {
    SCOPED_TRACE(name);
    server.drive(sick).hang();
    const pending_reply asked = controller->begin({.cdb = cdb, .data = buffer(512)});
    EXPECT_LT(slowest_of_other(10s), 1s);
    server.drive(sick).wake();
    // An error would do as an answer, since some of these requests may well be refused. What must
    // not happen is that the command gets lost.
    EXPECT_FALSE(controller->await(asked).lost);
    sleep_for(10s);
  }
}

TEST_P(SickDiskTest, AUnitIsLabelledBesideADiskThatHangs) {
  server.drive(sick).hang();
  const buffer label(std::vector<uint8_t>(68, 7));
  // The length in bytes 6 to 9 of the command has to match the label, here 68.
  const pending_reply labelled = controller->begin(
      {.lun = unit_lun(other), .cdb = {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0}, .data = label});
  EXPECT_LT(slowest_of_other(40s), 1s);
  server.drive(sick).wake();
  EXPECT_TRUE(controller->await(labelled).good());
}

// Nobody uses the disk, so nobody has noticed yet.
TEST_P(SickDiskTest, AnIdleDiskThatHangsIsGivenUpBeforeAllOthersHaveToWaitForIt) {
  ASSERT_TRUE(unit(sick).remove().good());
  // On a mirror the sick disk can be given up without losing the unit, which makes the decision
  // visible as a degraded state.
  create({.level = raid_level::raid1, .members = {sick, 4}}, sick);
  sleep_for(10s);
  server.drive(sick).hang();
  const pending_reply configured = controller->begin(deeds().at("a unit is configured"));
  EXPECT_LT(slowest_of_other(110s), 1s);
  // The disk is not woken in this test, so the configuring can't have been rescued by its
  // recovery.
  EXPECT_TRUE(controller->await(configured).good());
  EXPECT_EQ(unit(sick).state(), unit_state::degraded);
}

// A flush may take a minute. Only then is the disk reset, which helps it.
TEST_P(SickDiskTest, ADiskIsNotGivenUpBeforeTheResetThatHelpsIt) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid1, .members = {sick, 4}, .cached = false}, sick);
  write(0, 8, 1, sick);
  sleep_for(10s);
  // The unit is not cached and the rule catches nothing but the flush, so the disk looks well in
  // every other respect.
  server.drive(sick).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  const pending_reply flushed = controller->begin(unit(sick).synchronize_command());
  sleep_for(100ms);
  const pending_reply configured = controller->begin(deeds().at("a unit is configured"));
  EXPECT_TRUE(controller->await(configured).good());
  EXPECT_TRUE(controller->await(flushed).good());
  // A mirror would also survive the loss of the disk, and both commands would succeed. Only the
  // state tells that the disk was kept.
  EXPECT_EQ(unit(sick).state(), unit_state::ok) << log_tail();
}

// Its commands time out, are sent again, and others follow: the disk is never idle.
TEST_P(SickDiskTest, NothingThatIsDoneToOthersWaitsForASickDiskUnderLoad) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid1, .members = {sick, 4}, .cached = false}, sick);
  bool over = false;
  for (uint64_t at = 0; at < 64; at += 16) {
    // Each of the four writers has 8 blocks of its own, at 0, 16, 32 and 48, so their writes don't
    // overlap. They refer to the local flag, which must outlive them: it is set and they are
    // joined before the test returns.
    server.kernel().spawn("writer", [&, at] {
      for (; !over; sleep_for(3ms)) write(at, 8, 1, sick);
    });
  }
  const std::map<std::string, void (*)(host::disk&)> sicknesses = {
      {"hangs", [](host::disk& disk) { disk.hang(); }},
      {"flickers", [](host::disk& disk) { disk.flicker(1500ms); }},
  };
  for (const auto& [sickness, begin] : sicknesses) {
    for (const auto& [name, deed] : deeds()) {
      SCOPED_TRACE(name + " while a disk " + sickness);
      begin(server.drive(sick));
      // This gives the writers time to run into the sickness before the deed is begun.
      sleep_for(100ms);
      const pending_reply done = controller->begin(deed);
      EXPECT_LT(slowest_of_other(28s), 1s);
      server.drive(sick).wake();
      EXPECT_TRUE(controller->await(done).good());
      sleep_for(10s);
    }
  }
  over = true;
  server.kernel().join_spawned();
}

// Each command takes nearly as long as it may, and the stack's questions come in between.
TEST_P(SickDiskTest, ADiskThatStaysSlowIsGivenUpBeforeAllOthersHaveToWaitForIt) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid1, .members = {sick, 4}, .cached = false}, sick);
  bool over = false;
  for (uint64_t at = 0; at < 27 * 8; at += 8) {
    server.kernel().spawn("writer", [&, at] {
      for (; !over; sleep_for(20ms)) write(at, 8, 1, sick);
    });
  }
  sleep_for(1s);
  // From here on each answer takes 16.5 s. The deed is begun 16 s later, just before the first of
  // the slow commands comes back.
  server.drive(sick).delay(16500ms);
  // The stack's own questions to the disk fail, while reads and writes are merely slow.
  server.drive(sick).add_rule(
      {.opcodes = {ata_identify_device, ata_read_log, ata_check_power_mode}, .times = always});
  sleep_for(16s);
  const pending_reply configured = controller->begin(deeds().at("a unit is configured"));
  // The others may have to wait here, unlike in most tests, but less than a minute, and the disk
  // has to be given up within that.
  EXPECT_LT(slowest_of_other(120s), 60s);
  EXPECT_TRUE(controller->await(configured).good());
  EXPECT_EQ(unit(sick).state(), unit_state::degraded);
  over = true;
  server.kernel().join_spawned();
  // The writers have to be joined first. Then all 27 * 8 = 216 blocks must be right, although the
  // mirror lost a member under the load.
  EXPECT_TRUE(holds(0, 27 * 8, 1, sick));
}

TEST_P(SickDiskTest, ALongCommandOfTheHostCostsNoDisk) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid1, .members = {sick, 4}, .cached = false}, sick);
  // Ordinary reads and writes pass, so the disk is in order but for the two kinds of commands the
  // host sends it here.
  server.drive(sick).add_rule(
      {.opcodes = {ata_read_verify, ata_smart}, .times = always, .action = rule_action::hold});
  // It verifies 256 blocks from block 9 on: bytes 2 to 5 are the address, and bytes 7 and 8 the
  // length, 1 * 256 + 0.
  const command verify = {.lun = drive_lun(sick), .cdb = {0x2F, 0, 0, 0, 0, 9, 0, 0, 1, 0}};
  for (const command& each : {verify, begin_self_test(sick, self_test::brief_captive)}) {
    const pending_reply answer = controller->begin(each);
    sleep_for(1s);
    write(0, 64, 2, sick);
    EXPECT_FALSE(controller->await(answer).good());
    EXPECT_EQ(unit(sick).state(), unit_state::ok);
  }
}

TEST_P(SickDiskTest, AToolThatWaitsForADiskThatHangsHidesItFromNobody) {
  server.drive(sick).hang();
  const pending_reply asked = controller->begin(smart_data(sick));
  sleep_for(100ms);
  const pending_reply configured = controller->begin(deeds().at("a unit is configured"));
  EXPECT_LT(slowest_of_other(20s), 1s);
  server.drive(sick).wake();
  EXPECT_TRUE(controller->await(configured).good());
  controller->await(asked);
}

// The ERROR task tries to start the disk, and nobody else must wait for that.
TEST_P(SickDiskTest, AFlushOfADiskThatFailsEveryCommandHoldsNobodyUp) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid1, .members = {sick, 4}, .blocks = 4096}, sick);
  // The second mirror lies directly behind the first on the same two disks, so a failing disk
  // concerns both units.
  create({.level = raid_level::raid1, .members = {sick, 4}, .blocks = 4096, .first_block = 4096},
         neighbour);
  write(0, 64, 1, sick);
  write(0, 64, 1, neighbour);
  sleep_for(5s);
  server.drive(sick).add_rule({.times = always});
  // This write makes the failure known. 100 ms later the flush of the second unit comes, while the
  // first failure is still being dealt with.
  const pending_reply written =
      controller->begin(unit(sick).write_command(0, buffer(pattern(0, 8, 2))));
  sleep_for(100ms);
  const pending_reply flush = controller->begin(unit(neighbour).synchronize_command());
  EXPECT_LT(slowest_of_other(15s), 1s);
  EXPECT_TRUE(controller->await(written).good());
  EXPECT_TRUE(controller->await(flush).good());
}

TEST_P(SickDiskTest, LargeWritesToASickDiskLeaveTheOthersTheirMemory) {
  const std::vector<pending_reply> writes = write_more_than_fits();
  EXPECT_LT(slowest_of_other(10s), 1s);
  EXPECT_TRUE(controller->run(reset_unit(sick)).good());
  // The disk still hangs, so the writes have to end well without it. RAID 5 can do that with one
  // member missing.
  for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
}

TEST_P(SickDiskTest, WritesThatWaitForMemoryEndWhenTheirUnitFails) {
  const std::vector<pending_reply> writes = write_more_than_fits();
  sleep_for(1s);
  // With the first member hanging, these two leave the RAID 5 nothing to work with. The writes
  // have to be answered with an error then, and not wait for memory any longer.
  server.drive(3).unplug();
  server.drive(4).unplug();
  for (const pending_reply& each : writes) EXPECT_FALSE(controller->await(each).good());
}

// More often than there is memory for.
TEST_P(SickDiskTest, NobodyElseWaitsWhileAUnitIsVerified) {
  server.drive(sick).hang();
  std::vector<pending_reply> each;
  for (int i = 0; i < 100; i++) {
    // Bytes 7 and 8 ask for 0x1000 = 4096 blocks, or 2 MiB, so the hundred of them cover 200 MiB.
    each.push_back(
        controller->begin({.lun = unit_lun(sick), .cdb = {0x2F, 0, 0, 0, 0, 0, 0, 0x10, 0, 0}}));
  }
  EXPECT_LT(slowest_of_other(15s), 1s);
  server.drive(sick).wake();
  for (const pending_reply& verified : each) EXPECT_TRUE(controller->await(verified).good());
}

TEST_P(SickDiskTest, NothingElseWaitsBehindACommandThatWaitsForASickDisk) {
  server.drive(sick).delay(18s);
  std::vector<pending_reply> waiting;
  waiting.push_back(controller->begin(unit(sick).read_command(0, buffer(8 * 512))));
  // If the 16 resets waited for the slow disk one after the other, they would take 16 * 18 = 288
  // s, far beyond the 200 s that the shutdown gets below.
  for (int i = 0; i < 16; i++) waiting.push_back(controller->begin(reset_unit(other)));
  const nanoseconds begun = now();
  EXPECT_TRUE(controller->run(message(3, 0)).good());
  EXPECT_TRUE(controller->run(abort_task_set(3)).good());
  EXPECT_LT(now() - begun, 1s);

  EXPECT_TRUE(controller->stop());
  EXPECT_LT(now() - begun, 200s) << "the shutdown waited for each of the others in turn";
  for (const pending_reply& each : waiting) EXPECT_TRUE(controller->await(each).good());
}

TEST_P(SickDiskTest, ABadBlockIsRepairedBesideADiskThatHangs) {
  create({.level = raid_level::raid1, .members = {3, 4}}, neighbour);
  write(0, 64, 1, neighbour);
  sleep_for(5s);
  server.drive(sick).hang();
  // Disk 3 loses block 24 and disk 4 block 32. As they differ, each bad block has a good copy on
  // the other disk, and the read of 64 blocks meets both.
  for (const unsigned copy : {3, 4}) server.drive(copy).make_unreadable(block{copy * 8});
  const nanoseconds begun = now();
  EXPECT_TRUE(holds(0, 64, 1, neighbour));
  EXPECT_LT(now() - begun, 1s);
  server.drive(sick).wake();
}

// The ERROR task sends the failed commands once more, and then has its hands free.
TEST_P(SickDiskTest, ABadBlockElsewhereIsServedWhileADiskLetsReadsTimeOut) {
  create({.level = raid_level::raid1, .members = {3, 4}}, neighbour);
  write(0, 64, 1, neighbour);
  ASSERT_TRUE(unit(sick).remove().good());
  create({.members = {sick}}, sick);
  sleep_for(5s);
  server.drive(sick).add_rule({.opcodes = ata_reads, .times = always, .action = rule_action::hold});
  const pending_reply failing = controller->begin(unit(sick).read_command(0, buffer(4096)));
  nanoseconds slowest = 0ns;
  for (const nanoseconds end = now() + 60s; now() < end; sleep_for(500ms)) {
    const nanoseconds begun = now();
    // The blocks are spoiled again in every round, because the read before may have had them
    // repaired.
    for (const unsigned copy : {3, 4}) server.drive(copy).make_unreadable(block{copy * 8});
    EXPECT_TRUE(holds(0, 64, 1, neighbour));
    slowest = std::max(slowest, now() - begun);
  }
  EXPECT_LT(slowest, 1s);
  server.drive(sick).clear_rules();
  controller->await(failing);
}

// Reads of a missing member, which parity takes, and of a bad block go to the ERROR task. But every
// disk that is there answers.
TEST_P(SickDiskTest, NeitherAMissingMemberNorABadBlockPutsACommandOff) {
  ASSERT_TRUE(unit(sick).remove().good());
  create({.level = raid_level::raid5, .members = {sick, 3, 4}}, sick);
  // The unit on this disk has no redundancy, so each read of block 80 must fail and keeps giving
  // work to the error handling.
  server.drive(other).make_unreadable(block{80});
  server.drive(sick).unplug();
  wait_for(unit_state::degraded, sick);
  sleep_for(5s);
  bool over = false;
  server.kernel().spawn("writer", [&] {
    for (uint64_t at = 0; !over; at += 64) write(at % 16384, 8, 1, sick);
  });
  server.kernel().spawn("reader", [&] {
    std::vector<uint8_t> block(512);
    while (!over) EXPECT_FALSE(unit(other).read(80, block).good());
  });
  sleep_for(100ms);
  const nanoseconds begun = now();
  EXPECT_TRUE(controller->write_management(BMIC_SET_MP_DELAY, {0, 0}).good());
  EXPECT_LT(now() - begun, 1s);
  over = true;
  server.kernel().join_spawned();
}

// Its threads lose the processor for a few tenths of a second now and then.
class BusyMachineTest : public UnitTest, public testing::WithParamInterface<uint64_t> {
 protected:
  BusyMachineTest()
      : UnitTest(server_with_disks(3, 4096, {},
                                   {.machine = {.seed = GetParam(), .longest_stall = 800ms}})) {
    start();
  }
};
// The end is not included, so the seeds are 1 to 8.
INSTANTIATE_TEST_SUITE_P(Seeds, BusyMachineTest, testing::Range<uint64_t>(1, 9));

TEST_P(BusyMachineTest, ANewDiskIsNotBlamedForTheTimeOutOfTheOldOne) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false});
  write(0, 64);
  sleep_for(60s);
  server.drive(1).hang();
  bool over = false;
  const auto keep_busy = [&](bool writes) {
    // The choice between writes and reads is copied, as this call returns long before its thread
    // ends. The flag is shared, so that the end of the test reaches both threads.
    server.kernel().spawn("host", [&, writes] {
      std::vector<uint8_t> data(8 * 512);
      for (uint64_t at = 0; !over; at = (at + 8) % 4096) {
        writes ? unit().write(at, data) : unit().read(at, data);
        sleep_for(30ms);
      }
    });
  };
  keep_busy(true), keep_busy(false);
  // The old disk has been hanging for 57 s when it is exchanged, so that the time-out of its
  // commands falls close to the arrival of the new one. The stalls of the threads vary which comes
  // first.
  sleep_for(57s);
  server.drive(1).wake();
  server.drive(1).replace();
  sleep_for(60s);
  EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  over = true;
  server.kernel().join_spawned();
}

TEST_P(BusyMachineTest, ANewDiskIsTakenInThoughTheOldOneIsStillTakingItsRecord) {
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  bool over = false;
  server.kernel().spawn("host", [&] {
    for (uint64_t at = 0; !over; at = (at + 8) % 4096, sleep_for(20ms))
      unit().write(at, pattern(at, 8));
  });
  disk& ailing = server.drive(1);
  for (unsigned exchanges = 0; exchanges < 6; exchanges++) {
    // The disk of the round before has to be rebuilt first, or the next failure would hit a mirror
    // with a single good member.
    wait_for(unit_state::ok);
    ailing.add_rule({.times = always});
    ailing.delay(1s);
    wait_for(unit_state::degraded);
    // The pause grows from 0 to 2.5 s in steps of 500 ms, so the exchange meets different stages
    // of the record that the slow old disk is taking.
    sleep_for(exchanges * 500ms);
    ailing.clear_rules();
    ailing.delay(0s);
    ailing.replace();
    ailing.unplug();
    ailing.plug(1s);
    sleep_for(25s);
  }
  wait_for(unit_state::ok);
  over = true;
  server.kernel().join_spawned();
}

}  // namespace
