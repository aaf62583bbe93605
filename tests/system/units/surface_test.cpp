// The surface analysis: it gives new units their redundancy, and checks it from time to time.
#include <gmock/gmock.h>

#include <algorithm>

#include "tests/system/fixtures/raid_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Gt;
using testing::HasSubstr;
using testing::Lt;
using testing::Not;

namespace {

using bytes = std::vector<uint8_t>;

// The tests put units on disks with unrelated contents, set the analysis off with a first write,
// and follow it through the report that sense() fetches with the second of these commands. The
// first command changes the settings. Delays and held reads stop the scan at a chosen place, where
// a test can pull a disk, cut the power or start another unit. Afterwards the disks themselves are
// compared, past the controller, to see whether parity and copies are right.
constexpr uint8_t SET_SURFACE_ANALYSIS_CONFIG = 0x60, SENSE_SURFACE = 0x70;
constexpr uint64_t area = 4096;
constexpr char initialised_event[] = "C-S-D=0x05-0x02-0x00";

// The report is kept as raw bytes, and each accessor picks its value from a table with one entry
// per unit. The offsets aren't checked against the size, so the data must be as long as sense()
// makes it.
struct surface_report {
  bytes data;
  uint32_t number(size_t at, size_t size) const {
    uint32_t value = 0;
    // The lowest byte comes first, so the loop starts at the last one. The bytes 0x10 and 0x0E
    // give 0x0E, then 0x0E << 8 | 0x10 = 0x0E10, which is 3600.
    for (size_t i = size; i-- > 0;) value = value << 8 | data[at + i];
    return value;
  }
  // Bit 0 says that the unit is initialised and bit 8 that it is being scanned. Tests that compare
  // the low byte mask the latter out.
  uint32_t status(unsigned unit) const { return number(1458 + 2 * unit, 2); }
  bool initialised(unsigned unit) const { return status(unit) & 1; }
  bool scanning(unsigned unit) const { return status(unit) & 0x100; }
  uint32_t passes(unsigned unit) const { return number(1842 + 4 * unit, 4); }
  uint32_t repairs(unsigned unit) const { return number(3250 + 4 * unit, 4); }
  uint32_t percent(unsigned unit) const { return data[3634 + unit]; }
  uint32_t period(unsigned unit) const { return number(3698 + 4 * unit, 4); }
  // Entries of 4 bytes from 3954 on make room for 64 units up to 4210, the size that sense() asks
  // for.
  uint32_t hours_left(unsigned unit) const { return number(3954 + 4 * unit, 4); }
};

class SurfaceTest : public RaidFixture {
 protected:
  explicit SurfaceTest(uint64_t blocks = area) : RaidFixture(without_overdue_scans(blocks)) {
    // Used disks: nothing on them is consistent by chance.
    for (unsigned drive = 0; drive < 4; drive++) {
      // The seeds are 100, 107, 128 and 163. This happens before start(), so the controller meets
      // the disks in this state.
      server.drive(drive).overwrite(block{0}, pattern(0, area, 100 + 7 * drive * drive));
    }
    start();
  }

  // The count of ticks has just wrapped. Before that, the last scan seems to be long ago.
  static server_options without_overdue_scans(uint64_t blocks) {
    // The function is static because the base class is constructed with its result, before this
    // object exists.
    server_options options = server_with_disks(4, blocks);
    options.machine.first_timestamp = 5 * ticks_per_second;
    return options;
  }

  surface_report sense() {
    buffer data(4210);
    EXPECT_TRUE(controller->read_management(SENSE_SURFACE, data).good());
    return {data.bytes(4210)};
  }
  reply configure(bytes settings) {
    // The rest of the 512 bytes is zero. Bytes 0 and 1 are the idle time, byte 2 the number of
    // scans at once and bytes 4 and 5 the period, each with the low byte first.
    settings.resize(512);
    return controller->write_management(SET_SURFACE_ANALYSIS_CONFIG, settings);
  }
  template <class Condition>
  void await(Condition reached, nanoseconds limit = 10min) {
    // The report is fetched once a second and once more after the loop, so the condition has to
    // last. A state that comes and goes between two looks can be missed. The assertion leaves this
    // helper alone, and the calling test goes on.
    const nanoseconds end = now() + limit;
    while (!reached(sense()) && now() < end) sleep_for(1s);
    ASSERT_TRUE(reached(sense())) << log_tail();
  }
  void await_initialised(unsigned unit = 0) {
    await([unit](const surface_report& report) { return report.initialised(unit); });
  }
  void await_passes(uint32_t passes, unsigned unit = 0) {
    await([=](const surface_report& report) { return report.passes(unit) >= passes; });
  }
  void create_initialised(const unit_layout& layout, uint8_t number = 0) {
    create(layout, number);
    // A new unit waits for its first write before it is scanned, so without this the wait below
    // would run out. Block 0 holds pattern 1 afterwards.
    write(0, 1, 1, number);
    await_initialised(number);
  }
  // Returns when the scan has come to this block, and stands there until the drive is released.
  void hold_read(unsigned drive, uint64_t first) {
    // This is apart from the waiting, so that a test can set the trap before the unit exists and a
    // fast scan can't slip past.
    server.drive(drive).add_rule(
        {.opcodes = ata_reads, .first = first, .count = 1, .action = rule_action::hold});
  }
  void await_held_read(unsigned drive) {
    // The report itself doesn't matter here. await() just serves as a loop with a time limit.
    await([&](const surface_report&) { return server.drive(drive).held() != 0; });
  }
  void hold_scan_at(unsigned drive, uint64_t first) {
    hold_read(drive, first);
    await_held_read(drive);
  }
};

TEST_F(SurfaceTest, MakesParityForExactlyTheUnitsArea) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 4000, .first_block = 8});
  const uint64_t length = unit().layout().value().blocks_per_drive;
  // The RAID 0 begins right where the first unit ends on each disk, so a scan that runs one block
  // too far would damage it.
  create({.members = {0, 1, 2}, .blocks = 1536, .first_block = 8 + length}, 1);
  const auto outside = [&] {
    std::vector<bytes> blocks;
    for (const unsigned drive : {0, 1, 2}) {
      // These are the 8 blocks before the first unit and all that follow it, the RAID 0 included.
      // Comparing them before and after shows that nothing outside was written.
      blocks.push_back(server.drive(drive).dump(block{0}, 8));
      blocks.push_back(server.drive(drive).dump(block{8 + length}, area - 8 - length));
    }
    return blocks;
  };
  const std::vector<bytes> before = outside();
  server.drive(1).make_unreadable(block{300});

  // More than two minutes without a scan show that time alone doesn't start it.
  sleep_for(130s);
  EXPECT_EQ(sense().status(0), 0x0Cu) << "it waits for a first write";
  write(5, 1);
  await_initialised();
  EXPECT_THAT(controller->cli("show events"), HasSubstr(initialised_event));
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 8, 300 - 8));
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 301, 8 + length - 301));
  // Nobody can say what the unreadable block held, so it may stay unreadable. If it can be read,
  // though, it has to fit the others.
  EXPECT_TRUE(!server.drive(1).readable(block{300}) || xor_is_zero({0, 1, 2}, 300, 1));
  EXPECT_TRUE(outside() == before);
  EXPECT_TRUE(holds(5, 1));
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_EQ(sense().passes(1), 0u) << "RAID 0 has nothing to check";

  sleep_for(1s);
  // The mark has to come from the disks after this, not from the controller's memory.
  restart_after_power_cut();
  EXPECT_TRUE(sense().initialised(0));
}

TEST_F(SurfaceTest, AMirrorThatOnlyTheBypassServesIsInitialisedToo) {
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  sleep_for(1s);
  write(40, 8);
  await_initialised();
  // For two disks the XOR is zero exactly where their blocks are equal, so the same check serves
  // for mirrors.
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, area));
  EXPECT_TRUE(holds(40, 8));
}

TEST_F(SurfaceTest, HostWritesDuringTheInitialisationKeepTheRedundancyRight) {
  for (const raid_level level : {raid_level::raid5, raid_level::raid1}) {
    SCOPED_TRACE(name_of(level));
    create({.level = level,
            .members = {0, 1, 2, 3},
            .strip = 4,
            .blocks = 4096,
            .first_block = 8,
            .cached = level == raid_level::raid5});
    const uint64_t length = unit().layout().value().blocks_per_drive;
    // The scan is to start after the load has filled the unit and the disks have been slowed. The
    // setting is changed to 1 for that further down.
    ASSERT_TRUE(configure({0, 0}).good());
    RandomLoad load({.blocks = 4096, .longest = 40, .depth = 8});
    ASSERT_TRUE(load.fill(*controller));
    // Without the delay the initialisation might be over before enough host writes had met it.
    for (const unsigned drive : {0, 1, 2, 3}) server.drive(drive).delay(40ms);
    sleep_for(61s);
    ASSERT_TRUE(configure({1, 0}).good());

    unsigned rounds_while_scanning = 0;
    for (unsigned round = 0; round < 500 && !sense().initialised(0); round++) {
      rounds_while_scanning += sense().scanning(0);
      ASSERT_TRUE(load.run(*controller, 10));
    }
    EXPECT_TRUE(sense().initialised(0));
    // This guards the test itself: if the load hardly ever ran beside the scan, the checks below
    // would prove nothing.
    EXPECT_GT(rounds_while_scanning, 2u);
    ASSERT_TRUE(load.verify(*controller));
    // The RAID 5 is cached, so its last writes may not be on the disks yet, and the comparison
    // looks at the disks.
    ASSERT_TRUE(unit().synchronize().good());
    EXPECT_TRUE(xor_is_zero({0, 1, 2, 3}, 8, length));
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(SurfaceTest, RowsThatCouldNotBeReadGetTheirParityInAnotherPass) {
  for (const bool restarts : {false, true}) {
    SCOPED_TRACE(restarts ? "with a restart in the first pass" : "in one life");
    create({.level = raid_level::raid5, .members = {0, 1, 2}});
    server.drive(2).add_rule({.opcodes = ata_reads,
                              .first = 1024,
                              .count = 1,
                              .times = always,
                              .error = error_uncorrectable});
    write(0, 1);
    if (restarts) {
      for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(10s);
      // The bad block 1024 lies at a quarter of the 4096, so at 80 percent its row has been passed
      // over. After the power cut the controller has to know that this pass left a gap.
      await([](const surface_report& report) { return report.percent(0) > 80; }, 5h);
      controller->cut_power();
      for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(0s);
      start();
    }
    await_passes(1);
    // A pass has ended, but a row in it has no parity yet, so the unit must not be called
    // initialised.
    EXPECT_FALSE(sense().initialised(0));
    server.drive(2).clear_rules();
    await([](const surface_report& report) { return report.initialised(0); }, 1h);
    EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, area));
    ASSERT_TRUE(unit().remove().good());
    // The first run has left the disks consistent. Fresh contents on one of them make the second
    // run start from nothing again.
    server.drive(2).overwrite(block{0}, pattern(0, area, 99));
  }
}

TEST_F(SurfaceTest, ALaterPassRepairsParityAndUnreadableBlocks) {
  create_initialised({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 512, 2);
  ASSERT_TRUE(unit().synchronize().good());
  sleep_for(5min);
  EXPECT_EQ(sense().passes(0), 1u) << "the next one isn't due";
  EXPECT_EQ(sense().period(0), 336u);

  server.drive(2).overwrite(block{17}, pattern(0, 1, 9));  // the parity of the first row
  server.drive(0).make_unreadable(block{140});
  EXPECT_THAT(controller->cli("set continuous_scan 1"), HasSubstr("Continuous Scan to true"));
  // The first pass was the initialisation, the second makes the repairs, and the third finds
  // nothing more.
  await_passes(3);
  EXPECT_THAT(controller->log(), HasSubstr("Parity inconsistency repaired, U00 LBA=0x0"));
  EXPECT_EQ(sense().repairs(0), 1u);
  // The mask drops the scanning bit, which may be set at this moment as the scans follow each
  // other without a pause.
  EXPECT_EQ(sense().status(0) & 0xFF, 0x09u) << "a clean pass has followed";
  EXPECT_TRUE(server.drive(0).readable(block{140}));
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, area));
  EXPECT_TRUE(holds(0, 512, 2));
}

TEST_F(SurfaceTest, BesideABusyHostABadBlockIsRepairedWithoutReadingTheRowsBeforeItAgain) {
  constexpr uint64_t strip = 8, rows = area / strip;
  create_initialised({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = strip});
  server.drive(1).make_unreadable(block{area / 2 + 4});
  server.drive(2).overwrite(block{area / 2 + 100}, pattern(0, 1, 9));
  // After 72 such hours a scan no longer waits for a quiet host.
  controller->cli("set surface_scan_period second");
  // With a second for an hour, 73 s are just beyond the 72 hours.
  sleep_for(73s);
  controller->cli("set continuous_scan 1");
  // The call is made for its side effect: the count starts afresh, and the next call returns what
  // has come since.
  commands_to({2});
  while (sense().passes(0) < 2) {
    EXPECT_TRUE(holds(0, 1));
    sleep_for(10ms);
  }
  // A pass reads each of the 4096 / 8 = 512 rows once, and the limit is 512 + 256 = 768. Beginning
  // again from the first row at the bad block in the middle would add 256 reads and miss it.
  EXPECT_LT(commands_to({2}).reads, rows + rows / 2);
  EXPECT_TRUE(server.drive(1).readable(block{area / 2 + 4}));
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, area));
}

TEST_F(SurfaceTest, ADifferenceBetweenTwoCopiesIsReportedUntilItsBlocksAreWritten) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("bmic set_ctlr_params misc_cfg_flags=0x10");  // tells in the log where they are
  const bytes other = pattern(700, 1, 9);
  const bytes before = server.drive(0).dump(block{700}, 1);
  server.drive(1).overwrite(block{700}, other);
  controller->cli("set continuous_scan 1");
  await_passes(3);
  EXPECT_EQ(sense().status(0) & 0x02, 0x02u);
  // The log names the start of the stretch and not the block: 0x280 is 640, the multiple of 128
  // below 700.
  EXPECT_THAT(controller->log(), HasSubstr("Inconsistent mirrored drives, U00 LBA=0x280"));
  EXPECT_TRUE(server.drive(0).dump(block{700}, 1) == before) << "nobody knows the right copy";
  EXPECT_TRUE(server.drive(1).dump(block{700}, 1) == other);

  write(700, 1);
  // A pass that was under way may have read the block before it was written. The second one from
  // now has surely started afterwards.
  await_passes(sense().passes(0) + 2);
  EXPECT_EQ(sense().status(0) & 0x02, 0u);
}

TEST_F(SurfaceTest, TheNextPassComesWhenItsHoursHaveRunOut) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_EQ(sense().hours_left(0), 336u);
  controller->cli("set surface_scan_period second");
  // The 336 hours now last 336 s, so 20 minutes are ample. The pass must not come before they are
  // nearly over.
  await([](const surface_report& report) { return report.hours_left(0) < 10; }, 20min);
  EXPECT_EQ(sense().passes(0), 1u);
  await_passes(2);
  // The count begins anew with the finished pass. The loop may notice that a little late, hence no
  // exact number.
  EXPECT_GT(sense().hours_left(0), 200u);
}

// On the second day the power is cut, so its hours don't count.
TEST_F(SurfaceTest, TheNextPassComesAfterAsManyShortDays) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}});
  controller->cli("set surface_scan_period second");
  for (unsigned day = 0; sense().passes(0) < 2; day++) {
    // At 50 short hours a day, 336 take about seven days, and the one with the power cut doesn't
    // count. The limit of 20 merely ends the test if the hours are not kept.
    ASSERT_LT(day, 20u);
    sleep_for(50s);
    if (day == 1) controller->cut_power();
    start();
  }
}

TEST_F(SurfaceTest, AnInitialisationRunsAloneAndTellsItsProgress) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}});
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(3s);
  controller->cli("set continuous_scan 1");
  await([](const surface_report& report) { return report.scanning(0); });
  hold_read(2, area / 2 + 4);  // the initialisation may be faster than the next lines
  create({.level = raid_level::raid1, .members = {2, 3}, .strip = 8}, 1);
  server.drive(2).delay(10ms);
  write(0, 1, 1, 1);
  await_held_read(2);

  const surface_report report = sense();
  // The scan of unit 0 was running a moment ago. It has the initialised bit but no longer the
  // scanning one, as it had to make way for the initialisation.
  EXPECT_EQ(report.status(0), 0x001u);
  EXPECT_EQ(report.status(1), 0x300u);
  EXPECT_EQ(report.number(1390, 2), 1u) << "the unit being scanned";
  // The held block is 4096 / 2 + 4 = 2052. It lies in the strip that starts at 2048, which is half
  // of the area.
  EXPECT_EQ(report.data[1392], 50);
  EXPECT_EQ(report.percent(0), 100u);
  EXPECT_EQ(report.percent(1), 50u);
  EXPECT_EQ(report.number(718 + 4 * 2, 4), area / 2) << "where drive 2 is read";

  server.drive(2).release();
  await_initialised(1);
  for (const unsigned drive : {2, 3}) server.drive(drive).delay(3s);
  // Once both units are initialised, their periodic scans may run side by side, as they share no
  // disk.
  await([](const surface_report& both) { return both.scanning(0) && both.scanning(1); });
  EXPECT_THAT(controller->cli("show bkgnd"),
              AllOf(HasSubstr("num running        = 1, 2"), HasSubstr("= U01 \n")));
}

TEST_F(SurfaceTest, TwoUnitsThatTakeTurnsLeaveRoomForTheOneThatSharesDisksWithBoth) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  create_initialised({.level = raid_level::raid1, .members = {2, 3}, .blocks = 1024}, 1);
  // This unit has one disk in common with each of the others, so it can be scanned only when both
  // of them are at rest.
  create_initialised(
      {.level = raid_level::raid1, .members = {1, 2}, .blocks = 1024, .first_block = 1024}, 2);
  // The delays differ, so the scans of the first two units don't end together by chance and one of
  // them tends to be running.
  server.drive(0).delay(3s);
  server.drive(3).delay(2s);
  ASSERT_TRUE(configure({30, 0, 2}).good());  // two at once
  controller->cli("set continuous_scan 1");
  const surface_report before = sense();
  await([&](const surface_report& report) { return report.passes(0) > before.passes(0) + 3; });
  EXPECT_GT(sense().passes(2), before.passes(2));
}

TEST_F(SurfaceTest, AScanThatIsStoppedWithAnOperationInFlightBeginsAgainAtItsFirstBlock) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}});
  create({.level = raid_level::raid1, .members = {2, 3}}, 1);
  // A search for units comes once a minute, and finds this one in the middle of an operation.
  for (const unsigned drive : {0, 1}) server.drive(drive).delay(5s);
  controller->cli("set continuous_scan 1");
  await([](const surface_report& report) { return report.scanning(0); });
  // The first write sets off the initialisation of unit 1, which interrupts the scan of unit 0 in
  // the middle of its slow operation.
  write(0, 1, 1, 1);
  server.drive(2).delay(400ms);
  await([](const surface_report& report) { return report.scanning(1); });
  EXPECT_FALSE(sense().scanning(0));
  ASSERT_EQ(sense().passes(0), 1u);

  // The interrupted scan may have read this block already. It is spoiled now, so it gets repaired
  // only if the scan takes its first operation again.
  server.drive(1).make_unreadable(block{0});
  for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(0s);
  // With the delays gone the pass may be over between two looks, so a higher count of passes is
  // accepted as well.
  await([](const surface_report& report) { return report.scanning(0) || report.passes(0) > 1; });
  // No further pass may follow, as that one would repair the block too and hide a gap in this one.
  controller->cli("set continuous_scan 0");
  await_passes(2);
  EXPECT_TRUE(server.drive(1).readable(block{0}));
}

TEST_F(SurfaceTest, AUnitThatLosesADriveIsNotCalledInitialised) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 1);
  // The scan stands at the very last block when the disk is pulled. All rows but the last are
  // done, which is the strongest temptation to call the unit initialised.
  hold_scan_at(0, area - 1);
  pull(1);
  server.drive(0).release();
  await([](const surface_report& report) { return !report.scanning(0); });
  EXPECT_EQ(sense().passes(0), 0u);
  EXPECT_THAT(controller->cli("show events"), Not(HasSubstr(initialised_event)));
}

TEST_F(SurfaceTest, ChangesAndTheStopWaitForTheOperationInFlight) {
  const auto start_slow_scan = [&](unsigned first, unsigned second, uint8_t number) {
    create({.level = raid_level::raid1, .members = {first, second}}, number);
    write(0, 1, 1, number);
    hold_scan_at(first, 1024);
    // The scan is caught at block 1024 first and then let go with slow answers, so that an
    // operation is surely in flight when the caller makes its change.
    server.drive(first).delay(2s);
    server.drive(first).release();
    ASSERT_TRUE(sense().scanning(number));
  };
  start_slow_scan(0, 1, 0);
  ASSERT_TRUE(unit().remove().good());
  sleep_for(10s);
  // The count for the two disks starts here, 10 s after their unit was removed. Any command that
  // shows up below would come from a scan that outlived its unit.
  commands_to({0, 1});
  start_slow_scan(2, 3, 0);
  EXPECT_EQ(commands_to({0, 1}), command_counts{});
  controller.reset();  // checks that nothing is left in flight
}

TEST_F(SurfaceTest, AnInitialisationGoesOnAfterARestart) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}});
  write(0, 1);
  for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(10s);
  // The scan must be well past the beginning, so that going on and starting over can be told
  // apart.
  await([](const surface_report& report) { return report.percent(0) > 80; }, 1h);
  controller->cut_power();
  for (const unsigned drive : {0, 1, 2}) server.drive(drive).delay(0s);
  commands_to({0});
  start();
  await_initialised();
  // After the restart no command may touch the start of the disk, which a scan from the first
  // block would have to read.
  EXPECT_EQ(commands_to({0}, area / 8), command_counts{});
  EXPECT_TRUE(xor_is_zero({0, 1, 2}, 0, area));
}

TEST_F(SurfaceTest, SettingsAreCheckedReportedAndKept) {
  bytes empty(4210);
  // With no unit being scanned, the field for its number holds 0xFFFF.
  std::ranges::copy(bytes{0xFF, 0xFF}, &empty[1390]);
  std::ranges::copy(bytes{0x72, 0x10, 0, 0, 0x40, 0, 0x20, 0, 0xB2, 0x05}, &empty[1422]);
  EXPECT_EQ(sense().data, empty);
  EXPECT_FALSE(configure({30}).good()) << "there is no configuration to keep them in";

  create({.level = raid_level::raid1, .members = {0, 1}});
  // 0x88 and 0x13 are 0x1388 = 5000 s, more than an hour, so 3600 is taken instead. Byte 2 is
  // zero, and the report shows 4 scans at once for that.
  ASSERT_TRUE(configure({0x1E, 0, 0, 0, 0x88, 0x13}).good());
  EXPECT_TRUE(controller->wait_for_log(" Period of 5000 is too large, defaulting to 3600"));
  surface_report report = sense();
  EXPECT_EQ(report.number(100, 2), 30u);
  EXPECT_EQ(report.data[1447], 4);
  EXPECT_EQ(report.number(1448, 2), 3600u);
  EXPECT_THAT(report.number(98, 2), AllOf(Gt(0u), Lt(31u))) << "idle time still needed";

  ASSERT_TRUE(configure({0x34, 0x12, 16}).good());
  // The period is the number of seconds that pass for an hour, so a minute gives 60. The restart
  // shows that this and the two settings above are kept.
  controller->cli("set surface_scan_period minute");
  restart();
  report = sense();
  EXPECT_EQ(report.number(100, 2), 0x1234u);
  EXPECT_EQ(report.data[1447], 16);
  EXPECT_EQ(report.number(1448, 2), 60u);
}

class LongPassTest : public SurfaceTest {
 protected:
  static constexpr uint64_t blocks = 256 * 1000;
  LongPassTest() : SurfaceTest(blocks) {}
};

// One small read every 100 ms.
TEST_F(LongPassTest, AnOverdueScanEndsWithinItsPeriodThoughTheHostIsNeverQuiet) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks});
  controller->cli("set surface_scan_period second");
  sleep_for(73s);
  controller->cli("set continuous_scan 1");
  const nanoseconds begin = now();
  while (sense().passes(0) < 2 && now() - begin < 1h) {
    for (int i = 0; i < 10; i++) {
      EXPECT_TRUE(holds(0, 1));
      sleep_for(100ms);
    }
  }
  // The 336 hours of a period last 336 s here, so 400 s leave a little room for the start of the
  // scan and for the checks, which come about once a second.
  EXPECT_LT(now() - begin, 400s);
}

TEST_F(LongPassTest, GoesOnAfterAStop) {
  const auto slow_down = [this](nanoseconds more) {
    for (const unsigned drive : {0, 1}) server.drive(drive).delay(more);
  };
  const auto is_far = [](const surface_report& report) {
    return report.scanning(0) && report.percent(0) >= 20;
  };
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks});
  // The first round stops the initialisation. The second one stops a scan that comes by itself,
  // for which the hours are shortened at the end of the first.
  for (const char* pass : {"the first one", "a periodic one"}) {
    slow_down(400ms);
    write(0, 1);
    await(is_far, 1h);
    EXPECT_TRUE(controller->stop());
    load();  // start() would wait for the pass
    EXPECT_TRUE(controller->start());
    sleep_for(90s);
    // At 400 ms for each command, a pass that had begun again should not reach 20 percent in 90 s,
    // so this share has to stem from before the stop.
    EXPECT_TRUE(is_far(sense())) << pass;
    slow_down(0s);
    await_passes(sense().passes(0) + 1);
    controller->cli("set surface_scan_period second");
  }
}

// And it is shut down long before 72 hours have passed.
TEST_F(LongPassTest, ADueScanEndsThoughTheHostIsNeverQuietAndShutDownEveryEvening) {
  create_initialised({.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks});
  controller->cli("set surface_scan_period second");
  // This is just beyond the 336 s of the period, so the scan is due, but far from overdue.
  sleep_for(340s);
  unsigned days = 0;
  for (; sense().passes(0) < 2 && days < 20; days++) {
    start();
    // A day lasts a little over 1000 * 100 ms = 100 s, with a read in every tenth of a second.
    for (int i = 0; i < 1000; i++) {
      EXPECT_TRUE(holds(0, 1));
      sleep_for(100ms);
    }
  }
  // More than two days prove that the pass was spread over several runs. Fewer than ten prove that
  // each run went on from where the one before had stopped.
  EXPECT_THAT(days, AllOf(Gt(2u), Lt(10u)));
}

class LargeSurfaceTest : public SurfaceTest {
 protected:
  // The disks hold 4 TB, while the units on them are small. This keeps the passes short and still
  // gives the controller a large drive to reckon with.
  LargeSurfaceTest() : SurfaceTest(4'000'000'000'000 / unit_block_size) {}
};

TEST_F(LargeSurfaceTest, ThePeriodFollowsTheWorkloadRatingOfTheWeakestDrive) {
  const auto rate = [&](unsigned drive, uint16_t terabytes_a_year) {
    bytes page(512);
    page[0] = 0xB6;
    // The rating is stored with its high byte first: 550 is 0x0226, so byte 21 gets 0x02 and byte
    // 22 gets 0x26.
    page[21] = static_cast<uint8_t>(terabytes_a_year >> 8);
    page[22] = static_cast<uint8_t>(terabytes_a_year);
    server.drive(drive).set_log(0xB6, page);
  };
  rate(0, 180);
  rate(1, 100);
  rate(2, 550);
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = area});
  create({.level = raid_level::raid1, .members = {2, 3}, .blocks = area}, 1);
  // Drive 1 with its 100 TB decides, not drive 0 with 180. A year has 8760 hours, so a pass every
  // 696 makes about 12.6 passes of 4 TB, some 50 TB or half the rating.
  EXPECT_EQ(sense().period(0), 696u);
  // Drive 2 is rated high enough and drive 3 has no such page, so the period stays at the usual
  // 336 hours.
  EXPECT_EQ(sense().period(1), 336u);
  EXPECT_THAT(controller->cli("drive show_workload_page 1"), HasSubstr("param_bytes"));
}

}  // namespace
