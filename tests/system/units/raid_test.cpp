// The RAID levels from the host's side: where the data goes, and that it comes back whatever one
// drive does.
#include <gmock/gmock.h>

#include <cstring>
#include <deque>
#include <optional>

#include "tests/system/fixtures/raid_fixture.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

const drive_set four = {0, 1, 2, 3};

class RaidTest : public RaidFixture {
 protected:
  explicit RaidTest(uint64_t blocks = 4096, const disk_options& model = {})
      : RaidFixture(server_with_disks(4, blocks, model)) {}
  void SetUp() override { start(); }

  void create_raid5(uint16_t strip = 128) {
    create({.level = raid_level::raid5, .members = four, .strip = strip});
  }
  bool readable(uint64_t block) {
    std::vector<uint8_t> data(unit_block_size);
    return unit().read(block, data).good();
  }
  // In pieces of `piece` bytes.
  reply run_scattered(command request, uint32_t piece) {
    request.elements.emplace();
    for (size_t at = 0; at < request.data->size(); at += piece) {
      request.elements->push_back({request.data->bus_address(at), piece});
    }
    return controller->run(request);
  }
};

TEST_F(RaidTest, TheMapperShowsWhereBlocksLie) {
  EXPECT_THAT(controller->cli("test mapper 0 0 1"), HasSubstr("No volumes configured"));
  create({.members = four, .blocks = 4096});
  EXPECT_THAT(controller->cli("test mapper 0 300 600"),
              HasSubstr("D000 LBA: 0x000000080\tblocks: 128\n"
                        "\t      D001 LBA: 0x000000080\tblocks: 128\n"
                        "\t      D002 LBA: 0x00000002C\tblocks: 212\n"
                        "\t      D003 LBA: 0x000000000\tblocks: 132\n"));
  EXPECT_THAT(controller->cli("test mapper 0 0 0xffffffff"),
              HasSubstr("D000 LBA: 0x000000000\tblocks: 1024\n"));
  EXPECT_THAT(controller->cli("test mapper 2 0xC0 r"),
              HasSubstr("  D002 LBA 0x000000C0 = U00 LBA 0x00000340\n"));
  EXPECT_THAT(controller->cli("test mapper 2 0x400 r"), HasSubstr("not mapped to any volume"));
  EXPECT_THAT(controller->cli("test mapper 1 0 1"), HasSubstr("U01 not configured"));

  ASSERT_TRUE(unit().remove().good());
  create_raid5();
  EXPECT_THAT(controller->cli("test mapper 0 100 64"),
              HasSubstr("D000 LBA: 0x000000064\tblocks: 28\n"
                        "\t      D001 LBA: 0x000000000\tblocks: 36\n"
                        "\t      D003 LBA: 0x000000000\tblocks: 128\n"));
  EXPECT_THAT(controller->cli("test mapper 2 0x80 r"),
              HasSubstr("= U00 P-parity with first LBA in stripe 0x00000180\n"));
}

TEST_F(RaidTest, TheLayoutMapListsEachRowsDataDrivesAndThenItsParity) {
  const auto map_of = [&](uint8_t number) {
    const buffer data(std::vector<uint8_t>(192, 0xEE));
    EXPECT_TRUE(controller->run(management_command(0xC8, number, data)).good());
    return data.bytes(192);
  };
  create_raid5();
  const std::vector<uint8_t> map = map_of(0);
  const auto part = [&](size_t from, size_t count) {
    return std::vector(map.begin() + from, map.begin() + from + count);
  };
  EXPECT_THAT(part(0, 8), testing::ElementsAre(0xC0, 0, 0, 0, 0, 2, 0, 0));
  EXPECT_THAT(part(18, 2), testing::ElementsAre(0x80, 0));
  EXPECT_THAT(part(36, 10), testing::ElementsAre(3, 0, 1, 0, 4, 0, 1, 0, 0, 0));
  // The first row names the four drives in their order.
  std::map<std::vector<uint8_t>, char> drive_of;
  std::string rows;
  for (size_t entry = 0; entry < 16; entry++) {
    rows += drive_of.try_emplace(part(64 + 8 * entry, 8), '0' + drive_of.size()).first->second;
  }
  EXPECT_EQ(rows, "0123013202311230");

  std::vector<uint8_t> none(192, 0xEE);
  std::fill_n(none.begin(), 64, 0);
  EXPECT_EQ(map_of(1), none);
}

TEST_F(RaidTest, Raid0DealsOneLongCommandToItsMembers) {
  create({.members = four, .first_block = 8});
  const buffer data(pattern(100, 2000));
  ASSERT_TRUE(run_scattered(unit().write_command(100, data), 16000).good());
  for (uint64_t strip = 1; strip < 16; strip++) {
    EXPECT_EQ(server.drive(strip % 4).dump(block{8 + strip / 4 * 128}, 128),
              pattern(strip * 128, 128));
  }
  const buffer back(data.size());
  ASSERT_TRUE(controller->run(unit().read_command(100, back)).good());
  EXPECT_EQ(memcmp(back.data(), data.data(), data.size()), 0);
}

// Each member's share is then more than the 64 elements that a physical request has room for.
TEST_F(RaidTest, AMirrorWithTinyStripsTakesLongLists) {
  create({.level = raid_level::raid1, .members = four, .strip = 2});
  for (const uint32_t flags : {0, 0x40}) {
    controller->cli("set misc_cfg_flags " + std::to_string(flags));
    for (const uint32_t piece : {4096, 2048}) {
      const buffer data(pattern(1, 256, piece + flags));
      ASSERT_TRUE(run_scattered(unit().write_command(1, data), piece).good());
      EXPECT_TRUE(holds(1, 256, piece + flags));
      EXPECT_TRUE(xor_is_zero({0, 2}, 0, 256));
      EXPECT_TRUE(xor_is_zero({1, 3}, 0, 256));
    }
  }
  EXPECT_THAT(controller->log(), Not(HasSubstr("Fail device")));
}

TEST_F(RaidTest, Raid5WritesCostNoMoreThanTheyMust) {
  controller->cli("set diags_options 0x10");  // no surface analysis, whose reads would count, too
  create_raid5();
  write(2000, 1);
  commands_to(four);
  write(0, 64);
  EXPECT_EQ(commands_to({1, 2}), (command_counts{2, 0})) << "parity that is not made yet was used";

  declare_parity_initialised();
  commands_to(four);
  write(384, 384);
  EXPECT_EQ(commands_to(four), (command_counts{0, 4}));
  write(768, 1);  // on drive 0, with the parity on drive 1
  EXPECT_EQ(commands_to({0, 1}), (command_counts{2, 2}));
  EXPECT_EQ(commands_to({2, 3}), (command_counts{0, 0}));
  EXPECT_TRUE(xor_is_zero(four, 0, 1024));
}

class SolidStateRaidTest : public RaidTest {
 protected:
  SolidStateRaidTest() : RaidTest(4096, {.solid_state = true}) {}
};

TEST_F(SolidStateRaidTest, EverySmallWriteUpdatesTheOldParity) {
  create({.level = raid_level::raid5, .members = four, .cached = false});
  write(2000, 1);
  declare_parity_initialised();
  write(0, 1);
  commands_to(four);
  write(1, 1);  // the same row again, which rotating drives would reconstruct
  EXPECT_EQ(commands_to({0, 3}), (command_counts{2, 2}));
  EXPECT_EQ(commands_to({1, 2}), (command_counts{0, 0}));

  RandomLoad load({.blocks = 3000, .longest = 200, .depth = 32, .read_percent = 10});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 400)) << log_tail();
  ASSERT_TRUE(load.drain(*controller));
  EXPECT_TRUE(xor_is_zero(four, 0, 1024));
  server.drive(1).unplug();
  ASSERT_TRUE(load.run(*controller, 200)) << log_tail();
  EXPECT_TRUE(load.verify(*controller));
}

class LargeRaidTest : public RaidTest {
 protected:
  LargeRaidTest() : RaidTest(1 << 20) {}
};

TEST_F(LargeRaidTest, ANewUnitIsStoredWithAllItsZonesUnused) {
  const auto zone_words = [&] {
    return StoredCopy(server.drive(0)).get(unwritten_zones_at(0) - 2, 4);
  };
  create({.members = {0}, .blocks = 1 << 20});
  EXPECT_EQ(zone_words(), 0x00FF00FFu);
  ASSERT_TRUE(unit().remove().good());
  create({.members = {0}, .blocks = (1 << 20) - 1});
  EXPECT_EQ(zone_words(), 0xFFFFFFFFu);
}

struct load_case {
  const char* name;
  unit_layout layout;
  bool initialised = false;
  const char* setting = nullptr;
};

class RaidLoadTest : public RaidTest, public testing::WithParamInterface<load_case> {};

TEST_P(RaidLoadTest, KeepsDataAndRedundancyAndOutlivesADrive) {
  const load_case& chosen = GetParam();
  const unit_layout& layout = chosen.layout;
  create(layout);
  if (chosen.initialised) declare_parity_initialised();
  if (chosen.setting) controller->cli(chosen.setting);
  RandomLoad load({.blocks = 1500, .longest = 5u * layout.strip + 60});
  ASSERT_TRUE(load.fill(*controller));
  ASSERT_TRUE(load.run(*controller, 300)) << log_tail();
  ASSERT_TRUE(load.verify(*controller));
  if (layout.level == raid_level::raid0) return;
  ASSERT_TRUE(unit().synchronize().good());
  EXPECT_TRUE(xor_is_zero(layout.members, layout.first_block, 1500));

  ASSERT_TRUE(load.run(*controller, 20));
  server.drive(1).unplug();
  ASSERT_TRUE(load.run(*controller, 300)) << log_tail();
  EXPECT_TRUE(load.verify(*controller));
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

INSTANTIATE_TEST_SUITE_P(
    Levels, RaidLoadTest,
    testing::Values(
        load_case{"Raid0", {.members = {0, 1, 2}, .strip = 16, .first_block = 8}},
        load_case{"Raid1", {.level = raid_level::raid1, .members = {0, 1}, .strip = 64}},
        load_case{"Raid10", {.level = raid_level::raid1, .members = four, .strip = 16}},
        load_case{
            "Raid5OfThree",
            {.level = raid_level::raid5, .members = {0, 1, 2}, .strip = 64, .first_block = 8}},
        load_case{"Raid5Initialised", {.level = raid_level::raid5, .members = four}, true},
        load_case{"Raid5WithWholeRowReads",
                  {.level = raid_level::raid5, .members = four, .strip = 16},
                  true,
                  "set misc_cfg_flags 8"}),
    [](const auto& each) { return each.param.name; });

TEST_F(RaidTest, ALostStripReadsRightWhileItsRowIsWritten) {
  create_raid5();
  write(0, 384);
  pull(1);
  const buffer lost(128 * unit_block_size);
  for (uint64_t round = 0; round < 60; round++) {
    for (const unsigned drive : {0, 2, 3}) {
      server.drive(drive).delay(std::chrono::microseconds(round * (drive + 3) % 7 * 300));
    }
    const buffer data(pattern(0, 128, round + 2));
    const pending_reply first = controller->begin(round % 2 ? unit().read_command(128, lost)
                                                            : unit().write_command(0, data));
    const pending_reply second = controller->begin(round % 2 ? unit().write_command(0, data)
                                                             : unit().read_command(128, lost));
    ASSERT_TRUE(controller->await(first).good() && controller->await(second).good());
    ASSERT_TRUE(lost.bytes(lost.size()) == pattern(128, 128)) << "in round " << round;
  }
}

TEST_F(RaidTest, AnUnreadableBlockIsServedThoughItsRowIsAlwaysBeingWritten) {
  create_raid5();
  write(0, 384);
  server.drive(1).make_unreadable(block{5});
  const buffer data(pattern(16, 8));
  std::deque<pending_reply> writes;
  for (int i = 0; i < 8; i++) writes.push_back(controller->begin(unit().write_command(16, data)));
  const buffer back(unit_block_size);
  std::optional<reply> answer;
  controller->submit(unit().read_command(128 + 5, back),
                     [&answer](const reply& given) { answer = given; });
  for (int i = 0; i < 200; i++) {
    ASSERT_TRUE(controller->await(writes.front()).good());
    writes.pop_front();
    writes.push_back(controller->begin(unit().write_command(16, data)));
  }
  const bool served = answer && answer->good();
  for (const pending_reply& write : writes) controller->await(write);
  sleep_for(1s);
  EXPECT_TRUE(served);
  EXPECT_EQ(back.bytes(back.size()), pattern(128 + 5, 1));
}

TEST_F(RaidTest, Raid5ServesAndRepairsUnreadableBlocks) {
  create_raid5();
  write(0, 768);
  server.drive(1).make_unreadable(block{5});
  EXPECT_TRUE(holds(0, 768));
  EXPECT_TRUE(server.drive(1).readable(block{5}));

  // A write meets one among the blocks that it reads for its parity.
  server.drive(2).make_unreadable(block{9});
  write(8, 4, 2);
  EXPECT_TRUE(server.drive(2).readable(block{9}));
  EXPECT_TRUE(xor_is_zero(four, 0, 256));
  EXPECT_TRUE(holds(128, 640));
}

// As after a power cut. The drive reads ahead, and names another block than the one it can't read.
TEST_F(RaidTest, OnlyTheBlockThatADriveCannotReadIsTakenFromWrongParity) {
  create_raid5();
  write(0, 384);
  for (const unsigned each : four) {
    disk& drive = server.drive(each);
    const std::vector<uint8_t> strip = drive.dump(block{0}, 128);
    if (strip == pattern(0, 128)) {
      drive.make_unreadable(block{60});
      drive.add_rule({.opcodes = ata_reads,
                      .first = 57,
                      .count = 4,
                      .times = 2,
                      .error = error_uncorrectable});
    } else if (strip != pattern(128, 128) && strip != pattern(256, 128)) {
      drive.overwrite(block{0}, pattern(0, 128, 9));
    }
  }
  std::vector<uint8_t> found(128 * unit_block_size);
  EXPECT_TRUE(unit().read(0, found).good());
  EXPECT_TRUE(holds(0, 60));
  EXPECT_TRUE(holds(61, 67));
  found.resize(60 * unit_block_size);
  EXPECT_TRUE(found == pattern(0, 60)) << "good blocks came from the parity, too";
  write(0, 384, 2);  // with right parity
}

// The unit ends within its last row.
TEST_F(RaidTest, AWriteOfAWholeRowMendsItsParity) {
  constexpr uint64_t row = 384, rest = 20;
  create({.level = raid_level::raid5, .members = four, .blocks = row + rest});
  declare_parity_initialised();
  for (const unsigned drive : four) server.drive(drive).overwrite(block{128}, pattern(0, 8, drive));
  write(row, rest);
  EXPECT_TRUE(xor_is_zero(four, 128, rest));
}

// The lost strip is regenerated under a lock, which ends while the next one is being repaired.
TEST_F(RaidTest, AnUnreadableBlockBesideALostStripIsRepairedUnderItsOwnLock) {
  constexpr uint64_t strip = 16, row = 3 * strip, rows = 20;
  create_raid5(strip);
  write(0, rows * row);
  pull(0);
  server.drive(1).delay(5ms);
  for (uint64_t i = 0; i < rows; i++) {
    server.drive(1).make_unreadable(block{i * strip});
    server.drive(2).delay(i * 10ms);
    // Which members the two strips are on, and so whether the block is lost, differs from row to
    // row.
    const uint64_t block = i * row + strip / 2;
    std::vector<uint8_t> data(strip * unit_block_size);
    if (unit().read(block, data).good()) {
      EXPECT_EQ(data, pattern(block, strip)) << i;
    }
  }
}

// Until the parity is initialised it gives back anything for a block that nobody has written.
TEST_F(RaidTest, AWriteToANewRaid5IsSafeBesideABlockThatTheDriveReadsAtTheThirdTry) {
  create_raid5();
  for (const unsigned drive : four) server.drive(drive).overwrite(block{0}, pattern(0, 8, drive));
  server.drive(1).add_rule(
      {.opcodes = ata_reads, .first = 0, .count = 1, .times = 2, .error = error_uncorrectable});
  write(0, 1, 9);
  pull(0);
  EXPECT_TRUE(holds(0, 1, 9));
}

TEST_F(RaidTest, ADegradedRaid5TakesAWriteOverABadBlock) {
  create_raid5();
  write(0, 384);
  declare_parity_initialised();
  pull(1);
  server.drive(0).make_unreadable(block{10});
  EXPECT_FALSE(readable(128 + 10));

  write(8, 4, 2);
  EXPECT_TRUE(holds(8, 4, 2));
  EXPECT_FALSE(readable(128 + 10)) << "its data is gone";
  EXPECT_TRUE(holds(128, 10));
  EXPECT_TRUE(holds(128 + 11, 245));
}

TEST_F(RaidTest, AWriteThatCanBeStoredNowhereFails) {
  create_raid5();
  write(0, 384);
  pull(1);
  server.drive(2).make_unreadable(block{10});
  EXPECT_FALSE(unit().write(128 + 10, pattern(128 + 10, 1, 2)).good());
  EXPECT_FALSE(readable(128 + 10));
  EXPECT_TRUE(holds(0, 138));
  EXPECT_TRUE(holds(139, 127));
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

// The row's parity is lost beside the other drive's block. So it is made anew before the data goes.
TEST_F(RaidTest, AWriteFailsIfItsDriveIsPulledAndItsParityIsLost) {
  create_raid5();
  write(0, 384);
  for (const unsigned drive : {1, 3}) server.drive(drive).make_unreadable(block{10});
  server.drive(0).add_rule(
      {.opcodes = ata_writes, .first = 10, .count = 1, .action = rule_action::hold});
  const pending_reply reply =
      controller->begin(unit().write_command(10, buffer(pattern(10, 1, 2))));
  while (server.drive(0).held() == 0) sleep_for(10ms);
  pull(0);
  EXPECT_FALSE(controller->await(reply).good());
  EXPECT_FALSE(readable(10));
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

}  // namespace
