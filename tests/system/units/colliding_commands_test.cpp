// Commands that meet each other, and drives that misbehave under load.
#include <gmock/gmock.h>

#include <random>

#include "tests/support/sense.h"
#include "tests/system/fixtures/raid_fixture.h"
#include "tests/system/fixtures/stored_copy.h"

namespace {

using namespace host;
using namespace std::chrono_literals;
using testing::ContainsRegex;

constexpr uint32_t interface_fatal_error = 1u << 27;

class RequestPathTest : public RaidFixture {
 protected:
  std::vector<uint8_t> contents(uint64_t blocks) {
    const buffer data(blocks * unit_block_size);
    EXPECT_TRUE(controller->run(unit().read_command(0, data)).good()) << log_tail();
    return data.bytes(data.size());
  }

  // Eight writes at once. Each block then holds the data of one that covered it, or else is as it
  // was.
  void write_over_each_other(
      uint64_t blocks, const std::function<void()>& meanwhile = [] {}) {
    struct writer {
      uint64_t first, count, version;
      pending_reply reply;
    };
    const std::vector<uint8_t> before = contents(blocks);
    std::vector<writer> writers;
    for (int i = 0; i < 8; i++) {
      const uint64_t count = 1 + random_() % 300, first = random_() % (blocks - count);
      const buffer data(pattern(first, count, ++version_));
      writers.push_back(
          {first, count, version_, controller->begin(unit().write_command(first, data))});
    }
    meanwhile();
    for (const writer& each : writers) {
      ASSERT_TRUE(controller->await(each.reply).good()) << log_tail();
    }
    const std::vector<uint8_t> after = contents(blocks);
    for (uint64_t block = 0; block < blocks; block++) {
      const auto is = [&](const uint8_t* data) {
        return memcmp(&after[block * unit_block_size], data, unit_block_size) == 0;
      };
      bool covered = false, matches = false;
      for (const writer& each : writers) {
        if (block - each.first >= each.count) continue;
        covered = true;
        matches = matches || is(pattern(block, 1, each.version).data());
      }
      ASSERT_TRUE(covered ? matches : is(&before[block * unit_block_size])) << "block " << block;
    }
  }

  void expect_no_stripe_locks() {
    const std::string globals = controller->cli("show globals");
    EXPECT_THAT(globals, ContainsRegex("locked_stripes += 0x0+ "));
    EXPECT_THAT(globals, ContainsRegex("locked_stripe_waiting += 0x0+ "));
  }

  std::minstd_rand random_{static_cast<uint32_t>(simulated().seed)};
  uint64_t version_ = 1;
};

TEST_F(RequestPathTest, OverlappingWritesKeepTheParityAlsoWhileAMemberIsPulled) {
  constexpr uint64_t blocks = 576;
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 32, .cached = false});
  declare_parity_initialised();
  for (int round = 0; round < 6; round++) ASSERT_NO_FATAL_FAILURE(write_over_each_other(blocks));
  EXPECT_TRUE(xor_is_zero({0, 1, 2, 3}, 0, blocks / 3));

  ASSERT_NO_FATAL_FAILURE(write_over_each_other(blocks, [this] {
    sleep_for(300us);
    server.drive(2).unplug();
  }));
  for (int round = 0; round < 4; round++) ASSERT_NO_FATAL_FAILURE(write_over_each_other(blocks));
  EXPECT_EQ(unit().state(), unit_state::degraded);
  expect_no_stripe_locks();
}

TEST_F(RequestPathTest, PassingFaultsOfEveryKindCostNeitherDataNorADrive) {
  constexpr uint8_t medium_changed = 0x20;  // a unit attention
  const std::function<void(disk&)> faults[] = {
      [](disk& drive) { drive.add_rule({.opcodes = ata_reads, .times = 3}); },
      [](disk& drive) { drive.add_rule({.opcodes = ata_writes, .times = 3}); },
      [](disk& drive) {
        drive.add_rule({.opcodes = ata_reads, .times = 3, .error = medium_changed});
      },
      [](disk& drive) { drive.break_next_transfer(interface_fatal_error); },
      [](disk& drive) { drive.add_rule({.opcodes = ata_writes, .action = rule_action::hold}); },
      [](disk& drive) { drive.add_rule({.opcodes = ata_reads, .action = rule_action::hold}); },
  };
  start();
  for (const auto level : {raid_level::raid1, raid_level::raid5}) {
    SCOPED_TRACE(name_of(level));
    const drive_set members = {0, 1, 2, 3};
    create({.level = level, .members = members, .strip = 16, .cached = false});
    RandomLoad load({.blocks = 768, .longest = 24, .read_percent = 50});
    ASSERT_TRUE(load.fill(*controller));
    for (const auto& fault : faults) {
      SCOPED_TRACE(&fault - faults);
      disk& drive = server.drive(random_() % members.size());
      const uint64_t applied = drive.rules_applied();
      fault(drive);
      ASSERT_TRUE(load.run(*controller, 80)) << log_tail();
      ASSERT_TRUE(load.verify(*controller)) << log_tail();
      ASSERT_EQ(unit().state(), unit_state::ok) << log_tail();
      EXPECT_TRUE(drive.rules_applied() > applied || &fault == &faults[3]);
      drive.clear_rules();
      sleep_for(61s);  // two time-outs within a minute would cost the drive
    }
    EXPECT_TRUE(xor_is_zero(members, 0, 256));
    expect_no_stripe_locks();
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(RequestPathTest, WhateverOneDriveDoesAtOnceTheDataStaysRight) {
  const auto level = random_() % 2 ? raid_level::raid1 : raid_level::raid5;
  const drive_set members = {0, 1, 2, 3};
  start();
  create({.level = level, .members = members, .strip = 16, .cached = random_() % 2 == 0});
  if (random_() % 2) declare_parity_initialised();
  controller->cli("set max_drive_queue_depth " + std::to_string(random_() % 4));
  RandomLoad load({.blocks = 768, .longest = 24, .read_percent = 50});
  ASSERT_TRUE(load.fill(*controller));
  disk& drive = server.drive(random_() % members.size());
  for (int step = 0; step < 40; step++) {
    const uint64_t at = random_() % 256;
    const auto& opcodes = random_() % 2 ? ata_reads : ata_writes;
    switch (random_() % 8) {
      case 0:
        drive.add_rule({.opcodes = opcodes, .first = at, .count = 8, .action = rule_action::hold});
        break;
      case 1:
        drive.add_rule({.opcodes = opcodes, .first = at, .count = 8, .times = 4});
        break;
      case 2:
        drive.break_next_transfer(interface_fatal_error);
        break;
      case 3:
        ASSERT_TRUE(controller->write_management(BMIC_RESET_DEVICE, {0, 0xFF, 0xFF, 0}).good());
        break;
      default:
        drive.make_unreadable(block{at});
    }
    ASSERT_TRUE(load.run(*controller, 12)) << log_tail();
  }
  ASSERT_TRUE(load.verify(*controller)) << log_tail();
  drive.clear_rules();
  expect_no_stripe_locks();
}

TEST_F(RequestPathTest, ADriveThatNeverAnswersForOneBlockIsGivenUpAndTheHostServed) {
  constexpr uint8_t timed_out = 7;
  start();
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 16, .cached = false});
  write(0, 64);
  server.drive(1).add_rule(
      {.opcodes = ata_reads, .first = 5, .count = 1, .times = always, .action = rule_action::hold});
  const buffer data(unit_block_size);
  const pending_reply read = controller->begin(unit().read_command(21, data));
  sleep_for(110s);
  ASSERT_TRUE(controller->await(read).good()) << log_tail();
  EXPECT_EQ(data.bytes(data.size()), pattern(21, 1));
  EXPECT_EQ(unit().status().failed, 1u << 1);
  EXPECT_TRUE(holds(0, 64));
  stop();
  EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), timed_out);
}

TEST_F(RequestPathTest, WritesThatNeedMorePhysicalRequestsThanThereAreHoldNoTaskUp) {
  constexpr uint64_t row = 64, rows = 500;  // each strip takes a request and a lock
  start();
  create({.members = {0, 1, 2, 3}, .strip = 16, .cached = false});
  write(0, 1);
  for (unsigned drive = 0; drive < 4; drive++) server.drive(drive).delay(200ms);
  const buffer data(pattern(0, row));
  std::vector<pending_reply> writes;
  for (uint64_t i = 0; i < rows; i++) {
    writes.push_back(controller->begin(unit().write_command(i * row, data)));
  }
  for (const pending_reply& each : writes) ASSERT_TRUE(controller->await(each).good());
  EXPECT_THAT(controller->cli("show globals"), ContainsRegex("alloc_physical_stall_cnt += 0x0+ "));
}

// The server complains of a stack that gets too deep.
TEST_F(RequestPathTest, AThousandWritesToTheSameBlocksNeedLittleStackAsTheyLoseADisk) {
  const buffer data(pattern(0, 8));
  start();
  for (const auto level : {raid_level::raid0, raid_level::raid1, raid_level::raid5}) {
    for (const bool cached : {false, true}) {
      SCOPED_TRACE(name_of(level) + (cached ? ", cached" : ""));
      create({.level = level, .members = {0, 1, 2, 3}, .strip = 16, .cached = cached});
      restart();
      write(0, 64);
      for (unsigned drive = 0; drive < 4; drive++) server.drive(drive).delay(100ms);
      std::vector<pending_reply> writes;
      for (int i = 0; i < 1000; i++) {
        writes.push_back(controller->begin(unit().write_command(0, data)));
      }
      for (unsigned drive = 0; drive < 4; drive++) server.drive(drive).delay(0ms);
      server.drive(0).unplug();
      for (const pending_reply& each : writes) {
        ASSERT_EQ(controller->await(each).good(), level != raid_level::raid0) << log_tail();
      }
      ASSERT_TRUE(unit().remove().good());
      server.drive(0).replace();
      sleep_for(20s);
    }
  }
}

TEST_F(RequestPathTest, ACachedUnitRefusesRangesOutsideItWithoutAskingADrive) {
  start();
  create({.members = {0}});
  const uint64_t blocks = unit().layout()->blocks;
  EXPECT_TRUE(controller->run(unit().read_command(blocks - 1, buffer(unit_block_size))).good());
  commands_to({0}, reserved_blocks / 2);
  command empty = unit().read_command(0, buffer(unit_block_size));
  empty.cdb = {0x28, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  for (const command& read : {unit().read_command(blocks, buffer(unit_block_size)), empty,
                              unit().read_command(~uint64_t{0}, buffer(2 * unit_block_size))}) {
    EXPECT_EQ(controller->run(read).sense, sense(5, 0x21));
  }
  EXPECT_EQ(commands_to({0}, reserved_blocks / 2), command_counts{});
}

TEST_F(RequestPathTest, TheFirstWriteToAnUncachedMirrorLetsItsSurfaceAnalysisBegin) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  restart();
  ASSERT_THAT(controller->cli("ris show_logicals"),
              ContainsRegex("waiting_for_first_write[ =:]+(0x)?0*1"));
  write(0, 1);
  EXPECT_THAT(controller->cli("ris show_logicals"),
              ContainsRegex("waiting_for_first_write[ =:]+(0x)?0+\\s"));
}

}  // namespace
