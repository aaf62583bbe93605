// Rotating disks try for long to read a bad sector, and serve nobody meanwhile. One such sector may
// hold its own unit up for less than a minute in all, whoever comes across it.
#include <gmock/gmock.h>

#include "src/base/management_codes.h"
#include "tests/support/clocks.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/raid_fixture.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t bad = 3472;  // of its disks, in the middle of a strip
constexpr uint64_t written = 8192;
constexpr uint64_t in_sector = 8;

class BadSectorTest : public RaidFixture {
 protected:
  explicit BadSectorTest(const disk_options& model, unsigned disks = 3)
      : RaidFixture(server_with_disks(disks, 16384, model)) {
    start();
  }
  explicit BadSectorTest(nanoseconds read_effort = 7s, bool finishes_before_reset = false)
      : BadSectorTest(disk_options{.takes_real_time = true,
                                   .physical_block_size = 4096,
                                   .pace = {.finishes_before_reset = finishes_before_reset},
                                   .read_effort = read_effort}) {}

  void create_scanned(const unit_layout& layout) {
    create(layout);
    write(0, written);
    while (layout.level != raid_level::raid0 && !unit().scans()->initialised) sleep_for(10s);
  }

  nanoseconds time_of(const command& command) {
    const nanoseconds begun = now();
    controller->run(command);
    return now() - begun;
  }

  // Beside a working host, a scan seldom gets its turn, and reads many rows at once.
  void expect_scan_to_hold_host_up_for_less_than(nanoseconds limit, uint16_t strip) {
    create_scanned(
        {.level = raid_level::raid1, .members = {0, 1}, .strip = strip, .cached = false});
    for (uint64_t at = strip / 2; at < written; at += strip) server.drive(0).make_unreadable({at});
    controller->cli("set surface_scan_period 2");
    const nanoseconds end = now() + 40min;
    for (uint64_t at = 0; at < written; at += 512) {
      server.kernel().spawn("host", [this, at, end, limit] {
        nanoseconds longest{};
        for (; now() < end; sleep_for(100ms))
          longest = std::max(longest, time_of(unit().write_command(at, buffer(pattern(at, 8)))));
        EXPECT_LT(longest, limit) << at;
      });
    }
    server.kernel().join_spawned();
    EXPECT_TRUE(server.drive(0).readable({strip / 2u}));
    EXPECT_TRUE(unit().status().is_whole());
  }

  // How long a host that reads something else now and then is held up meanwhile.
  template <class Deed>
  nanoseconds waits_during(Deed deed) {
    nanoseconds waits = 0s;
    bool over = false;
    server.kernel().spawn("host", [&] {
      for (uint64_t at = 0; !over; at = (at + 1000) % 3000, sleep_for(5s)) {
        const nanoseconds time = time_of(unit().read_command(at, buffer(4096)));
        EXPECT_LT(time, 30s);
        if (time > 1s) waits += time;
      }
    });
    deed();
    over = true;
    server.kernel().join_spawned();
    return waits;
  }

  void scan() {
    controller->cli("set continuous_scan 1");
    const uint32_t before = unit().scans()->passes;
    while (unit().scans()->passes == before) sleep_for(1s);
    controller->cli("set continuous_scan 0");
  }
  void verify() {
    constexpr uint8_t half = written / 2 >> 8;  // the most that it takes
    for (const uint8_t at : {uint8_t{0}, half})
      EXPECT_LT(time_of({.lun = unit_lun(0), .cdb = {0x2F, 0, 0, 0, at, 0, 0, half, 0, 0}}), 30s);
  }
  void read_all() {
    for (uint64_t at = 0; at < written; at += 128)
      EXPECT_LT(time_of(unit().read_command(at, buffer(64 * 1024))), 30s);
  }
  void rebuild(unsigned drive) {
    pull(drive);
    server.drive(drive).replace();
    wait_for(unit_state::ok);
  }
  uint64_t unreadable_blocks() {
    uint64_t count = 0;
    std::vector<uint8_t> data(unit_block_size);
    for (uint64_t at = 0; at < written; at++) {
      if (!unit().read(at, data).good()) {
        count++;
      } else {
        EXPECT_EQ(data, pattern(at, 1)) << at;
      }
    }
    return count;
  }

  // Asks disk 0 itself, past its unit.
  static command tool_read(uint16_t block) {
    return {.lun = drive_lun(0),
            .cdb = {0x28, 0, 0, 0, uint8_t(block >> 8), uint8_t(block), 0, 0, 1, 0},
            .data = buffer(512)};
  }
  // Meanwhile tools have disk 0 try one bad sector after the other.
  template <class Deed>
  void while_tools_read_bad_sectors(Deed deed) {
    constexpr uint16_t first = 10000, apart = 16, count = 30;
    for (uint64_t i = 0; i < count; i++) server.drive(0).make_unreadable({first + apart * i});
    for (const uint16_t tool : {0, 1}) {
      server.kernel().spawn("tool", [this, tool] {
        for (uint16_t i = tool; i < count; i += 2) controller->run(tool_read(first + apart * i));
      });
    }
    deed();
    server.kernel().join_spawned();
  }
  // Disk 0 leaves the first reads of the good block unanswered.
  void expect_to_keep_good_block_while_tool_reads(uint16_t other_block) {
    constexpr uint64_t good = 1600;
    server.drive(0).add_rule(
        {.opcodes = ata_reads, .first = good, .count = 1, .times = 3, .action = rule_action::hold});
    const pending_reply read = controller->begin(unit().read_command(good, buffer(512)));
    sleep_for(35s);
    const pending_reply other = controller->begin(tool_read(other_block));
    controller->await(read);
    controller->await(other);
    EXPECT_TRUE(holds(good, 8));
  }
};

struct bad_sector_case {
  const char* name;
  unit_layout layout;
  drive_set bad_disks;
  uint64_t lost_blocks;
};

class BadSectorCostTest : public BadSectorTest,
                          public testing::WithParamInterface<bad_sector_case> {};

TEST_P(BadSectorCostTest, IsLessThanAMinuteWhoeverComesAcrossIt) {
  const auto& [name, layout, bad_disks, lost_blocks] = GetParam();
  create_scanned(layout);
  for (const unsigned disk : bad_disks) server.drive(disk).make_unreadable(block{bad});
  nanoseconds waits = waits_during([&] { scan(); });
  waits += waits_during([&] { verify(); });
  waits += waits_during([&] { read_all(); });
  waits += waits_during([&] { rebuild(bad_disks.back()); });
  waits += waits_during([&] { scan(); });
  EXPECT_LT(waits, 1min);
  EXPECT_EQ(unreadable_blocks(), lost_blocks);
  EXPECT_TRUE(unit().status().is_whole());
}

INSTANTIATE_TEST_SUITE_P(
    Levels, BadSectorCostTest,
    testing::Values(
        bad_sector_case{"AMirrorWithOneCopyLeft",
                        {.level = raid_level::raid1, .members = {0, 1}, .strip = 512},
                        {0},
                        0},
        bad_sector_case{"AMirrorThatHasLostBoth",
                        {.level = raid_level::raid1, .members = {0, 1}, .strip = 512},
                        {0, 1},
                        in_sector},
        bad_sector_case{"ParityThatHasLostTwo",
                        {.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512},
                        {0, 1},
                        2 * in_sector},
        bad_sector_case{
            "PastTheCache",
            {.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false},
            {0, 1},
            2 * in_sector}),
    [](const auto& test) { return test.param.name; });

// Asked for many blocks, the disk names one in front of the bad sector.
TEST_F(BadSectorTest, CostsNoneOfItsNeighbours) {
  create_scanned({.members = {0}});
  server.drive(0).make_unreadable(block{800});
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = 796, .count = 8, .times = 2, .error = error_uncorrectable});
  EXPECT_FALSE(holds(768, 128));
  EXPECT_TRUE(holds(784, 16));
}

TEST_F(BadSectorTest, IsTriedHardlyMoreThanOnceAmongOthersThatTheParityHas) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  ASSERT_EQ(server.drive(0).dump({0}), pattern(0, 1));
  server.drive(0).make_unreadable({16}, 5 * in_sector);
  const nanoseconds begun = now();
  EXPECT_TRUE(holds(0, 128));
  EXPECT_LT(now() - begun, 7 * 7s);
}

// The disk chooses from its queue, and would leave the write there for as long as the tools go on.
TEST_F(BadSectorTest, HoldsUpAWriteForLessThanAMinuteWhileToolsReadMany) {
  create_scanned({.members = {0}, .cached = false});
  while_tools_read_bad_sectors([this] {
    sleep_for(10s);
    EXPECT_LT(time_of(unit().write_command(0, buffer(pattern(0, 8)))), 1min);
  });
}

// Nobody has waited for the sector when the disk hangs. After each reset it reads what the new
// parity needs.
TEST_F(BadSectorTest, ExcusesNoDiskThatHangsAgainAndAgain) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false});
  server.drive(0).make_unreadable({10000});
  for (int i = 0; i < 4; i++) {
    server.drive(0).hang(sata_drive::cure::link_reset);
    EXPECT_TRUE(unit().write(128, pattern(128, 8)).good());
    controller->run(tool_read(10000));
    sleep_for(2s);
  }
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// The disk serves everything else, but neither takes the repair nor refuses it.
TEST_F(BadSectorTest, HoldsItsUnitUpNoLongerThanADeadDiskWhenItsRepairHangs) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512});
  ASSERT_EQ(server.drive(0).dump({16}), pattern(16, 1));
  server.drive(0).make_unreadable(block{16});
  server.drive(0).add_rule({.opcodes = ata_writes,
                            .first = 16,
                            .count = in_sector,
                            .times = always,
                            .action = rule_action::hold});
  EXPECT_LT(time_of(unit().read_command(16, buffer(512))), 75s);
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_TRUE(holds(0, written));
}

// The background tests the sector later.
TEST_F(BadSectorTest, CostsNoUnitItsLastCopyWhenItTakesNoWrite) {
  for (const bool degraded : {false, true}) {
    SCOPED_TRACE(degraded ? "the last half of a mirror" : "a unit without redundancy");
    const uint8_t disk = degraded ? 0 : 2;
    if (degraded) {
      create_scanned({.level = raid_level::raid1, .members = {0, 1}});
      pull(1);
    } else {
      create_scanned({.members = {disk}});
    }
    server.drive(disk).add_rule({.opcodes = ata_writes,
                                 .first = 800,
                                 .count = 1,
                                 .times = always,
                                 .error = error_uncorrectable});
    EXPECT_FALSE(unit().write(800, pattern(800, 8, 2)).good());
    sleep_for(5min);
    EXPECT_EQ(unit().state(), degraded ? unit_state::degraded : unit_state::ok);
    EXPECT_TRUE(holds(0, 800));
    ASSERT_TRUE(unit().remove().good());
  }
}

// The write lands between two tries to read the rest.
TEST_F(BadSectorTest, KeepsAWriteToAPartOfIt) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable(block{800});
  const pending_reply read = controller->begin(unit().read_command(804, buffer(2048)));
  sleep_for(1s);
  write(800, 1, 2);
  EXPECT_FALSE(controller->await(read).good());
  EXPECT_TRUE(holds(800, 1, 2));
}

TEST_F(BadSectorTest, IsSoonKnownAgainWhenItGoesBadAfterItsRepair) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable(block{800});
  EXPECT_FALSE(holds(800, 1));
  write(800, in_sector, 2);
  server.drive(0).make_unreadable(block{800});
  const nanoseconds begun = now();
  for (int reads = 0; reads < 4; reads++) EXPECT_FALSE(holds(800, 1, 2));
  EXPECT_LT(now() - begun, 3 * 7s);
}

// The disk reports at once what the write has left of the sector, but pauses before one such block.
TEST_F(BadSectorTest, IsNotTakenForLostAsAWholeWhenItsDiskPauses) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable(block{800});
  write(804, 4, 2);
  EXPECT_FALSE(holds(800, 1));
  server.drive(0).add_rule({.opcodes = ata_reads,
                            .first = 801,
                            .count = 1,
                            .times = always,
                            .action = rule_action::hold});
  const pending_reply read = controller->begin(unit().read_command(801, buffer(512)));
  sleep_for(3s);
  server.drive(0).release();
  EXPECT_FALSE(controller->await(read).good());
  EXPECT_TRUE(holds(804, 4, 2));
}

// The write lands behind the first try to read the rest, and the disk pauses before the second one.
TEST_F(BadSectorTest, KeepsAWriteToAPartOfItWhenItGoesBadAfterItsRepair) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable(block{800});
  EXPECT_FALSE(holds(800, 1));
  write(800, in_sector, 2);
  server.drive(0).make_unreadable(block{800});
  const pending_reply read = controller->begin(unit().read_command(804, buffer(512)));
  sleep_for(1s);
  const pending_reply write =
      controller->begin(unit().write_command(800, buffer(pattern(800, 1, 3))));
  sleep_for(5s);
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = 804, .count = 1, .action = rule_action::hold});
  sleep_for(5s);
  server.drive(0).release();
  EXPECT_FALSE(controller->await(read).good());
  EXPECT_TRUE(controller->await(write).good());
  EXPECT_TRUE(holds(800, 1, 3));
}

// It takes a damaged sector only whole.
class FussyDiskTest : public BadSectorTest {
 protected:
  FussyDiskTest()
      : BadSectorTest(disk_options{.physical_block_size = 4096, .refuses_partial_repair = true},
                      4) {}

  unsigned disk_with(uint64_t in_unit, uint64_t at = 0) {
    unsigned disk = 0;
    while (server.drive(disk).dump({at}) != pattern(in_unit, 1)) disk++;
    return disk;
  }
};

// The write fails, but the new parity counts on what could be written.
TEST_F(FussyDiskTest, SpoilsNothingBesideAWriteAcrossTheEdgeOfALostSector) {
  constexpr uint64_t strip = 128;
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = strip});
  const unsigned damaged = disk_with(0);
  pull(disk_with(strip));
  server.drive(damaged).make_unreadable({16});
  EXPECT_FALSE(unit().write(20, pattern(20, 8, 2)).good());
  EXPECT_TRUE(holds(24, 4, 2));
  EXPECT_TRUE(holds(strip, 16));
  EXPECT_TRUE(holds(strip + 24, strip - 24));
}

// The unit needs the disk, which is busy for too long at the part of the write that goes to the
// lost sector, and then at the rest.
TEST_F(FussyDiskTest, StaysInItsUnitWhenItDoesNotAnswerAWriteAcrossTheEdgeOfALostSector) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 128, .cached = false});
  disk& damaged = server.drive(disk_with(0));
  pull(3 - disk_with(0) - disk_with(128));  // the parity's
  struct {
    uint64_t sector, unanswered;
    const char* log;
  } const cases[] = {{32, 36, "bad_block=0x24"}, {48, 56, "bad_block=0x34"}};
  for (const auto& [sector, unanswered, log] : cases) {
    SCOPED_TRACE(sector);
    damaged.make_unreadable({sector});
    const uint64_t at = sector + 4, rules_before = damaged.rules_applied();
    const pending_reply write =
        controller->begin(unit().write_command(at, buffer(pattern(at, 8, 2))));
    EXPECT_TRUE(controller->wait_for_log(log));
    damaged.add_rule({ata_writes, unanswered, 1, 1, rule_action::hold});
    EXPECT_FALSE(controller->await(write).good());
    EXPECT_EQ(damaged.rules_applied() - rules_before, 1u);
    EXPECT_TRUE(holds(sector + 8, 4, 2));
    EXPECT_EQ(unit().state(), unit_state::degraded);
  }
}

// What is written to a missing disk lives in the parity alone.
TEST_F(FussyDiskTest, AcknowledgesNoWriteWhoseParityItRefuses) {
  create_scanned(
      {.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 8, .cached = false});
  constexpr uint64_t row = 48, third_strip = row + 16;
  const unsigned missing = disk_with(third_strip, 16);
  const unsigned parity = 6 - missing - disk_with(row, 16) - disk_with(row + 8, 16);
  pull(missing);
  server.drive(parity).make_unreadable({16});
  EXPECT_FALSE(unit().write(row, pattern(row, 19, 2)).good());
  EXPECT_TRUE(holds(row, 16, 2));
  EXPECT_TRUE(unit().write(row, pattern(row, 24, 3)).good());
  EXPECT_TRUE(holds(row, 24, 3));
}

// After a restart the disk can read its old parity again.
TEST_F(FussyDiskTest, ServesNoParityThatAWriteHasMadeOldWhileItWasUnreadable) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 128, .cached = false});
  const unsigned missing = disk_with(0);
  disk& parity = server.drive(3 - missing - disk_with(128));
  pull(missing);
  parity.add_rule({.opcodes = ata_reads,
                   .first = 16,
                   .count = in_sector,
                   .times = always,
                   .error = error_uncorrectable});
  EXPECT_FALSE(holds(16, 1));
  write(128 + 16, 1, 2);
  parity.clear_rules();
  restart();
  std::vector<uint8_t> data(unit_block_size);
  EXPECT_FALSE(unit().read(16, data).good());
}

class DoggedDiskTest : public BadSectorTest {
 protected:
  DoggedDiskTest()
      : BadSectorTest(disk_options{
            .physical_block_size = 4096, .read_effort = 7s, .refuses_partial_repair = true}) {}
};

TEST_F(DoggedDiskTest, TriesALostSectorOnlyOnceMoreAfterAWriteThatItRefuses) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable({800});
  EXPECT_FALSE(holds(800, 1));
  EXPECT_FALSE(unit().write(803, pattern(803, 1)).good());
  EXPECT_FALSE(holds(800, 1));
  EXPECT_LT(time_of(unit().read_command(800, buffer(512))), 1s);
}

// The parity has the block, but not the whole sector.
TEST_F(DoggedDiskTest, IsNotAskedAgainForASectorWhoseRepairItRefuses) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  ASSERT_EQ(server.drive(0).dump({16}), pattern(16, 1));
  server.drive(0).make_unreadable({16});
  server.drive(1).add_rule(
      {.opcodes = ata_reads, .first = 20, .times = always, .error = error_uncorrectable});
  EXPECT_TRUE(holds(16, 1));
  EXPECT_LT(time_of(unit().read_command(16, buffer(512))), 1s);
  server.drive(1).clear_rules();
  write(16, in_sector, 2);
  EXPECT_TRUE(holds(16, in_sector, 2));
}

TEST_F(DoggedDiskTest, IsNotAskedForeverForBlocksWhoseRepairItRefuses) {
  controller->cli("set diags_options 0x10");  // no surface analysis
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  write(0, written);
  ASSERT_EQ(server.drive(0).dump({16}), pattern(16, 1));
  server.drive(0).make_unreadable({16});
  server.drive(1).add_rule({.opcodes = ata_reads,
                            .first = 20,
                            .count = 1,
                            .times = always,
                            .error = error_uncorrectable});
  for (const uint64_t at : {16, 17, 18}) EXPECT_TRUE(holds(at, 1));
  sleep_for(1min);
  controller->new_log();
  sleep_for(1min);
  EXPECT_EQ(controller->new_log().find("pblock write failed"), std::string::npos);
}

// Asked for both, it names the good one. It reads that for the repair, but takes no write there,
// and the unit has no other copy.
TEST_F(DoggedDiskTest, LosesNoGoodSectorInFrontOfABadOne) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  disk& disk = server.drive(0);
  ASSERT_EQ(disk.dump({16}), pattern(16, 1));
  pull(2);
  disk.make_unreadable({24});
  disk.add_rule({.opcodes = ata_writes,
                 .first = 16,
                 .count = in_sector,
                 .times = always,
                 .error = error_uncorrectable});
  disk.add_rule({.opcodes = ata_reads, .first = 23, .count = 1, .action = rule_action::hold});
  disk.add_rule({.opcodes = ata_reads, .first = 23, .count = 1, .error = error_uncorrectable});
  const pending_reply across = controller->begin(unit().read_command(23, buffer(8 * 512)));
  sleep_for(4s);
  disk.release();
  EXPECT_FALSE(controller->await(across).good());
  EXPECT_TRUE(holds(16, in_sector));
}

// As after a power cut. Only the unreadable block is taken from it, though a scratch further on
// keeps the disk busy for minutes.
TEST_F(BadSectorTest, GoodBlocksStayAsTheyAreThoughTheirParityIsWrong) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  disk& disk = server.drive(0);
  ASSERT_EQ(disk.dump({0}, 8), pattern(0, 8));
  server.drive(2).overwrite({0}, pattern(0, 8, 2));
  disk.add_rule({.opcodes = ata_reads,
                 .first = 3,
                 .count = 1,
                 .times = always,
                 .error = error_uncorrectable});
  for (uint64_t sector = 8; sector < 28; sector++) disk.make_unreadable({8 * sector});
  const buffer data(512 * unit_block_size);
  EXPECT_TRUE(controller->run(unit().read_command(0, data)).good());
  EXPECT_TRUE(std::ranges::equal(
      std::span(data.data(), 512 * unit_block_size).subspan(4 * unit_block_size), pattern(4, 508)));
  EXPECT_EQ(disk.dump({4}, 4), pattern(4, 4));
  expect_wrong_redundancy();
}

// The list of bad sectors is full, but the others there were written since and only wait for their
// test. So this one gets a place, and nobody has the disk try it again.
TEST_F(BadSectorTest, IsTriedOnlyOnceThoughManyOthersWereWrittenSince) {
  create_scanned({.members = {0}, .cached = false});
  controller->run(management_command(BMIC_BKGND_DISABLE, 0));  // it would test them
  for (uint64_t at = 0; at < 100 * 16; at += 16) {
    server.drive(0).make_unreadable({at});
    EXPECT_FALSE(holds(at, 1));
    write(at, in_sector);
  }
  server.drive(0).make_unreadable({4000});
  EXPECT_FALSE(holds(4000, 1));
  EXPECT_LT(time_of(unit().read_command(4000, buffer(512))), 1s);
}

// The rebuild marks their blocks on both disks, more than the list has room for.
TEST_F(BadSectorTest, IsTriedHardlyMoreThanOnceByARebuildThatMeetsMany) {
  constexpr uint64_t count = 24;
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  for (uint64_t i = 0; i < count; i++) server.drive(1).make_unreadable({64 * i});
  const nanoseconds lost_before = server.drive(1).time_lost();
  rebuild(0);
  EXPECT_LT(server.drive(1).time_lost() - lost_before, 3 * count * 7s);
}

// Two of its tries take longer than a command may.
class PatientDiskTest : public BadSectorTest, public testing::WithParamInterface<nanoseconds> {
 protected:
  PatientDiskTest() : BadSectorTest(GetParam()) {}
};

// The host's writes wait for more than one try, which says nothing about the disk.
TEST_P(PatientDiskTest, StaysInItsMirrorWhileToolsReadManyBadSectors) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  while_tools_read_bad_sectors([this] {
    for (int writes = 0; writes < 10; writes++) write(0, 8);
  });
  EXPECT_TRUE(unit().status().is_whole());
}

INSTANTIATE_TEST_SUITE_P(Tries, PatientDiskTest, testing::Values(12s, 20s));

// It gives up each of the sector's blocks soon, but is asked for many.
class HastyDiskTest : public BadSectorTest {
 protected:
  HastyDiskTest() : BadSectorTest(300ms) {}
};

TEST_F(HastyDiskTest, IsNotAskedForEachBlockOfTheSector) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512, .cached = false});
  server.drive(0).make_unreadable(block{bad});
  const nanoseconds lost_before = server.drive(0).time_lost();
  read_all();
  EXPECT_TRUE(server.drive(0).readable(block{bad}));
  EXPECT_LT(server.drive(0).time_lost() - lost_before, 2s);
}

TEST_F(HastyDiskTest, IsNotAskedAgainAndAgainForWhatItsMirrorHasLostToo) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  for (const unsigned disk : {0, 1}) server.drive(disk).make_unreadable(block{800});
  for (int reads = 0; reads < 4; reads++) EXPECT_FALSE(holds(800, 8));
  EXPECT_LT(time_of(unit().read_command(800, buffer(4096))), 100ms);
}

// To repair the sector, the rebuild has to have all of it for a moment.
TEST_F(HastyDiskTest, IsCopiedToANewOneThoughTheHostNeverLeavesItsBadSector) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  bool over = false;
  server.kernel().spawn("host", [&] {
    while (!over) write(801, 1, 2);
  });
  server.drive(0).make_unreadable({800});
  rebuild(1);
  over = true;
  server.kernel().join_spawned();
  pull(0);
  EXPECT_TRUE(holds(801, 1, 2));
}

// The new disk's blocks there are marked as lost while the host writes to them.
TEST_F(HastyDiskTest, HoldsNoRebuildUpThoughTheHostNeverLeavesItsRow) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false});
  for (const unsigned disk : {0, 1, 2}) server.drive(disk).delay(3ms);
  pull(1);
  server.drive(0).make_unreadable({32});
  bool over = false;
  server.kernel().spawn("host", [&] {
    while (!over) unit().write(160, pattern(160, 8));
  });
  server.drive(1).replace();
  wait_for(unit_state::ok);
  over = true;
  server.kernel().join_spawned();
}

// Its parity is made block by block, which takes busy disks minutes.
TEST_F(HastyDiskTest, TakesALongWriteAcrossABadSectorThoughItIsBusy) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  pull(2);
  server.drive(0).make_unreadable({1024});
  for (const unsigned disk : {0, 1}) server.drive(disk).make_slow({1024}, 512, 100ms);
  EXPECT_TRUE(unit().write(2052, pattern(2052, 500, 2)).good());
}

// Both others have lost a sector, so the parity of a write is made block by block. That has begun
// when the disk stops answering, and would wait for it at each block.
TEST_F(HastyDiskTest, IsGivenUpWhenItFallsSilentWhileParityIsMade) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  for (const unsigned disk : {0, 2}) server.drive(disk).make_unreadable({16});
  server.drive(1).add_rule({.opcodes = ata_reads,
                            .first = 16,
                            .count = 100,
                            .times = always,
                            .action = rule_action::hold});
  const nanoseconds begun = now();
  const pending_reply write =
      controller->begin(unit().write_command(16, buffer(pattern(16, 100, 2))));
  sleep_for(30s);
  server.drive(1).hang();
  EXPECT_TRUE(controller->await(write).good());
  EXPECT_LT(now() - begun, 3min);
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// Longer than a command may take.
class DesktopDiskTest : public BadSectorTest {
 protected:
  DesktopDiskTest() : BadSectorTest(40s) {}
};

TEST_F(DesktopDiskTest, CostsNoUnitThatCannotDoWithoutIt) {
  for (const bool degraded : {false, true}) {
    SCOPED_TRACE(degraded ? "the last half of a mirror" : "a unit without redundancy");
    if (degraded) {
      create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512});
      pull(1);
    } else {
      create_scanned({.members = {0}, .strip = 512});
    }
    server.drive(0).make_unreadable(block{bad});
    const nanoseconds begun = now();
    const pending_reply read =
        controller->begin(unit().read_command(bad / 128 * 128, buffer(64 * 1024)));
    sleep_for(1s);
    const pending_reply behind = controller->begin(unit().write_command(0, buffer(pattern(0, 8))));
    EXPECT_FALSE(controller->await(read).good());
    EXPECT_TRUE(controller->await(behind).good());
    EXPECT_LT(now() - begun, 90s);
    sleep_for(1min);
    EXPECT_LT(waits_during([&] { EXPECT_EQ(unreadable_blocks(), in_sector); }), 1s);
    EXPECT_EQ(unit().state(), degraded ? unit_state::degraded : unit_state::ok);
    ASSERT_TRUE(unit().remove().good());
    server.drive(0).heal();
  }
}

// After each reset the disk may begin the tool's read anew, and then it doesn't get to the write.
TEST_F(DesktopDiskTest, CostsADegradedMirrorOnlyWritesWhileAToolReadsMany) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  pull(1);
  for (uint64_t at = 10000; at < 12000; at += 16) server.drive(0).make_unreadable({at});
  bool over = false;
  server.kernel().spawn("tool", [&] {
    for (uint16_t at = 10000; !over; at += 16) controller->run(tool_read(at));
  });
  while (unit().write(0, pattern(0, 8, 2)).good()) {
  }
  over = true;
  server.kernel().join_spawned();
  EXPECT_EQ(unit().state(), unit_state::degraded);
  write(0, 8, 3);
  EXPECT_TRUE(holds(0, 8, 3));
}

TEST_F(DesktopDiskTest, StaysInItsMirrorWhichRepairsTheSector) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512});
  server.drive(0).make_unreadable(block{bad});
  const nanoseconds begun = now();
  EXPECT_TRUE(holds(bad, in_sector));
  EXPECT_LT(now() - begun, 40s);
  EXPECT_TRUE(server.drive(0).readable(block{bad}));
  EXPECT_TRUE(unit().status().is_whole());
}

TEST_F(DesktopDiskTest, IsNotAskedForEachOfManyBadSectorsThatTheParityHas) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  ASSERT_EQ(server.drive(0).dump({0}), pattern(0, 1));
  for (uint64_t sector = 0; sector < 128; sector += 16) server.drive(0).make_unreadable({sector});
  const nanoseconds begun = now();
  EXPECT_TRUE(holds(0, 128));
  EXPECT_LT(now() - begun, 2min);
}

TEST_F(DesktopDiskTest, IsRebuiltWithItsBadSectorsWhenItReturns) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512});
  pull(0);
  for (const uint64_t each : {bad, uint64_t{256}}) server.drive(0).make_unreadable(block{each});
  server.drive(0).plug();
  wait_for(unit_state::ok);
  EXPECT_TRUE(server.drive(0).readable(block{0}, written));
  EXPECT_EQ(unreadable_blocks(), 0u);
}

TEST_F(DesktopDiskTest, SoonFailsAReadOfWhatTheParityHasLost) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  for (const unsigned disk : {0, 1, 2}) server.drive(disk).make_unreadable(block{bad});
  const nanoseconds begun = now();
  EXPECT_FALSE(holds(6528, 128));  // of disk 0, with its bad sector
  EXPECT_LT(now() - begun, 100s);
  EXPECT_TRUE(unit().status().is_whole());
}

// The new parity needs each block of the sector.
TEST_F(DesktopDiskTest, SoonEndsAWriteWhoseParityIsLost) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  ASSERT_EQ(server.drive(0).dump({0}), pattern(0, 1));
  pull(0);
  for (const unsigned disk : {1, 2}) server.drive(disk).make_unreadable({16});
  EXPECT_LT(time_of(unit().write_command(16, buffer(pattern(16, 8)))), 150s);
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// Several sectors would each take the disk's 40 seconds, and all of the unit waits.
TEST_F(DesktopDiskTest, SoonEndsAWriteAcrossManyBadSectorsWithoutRedundancy) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  pull(2);
  server.drive(0).make_unreadable({1024}, 40);
  EXPECT_LT(time_of(unit().write_command(2052, buffer(pattern(2052, 1000)))), 3min);
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// Meanwhile a tool has asked it for another block, and it answers neither.
TEST_F(DesktopDiskTest, LosesNoGoodBlockBesideOneThatItTriesToRead) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = 2000, .count = 1, .action = rule_action::hold});
  expect_to_keep_good_block_while_tool_reads(2000);
}

// Each time before it has got to the write.
TEST_F(DesktopDiskTest, LosesNoWriteWhenItIsResetForOthersAgainAndAgain) {
  constexpr unsigned resets = 7;
  create_scanned({.members = {0}, .cached = false});
  disk& disk = server.drive(0);
  disk.add_rule({ata_writes, 1600, 1, resets, rule_action::hold});
  const pending_reply write =
      controller->begin(unit().write_command(1600, buffer(pattern(1600, 8, 2))));
  for (unsigned i = 0; i < resets; i++) {
    for (int waits = 0; disk.held() == 0 && waits < 20; waits++) sleep_for(1s);
    ASSERT_EQ(disk.held(), 1u) << "after " << i << " resets";
    ASSERT_TRUE(controller->write_management(BMIC_RESET_DEVICE, {0, 0xFF, 0xFF, 0}).good());
  }
  EXPECT_TRUE(controller->await(write).good());
  EXPECT_TRUE(holds(1600, 8, 2));
}

TEST_F(DesktopDiskTest, HasItsSectorRepairedBesideAToolThatReadsItAll) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  server.drive(0).make_unreadable({800});
  bool over = false;
  server.kernel().spawn("tool", [&] {
    for (; !over; sleep_for(5ms)) controller->run(tool_read(2000));
  });
  EXPECT_TRUE(holds(800, 8));
  over = true;
  server.kernel().join_spawned();
  EXPECT_TRUE(server.drive(0).readable({800}));
  EXPECT_TRUE(unit().status().is_whole());
}

// Each time the host waits for one reset, and the tool asks again by itself.
TEST_F(DesktopDiskTest, StaysInItsMirrorThoughToolsReadItsSectorAgainAndAgain) {
  constexpr uint8_t read_sectors = 0x24;
  const auto ata_read = [](uint8_t opcode) {
    return command{.lun = drive_lun(0),
                   .cdb = {0x85, 9, 0x0E, 0, 0, 0, 1, 0, 0x20, 0, 3, 0, 0, 0x40, opcode, 0},
                   .data = buffer(512)};
  };
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  server.drive(0).make_unreadable({800});
  server.drive(0).add_rule(
      {.opcodes = {read_sectors}, .times = always, .action = rule_action::hold});
  for (const command& by_tool : {tool_read(800), ata_read(read_sectors), ata_read(ata_read_dma)}) {
    const pending_reply read = controller->begin(by_tool);
    sleep_for(1s);
    EXPECT_LT(time_of(unit().write_command(0, buffer(pattern(0, 8)))), 30s);
    EXPECT_FALSE(controller->await(read).good());
  }
  EXPECT_TRUE(unit().status().is_whole());
}

// The disk has named the sector's first block, which may be good. While it tries to read another
// one, it doesn't answer the search for the bad one.
TEST_F(DesktopDiskTest, LosesNoBlockInFrontOfABadSector) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable({800});
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = 800, .count = 1, .action = rule_action::hold});
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = 800, .count = 1, .error = error_uncorrectable});
  const pending_reply across = controller->begin(unit().read_command(796, buffer(16 * 512)));
  sleep_for(3s);
  const pending_reply within = controller->begin(unit().read_command(804, buffer(512)));
  server.drive(0).release();
  for (const pending_reply& read : {across, within}) EXPECT_FALSE(controller->await(read).good());
  EXPECT_TRUE(holds(796, 4));
}

// Two disks can hardly read their copies, and the third one pauses when its own are read.
TEST_F(DesktopDiskTest, CostsNoOtherDiskItsConfigurationAtAStart) {
  for (const uint8_t number : {0, 1, 2}) create({.members = {number}, .blocks = 8192}, number);
  stop();
  for (const copy_at copy : {copy_at::first, copy_at::second}) {
    for (const unsigned bad_disk : {0, 1}) {
      disk& disk = server.drive(bad_disk);
      disk.make_unreadable({block_of(disk, copy) + 600});
    }
  }
  disk& good = server.drive(2);
  for (const uint64_t at : {block_of(good) + 2, block_of(good, copy_at::second) + 92,
                            block_of(good, copy_at::second) + 1092}) {
    good.add_rule({ata_reads, at, 1, 1, rule_action::hold});
  }
  start();
  EXPECT_GT(good.rules_applied(), 1u);
  EXPECT_EQ(unit(2).state(), unit_state::ok);
}

TEST_F(DesktopDiskTest, KeepsAWriteToASectorThatItStillTriesToRead) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}});
  pull(1);
  server.drive(0).make_unreadable(block{800});
  const pending_reply read = controller->begin(unit().read_command(800, buffer(4096)));
  sleep_for(42s);
  write(800, 8, 2);
  controller->await(read);
  EXPECT_TRUE(holds(800, 8, 2));
}

// The rebuild marks the sector on the new disk, which is busy at first, and tries for as long to
// read it as a damaged one.
TEST_F(DesktopDiskTest, ReplacesOneThoughItsMirrorHasLostASector) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(0).make_unreadable(block{4000});
  server.drive(1).add_rule({.opcodes = {ata_write_uncorrectable}, .action = rule_action::hold});
  rebuild(1);
  EXPECT_EQ(server.drive(1).rules_applied(), 1u);
  sleep_for(15min);
  EXPECT_FALSE(unit().status().failed);
}

// The new disk has tried for long to read what the rebuild marked, and then leaves a write
// unanswered.
TEST_F(DesktopDiskTest, IsNotBlamedForASectorThatWasMarkedThere) {
  create_scanned({.level = raid_level::raid1, .members = {0, 1}});
  server.drive(0).make_unreadable(block{4000});
  rebuild(1);
  server.drive(1).add_rule(
      {.opcodes = ata_writes, .first = 0, .count = 1, .action = rule_action::hold});
  write(0, 1, 2);
  sleep_for(1min);
  EXPECT_EQ(server.drive(1).rules_applied(), 1u);
  EXPECT_TRUE(unit().status().is_whole());
}

// The disk pauses just when the stack looks for the bad sector.
TEST_F(DesktopDiskTest, KeepsAGoodSectorThatTheParityDoesNotFit) {
  constexpr uint64_t good = bad - in_sector;
  constexpr uint64_t in_unit = 6528;  // on drive 0, with both sectors
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  const std::vector<uint8_t> data = server.drive(0).dump(block{good}, in_sector);
  const std::vector<uint8_t> in_row = server.drive(2).dump(block{good}, in_sector);
  server.drive(2).overwrite(block{good}, std::vector<uint8_t>(in_row.size()));
  server.drive(0).make_unreadable(block{bad});
  const pending_reply read = controller->begin(unit().read_command(in_unit, buffer(64 * 1024)));
  sleep_for(20s);
  server.drive(0).add_rule(
      {.opcodes = ata_reads, .first = good, .count = in_sector, .action = rule_action::hold});
  while (server.drive(0).held() == 0) sleep_for(10ms);
  sleep_for(8s);
  server.drive(0).release();
  EXPECT_TRUE(controller->await(read).good());
  EXPECT_EQ(server.drive(0).dump(block{good}, in_sector), data);
  EXPECT_TRUE(server.drive(0).readable(block{bad}));
  server.drive(2).overwrite(block{good}, in_row);
}

// Disk 1 takes long for what is lost on disk 0, and is reset for another read before that is over.
TEST_F(DesktopDiskTest, GetsItsTimeForWhatItsNeighbourInTheRowHasLost) {
  create_scanned({.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 512, .cached = false});
  sleep_for(2min);
  server.drive(0).add_rule({.opcodes = ata_reads,
                            .first = 16,
                            .count = in_sector,
                            .times = always,
                            .error = error_uncorrectable});
  server.drive(1).make_unreadable(block{400});
  server.drive(1).make_slow({16}, in_sector, 12s);
  const pending_reply other = controller->begin(unit().read_command(512 + 400, buffer(4096)));
  sleep_for(10s);
  EXPECT_TRUE(holds(16, in_sector));
  EXPECT_TRUE(controller->await(other).good());
  server.drive(0).clear_rules();
}

// They obey no reset before they have ended their tries.
class ObstinateDisksTest : public BadSectorTest {
 protected:
  ObstinateDisksTest()
      : BadSectorTest(disk_options{.takes_real_time = true,
                                   .physical_block_size = 4096,
                                   .pace = {.finishes_before_reset = true},
                                   .read_effort = 40s},
                      4) {
    create_scanned(
        {.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 512, .cached = false});
  }
};

// The scan reads the row. Disk 0 soon names its sector, whose repair needs disk 1, which still
// tries to read its own.
TEST_F(ObstinateDisksTest, TryALostSectorOnlyOnceMoreForItsNeighbourInTheRow) {
  disk& soon = server.drive(0);
  soon.add_rule({.opcodes = ata_reads, .first = 16, .count = 1, .action = rule_action::hold});
  soon.add_rule({.opcodes = ata_reads,
                 .first = 16,
                 .count = in_sector,
                 .times = always,
                 .error = error_uncorrectable});
  server.drive(1).make_unreadable({16}, in_sector);
  controller->cli("set continuous_scan 1");
  while (soon.held() == 0) sleep_for(10ms);
  sleep_for(10s);
  soon.release();
  EXPECT_LT(time_of(unit().read_command(512 + 256, buffer(4096))), 90s);
  controller->cli("set continuous_scan 0");
  soon.clear_rules();
}

// The old parity doesn't fit the good sector behind them.
TEST_F(ObstinateDisksTest, AreNotAskedForEachBadSectorThatAWriteReplaces) {
  ASSERT_EQ(server.drive(0).dump({0}), pattern(0, 1));
  server.drive(0).make_unreadable({16}, 4 * in_sector);
  server.drive(3).overwrite({16 + 4 * in_sector}, std::vector<uint8_t>(4096));
  const std::vector<uint8_t> data = pattern(16, 5 * in_sector, 2);
  EXPECT_LT(time_of(unit().write_command(16, buffer(data))), 90s);
  EXPECT_EQ(server.drive(0).dump({16}, 5 * in_sector), data);
}

// What the row has lost is marked on the disks, which try for as long to read that.
TEST_F(ObstinateDisksTest, AreNotAskedForEachBlockOfAMarkedSector) {
  for (const unsigned disk : {0, 1}) server.drive(disk).make_unreadable({16});
  EXPECT_LT(time_of(unit().write_command(15, buffer(pattern(15, 9, 2)))), 150s);
}

class ObstinateMirrorTest : public BadSectorTest {
 protected:
  ObstinateMirrorTest() : BadSectorTest(40s, true) {}
};

// The disk would answer that at once, and is no busier for it: two long tries at most, as without.
TEST_F(ObstinateMirrorTest, TriesNoLongerWhenAToolBeginsASelfTestMeanwhile) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512, .cached = false});
  server.drive(0).make_unreadable(block{800});
  const nanoseconds begun = now();
  const pending_reply read = controller->begin(unit().read_command(800, buffer(4096)));
  sleep_for(1s);
  const pending_reply test = controller->begin(begin_self_test(0, self_test::brief));
  EXPECT_TRUE(controller->await(read).good());
  EXPECT_LT(now() - begun, 90s);
  controller->await(test);
}

// It is reset for the good block while it tries to read the bad one for a tool.
TEST_F(ObstinateMirrorTest, LosesNoGoodBlockBesideOneThatItTriesToRead) {
  create_scanned({.members = {0}, .cached = false});
  server.drive(0).make_unreadable({2000});
  expect_to_keep_good_block_while_tool_reads(2000);
}

// This disk names each of them in time.
TEST_F(BadSectorTest, HoldsItsMirrorUpForAFewOnlyIfAScanMeetsMany) {
  expect_scan_to_hold_host_up_for_less_than(1min, 128);
}

TEST_F(ObstinateMirrorTest, HoldsItsMirrorUpForOneSectorOnlyIfAScanMeetsMany) {
  expect_scan_to_hold_host_up_for_less_than(5min, 512);
}

// It reads 32 neighbouring sectors only after a while each, and the host wants them all at once.
class WornDiskTest : public BadSectorTest {
 protected:
  WornDiskTest() : BadSectorTest(disk_options{.solid_state = true, .physical_block_size = 4096}) {}

  // Again and again, as backups do.
  void expect_reads_within(nanoseconds limit, uint64_t at) {
    for (int pass = 0; pass < 3; pass++, sleep_for(5min)) {
      const nanoseconds begun = now();
      EXPECT_TRUE(holds(at, 512));
      EXPECT_LT(now() - begun, limit);
    }
    EXPECT_NE(unit().state(), unit_state::failed);
  }
};

TEST_F(WornDiskTest, SoonLetsItsMirrorStandIn) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512, .cached = false});
  server.drive(0).make_slow({2048}, 256, 1s);
  expect_reads_within(45s, 2048);
}

TEST_F(WornDiskTest, IsNotBlamedForItsPredecessor) {
  controller->cli("set diags_options 0x800000");  // reads go to drive 0
  create_scanned({.level = raid_level::raid1, .members = {0, 1}, .strip = 512, .cached = false});
  for (const int most_reads : {1, 1, 5, 1}) {  // of one disk after the other
    server.drive(0).make_slow({2048}, 256, 1500ms);
    for (int reads = 0; reads < most_reads && !unit().status().failed; reads++)
      EXPECT_TRUE(holds(2048, 512));
    EXPECT_EQ(unit().status().failed != 0, most_reads > 1);
    server.drive(0).replace();
    sleep_for(5s);
    wait_for(unit_state::ok);
  }
}

TEST_F(WornDiskTest, GetsItsTimeWhereNothingElseHasTheData) {
  create_scanned({.members = {0, 1}, .strip = 16, .cached = false});
  server.drive(0).make_slow({1024}, 256, 1500ms);
  expect_reads_within(90s, 2048);
}

struct busy_case {
  const char* name;
  unit_layout layout;
  nanoseconds read_effort;
  bool obeys_resets;
  std::vector<uint64_t> bad_sectors;
  std::vector<uint64_t> reads;  // where hosts read at the same time, 32 blocks each
};

// The disk is reset for a time-out while it tries to read a bad sector. Whatever else it has then
// has only waited for that.
class BusyDiskTest : public BadSectorTest, public testing::WithParamInterface<busy_case> {
 protected:
  BusyDiskTest() : BadSectorTest(GetParam().read_effort, !GetParam().obeys_resets) {}
};

TEST_P(BusyDiskTest, CostsNoUnitADiskForItsBadSectors) {
  const auto& [name, layout, read_effort, obeys_resets, bad_sectors, reads] = GetParam();
  controller->cli("set diags_options 0x800000");  // a mirror reads from drive 0
  create_scanned(layout);
  for (const uint64_t each : bad_sectors) server.drive(0).make_unreadable(block{each});
  for (const uint64_t at : reads) {
    server.kernel().spawn("host", [&, at] {
      for (const nanoseconds end = now() + 2min; now() < end; sleep_for(10ms)) {
        const reply answer = controller->run(unit().read_command(at, buffer(32 * 512)));
        EXPECT_TRUE(answer.good() || layout.level == raid_level::raid0) << at;
      }
    });
  }
  server.kernel().join_spawned();
  EXPECT_TRUE(unit().status().is_whole());
  EXPECT_EQ(unreadable_blocks(), layout.level == raid_level::raid0 ? in_sector : 0);
}

INSTANTIATE_TEST_SUITE_P(
    Disks, BusyDiskTest,
    testing::Values(
        busy_case{"TriesForLongerThanACommandMayTake",
                  {.level = raid_level::raid1, .members = {0, 1}, .strip = 512, .cached = false},
                  40s,
                  true,
                  {200},
                  {180, 184}},
        busy_case{"TriesForNearlyAsLongAtTwoSectors",
                  {.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false},
                  20s,
                  true,
                  {40, 80},
                  {20, 24, 60, 64}},
        busy_case{"EndsItsTryBeforeItObeysAReset",
                  {.level = raid_level::raid0, .members = {0, 1}, .cached = false},
                  40s,
                  false,
                  {40},
                  {20, 24}},
        busy_case{"StartsItsLinkTooLateAfterAReset",
                  {.level = raid_level::raid0, .members = {0}, .cached = false},
                  20s,
                  false,
                  {40},
                  {20, 24, 28, 32, 36}},
        busy_case{"EndsItsTryBesideOthers",
                  {.level = raid_level::raid5, .members = {0, 1, 2}, .cached = false},
                  40s,
                  false,
                  {40},
                  {20, 24}}),
    [](const auto& test) { return test.param.name; });

}  // namespace
