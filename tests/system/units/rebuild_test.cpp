// A rebuild is judged by what it leaves on the drives.
#include <gmock/gmock.h>

#include "tests/system/fixtures/raid_fixture.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint64_t area = 4096;  // blocks of each member
const drive_set four = {0, 1, 2, 3};
const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = area};
const unit_layout raid5 = {.level = raid_level::raid5, .members = four, .blocks = 3 * area};

class RebuildTest : public RaidFixture {
 protected:
  explicit RebuildTest(const server_options& options = server_with_disks(5, area + 8))
      : RaidFixture(options) {}

  // Every zone is rebuilt, and the drives' caches are off.
  void create_plain(const unit_layout& layout) {
    start();
    create(layout);
    controller->cli("set drive_cfg_flags 0x28");
  }
  void create_filled(const unit_layout& layout) {
    create_plain(layout);
    write(0, layout.blocks);
  }
  void await_log(std::string_view text, nanoseconds limit = 1min) {
    ASSERT_TRUE(controller->wait_for_log(text, limit)) << text << '\n' << log_tail();
  }
  void replace(unsigned drive) {
    pull(drive);
    server.drive(drive).replace();
  }
  void create_with_unused_zones_skipped(const unit_layout& layout) {
    start();
    create(layout);
    controller->cli("set drive_cfg_flags 0");
  }
  // Only the last zones are in use, and the new drive 1 isn't blank.
  void replace_member_of_sparse_raid5() {
    create_with_unused_zones_skipped(raid5);
    declare_parity_initialised();
    write(3 * area - 384, 384);
    replace(1);
    server.drive(1).overwrite(block{0}, pattern(0, area, 9));
  }
  void replace_and_rebuild(unsigned drive) {
    replace(drive);
    await_log("Ending rebuild U00 D00" + std::to_string(drive) + " status=0x0");
    wait_for(unit_state::ok);
  }
  // Returns when the rebuild of drive 1 waits for its write of this block.
  void rebuild_up_to(uint64_t block) {
    replace(1);
    hold_write_of(block);
  }
  // The first blocks, written with pattern 2, when the rebuild of drive 1 may go on and has ended.
  void expect_to_outlive_drive_0(uint64_t count) {
    server.drive(1).release();
    await_log("Ending rebuild U00 D001 status=0x0");
    pull(0);
    EXPECT_TRUE(holds(0, count, 2));
  }
  void hold_write_of(uint64_t block) {
    server.drive(1).add_rule(
        {.opcodes = ata_writes, .first = block, .count = 1, .action = rule_action::hold});
    await_held_write();
  }
  void await_held_write() {
    for (int i = 0; i < 6000 && !server.drive(1).held(); i++) sleep_for(10ms);
    ASSERT_EQ(server.drive(1).held(), 1u) << log_tail();
  }
};

TEST_F(RebuildTest, AMirrorGetsItsSecondCopyBack) {
  create_filled(mirror);
  replace_and_rebuild(1);
  EXPECT_THAT(controller->log(), HasSubstr("Starting rebuild U00 D001 ibc=2048"));
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, area));
}

class RebuildUnderLoadTest : public RebuildTest, public testing::WithParamInterface<unit_layout> {};

// The units begin at block 8 of their drives: no transfer of the rebuild is aligned to the drive.
TEST_P(RebuildUnderLoadTest, LosesNoWrite) {
  const unit_layout& layout = GetParam();
  create_plain(layout);
  controller->cli("set rebuild_priority 1");
  RandomLoad load({.blocks = layout.blocks, .longest = 100, .depth = 8, .read_percent = 10});
  ASSERT_TRUE(load.fill(*controller));
  replace(1);
  for (const unsigned drive : layout.members) server.drive(drive).delay(5ms);
  await_log("Starting rebuild");
  unsigned rounds = 0;
  for (; unit().state() != unit_state::ok && rounds < 500; rounds++) {
    ASSERT_TRUE(load.run(*controller, 20)) << log_tail();
  }
  ASSERT_TRUE(load.drain(*controller));
  ASSERT_EQ(unit().state(), unit_state::ok) << log_tail();
  EXPECT_GT(rounds, 2u) << "the rebuild met no load";
  ASSERT_TRUE(unit().synchronize().good());
  EXPECT_TRUE(xor_is_zero(layout.members, 8, area));
  pull(layout.level == raid_level::raid1 && layout.members.size() == 4 ? 3 : 0);
  EXPECT_TRUE(load.verify(*controller));
}

INSTANTIATE_TEST_SUITE_P(Levels, RebuildUnderLoadTest,
                         testing::Values(unit_layout{raid_level::raid1, {0, 1}, {}, 512, area, 8},
                                         unit_layout{raid_level::raid1, four, {}, 32, 2 * area, 8},
                                         unit_layout{
                                             raid_level::raid5, four, {}, 64, 3 * area, 8}));

// One of them holds the row while the other one waits for it.
TEST_F(RebuildTest, GetsItsTurnInARowThatTwoWritersNeverLeave) {
  create_filled(raid5);
  for (const unsigned drive : four) server.drive(drive).delay(3ms);
  bool ends = false;
  for (const uint64_t block : {0, 8}) {
    server.kernel().spawn("writer", [&, block] {
      while (!ends) write(block, 8, 2);
    });
  }
  replace_and_rebuild(1);
  ends = true;
  server.kernel().join_spawned();
  pull(0);
  EXPECT_TRUE(holds(0, 16, 2));
}

TEST_F(RebuildTest, ASpareStandsInUntilTheMemberHasItsDataBack) {
  unit_layout layout = raid5;
  layout.spares = {4};
  create_filled(layout);
  server.drive(1).unplug();
  await_log("Ending rebuild U00 D004 status=0x0");
  EXPECT_TRUE(xor_is_zero({0, 4, 2, 3}, 0, area));

  write(128, 128, 2);
  server.drive(1).replace();
  await_log("Ending rebuild U00 D001 status=0x0");
  EXPECT_TRUE(xor_is_zero(four, 0, area));
  EXPECT_TRUE(holds(128, 128, 2));
}

TEST_F(RebuildTest, ANewMemberThatComesJustAsItsSpareIsDoneIsNotTakenForAnAilingOne) {
  create_filled({.level = raid_level::raid1, .members = {0, 2}, .spares = {1}, .blocks = area});
  server.drive(0).unplug();
  hold_write_of(area - 1);
  // The look at the members' workload, which ends a rebuild, takes longer than the new disk needs.
  server.drive(2).add_rule({.action = rule_action::hold});
  server.drive(0).replace();
  server.drive(1).release();
  await_log("Ending rebuild U00 D001 status=0x0");
  await_log("New Device: D000");
  server.drive(2).release();
  await_log("Ending rebuild U00 D000 status=0x0");
  EXPECT_TRUE(xor_is_zero({0, 2}, 0, area));
}

TEST_F(RebuildTest, AHalfRebuiltSpareThatWasSentAwayStartsFromTheBeginning) {
  create_filled(
      {.level = raid_level::raid5, .members = {0, 2, 3}, .spares = {1}, .blocks = 2 * area});
  server.drive(0).unplug();
  hold_write_of(3000);
  // For the time of a seek test the rebuild rests, and so can't see that the spare goes and
  // returns.
  constexpr uint8_t tenths = 200, full_stroke = 0x02;
  std::vector<uint8_t> blink(276);
  blink[0] = tenths;
  blink[8 + 2] = full_stroke;
  ASSERT_TRUE(controller->write_management(BMIC_BLINK_DRIVE_LEDS, blink).good());
  server.drive(1).release();

  server.drive(0).plug();
  await_log("New Device: D000");
  write(0, 256, 2);
  server.drive(0).unplug();
  await_log("Ending rebuild U00 D001 status=0x0");
  EXPECT_TRUE(xor_is_zero({1, 2, 3}, 0, area));
  EXPECT_TRUE(holds(0, 256, 2));
}

TEST_F(RebuildTest, ABlockThatCannotBeRebuiltFailsAndCostsNoOther) {
  create_filled(mirror);
  server.drive(0).make_unreadable(block{1000});
  replace_and_rebuild(1);
  EXPECT_THAT(controller->cli("show events"), HasSubstr("C-S-D=0x05-0x01-0x01"));
  EXPECT_THAT(controller->log(),
              HasSubstr("U00 may have lost some of its blocks 768 to 1023: D000 "));
  pull(0);
  std::vector<uint8_t> data(unit_block_size);
  EXPECT_FALSE(unit().read(1000, data).good());
  EXPECT_TRUE(holds(0, 1000));
  EXPECT_TRUE(holds(1001, area - 1001));
  write(1000, 1);
  EXPECT_TRUE(holds(1000, 1));
}

// Its disks take no write that leaves out a part of a damaged sector.
class WholeSectorRebuildTest : public RebuildTest, public testing::WithParamInterface<unit_layout> {
 protected:
  WholeSectorRebuildTest()
      : RebuildTest(server_with_disks(
            5, area + 8, {.physical_block_size = 4096, .refuses_partial_repair = true})) {}
};

TEST_P(WholeSectorRebuildTest, ABadSectorOfTheTargetGetsAllThatTheOthersHaveOfIt) {
  create_filled(GetParam());
  pull(1);
  controller->cli("test mark_ure 0 3eb");  // 1003
  server.drive(1).make_unreadable(block{1000});
  server.drive(1).plug();
  wait_for(unit_state::ok);
  EXPECT_FALSE(server.drive(1).readable(block{1003}));
  for (const uint64_t each : {1000, 1001, 1002, 1004, 1005, 1006, 1007}) {
    EXPECT_TRUE(server.drive(1).readable(block{each})) << each;
    EXPECT_TRUE(xor_is_zero(GetParam().members, each, 1)) << each;
  }
}

INSTANTIATE_TEST_SUITE_P(Levels, WholeSectorRebuildTest, testing::Values(mirror, raid5));

TEST_F(RebuildTest, ATargetThatTakesNoWriteIsFailed) {
  create_filled(raid5);
  replace(1);
  server.drive(1).add_rule({.opcodes = ata_writes, .first = 2000, .count = 1, .times = always});
  await_log("Ending rebuild U00 D001 status=0x8");
  wait_for(unit_state::degraded);
  EXPECT_TRUE(holds(0, raid5.blocks));
}

// The blank drive must not pass for the half-rebuilt one, however long the rebuild takes to notice.
TEST_F(RebuildTest, ATargetThatIsSwappedAgainStartsFromTheBeginning) {
  create_filled(raid5);
  rebuild_up_to(3000);
  server.drive(1).unplug();
  server.drive(1).clear_rules();
  await_log("Ending rebuild U00 D001 status=0x8");
  server.drive(1).replace();
  await_log("Ending rebuild U00 D001 status=0x0");
  EXPECT_TRUE(xor_is_zero(four, 0, area));
  EXPECT_TRUE(holds(0, raid5.blocks));
}

TEST_F(RebuildTest, AReadThatItsDriveFailedIsNotServedFromTheNextDriveThere) {
  create_filled(raid5);
  create({.members = {4}, .blocks = area}, 1);
  // Recovery deals with one request at a time, and this drive keeps it waiting.
  server.drive(4).add_rule({.opcodes = ata_reads, .times = always, .action = rule_action::hold});
  const buffer other(unit_block_size);
  const pending_reply slow = controller->begin(unit(1).read_command(0, other));
  sleep_for(50s);

  constexpr uint64_t last_row = 31 * 384;  // drive 1 has its first strip
  server.drive(1).make_unreadable(block{31 * 128 + 5});
  const buffer data(8 * unit_block_size);
  const pending_reply read = controller->begin(unit().read_command(last_row, data));
  sleep_for(1s);
  rebuild_up_to(0);
  server.drive(4).release();
  ASSERT_TRUE(controller->await(read).good());
  EXPECT_EQ(data.bytes(data.size()), pattern(last_row, 8));
  server.drive(1).release();
  controller->await(slow);
}

TEST_F(RebuildTest, ABadBlockThatTakesNoWriteFailsNoUnitUnderRebuild) {
  replace_member_of_sparse_raid5();
  hold_write_of(area - 1);
  server.drive(2).make_unreadable(block{5});
  server.drive(2).add_rule({.opcodes = ata_writes, .first = 5, .count = 1, .times = always});
  write(0, 8, 2);
  server.drive(1).release();
  wait_for(unit_state::ok);

  server.drive(2).clear_rules();
  std::vector<uint8_t> beside(unit_block_size);
  EXPECT_TRUE(unit().read(256 + 5, beside).good());
  pull(0);
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_F(RebuildTest, UnusedZonesAreSkippedYetWritesToThemAreSafe) {
  replace_member_of_sparse_raid5();
  hold_write_of(area - 1);
  EXPECT_LT(commands_to({1}, area / 2).writes, 1u);

  // Drive 1 has data in this row, and the parity still goes by the drive that was there before.
  write(0, 1, 2);
  server.drive(1).release();
  await_log("Ending rebuild U00 D001 status=0x0");
  pull(0);
  EXPECT_TRUE(holds(0, 1, 2));
  EXPECT_TRUE(holds(3 * area - 384, 384));
}

// Somebody deletes a unit by mistake, and all its data is there.
TEST_F(RebuildTest, AUnitThatIsMadeAgainKeepsWhatNobodyHasWrittenSince) {
  start();
  create(mirror);
  write(0, area);
  ASSERT_TRUE(unit().remove().good());
  create(mirror);
  write(0, 8);
  replace_and_rebuild(0);
  pull(1);
  EXPECT_TRUE(holds(0, area));
}

// Other firmware skips zones unasked.
TEST_F(RebuildTest, AnImageOfOtherFirmwareHasNothingSkippedUnlessSomebodyWantsItNow) {
  start();
  create(mirror);
  controller->cut_power();
  for (const unsigned drive : {0, 1}) {
    patch_copies(server.drive(drive), [](StoredCopy& copy) {
      copy.set(drive_settings_at, 1, 0);
      copy.set(migration_flags_at, 1, 0);
    });
    server.drive(drive).overwrite(block{0}, pattern(0, area));
  }
  start();
  replace_and_rebuild(0);
  EXPECT_TRUE(server.drive(0).dump(block{0}, area) == pattern(0, area));

  controller->cli("set drive_cfg_flags 0");
  restart();
  replace_and_rebuild(0);
  EXPECT_FALSE(server.drive(0).dump(block{0}, area) == pattern(0, area));
}

// Both disks have been to another server, which has written to them.
TEST_F(RebuildTest, AcceptedDataIsRebuiltThoughTheImageKnowsOfNoWrite) {
  create_with_unused_zones_skipped(mirror);
  for (const unsigned drive : {0, 1}) server.drive(drive).unplug();
  wait_for(unit_state::failed);
  for (const unsigned drive : {0, 1}) {
    server.drive(drive).overwrite(block{0}, pattern(0, area));
    server.drive(drive).plug();
  }
  sleep_for(30s);
  ASSERT_TRUE(unit().accept_media().good());
  replace_and_rebuild(0);
  pull(1);
  EXPECT_TRUE(holds(0, area));
}

// The source's plug slips out for a moment. The new disk stays in.
TEST_F(RebuildTest, AnAcceptedUnitIsNotServedFromAHalfRebuiltDisk) {
  for (const unit_layout& layout : {mirror, raid5}) {
    SCOPED_TRACE(name_of(layout.level));
    create_filled(layout);
    rebuild_up_to(0);
    server.drive(0).unplug();
    wait_for(unit_state::failed);
    server.drive(1).release();
    server.drive(0).plug();
    sleep_for(30s);
    ASSERT_TRUE(unit().accept_media().good()) << log_tail();
    EXPECT_TRUE(holds(0, layout.blocks));
    wait_for(unit_state::ok);
    pull(0);
    EXPECT_TRUE(holds(0, layout.blocks));
    server.drive(0).plug();
    wait_for(unit_state::ok);
    stop();
  }
}

// The spare stays at work, since the other unit still waits for its data.
TEST_F(RebuildTest, NoParityIsMadeOnASpareWhoseMemberServesAgain) {
  constexpr uint64_t half = area / 2;
  for (unsigned drive = 0; drive < 5; drive++) {
    server.drive(drive).overwrite(block{0}, pattern(0, area, 9 + drive * drive));
  }
  const auto scan_after = [&](uint8_t seconds) {  // 0: never
    std::vector<uint8_t> settings(512);
    settings[0] = seconds;
    EXPECT_TRUE(controller->write_management(BMIC_SET_SURFACE_ANALYSIS_CONFIG, settings).good());
  };
  const auto rebuild_one = [&] {
    controller->run(management_command(BMIC_START_REBUILD, 0));
    sleep_for(10min);
  };
  const unit_layout layout = {
      .level = raid_level::raid5, .members = four, .spares = {4}, .blocks = 3 * half};
  create_with_unused_zones_skipped(layout);
  unit_layout second = layout;
  second.first_block = half;
  create(second, 1);
  scan_after(0);
  for (const uint8_t number : {0, 1}) write(0, 64, 1, number);
  server.drive(1).unplug();
  sleep_for(10min);
  controller->cli("set more_cfg_flags 4");  // rebuilds wait for a command
  server.drive(1).replace();
  sleep_for(1min);
  rebuild_one();
  ASSERT_NE(unit(0).state(), unit(1).state()) << log_tail();
  const uint8_t whole = unit(0).state() == unit_state::ok ? 0 : 1;
  scan_after(1);
  sleep_for(1h);
  rebuild_one();
  scan_after(0);
  for (uint64_t row = 0; row < half / 128; row++) {
    write(row * 3 * 128, 1, 2, whole);
    EXPECT_TRUE(xor_is_zero(four, whole * half + row * 128, 1));
  }
}

class LongFlushTest : public RebuildTest, public testing::WithParamInterface<bool> {};

TEST_P(LongFlushTest, AWriteToASkippedZoneIsSafeUntilTheTargetIsInService) {
  const bool times_out = GetParam();
  replace_member_of_sparse_raid5();
  // Every block is rebuilt, and the target flushes its cache.
  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .action = rule_action::hold});
  for (int i = 0; i < 6000 && !server.drive(1).held(); i++) sleep_for(10ms);
  ASSERT_EQ(server.drive(1).held(), 1u) << log_tail();
  const pending_reply written =
      controller->begin(unit().write_command(0, buffer(pattern(0, 1, 2))));
  sleep_for(1ms);
  // Otherwise the target is reset, which costs the write its read.
  if (!times_out) server.drive(1).release();
  EXPECT_TRUE(controller->await(written).good());
  await_log("Ending rebuild U00 D001 status=0x0");
  pull(0);
  EXPECT_TRUE(holds(0, 1, 2));
}

INSTANTIATE_TEST_SUITE_P(Ends, LongFlushTest, testing::Bool());

TEST_F(RebuildTest, AWriteToASkippedZoneIsSafeThoughTheTargetFailsItsRead) {
  replace_member_of_sparse_raid5();
  hold_write_of(area - 1);
  server.drive(1).add_rule({.opcodes = ata_reads, .first = 0, .count = 1, .times = 3});
  write(0, 1, 2);
  expect_to_outlive_drive_0(1);
}

TEST_F(RebuildTest, AWriteToASkippedZoneIsSafeBesideABadBlock) {
  replace_member_of_sparse_raid5();
  hold_write_of(area - 1);
  server.drive(3).make_unreadable(block{2});
  server.drive(2).make_unreadable(block{5});
  write(0, 8, 2);
  expect_to_outlive_drive_0(8);
}

TEST_F(RebuildTest, CopyingASpareBackMakesNoParityForTheZonesThatItSkipped) {
  expect_wrong_redundancy();
  unit_layout layout = raid5;
  layout.spares = {4};
  layout.cached = false;
  create_with_unused_zones_skipped(layout);
  declare_parity_initialised();
  write(3 * area - 384, 384);
  server.drive(4).overwrite(block{0}, pattern(0, area, 9));
  server.drive(1).unplug();
  await_log("Ending rebuild U00 D004 status=0x0");
  server.drive(1).replace();
  server.drive(1).overwrite(block{0}, pattern(0, area, 8));
  await_log("Ending rebuild U00 D001 status=0x0");
  wait_for(unit_state::ok);
  ASSERT_FALSE(xor_is_zero(four, 0, 1)) << "the row has got its parity meanwhile";

  write(0, 1, 2);
  EXPECT_TRUE(xor_is_zero(four, 0, 1));
}

TEST_F(RebuildTest, AWriteDuringACopyBackSurvivesTheLossOfAnotherMember) {
  unit_layout layout = raid5;
  layout.spares = {4};
  start();
  create(layout);
  declare_parity_initialised();
  write(3 * area - 384, 384);
  server.drive(4).overwrite(block{0}, pattern(0, area, 9));
  server.drive(1).unplug();
  await_log("Ending rebuild U00 D004 status=0x0");
  server.drive(1).replace();
  server.drive(1).overwrite(block{0}, pattern(0, area, 8));
  hold_write_of(area - 1);

  // The parity is made with the spare's blocks, and with what the old one gives for the bad one.
  server.drive(4).make_unreadable(block{3});
  write(0, 8, 2);
  write(384, 8, 2);
  server.drive(1).release();
  await_log("Ending rebuild U00 D001 status=0x0");
  server.drive(0).unplug();
  EXPECT_TRUE(holds(0, 8, 2));
  EXPECT_TRUE(holds(384, 8, 2));
}

TEST_F(RebuildTest, ANewSpareDoesNotMakeTheParityOfSkippedZonesRight) {
  unit_layout layout = raid5;
  start();
  create(layout);
  declare_parity_initialised();
  write(2 * area, area);
  replace(1);
  server.drive(1).overwrite(block{0}, pattern(0, area, 9));
  server.drive(1).delay(100ms);
  wait_for(unit_state::rebuilding);
  sleep_for(400ms);
  layout.spares = {4};
  create(layout);
  EXPECT_EQ(unit().state(), unit_state::rebuilding);
  wait_for(unit_state::ok);
  server.drive(1).delay(0s);

  for (uint64_t at = 0; at < 2048; at += 512) write(at, 8, 2);
  server.drive(0).unplug();
  for (uint64_t at = 0; at < 2048; at += 512) EXPECT_TRUE(holds(at, 8, 2)) << at;
}

TEST_F(RebuildTest, ReadsUnderWayNeverGetWhatTheTargetHadWhenTheSourceIsLost) {
  create_filled(mirror);
  rebuild_up_to(256);
  server.drive(0).delay(5ms);
  std::vector<buffer> data;
  std::vector<pending_reply> reads;
  for (uint64_t i = 0; i < 24; i++) {
    if (i == 12) server.drive(0).unplug();
    data.emplace_back(8 * unit_block_size);
    reads.push_back(controller->begin(unit().read_command(1024 + 100 * i, data[i])));
  }
  sleep_for(1s);
  server.drive(1).release();
  for (uint64_t i = 0; i < reads.size(); i++) {
    if (!controller->await(reads[i]).good()) continue;
    EXPECT_TRUE(data[i].bytes(data[i].size()) == pattern(1024 + 100 * i, 8)) << i;
  }
  EXPECT_EQ(unit().state(), unit_state::failed);
}

TEST_F(RebuildTest, ReadsUnderWayAreRightWhenTheirParityIsLostAndTheirRowsAreWritten) {
  create_filled(raid5);
  rebuild_up_to(area - 1);
  server.drive(3).unplug();
  // The reads are for blocks of drive 1 that have their parity on drive 3. When the loss of drive 3
  // is noticed, drive 1 has its data back, and the writes to its neighbour need no parity.
  constexpr uint64_t strip = 128, four_rows = 4 * 3 * strip;
  std::vector<uint64_t> blocks;
  for (uint64_t row = 0; row < 6 * four_rows; row += four_rows) {
    for (uint64_t offset = 0; offset < strip; offset += 16) blocks.push_back(row + offset);
  }
  std::vector<buffer> data;
  std::vector<pending_reply> reads, writes;
  for (const uint64_t block : blocks) {
    data.emplace_back(unit_block_size);
    reads.push_back(controller->begin(unit().read_command(block + strip, data.back())));
  }
  sleep_for(10ms);
  server.drive(1).release();
  server.drive(0).delay(1ms);
  wait_for(unit_state::degraded);
  for (const uint64_t block : blocks) {
    writes.push_back(controller->begin(unit().write_command(block, buffer(pattern(block, 1, 2)))));
  }
  for (size_t i = 0; i < blocks.size(); i++) {
    EXPECT_TRUE(controller->await(reads[i]).good());
    EXPECT_TRUE(data[i].bytes(data[i].size()) == pattern(blocks[i] + strip, 1)) << i;
    EXPECT_TRUE(controller->await(writes[i]).good());
  }
}

TEST_F(RebuildTest, ADriveCountsAsRebuiltOnlyWhenItsCacheIsWritten) {
  start();
  create(mirror);
  write(0, area);
  ASSERT_TRUE(unit().synchronize().good());
  server.drive(1).at_power_loss(unflushed::lost);
  replace(1);
  await_log("Ending rebuild U00 D001 status=0x0");
  controller->cut_power();
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, area));
}

TEST_F(RebuildTest, AUnitIsCalledWholeOnlyWhenAPowerCutCannotUndoIt) {
  create_filled(raid5);
  replace(1);
  await_log("Ending rebuild U00 D001 status=0x0");
  while (unit().state() == unit_state::rebuilding) sleep_for(100us);
  EXPECT_EQ(unit().state(), unit_state::ok);
  controller->cut_power();
  server.drive(2).unplug();
  start();
  EXPECT_TRUE(holds(0, 3 * area));
}

TEST_F(RebuildTest, AUnitIsNotCalledWholeWhenAnotherDisksRemovalPutsTheSaveOff) {
  create_filled(raid5);
  create({.members = {4}, .blocks = area}, 1);
  rebuild_up_to(area - 1);
  // The last thing before the save is a look at the members' workload.
  server.drive(3).add_rule({.action = rule_action::hold});
  server.drive(1).release();
  for (int i = 0; i < 6000 && !server.drive(3).held(); i++) sleep_for(10ms);
  server.drive(4).add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  const buffer lost(unit_block_size);
  controller->begin(unit(1).read_command(0, lost));
  server.drive(3).release();
  sleep_for(2ms);
  server.drive(4).unplug();

  while (unit().state() == unit_state::rebuilding) sleep_for(100us);
  controller->cut_power();
  server.drive(2).unplug();
  start();
  EXPECT_TRUE(holds(0, 3 * area));
}

TEST_F(RebuildTest, InManualModeTheHostStartsIt) {
  create_filled(mirror);
  controller->cli("set more_cfg_flags 4");
  EXPECT_TRUE(controller->run(management_command(0x13, 0)).good()) << "too early to count";
  replace(1);
  wait_for(unit_state::needs_rebuild);
  sleep_for(30s);
  EXPECT_EQ(unit().state(), unit_state::needs_rebuild);
  EXPECT_TRUE(controller->run(management_command(0x13, 0)).good());
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, area));
}

// Solid-state disks are rebuilt in small steps.
class RebuildPriorityTest : public RebuildTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr uint32_t step = 256;

  RebuildPriorityTest() : RebuildTest(server_with_disks(5, area, {.solid_state = true})) {}
};

TEST_P(RebuildPriorityTest, OnlyAtZeroASteadyLoadLeavesItFiveStepsASecond) {
  unit_layout layout = mirror;
  layout.cached = false;  // reads out of the cache would leave the disks alone
  create_filled(layout);
  controller->cli("set rebuild_priority " + std::to_string(GetParam()));
  rebuild_up_to(0);
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(3ms);
  RandomLoad load({.blocks = area, .longest = 8, .depth = 4, .read_percent = 100});
  ASSERT_TRUE(load.run(*controller, 20));
  server.drive(1).release();
  const nanoseconds begin = now();
  while (now() - begin < 2s) ASSERT_TRUE(load.run(*controller, 10));
  const uint64_t steps = (area - unit().status().blocks_left) / step;
  if (GetParam() == 0) {
    EXPECT_NEAR(steps, 10, 2);
  } else {
    EXPECT_EQ(steps, area / step);
  }
  ASSERT_TRUE(load.drain(*controller));
  wait_for(unit_state::ok);
}

INSTANTIATE_TEST_SUITE_P(Priorities, RebuildPriorityTest, testing::Values(0, 32));

TEST_F(RebuildTest, AtAHighPriorityTheHostStillGetsItsTurn) {
  create_plain(mirror);
  controller->cli("set rebuild_priority 118");
  RandomLoad load({.blocks = area, .longest = 16});
  ASSERT_TRUE(load.fill(*controller));
  replace(1);
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(60ms);
  await_log("Starting rebuild");
  ASSERT_TRUE(load.run(*controller, 100));
  ASSERT_TRUE(load.drain(*controller));
  wait_for(unit_state::ok);
  pull(0);
  EXPECT_TRUE(load.verify(*controller));
}

// The rebuild waits for the new disk, so that none of its commands ends on the other one.
TEST_F(RebuildTest, AtAHighPriorityAHostGetsItsTurnWithOneCommandAtATime) {
  unit_layout layout = mirror;
  layout.cached = false;
  create_filled(layout);
  controller->cli("set rebuild_priority 118");
  rebuild_up_to(0);
  const nanoseconds begin = now();
  while (now() - begin < 5s) {
    const nanoseconds sent = now();
    ASSERT_TRUE(holds(area - 8, 8));
    ASSERT_LT(now() - sent, 2s);
    sleep_for(10ms);
  }
  server.drive(1).release();
  wait_for(unit_state::ok);
}

// The rebuild goes in small steps, and so slowly that it takes a checkpoint on its way. Then the
// power goes.
class InterruptedRebuildTest : public RebuildTest {
 protected:
  static constexpr uint64_t blocks = 4 * area;
  static constexpr uint32_t checkpoint_at = 94496;  // in the stored image

  InterruptedRebuildTest() : RebuildTest(server_with_disks(5, blocks, {.solid_state = true})) {}
  void interrupt(const std::string& drive_cfg_flags, const std::string& promise) {
    create_filled({.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks});
    controller->cli("set drive_cfg_flags " + drive_cfg_flags);
    // No surface analysis, whose reads would look like the rebuild's.
    ASSERT_TRUE(
        controller->write_management(BMIC_SET_SURFACE_ANALYSIS_CONFIG, std::vector<uint8_t>(512))
            .good());
    rebuild_up_to(0);
    for (const unsigned drive : {0, 1}) server.drive(drive).delay(7s);
    server.drive(1).release();
    await_log(promise, 1h);
    for (const unsigned drive : {0, 1}) server.drive(drive).delay(0s);
    hold_write_of(blocks - 1);
    controller->cut_power();
    server.drive(1).clear_rules();
  }
  void expect_whole_rebuild() {
    await_log("Ending rebuild U00 D001 status=0x0");
    EXPECT_THAT(controller->log(), Not(HasSubstr("Resuming")));
    EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
  }
};

TEST_F(InterruptedRebuildTest, GoesOnFromTheCheckpoint) {
  interrupt("0x28", "(will continue if reset)");
  commands_to({0});
  start();
  await_log("Ending rebuild U00 D001 status=0x0");
  const std::string log = controller->log(), resumes = "Resuming rebuild of U00 D001, 0x";
  ASSERT_THAT(log, HasSubstr(resumes));
  const uint64_t left = std::stoull(log.substr(log.find(resumes) + resumes.size()), nullptr, 16);
  EXPECT_LT(left, blocks * 3 / 4);
  EXPECT_EQ(commands_to({0}, blocks - left).reads, 0u);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
}

// The new disk loses what it has cached whenever its power goes. On the third day somebody cuts it.
TEST_F(InterruptedRebuildTest, GoesOnAfterEachEveningsStop) {
  create_filled({.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks});
  controller->cli("set drive_cfg_flags 0x08");  // a disk caches while it is rebuilt
  server.drive(1).at_power_loss(unflushed::lost);
  rebuild_up_to(blocks / 4);
  // Returns what the next start has left to do, when its rebuild has come to that block.
  const auto end_day = [&](uint64_t next_stop) {
    server.drive(1).delay(1s);  // the rebuild doesn't get far before the stop
    server.drive(1).release();
    EXPECT_TRUE(controller->stop());
    server.drive(1).delay(0s);
    server.drive(1).add_rule(
        {.opcodes = ata_writes, .first = next_stop, .count = 1, .action = rule_action::hold});
    load();  // start() would wait for the rebuild
    EXPECT_TRUE(controller->start());
    await_held_write();
    const std::string log = controller->log(), resumes = "Resuming rebuild of U00 D001, 0x";
    const size_t at = log.find(resumes);
    return at == log.npos ? blocks : std::stoull(log.substr(at + resumes.size()), nullptr, 16);
  };
  EXPECT_LE(end_day(blocks / 2), blocks * 3 / 4);
  EXPECT_LE(end_day(blocks * 3 / 4), blocks / 2);
  server.drive(1).delay(1s);  // it caches before the rebuild ends
  server.drive(1).release();
  hold_write_of(blocks - 1);
  controller->cut_power();
  server.drive(1).delay(0s);
  start();
  expect_whole_rebuild();
}

TEST_F(InterruptedRebuildTest, StartsOverWhenTheTargetsCacheWasOn) {
  interrupt("0x08", "(will START OVER if reset)");
  start();
  expect_whole_rebuild();
}

TEST_F(InterruptedRebuildTest, StartsOverWhenTheCheckpointMakesNoSense) {
  interrupt("0x28", "(will continue if reset)");
  for (const unsigned drive : {0, 1}) {
    patch_copies(server.drive(drive), [](StoredCopy& copy) {
      ASSERT_EQ(copy.get(checkpoint_at + 48, 8) + copy.get(checkpoint_at + 56, 8), blocks);
      copy.set(checkpoint_at + 56, 8, 256);
    });
  }
  start();
  expect_whole_rebuild();
}

TEST_F(InterruptedRebuildTest, StartsOverWhenTheTargetHasMissedWrites) {
  interrupt("0x28", "(will continue if reset)");
  server.drive(1).unplug();
  start();
  write(0, 8, 2);
  server.drive(1).plug();
  hold_write_of(0);
  controller->cut_power();
  server.drive(1).clear_rules();
  start();
  expect_whole_rebuild();
}

// In the zones that it has skipped, the spare has what no parity gives.
TEST_F(InterruptedRebuildTest, StartsOverWhenTheSpareThatItCopiesIsGone) {
  create_with_unused_zones_skipped(
      {.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {4}, .blocks = 2 * blocks});
  declare_parity_initialised();
  write(2 * blocks - 256, 256);
  server.drive(4).overwrite(block{0}, pattern(0, blocks, 9));
  server.drive(1).unplug();
  await_log("Ending rebuild U00 D004 status=0x0");
  controller->cli("set drive_cfg_flags 8");  // from now on none is skipped
  server.drive(1).replace();
  hold_write_of(blocks / 2);
  server.drive(1).delay(1s);
  server.drive(1).release();
  EXPECT_TRUE(controller->stop());
  server.drive(1).delay(0s);
  server.drive(4).unplug();
  start();
  await_log("Ending rebuild U00 D001 status=0x0");
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, blocks));
}

TEST_F(RebuildTest, ADriveThatIsGoodForOneUnitCachesNothingWhileItIsRebuiltForTheNext) {
  constexpr uint64_t half = area / 2;
  start();
  unit_layout layout = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = half};
  for (const uint8_t number : {0, 1}) {
    layout.first_block = number * half;
    create(layout, number);
    write(0, half, 1, number);
  }
  server.drive(1).unplug();
  await_log("Ending rebuild U01 D002 status=0x0");
  server.drive(1).replace();
  server.drive(1).at_power_loss(unflushed::lost);
  hold_write_of(half);

  write(0, 8, 2);
  controller->cut_power();
  EXPECT_EQ(server.drive(1).dump(block{0}, 8), pattern(0, 8, 2));
}

}  // namespace
