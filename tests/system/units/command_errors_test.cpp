// Drives that fail commands or can't read blocks, and what the host sees of it.
#include <gmock/gmock.h>

#include <random>

#include "tests/support/sense.h"
#include "tests/system/fixtures/stored_copy.h"
#include "tests/system/fixtures/unit_fixture.h"

namespace {

using namespace host;
using std::chrono::seconds;
using testing::HasSubstr;

class RecoveryTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  // After the restart no cache holds the data.
  void create_written(raid_level level, const drive_set& members, uint64_t blocks = 512) {
    create({.level = level, .members = members, .strip = 16});
    write(0, blocks);
    restart();
  }

  reply read(uint64_t block, uint64_t count = 1) {
    return controller->run(unit().read_command(block, buffer(count * unit_block_size)));
  }

  uint64_t reads_of(unsigned drive, uint64_t block) {
    return std::ranges::count_if(server.drive(drive).trace(), [=](const received_command& command) {
      return std::ranges::count(ata_reads, command.opcode) && block - command.lba < command.count;
    });
  }

  uint64_t writes_to(unsigned drive) {
    return std::ranges::count_if(server.drive(drive).trace(), [](const received_command& command) {
      return std::ranges::count(ata_writes, command.opcode) != 0;
    });
  }

  // Of a mirror on drives 0 and 1: the copy that a read of the block goes to.
  unsigned copy_serving(uint64_t block) {
    server.drive(0).trace();
    EXPECT_TRUE(read(block).good());
    return reads_of(0, block) ? 0 : 1;
  }
};

TEST_F(RecoveryTest, AMirrorServesAnUnreadableBlockAndRepairsIt) {
  start();
  create_written(raid_level::raid1, {0, 1});
  disk& drive = server.drive(copy_serving(100));
  drive.make_unreadable(block{100});
  EXPECT_TRUE(holds(100, 1));
  EXPECT_TRUE(drive.readable(block{100}));
  EXPECT_EQ(drive.dump(block{100}), pattern(100, 1));
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_TRUE(controller->wait_for_log("Clear media error"));
}

TEST_F(RecoveryTest, DataSurvivesWhileEveryBlockIsReadableSomewhere) {
  start();
  create_written(raid_level::raid1, {0, 1});
  server.drive(0).make_unreadable(block{33});
  server.drive(1).make_unreadable(block{38});
  EXPECT_TRUE(holds(32, 8));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(RecoveryTest, ParityServesAnUnreadableBlockAndRepairsIt) {
  start();
  create_written(raid_level::raid5, {0, 1, 2});
  server.drive(1).make_unreadable(block{5});  // block 21 of the unit
  EXPECT_TRUE(holds(0, 64));
  EXPECT_TRUE(server.drive(1).readable(block{5}));
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, 256));
}

// Until the unit is initialised, the parity of blocks that were never written means nothing.
TEST_F(RecoveryTest, OnlyTheUnreadableBlockIsTakenFromParity) {
  server.drive(0).overwrite(block{0}, pattern(0, 16, 9));
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  server.drive(0).make_unreadable(block{5});
  server.drive(0).make_unreadable(block{9});
  write(16, 12);  // the new parity needs these blocks of drive 0
  server.drive(0).heal();
  server.drive(1).unplug();
  EXPECT_TRUE(holds(16, 9));
  EXPECT_TRUE(holds(26, 2));
}

TEST_F(RecoveryTest, WithoutRedundancyOnlyTheBlockIsLost) {
  const struct {
    raid_level level;
    drive_set members;
  } units[] = {{raid_level::raid0, {0}}, {raid_level::raid1, {1, 2}}};
  start();
  for (const auto& [level, members] : units) {
    SCOPED_TRACE(name_of(level));
    create_written(level, members);
    const bool mirror = members.size() == 2;
    if (mirror) {
      server.drive(members[1]).unplug();
      wait_for(unit_state::degraded);
    }
    server.drive(members[0]).make_unreadable(block{100});
    const reply answer = read(96, 8);
    EXPECT_EQ(answer.command_status, command_target_status);
    EXPECT_EQ(answer.sense, sense(3, 0x11));
    server.drive(members[0]).trace();
    EXPECT_FALSE(read(100).good());
    EXPECT_EQ(writes_to(members[0]), 0u) << "trying again is no reason for a save";
    EXPECT_TRUE(holds(0, 100));
    EXPECT_TRUE(holds(101, 100));
    EXPECT_EQ(unit().state(), mirror ? unit_state::degraded : unit_state::ok);
    write(100, 1, 2);
    EXPECT_TRUE(holds(100, 1, 2));
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(RecoveryTest, AParityWriteReplacesABlockThatNobodyCanRead) {
  start();
  create_written(raid_level::raid5, {0, 1, 2});
  // Blocks 3 and 19 of the unit: neither can be made from the other.
  server.drive(0).make_unreadable(block{3});
  server.drive(1).make_unreadable(block{3});
  write(2, 3, 2);
  restart();
  EXPECT_TRUE(holds(2, 3, 2));
  EXPECT_FALSE(read(19).good()) << "its data is gone, and nothing may stand in for it";
  EXPECT_TRUE(holds(16, 3));
  EXPECT_TRUE(holds(20, 12));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

// Its parity can neither be known nor marked unreadable. Many solid-state disks are like this.
TEST_F(RecoveryTest, ABlockWhoseLossCannotBeMarkedCostsItsWriteAndNoDisk) {
  for (unsigned drive = 0; drive < 3; drive++) {
    server.drive(drive).add_rule({.opcodes = {ata_write_uncorrectable}, .times = always});
  }
  start();
  create_written(raid_level::raid5, {0, 1, 2});
  const auto overwrite = [&](unit_state state) {
    EXPECT_FALSE(unit().write(2, pattern(2, 3, 2)).good());
    restart();
    EXPECT_FALSE(read(3).good());
    EXPECT_FALSE(read(19).good()) << "its data is gone, and nothing may stand in for it";
    EXPECT_TRUE(holds(0, 3));
    EXPECT_TRUE(holds(4, 15));
    EXPECT_TRUE(holds(20, 492));
    EXPECT_EQ(unit().state(), state);
  };
  server.drive(0).make_unreadable(block{3});
  server.drive(1).make_unreadable(block{3});
  overwrite(unit_state::ok);
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  overwrite(unit_state::degraded);
  write(0, 32, 2);
  EXPECT_TRUE(holds(0, 32, 2)) << "a write of the whole row needs no old data";
}

TEST_F(RecoveryTest, AWriteErrorIsTriedAgainOrCostsTheDrive) {
  constexpr uint8_t stays = 0;
  const struct {
    const char* what;
    unsigned times;
    uint8_t status;
    uint8_t error;
    uint8_t failure_reason;
  } faults[] = {
      {"aborted for a while", 4, status_failed, error_aborted, stays},
      {"a bad block for a while", 3, status_failed, error_no_such_block, stays},
      {"aborted", always, status_failed, error_aborted, 14},
      {"a device fault", always, status_failed | status_fault, 0, 13},
      {"no medium", always, status_failed, 0x02, 12},
      {"medium changed", always, status_failed, 0x20, 43},
  };
  start();
  for (const auto& fault : faults) {
    SCOPED_TRACE(fault.what);
    create({.level = raid_level::raid1, .members = {0, 1}});
    server.drive(1).add_rule({.opcodes = ata_writes,
                              .first = 100,
                              .count = 1,
                              .times = fault.times,
                              .status = fault.status,
                              .error = fault.error});
    write(96, 8);
    stop();
    server.drive(1).clear_rules();
    EXPECT_EQ(server.drive(0).dump(block{96}, 8), pattern(96, 8));
    EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), fault.failure_reason);
    if (fault.failure_reason == stays) {
      EXPECT_TRUE(xor_is_zero({0, 1}, 96, 8));
    }
    server.drive(0).replace();
    server.drive(1).replace();
    sleep_for(seconds(3));
    start();
  }
}

// Solid-state disks end like this.
TEST_F(RecoveryTest, ADiskThatAUnitNeedsIsStillReadOnceItRefusesEveryWrite) {
  const struct {
    raid_level level;
    drive_set worn_out;
    uint8_t status;
    unit_state state;
  } units[] = {{raid_level::raid0, {1}, status_failed, unit_state::ok},
               {raid_level::raid0, {0, 1}, status_failed | status_fault, unit_state::ok},
               {raid_level::raid1, {0, 1}, status_failed, unit_state::degraded},
               {raid_level::raid1, {0, 1}, status_failed | status_fault, unit_state::degraded}};
  start();
  for (const auto& [level, worn_out, status, state] : units) {
    SCOPED_TRACE(testing::Message() << name_of(level) << ", status " << unsigned{status});
    create_written(level, {0, 1});
    for (const unsigned drive : worn_out) {
      server.drive(drive).add_rule({.opcodes = ata_writes, .times = always, .status = status});
    }
    EXPECT_FALSE(unit().write(0, pattern(0, 256, 2)).good());
    EXPECT_TRUE(holds(256, 256));
    EXPECT_EQ(unit().state(), state);
    restart_after_power_cut();
    EXPECT_TRUE(holds(256, 256));
    for (const unsigned drive : {0, 1}) server.drive(drive).clear_rules();
    stop();
    for (const unsigned drive : {0, 1}) server.drive(drive).replace();
    sleep_for(seconds(3));
    start();
  }
}

TEST_F(RecoveryTest, ANewDiskIsAskedAgainThoughTheOldOneRefusedEveryWrite) {
  start();
  for (const unsigned refusals : {always, 1u}) {
    create({.members = {0}});
    server.drive(0).add_rule({.opcodes = ata_writes, .first = 100, .count = 1, .times = refusals});
    EXPECT_EQ(unit().write(100, pattern(100, 1)).good(), refusals == 1);
    EXPECT_TRUE(unit().remove().good());
    server.drive(0).replace();
    server.drive(0).clear_rules();
    sleep_for(seconds(15));
  }
}

// The mirror can do without the disk, the RAID 0 can't. Each start would rebuild the mirror first.
TEST_F(RecoveryTest, ADiskThatRefusesEveryWriteIsReadOnceTheMirrorOnItIsDeleted) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 4096});
  create({.members = {0, 1}, .blocks = 4096, .first_block = 4096, .cached = false}, 1);
  write(0, 512, 1, 1);
  server.drive(0).add_rule({.opcodes = ata_writes, .times = always});
  write(0, 512);
  wait_for(unit_state::failed, 1);
  EXPECT_TRUE(unit(0).remove().good());
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 512, 1, 1));
}

// What a write has changed of the other members' rows must not be taken for a lost member's data.
TEST_F(RecoveryTest, ARefusedWriteNeverSpoilsALostMembersBlocks) {
  start();
  create_written(raid_level::raid5, {0, 1, 2});
  server.drive(2).unplug();
  wait_for(unit_state::degraded);
  server.drive(0).add_rule({.opcodes = ata_writes, .count = 4096, .times = always});
  for (uint64_t at = 0; at < 256; at += 8) unit().write(at, pattern(at, 8, 2));
  for (uint64_t at = 0; at < 256; at++) {
    std::vector<uint8_t> found(512);
    if (!unit().read(at, found).good()) continue;
    EXPECT_TRUE(found == pattern(at, 1) || found == pattern(at, 1, 2)) << "block " << at;
  }
}

TEST_F(RecoveryTest, ADriveThatRefusesTheRepairIsFailed) {
  start();
  create_written(raid_level::raid1, {0, 1});
  const unsigned bad = copy_serving(100);
  server.drive(bad).make_unreadable(block{100});
  server.drive(bad).add_rule({.opcodes = ata_writes, .first = 100, .count = 1, .times = always});
  EXPECT_TRUE(holds(100, 1));
  EXPECT_EQ(unit().status().failed, 1u << bad);
  stop();
  EXPECT_EQ(StoredCopy(server.drive(1 - bad)).get(failure_reason_at(bad)), 5u);
}

TEST_F(RecoveryTest, ARepairThatLosesPowerIsDoneAgain) {
  start();
  create_written(raid_level::raid1, {0, 1});
  disk& drive = server.drive(copy_serving(100));
  drive.make_unreadable(block{100});
  drive.add_rule({.opcodes = ata_writes, .first = 100, .count = 1, .action = rule_action::hold});
  controller->begin(unit().read_command(100, buffer(unit_block_size)));
  sleep_for(seconds(10));
  ASSERT_EQ(drive.held(), 1u);
  restart_after_power_cut();
  EXPECT_TRUE(holds(100, 1));
  sleep_for(seconds(60));
  EXPECT_TRUE(holds(100, 1));

  write(100, 1, 2);
  ASSERT_TRUE(unit().synchronize().good());
  restart();
  EXPECT_EQ(drive.dump(block{100}), pattern(100, 1, 2)) << "the repair was done again";
}

TEST_F(RecoveryTest, RepairsNeverUndoTheWritesAroundThem) {
  constexpr uint64_t extent = 24, extents = 16;
  std::minstd_rand random(simulated().seed);
  start();
  for (const auto level : {raid_level::raid1, raid_level::raid5}) {
    SCOPED_TRACE(name_of(level));
    const drive_set members = level == raid_level::raid1 ? drive_set{0, 1} : drive_set{0, 1, 2};
    create_written(level, members);
    std::vector<uint64_t> version(extents, 1);
    for (uint64_t round = 2; round < 14; round++) {
      // All on one drive, so that the others always have the data.
      disk& drive = server.drive(members[random() % members.size()]);
      for (int i = 0; i < 3; i++) drive.make_unreadable(block{32 * i + random() % 32});
      std::vector<pending_reply> commands;
      std::vector<buffer> data;
      for (uint64_t i = 0; i < extents; i++) {
        const bool writes = random() % 2;
        if (writes) version[i] = round;
        data.emplace_back(pattern(i * extent, extent, writes ? round : 0));
        commands.push_back(controller->begin(writes ? unit().write_command(i * extent, data[i])
                                                    : unit().read_command(i * extent, data[i])));
      }
      for (uint64_t i = 0; i < extents; i++) {
        ASSERT_TRUE(controller->await(commands[i]).good()) << log_tail();
        ASSERT_TRUE(data[i].bytes(data[i].size()) == pattern(i * extent, extent, version[i]));
      }
      drive.heal();
    }
    EXPECT_THAT(controller->log(), HasSubstr("Logging media error"));
    restart();
    for (uint64_t i = 0; i < extents; i++) EXPECT_TRUE(holds(i * extent, extent, version[i]));
    EXPECT_TRUE(xor_is_zero(members, 0, 256));
    EXPECT_EQ(unit().state(), unit_state::ok);
    ASSERT_TRUE(unit().remove().good());
  }
}

class LargePhysicalBlockTest : public RecoveryTest {
 protected:
  LargePhysicalBlockTest()
      : RecoveryTest(server_with_disks(2, 16384, {.physical_block_size = 4096})) {}

  void hold_write(unsigned drive, uint64_t block) {
    server.drive(drive).add_rule(
        {.opcodes = ata_writes, .first = block, .count = 1, .action = rule_action::hold});
  }
};

TEST_F(LargePhysicalBlockTest, ARepairLeavesTheNeighboursOfItsBlockAlone) {
  start();
  create_written(raid_level::raid1, {0, 1});
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  server.drive(0).make_unreadable(block{0});
  ASSERT_TRUE(read(0).good());
  // While a save is due, the next repair writes whole physical blocks.
  hold_write(1, 16384 + 2048);
  const pending_reply first_write_to_zone =
      controller->begin(unit().write_command(8192, buffer(unit_block_size)));
  sleep_for(seconds(1));
  ASSERT_EQ(server.drive(1).held(), 1u);
  server.drive(0).make_unreadable(block{64});
  hold_write(0, 64);
  const pending_reply repaired =
      controller->begin(unit().read_command(64, buffer(unit_block_size)));
  sleep_for(seconds(1));
  ASSERT_EQ(server.drive(0).held(), 1u);
  const pending_reply neighbour =
      controller->begin(unit().write_command(65, buffer(pattern(65, 1, 2))));
  sleep_for(seconds(1));
  server.drive(0).release();
  server.drive(1).release();
  for (const auto& each : {first_write_to_zone, repaired, neighbour}) {
    EXPECT_TRUE(controller->await(each).good());
  }
  EXPECT_TRUE(server.drive(0).dump(block{65}, 1) == pattern(65, 1, 2));
}

TEST_F(LargePhysicalBlockTest, TwoCopiesWithDamageInDifferentPlacesServeOneRead) {
  start();
  create_written(raid_level::raid1, {0, 1});
  server.drive(0).make_unreadable(block{64});
  server.drive(0).make_unreadable(block{72});
  server.drive(1).make_unreadable(block{96});
  server.drive(1).make_unreadable(block{104});
  EXPECT_TRUE(holds(0, 128));
}

// It tries for seconds to read a damaged sector, and then takes no write that leaves out a part.
class StubbornDiskTest : public RecoveryTest {
 protected:
  StubbornDiskTest() : RecoveryTest(with_stubborn_disks()) {}

  // The first three are, and the others report a damaged sector at once.
  static server_options with_stubborn_disks() {
    server_options options = server_with_disks(
        6, 16384,
        {.takes_real_time = true, .physical_block_size = 4096, .refuses_partial_repair = true});
    for (disk_options& disk : std::span(options.disks).first(3)) disk.read_effort = seconds(7);
    return options;
  }

  bool is_answered_within(nanoseconds time, const command& command) {
    const nanoseconds begun = now();
    const bool good = controller->run(command).good();
    EXPECT_LE(now() - begun, time);
    return good;
  }
};

TEST_F(StubbornDiskTest, ABadSectorCostsTheDisksOwnTriesAndNoDisk) {
  const buffer one(pattern(83, 1, 2)), sector(pattern(96, 8, 2));
  start();
  controller->cli("set diags_options 0x800000");  // a mirror's reads go to drive 0
  for (const bool cached : {false, true}) {
    for (const auto level : {raid_level::raid0, raid_level::raid1, raid_level::raid5}) {
      for (const bool degraded : {false, true}) {
        const bool redundant = level != raid_level::raid0 && !degraded;
        if (level == raid_level::raid0 && degraded) continue;
        SCOPED_TRACE(name_of(level) + (degraded ? ", degraded" : "") + (cached ? ", cached" : ""));
        const drive_set all = {0, 1, 2};
        create({.level = level,
                .members = {all.begin(), all.begin() + (level == raid_level::raid0   ? 1
                                                        : level == raid_level::raid1 ? 2
                                                                                     : 3)},
                .cached = cached});
        write(0, 512);
        if (degraded) {
          server.drive(1).unplug();
          wait_for(unit_state::degraded);
        }
        sleep_for(seconds(10));
        disk& drive = server.drive(0);
        for (const uint64_t bad : {32, 64, 80, 96}) drive.make_unreadable(block{bad});

        // One try of the disk takes 7 seconds.
        const auto read_time = seconds(redundant ? 15 : 29),
                   write_time = seconds(degraded ? 50 : 15);
        const buffer many(64 * unit_block_size), single(unit_block_size);
        EXPECT_EQ(is_answered_within(read_time, unit().read_command(0, many)), redundant);
        EXPECT_EQ(is_answered_within(read_time, unit().read_command(67, single)), redundant);
        EXPECT_EQ(is_answered_within(write_time, unit().write_command(83, one)), redundant);
        EXPECT_TRUE(is_answered_within(write_time, unit().write_command(96, sector)));
        EXPECT_EQ(unit().status().failed, degraded ? 2u : 0u);
        EXPECT_TRUE(holds(96, 8, 2));
        if (redundant) {
          EXPECT_TRUE(drive.readable(block{0}, 128)) << "a sector was repaired in part";
          EXPECT_TRUE(holds(0, 83));
          EXPECT_TRUE(holds(83, 1, 2));
          EXPECT_TRUE(holds(84, 12));
        }
        ASSERT_TRUE(unit().remove().good());
        drive.heal();
        if (degraded) server.drive(1).replace();
        sleep_for(seconds(20));
      }
    }
  }
}

TEST_F(StubbornDiskTest, ABadSectorHoldsUpNoOtherArraysRepairs) {
  start();
  for (const uint8_t number : {0, 1}) {
    const unsigned first = number * 3;
    create({.level = raid_level::raid5, .members = {first, first + 1, first + 2}, .cached = false},
           number);
    write(0, 512, 1, number);
  }
  for (const bool degraded : {false, true}) {
    SCOPED_TRACE(degraded ? "a unit lacks a disk" : "a unit has all its disks");
    if (degraded) {
      server.drive(1).unplug();
      wait_for(unit_state::degraded);
    }
    sleep_for(seconds(10));
    for (const uint64_t bad : {32, 80}) server.drive(0).make_unreadable(block{bad});
    const pending_reply damaged =
        controller->begin(unit().read_command(0, buffer(512 * unit_block_size)));
    for (const nanoseconds end = now() + seconds(40); now() < end; sleep_for(seconds(1))) {
      server.drive(4).make_unreadable(block{8});
      ASSERT_TRUE(
          is_answered_within(seconds(1), unit(1).read_command(0, buffer(256 * unit_block_size))));
    }
    EXPECT_TRUE(server.drive(4).readable(block{8}));
    EXPECT_EQ(controller->await(damaged).good(), !degraded);
  }
}

// Together they take the disk longer than any of them may.
TEST_F(StubbornDiskTest, ManyReadsOfBadSectorsCostNoDisk) {
  start();
  for (const auto& [level, members] : std::map<raid_level, drive_set>{
           {raid_level::raid0, {0}}, {raid_level::raid1, {0, 1}}, {raid_level::raid5, {0, 1, 2}}}) {
    SCOPED_TRACE(name_of(level));
    create_written(level, members);
    controller->cli("set diags_options 0x800000");  // a mirror's reads go to drive 0
    const bool redundant = level != raid_level::raid0;
    std::vector<pending_reply> reads;
    for (uint64_t bad = 32; bad < 96; bad += 8) server.drive(0).make_unreadable(block{bad});
    for (uint64_t i = 32; i < 96; i += 4)
      reads.push_back(controller->begin(unit().read_command(i, buffer(unit_block_size))));
    for (const pending_reply& each : reads) EXPECT_EQ(controller->await(each).good(), redundant);
    EXPECT_EQ(unit().state(), unit_state::ok);
    EXPECT_TRUE(holds(0, 32));
    ASSERT_TRUE(unit().remove().good());
    server.drive(0).heal();
  }
}

class WholeSectorsTest : public RecoveryTest {
 protected:
  WholeSectorsTest()
      : RecoveryTest(server_with_disks(
            4, 16384, {.physical_block_size = 4096, .refuses_partial_repair = true})) {}

  pending_reply begin_write(uint64_t block) {
    return controller->begin(unit().write_command(block, buffer(pattern(block, 1, 2))));
  }
};

// Both fail at first, and the repair for one mends the sector for all.
TEST_F(WholeSectorsTest, TwoWritesToABadSectorLeaveAThirdOneAlone) {
  start();
  create_written(raid_level::raid1, {0, 1});
  server.drive(1).make_unreadable(block{64});
  disk& source = server.drive(0);
  const drive_rule hold_repair = {
      .opcodes = ata_reads, .first = 64, .count = 1, .action = rule_action::hold};
  source.add_rule(hold_repair);
  std::vector<pending_reply> writes;
  for (const uint64_t each : {67, 71}) {
    writes.push_back(begin_write(each));
    sleep_for(seconds(1));
    ASSERT_EQ(source.held(), 1u);
  }
  source.release();
  source.add_rule(hold_repair);
  sleep_for(seconds(1));
  writes.push_back(begin_write(64));
  sleep_for(seconds(1));
  source.release();
  for (const pending_reply& each : writes) EXPECT_TRUE(controller->await(each).good());
  EXPECT_TRUE(xor_is_zero({0, 1}, 64, 8)) << "the copies differ";
}

// A marginal sector refuses one write that leaves out a part of it, and takes the next.
TEST_F(WholeSectorsTest, ARepairUndoesNoWriteThatTheSectorHasTakenMeanwhile) {
  struct {
    unit_layout layout;
    uint64_t refused, neighbour;  // in the sector of disk 2 that begins with block 64
  } const cases[] = {
      {{.level = raid_level::raid1, .members = {0, 2}}, 67, 65},
      // Half of the sector belongs to another row.
      {{.level = raid_level::raid1, .members = {0, 1, 2, 3}, .strip = 4}, 131, 137},
  };
  start();
  disk& source = server.drive(0);
  disk& marginal = server.drive(2);
  for (const auto& [layout, refused, neighbour] : cases) {
    SCOPED_TRACE(testing::Message() << layout.members.size() << " disks");
    create(layout);
    write(0, 512);
    marginal.make_unreadable(block{64});
    source.add_rule({.opcodes = ata_reads, .first = 64, .count = 1, .action = rule_action::hold});
    const pending_reply first = begin_write(refused);
    sleep_for(seconds(1));
    ASSERT_EQ(source.held(), 1u) << "no repair of the whole sector";
    marginal.heal();
    const pending_reply second = begin_write(neighbour);
    sleep_for(seconds(1));
    source.release();
    EXPECT_TRUE(controller->await(first).good());
    EXPECT_TRUE(controller->await(second).good());
    EXPECT_TRUE(xor_is_zero({0, 2}, 64, 8)) << "the copies differ";
    EXPECT_TRUE(holds(neighbour, 1, 2));
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(WholeSectorsTest, ARepairWaitsForAWriteThatIsStillOpenOnTheCopyThatItReads) {
  start();
  create_written(raid_level::raid1, {0, 1});
  disk& source = server.drive(1);
  source.add_rule({.opcodes = ata_writes, .first = 68, .count = 1, .action = rule_action::hold});
  const pending_reply open = begin_write(68);
  sleep_for(seconds(1));
  server.drive(0).make_unreadable(block{64});
  const pending_reply refused = begin_write(64);
  sleep_for(seconds(5));
  source.release();
  EXPECT_TRUE(controller->await(open).good());
  EXPECT_TRUE(controller->await(refused).good());
  EXPECT_TRUE(holds(68, 1, 2));
  EXPECT_TRUE(xor_is_zero({0, 1}, 64, 8)) << "the copies differ";
}

class RealTimeSectorsTest : public RecoveryTest {
 protected:
  RealTimeSectorsTest()
      : RecoveryTest(
            server_with_disks(2, 16384, {.takes_real_time = true, .physical_block_size = 4096})) {}

  nanoseconds time_for_writes_from(uint64_t block) {
    constexpr uint64_t length = 64;
    const nanoseconds begun = now();
    std::vector<pending_reply> open;
    for (; open.size() < 32; block += length) {
      open.push_back(
          controller->begin(unit().write_command(block, buffer(pattern(block, length, 2)))));
    }
    for (const pending_reply& each : open) EXPECT_TRUE(controller->await(each).good());
    return now() - begun;
  }
};

// As those of a host whose partition begins in the middle of one.
TEST_F(RealTimeSectorsTest, WritesThatShareSectorsRunSideBySide) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 8192});
  nanoseconds aligned{}, shared{};
  // What a disk takes for one batch depends on where its heads are.
  for (int batch = 0; batch < 8; batch++) {
    aligned += time_for_writes_from(0);
    shared += time_for_writes_from(7);
  }
  EXPECT_LT(shared, 3 * aligned);
}

// After the error of a queued command, this disk takes others only once its link was reset.
class SlowResetTest : public RecoveryTest {
 protected:
  SlowResetTest()
      : RecoveryTest(server_with_disks(1, 16384,
                                       {.queue_errors_logged = false,
                                        .physical_block_size = 4096,
                                        .pace = {.signature = seconds(4)}})) {}
};

TEST_F(SlowResetTest, TheTimeForAResetCostsNoReadableBlockOfABadSector) {
  start();
  create_written(raid_level::raid0, {0});
  server.drive(0).make_unreadable(block{64});
  write(67, 1, 2);
  EXPECT_FALSE(read(64, 8).good());
  EXPECT_TRUE(holds(67, 1, 2));
}

// The new parity counts on the rest of the sector, and the old one may not fit it.
TEST_F(StubbornDiskTest, AWriteBesideABadSectorWithoutParityCostsNoDisk) {
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  // Within a strip, and to parts of two.
  for (const uint64_t first : {2, 10}) {
    SCOPED_TRACE(first);
    write(0, 64);
    server.drive(0).make_unreadable(block{0});
    server.drive(0).make_unreadable(block{8});
    write(first, 10, 2);
    EXPECT_EQ(unit().status().failed, 0u);
    EXPECT_TRUE(server.drive(0).readable(block{0}, 16));
    EXPECT_TRUE(holds(0, first));
    EXPECT_TRUE(holds(first, 10, 2));
    EXPECT_TRUE(holds(first + 10, 54 - first));
    EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, 16));
  }
}

// A unit may end within a sector, and another one begins with the next.
TEST_F(StubbornDiskTest, ABadSectorAtAUnitsEndCostsNoDisk) {
  start();
  for (const auto& [level, members] : std::map<raid_level, drive_set>{
           {raid_level::raid1, {0, 1}}, {raid_level::raid5, {0, 1, 2}}}) {
    const uint64_t end = 128 * (members.size() == 2 ? 1 : 2) + 3;
    create({.level = level, .members = members, .strip = 16, .blocks = end, .cached = false});
    create({.level = level, .members = members, .first_block = 136, .cached = false}, 1);
    write(0, end);
    write(0, 64, 1, 1);
    for (const unsigned number : members) {
      SCOPED_TRACE(testing::Message() << name_of(level) << ", disk " << number);
      for (const bool writes : {false, true}) {
        server.drive(number).make_unreadable(block{128});
        if (writes) write(end - 1, 1);
        EXPECT_TRUE(holds(end - 3, 3));
      }
      write(end - 3, 3);
      EXPECT_TRUE(server.drive(number).readable(block{128}, 8));
      EXPECT_EQ(unit().status().failed, 0u);
      EXPECT_TRUE(xor_is_zero(members, 128, 3));
    }
    EXPECT_TRUE(holds(0, 64, 1, 1));
    ASSERT_TRUE(unit(1).remove().good());
    ASSERT_TRUE(unit().remove().good());
  }
}

// Nobody has made the unit's parity yet, so it gives back anything for a block that wasn't written.
TEST_F(StubbornDiskTest, ABlockThatWasOnlyMarkedUnreadableLeavesItsSectorAlone) {
  expect_wrong_redundancy();
  server.drive(0).overwrite(block{0}, pattern(0, 16, 9));
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16});
  controller->cli("test mark_ure 0 3");
  EXPECT_FALSE(server.drive(0).readable(block{3}));
  std::vector<uint8_t> found(8 * unit_block_size);
  ASSERT_TRUE(unit().read(0, found).good());
  EXPECT_TRUE(server.drive(0).readable(block{0}, 8));
  const std::vector<uint8_t> before = pattern(0, 16, 9);
  for (const uint64_t each : {0, 1, 2, 4, 5, 6, 7}) {
    const auto at = before.begin() + each * unit_block_size;
    const std::vector<uint8_t> expected(at, at + unit_block_size);
    EXPECT_EQ(server.drive(0).dump(block{each}), expected) << each;
    EXPECT_TRUE(
        std::equal(expected.begin(), expected.end(), found.begin() + each * unit_block_size));
  }
}

TEST_F(RecoveryTest, ADeclaredBlockFailsWithoutTheDriveUntilItIsWritten) {
  start();
  create_written(raid_level::raid0, {0});
  EXPECT_THAT(controller->cli("test mark_ure 40 10"), HasSubstr("failed to mark URE to D040"));
  controller->cli("test mark_ure 0 64");
  EXPECT_FALSE(server.drive(0).readable(block{100}));
  EXPECT_THAT(controller->cli("show chkblk"), HasSubstr(" D000 0x0000000000000064 0x39"));
  server.drive(0).trace();
  EXPECT_EQ(read(100).sense, sense(3, 0x11));
  EXPECT_EQ(read(98, 4).sense, sense(3, 0x11));
  EXPECT_EQ(reads_of(0, 100), 0u);

  write(100, 1, 2);
  EXPECT_TRUE(controller->wait_for_log("Marking media error fixed (will re-test in bkgnd), D000"));
  EXPECT_TRUE(controller->wait_for_log("Clear media error D000 block=0x64"));
  EXPECT_THAT(controller->cli("show chkblk"), HasSubstr("media_error_count=0"));
  EXPECT_TRUE(holds(100, 1, 2));
}

TEST_F(RecoveryTest, TheBackgroundRepairsAListedBlockFromTheRedundancy) {
  start();
  create_written(raid_level::raid1, {0, 1});
  // As the mirror's second source, the drive fails a read that nobody repairs.
  const unsigned first = copy_serving(100);
  server.drive(first).make_unreadable(block{100});
  server.drive(1 - first).make_unreadable(block{103});
  EXPECT_TRUE(holds(100, 4));
  sleep_for(seconds(30));
  EXPECT_TRUE(server.drive(1 - first).readable(block{103}));
  EXPECT_TRUE(xor_is_zero({0, 1}, 96, 16));
  EXPECT_THAT(controller->cli("show chkblk"), HasSubstr("media_error_count=0"));
}

}  // namespace
