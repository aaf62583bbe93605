// Units are made, described, changed and deleted.
#include <numeric>

#include "host/kernel/clock.h"
#include "tests/support/sense.h"
#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

server_options four_large_disks() {
  server_options options = server_with_disks(4, 0x3F0000, {.model = "SIMDISK"});
  for (unsigned i = 0; i < 4; i++) {
    options.disks[i].serial_number = "SIM0000000000000000" + std::to_string(i + 1);
  }
  return options;
}

class SetConfigTest : public ConfigTest {
 protected:
  SetConfigTest() : ConfigTest(four_large_disks()) { start(); }

  // A RAID 1 on drives 0 and 1, as large as possible.
  const bytes mirror = with(
      bytes(372),
      {{0, 4, 0x0012ABCD}, {6, 1, 2}, {8, 2, 2}, {10, 2, 2}, {12, 2, 2}, {50, 2, 128}, {98, 1, 3}});
  const bytes three_striped = with(mirror, {{8, 2, 3}, {10, 2, 3}, {12, 2, 0}, {98, 1, 7}});
};

TEST_F(SetConfigTest, AMirrorIsStoredOnItsMembersAndReadsBackTheSameAfterARestart) {
  ASSERT_TRUE(send(BMIC_SET_CONFIG, mirror).good()) << log_tail();
  const bytes identities[] = {{0x41, 0xdd, 0xf8, 0x38, 0x07, 0x17, 0x92, 0xef, 0x32, 0xc6, 0x84,
                               0x30, 0xbb, 0xba, 0x91, 0xe6},
                              {0x04, 0xff, 0xcd, 0x06, 0x9e, 0x94, 0xa0, 0x22, 0xb7, 0x6e, 0x43,
                               0x74, 0xe0, 0x08, 0xd3, 0xcd}};
  const StoredCopy reference(server.drive(0));
  for (const unsigned drive : {0, 1}) {
    for (const copy_at place : {copy_at::first, copy_at::second}) {
      const StoredCopy copy(server.drive(drive), place);
      EXPECT_TRUE(copy.intact());
      EXPECT_EQ(part_of(copy.bytes, 0, 4), (bytes{uint8_t(drive), 0, 0x34, 0}));
      EXPECT_EQ(copy.get_big(16, 2), 280u);
      EXPECT_EQ(copy.get_big(24, 4), 210320u);
      EXPECT_EQ(part_of(copy.bytes, 36, 16), identities[drive]);
      EXPECT_EQ(copy.text(entry_at(0), 8), "0012ABCD");
      EXPECT_TRUE(std::equal(copy.bytes.begin() + 52, copy.bytes.end(), &reference.bytes[52]));
    }
    EXPECT_TRUE(StoredCopy(server.drive(drive + 2)).blank());
  }

  const bytes described = ask(BMIC_SENSE_CONFIG, 372);
  const bytes expected = with(mirror, {{4, 2, 2},
                                       {7, 1, described[7]},
                                       {14, 2, 1},
                                       {16, 8, 0x3F0000},
                                       {24, 2, 512},
                                       {29, 1, 1},
                                       {74, 4, 0x3F0000},
                                       {78, 4, 0x3F0000},
                                       {131, 1, 3},
                                       {242, 8, 0x3F0000},
                                       {250, 2, 300},
                                       {252, 2, 304},
                                       {254, 2, 308},
                                       {256, 4, 372},
                                       {260, 2, 32},
                                       {262, 2, 32},
                                       {264, 4, 300},
                                       {300, 4, 3},
                                       {310, 2, 1}});
  EXPECT_EQ(described, expected);
  const bytes identity = ask(BMIC_ID_UNIT, 118);
  EXPECT_EQ(part_of(identity, 0, 6), (bytes{0, 2, 0, 0, 0x3F, 0}));
  EXPECT_EQ(identity[102] >> 4, 6);

  restart();
  EXPECT_EQ(with(ask(BMIC_SENSE_CONFIG, 372), {{7, 1, described[7]}}), expected);
  EXPECT_EQ(ask(BMIC_ID_UNIT, 118), identity);
  const bytes status = ask(BMIC_SENSE_UNIT_STATUS, 1240);
  EXPECT_EQ(status[0], 0);
  EXPECT_EQ(part_of(status, 1200, 3), (bytes{100, 100, 0}));
  EXPECT_EQ(part_of(status, 1004, 22), (bytes{0x20, 4, 0x24, 4, 0x28, 4, 0x2C, 4, 0x30, 4, 0x70, 4,
                                              0xB0, 4, 32,   0, 0xD8, 4, 0,    0, 0xD0, 4}));
}

TEST_F(SetConfigTest, SizesFollowFromTheDrivesTheGeometryAndTheWish) {
  const struct {
    bytes request;
    std::vector<buffer_field> described;
  } cases[] = {
      {with(mirror, {{32, 1, 255}, {44, 1, 32}}), {{16, 8, 4'120'800}, {30, 2, 505}}},
      // More cylinders than their field holds.
      {with(mirror, {{32, 1, 1}, {44, 1, 2}}), {{16, 8, 0x3F0000}, {30, 2, 0x8000}}},
      {with(three_striped, {{16, 8, 1000}}), {{16, 8, 1000}, {78, 4, 384}}},
      {with(three_striped, {{12, 2, 3}}), {{16, 8, 8'257'536}, {14, 2, 1}}},
      {with(mirror, {{66, 4, 0xFFFFFFFF}, {234, 8, 0x10000}}),
       {{16, 8, 0x3E0000}, {66, 4, 0x10000}}},
      // The extended maps go before the fixed ones, and a list gives the members' order.
      {with(mirror, {{250, 2, 300},
                     {252, 2, 304},
                     {254, 2, 308},
                     {256, 4, 372},
                     {264, 4, 300},
                     {300, 4, 0xC},
                     {304, 4, 1},
                     {308, 2, 3},
                     {310, 2, 2}}),
       {{98, 1, 0xC}, {114, 1, 1}, {308, 2, 3}, {310, 2, 2}}},
  };
  for (const auto& [request, described] : cases) {
    ASSERT_TRUE(send(BMIC_SET_CONFIG, request).good()) << log_tail();
    const bytes answer = ask(BMIC_SENSE_CONFIG, 372);
    EXPECT_EQ(answer, with(answer, described)) << "case " << &described - &cases[0].described;
  }
}

TEST_F(SetConfigTest, RefusalsSayWhyAndLeaveTheConfigurationAlone) {
  ASSERT_TRUE(send(BMIC_SET_CONFIG, with(mirror, {{16, 8, 1024}})).good());
  const bytes next = with(mirror, {{66, 4, 1024}});
  const bytes striped = with(three_striped, {{66, 4, 1024}});
  const bytes before = StoredCopy(server.drive(0)).bytes;

  const reply no_such_unit = send(BMIC_SET_CONFIG, next, 14);
  EXPECT_EQ(no_such_unit.scsi_status, 2);
  EXPECT_EQ(no_such_unit.command_status, 4);
  EXPECT_EQ(no_such_unit.sense, sense(5, 0x25));

  const std::pair<bytes, const char*> cases[] = {
      {with(next, {{12, 2, 5}}), "set_cfg: unknown fault tolerance! (5)"},
      {with(next, {{12, 2, 0x102}}), "set_cfg: unknown fault tolerance! (258)"},
      {with(striped, {{50, 2, 1024}}), "invalid strip size (FT=0, SS=1024 blocks, SF=0)"},
      {with(striped, {{114, 1, 8}}), "spare not allowed for RAID 0!"},
      {with(next, {{66, 4, 1016}}), "new vol would overlap existing data"},
      {with(next, {{114, 1, 2}}), "data drive in spare map! (D001)"},
      {with(next, {{98, 1, 0x21}}), "(D005)"},
      {with(next, {{98, 1, 7}}), "drive bitmap count (3) did not match"},
      {with(next, {{24, 2, 4096}}), "invalid block size (4096)"},
      {with(next, {{131, 1, 4}}), "check drive type (mix_flags=4, D000"},
      {with(next, {{66, 4, 0x3F0000}}), "not enough space on disks!"},
      {with(next, {{66, 4, 0xFFFFFFFF}, {234, 8, ~uint64_t{7}}}), "not enough space on disks!"},
      {with(next, {{16, 8, 0x3F0000}}), "too many blocks"},
      {with(next, {{12, 2, 3}}), "insufficient drive count for parity volume!"},
      {with(striped, {{12, 2, 2}}), "RAID 1/10 requires even drive count!"},
      {with(striped, {{12, 2, 6}, {14, 2, 2}}), "unsupported configuration (fault tolerance = 0x6"},
      {with(striped, {{12, 2, 6}, {14, 2, 9}}), "requires at least one primary drive"},
      {with(next, {{6, 1, 7}}), "invalid drive/parity_group counts!"},
      {with(next, {{250, 2, 300}, {252, 2, 370}, {256, 4, 70000}}), "invalid extended drive/spare"},
      {with(next, {{10, 2, 0}}), "U01 delete failed"},
  };
  for (const auto& [request, reason] : cases) {
    controller->new_log();
    const reply answer = send(BMIC_SET_CONFIG, request, 1);
    EXPECT_EQ(answer.command_status, 4) << reason;
    EXPECT_EQ(answer.sense, sense(5, 0x26)) << reason;
    const std::string said = controller->new_log();
    EXPECT_NE(said.find(reason), std::string::npos) << reason << '\n' << said;
  }
  EXPECT_EQ(send(BMIC_SET_CONFIG, bytes(8)).asc(), 0x26)
      << "a short buffer was taken for a deletion";
  EXPECT_TRUE(StoredCopy(server.drive(0)).bytes == before);
}

TEST_F(SetConfigTest, DeletionWipesTheDrivesThatNoUnitUsesAnyMore) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {3}, .blocks = 1024});
  create({.members = {1, 2}, .blocks = 1024, .first_block = 1024}, 1);
  write(0, 64, 1, 1);
  ASSERT_TRUE(unit(0).remove().good());
  for (const unsigned drive : {0, 3}) {
    for (const uint64_t first : {0x3F0800, 0x3F0AA4, 0x3F0D50}) {
      EXPECT_TRUE(server.drive(drive).dump(block{first}, 128) == bytes(128 * 512));
    }
  }
  EXPECT_EQ(number_in(ask(BMIC_ID_UNIT, 118), 26, 4), 0xFFFFFFFFu);
  restart();
  EXPECT_EQ(unit(0).state(), unit_state::unused);
  EXPECT_TRUE(holds(0, 64, 1, 1));

  ASSERT_TRUE(unit(1).remove().good());
  restart();
  EXPECT_EQ(unit(1).state(), unit_state::unused);
  EXPECT_FALSE(StoredCopy(server.drive(1)).intact());
}

TEST_F(SetConfigTest, TheServerGoesOnBootingFromAUnitThatIsMadeAnew) {
  const auto identifier = [&] { return part_of(ask(BMIC_ID_UNIT, 118), 102, 16); };
  const auto boot_unit = [&] { return part_of(ask(BMIC_SENSE_CTLR_PARAMS, 334), 156, 16); };
  create({.members = {0, 1}});
  bytes settings = ask(BMIC_SENSE_CTLR_PARAMS, 334);
  std::ranges::copy(identifier(), &settings[156]);
  ASSERT_TRUE(send(BMIC_SET_CTLR_PARAMS, settings).good());
  create({.members = {0, 1}, .strip = 64});
  restart();
  EXPECT_EQ(boot_unit(), identifier());
  ASSERT_TRUE(unit().remove().good());
  restart();
  EXPECT_EQ(boot_unit(), bytes(16));
}

TEST_F(SetConfigTest, MirrorsTellTheirPairs) {
  create({.level = raid_level::raid1, .members = {0, 1, 2, 3}, .blocks = 1024});
  const bytes pairs = ask(BMIC_SENSE_MIRROR_PAIRS, 588);
  EXPECT_EQ(part_of(pairs, 0, 10), (bytes{2, 0, 3, 0, 0, 0, 1, 0, 4, 0}));
  EXPECT_EQ(part_of(pairs, 512, 12), (bytes{0x0C, 2, 0x20, 0, 0x4C, 2, 0, 0, 0x0C, 2, 0, 0}));
  EXPECT_EQ(part_of(pairs, 524, 64), part_of(pairs, 0, 64));

  create({.members = {0, 1}, .blocks = 1024, .first_block = 1024}, 1);
  EXPECT_EQ(controller->run(management_command(BMIC_SENSE_MIRROR_PAIRS, 1, buffer(588))).asc(),
            0x26);
}

TEST_F(SetConfigTest, AUnitGrowsAndKeepsItsDataButAnyOtherLayoutIsANewUnit) {
  unit_layout layout = {.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 2048};
  create(layout);
  write(0, 2048);
  const auto identifier = [&] { return part_of(ask(BMIC_ID_UNIT, 118), 102, 16); };
  const bytes first = identifier();

  layout.blocks = 8192;
  layout.cached = false;
  create(layout);
  EXPECT_EQ(identifier(), first);
  EXPECT_EQ(unit().layout()->blocks, 8192u);
  EXPECT_EQ(number_in(ask(BMIC_SENSE_UNIT_STATUS, 1240), 998, 2), 0u)
      << "zones count as never written";
  EXPECT_TRUE(holds(0, 2048));

  layout.first_block = 128;
  create(layout);
  EXPECT_NE(identifier(), first);
  EXPECT_EQ(number_in(ask(BMIC_SENSE_UNIT_STATUS, 1240), 998, 2), 0xFFu);
}

TEST_F(ConfigTest, AddingASpareLeavesAHalfRebuiltMemberHalfRebuilt) {
  start();
  unit_layout layout = {.level = raid_level::raid1, .members = {0, 1}};
  create(layout);
  write(0, 16384);
  server.drive(1).overwrite(block{0}, bytes(16384 * 512));
  server.drive(1).delay(500ms);
  controller->cli("test force_rebuild 1");
  wait_for(unit_state::rebuilding);

  layout.spares = {2};
  create(layout);
  EXPECT_EQ(unit().status().rebuilding, 0b10u);
  EXPECT_EQ(unit().layout()->spares, drive_set{2});
  server.drive(1).delay({});
  wait_for(unit_state::ok);
  server.drive(0).unplug();
  EXPECT_TRUE(holds(0, 16384));
}

TEST_F(ConfigTest, ADiskThatIsExchangedWhileACommandWaitsIsCheckedAgain) {
  start();
  create({.members = {3}}, 1);
  server.drive(3).delay(15s);
  const pending_reply slow = controller->begin(unit(1).write_command(0, buffer(4096)));
  const unit_layout wanted = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 4096};
  const pending_reply change = controller->begin(
      management_command(BMIC_SET_CONFIG, 0, buffer(configuration_buffer(wanted)), true));
  sleep_for(5ms);
  server.drive(3).delay({});
  server.drive(0).replace({.size = (1024 + reserved_blocks) * unit_block_size});
  EXPECT_TRUE(controller->await(slow).good());
  EXPECT_EQ(controller->await(change).asc(), 0x26);
  EXPECT_EQ(unit().state(), unit_state::unused);
}

const unit_layout raid5_that_exchanges_spares = {.level = raid_level::raid5,
                                                 .members = {0, 1, 2},
                                                 .spares = {3},
                                                 .blocks = 1024,
                                                 .accepts_absent_drives = true,
                                                 .exchanges_spares = true};

TEST_F(ConfigTest, AUnitWhoseSpareHasJustBecomeAMemberStillGrowsByItsOldMembers) {
  start();
  unit_layout layout = raid5_that_exchanges_spares;
  create(layout);
  write(0, 1024);
  server.drive(1).unplug();
  sleep_for(2s);
  layout.blocks = 2048;
  create(layout);
  const unit_layout grown = *unit().layout();
  EXPECT_EQ(grown.members, (drive_set{0, 3, 2}));
  EXPECT_EQ(grown.spares, (drive_set{1}));
  EXPECT_EQ(grown.blocks, 2048u);
  EXPECT_TRUE(holds(0, 1024));
}

// A script may repeat the request that has made the unit. That one exchanges no spares.
TEST_F(ConfigTest, AUnitKeepsItsDataHoweverOftenItsFirstRequestIsRepeated) {
  start();
  const unit_layout first = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 2048};
  create(first);
  unit_layout with_spare = first;
  with_spare.spares = {3};
  with_spare.exchanges_spares = true;
  create(with_spare);
  write(0, 2048);
  server.drive(0).unplug();
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U00 D003"));
  server.drive(0).replace();
  sleep_for(20s);
  for (int i = 0; i < 3; i++) {
    create(first);
    EXPECT_TRUE(holds(0, 2048)) << "request " << i;
  }
}

// One of the disks that it names works as a spare again, the other one waits.
TEST_F(ConfigTest, AUnitKeepsItsDataWhenItsFirstRequestIsRepeatedWhileAReplacedDiskStandsIn) {
  start();
  const unit_layout first = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 2048};
  create(first);
  unit_layout with_spares = first;
  with_spares.spares = {2, 3};
  with_spares.exchanges_spares = true;
  create(with_spares);
  write(0, 2048);
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  for (const unsigned disk : {0, 1}) server.drive(disk).replace();
  sleep_for(60s);
  create(first);
  server.drive(2).unplug();
  sleep_for(60s);
  create(first);
  EXPECT_TRUE(holds(0, 2048));
}

TEST_F(ConfigTest, AUnitKeepsItsDataWhenANeighbourStillHasTheDiskThatItsSpareReplaced) {
  start();
  unit_layout layout = raid5_that_exchanges_spares;
  create(layout);
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 1024, .first_block = 4096},
         1);
  write(0, 1024);
  server.drive(1).unplug();
  sleep_for(2s);
  for (const drive_set& spares : {drive_set{3}, drive_set{}}) {
    layout.spares = spares;
    layout.blocks += 1024;
    create(layout);
    EXPECT_EQ(unit().layout()->members, (drive_set{0, 3, 2}));
    EXPECT_TRUE(holds(0, 1024));
  }
  write(0, 1024, 2);
  server.drive(1).plug();
  sleep_for(60s);
  EXPECT_EQ(unit().create(layout).asc(), 0x26);
  EXPECT_EQ(unit().layout()->members, (drive_set{0, 3, 2}));
  EXPECT_TRUE(holds(0, 1024, 2));
}

TEST_F(ConfigTest, AUnitGrowsOnlyAsFarAsItsOwnMembersReach) {
  const disk_options larger = {.size = (65536 + reserved_blocks) * unit_block_size};
  start();
  server.drive(1).replace(larger);
  sleep_for(20s);
  const unit_layout first = {.level = raid_level::raid1, .members = {0, 1}};
  unit_layout with_spare = first;
  with_spare.spares = {3};
  with_spare.exchanges_spares = true;
  create(with_spare);
  server.drive(0).unplug();
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U00 D003"));
  server.drive(0).replace(larger);
  sleep_for(20s);
  // Both disks that it names are larger than the spare that has become a member.
  EXPECT_EQ(unit().create(first).asc(), 0x26);
}

// The first request might be an old one, from before disk 0, a spare, took the place of disk 3.
TEST_F(ConfigTest, AUnitMovesToOtherDisksOrSaysThatItDoesNot) {
  start();
  const unit_layout first = {.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 1024};
  create(first);
  unit_layout moved = first;
  moved.members = {1, 2, 3};
  moved.spares = {0};
  EXPECT_EQ(unit().create(moved).asc(), 0x26);
  EXPECT_EQ(unit().layout()->members, first.members);
  moved.spares = {};
  create(moved);
  EXPECT_EQ(unit().layout()->members, moved.members);
}

// The missing disk may be the smallest one.
TEST_F(ConfigTest, AUnitGrowsOnceAMembersNewDiskIsSetUp) {
  start();
  unit_layout layout = {.level = raid_level::raid5,
                        .members = {0, 1, 2},
                        .blocks = 1024,
                        .accepts_absent_drives = true};
  create(layout);
  write(0, 1024);
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  layout.blocks = 0;
  EXPECT_EQ(unit().create(layout).asc(), 0x26);
  server.drive(1).replace();
  server.drive(1).delay(100ms);
  layout.blocks = 1024;
  unsigned grown = 0;
  for (int i = 0; i < 60; i++) {
    layout.blocks++;
    const bool grows = unit().create(layout).good();
    EXPECT_TRUE(grows || !grown);
    grown += grows;
    sleep_for(300ms);
  }
  EXPECT_GT(grown, 0u);
  EXPECT_EQ(unit().layout()->blocks, layout.blocks);
  EXPECT_TRUE(holds(0, 1024));
}

// Somebody makes a mirror at once, while the stack still asks the disk about itself.
TEST_F(ConfigTest, ADiskThatHasJustComeIsMissedLikeAnyOther) {
  server.drive(0).unplug();
  start();
  server.drive(0).delay(100ms);
  server.drive(0).plug();
  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  while (!unit().create(mirror).good()) sleep_for(20ms);
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
}

// A second one is made there while the stack still reads what the new disk says of its past.
TEST_F(ConfigTest, AUnitGetsItsNewDiskEvenIfAnotherIsMadeOnItAtOnce) {
  start();
  unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  create(mirror);
  write(0, 1024);
  server.drive(1).replace();
  server.drive(1).delay(100ms);
  mirror.first_block = 1024;
  while (!unit(1).create(mirror).good()) sleep_for(20ms);
  server.drive(1).delay({});
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

TEST_F(ConfigTest, ASpareInServiceStaysInServiceAndCannotBecomeAMember) {
  start();
  unit_layout layout = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = 1024};
  create(layout);
  write(0, 1024);
  server.drive(1).unplug();
  for (int i = 0; i < 600 && (unit().status().substitutes == 0 || unit().status().rebuilding);
       i++) {
    sleep_for(1s);
  }
  ASSERT_EQ(unit().status().substitutes, 0b100u) << log_tail();

  EXPECT_EQ(unit(1).create({.members = {2}, .first_block = 1024}).asc(), 0x26);
  layout.spares = {3};
  layout.accepts_absent_drives = true;
  EXPECT_EQ(unit().create(layout).asc(), 0x26);
  layout.members = {0, 2};  // by the drive that does the work
  create(layout);
  EXPECT_EQ(unit().layout()->spares, (drive_set{2, 3}));
  EXPECT_EQ(unit().status().rebuilding, 0u);
  restart();
  server.drive(0).unplug();
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(ConfigTest, ASpareHasNoOtherUnitsData) {
  start();
  const unit_layout mirror = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = 1024};
  create(mirror);
  EXPECT_EQ(unit(1).create({.members = {2, 3}, .first_block = 1024}).asc(), 0x26);
  create({.members = {3}, .first_block = 1024}, 1);
  unit_layout changed = mirror;
  changed.spares = {3};
  EXPECT_EQ(unit().create(changed).asc(), 0x26);
  EXPECT_EQ(unit().layout()->spares, mirror.spares);
}

TEST_F(ConfigTest, AUnitWithoutASpareSaysSo) {
  start();
  create({.level = raid_level::raid1,
          .members = {0, 1},
          .spares = {2},
          .blocks = 1024,
          .exchanges_spares = true});
  create({.level = raid_level::raid1, .members = {0, 3}, .blocks = 1024, .first_block = 1024}, 1);
  const auto spare_status = [this] { return ask(BMIC_SENSE_UNIT_STATUS, 1240).at(498); };
  EXPECT_NE(spare_status(), 0);
  server.drive(0).unplug();
  sleep_for(60s);
  // The other unit still has the replaced disk as a member.
  ASSERT_EQ(unit().layout()->members, (drive_set{2, 1}));
  ASSERT_EQ(unit().layout()->spares, drive_set{});
  EXPECT_EQ(spare_status(), 0);
}

TEST_F(ConfigTest, NothingThatAHostMaySendCostsTheConfiguration) {
  start();
  const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  create(mirror);
  write(0, 64);
  const bytes same = configuration_buffer(mirror);
  const bytes half = configuration_buffer({.members = {0}, .blocks = 1024});
  const bytes beside = configuration_buffer(
      {.level = raid_level::raid1, .members = {2, 3}, .spares = {0}, .blocks = 1024});
  bytes far_away(40);
  std::iota(far_away.begin(), far_away.begin() + 32, 0);
  std::swap(far_away[0], far_away[20]);

  const struct {
    const char* what;
    management_code code;
    bytes data;
    uint8_t unit = 0;
    bool is_accepted = code == BMIC_SET_CONFIG;
  } requests[] = {
      {"100 drives on the controller", BMIC_SET_CONFIG, with(same, {{8, 2, 100}})},
      {"spare number 40", BMIC_SET_CONFIG, with(same, {{119, 1, 1}})},
      {"a member as another unit's spare", BMIC_SET_CONFIG, with(beside, {{131, 1, 10}}), 1, false},
      {"a unit numbered 20", BMIC_REORDER_UNITS, far_away},
      {"a split to unit 14", BMIC_SPLIT_RESYNC, with(half, {{56, 1, 1}, {232, 2, 14}})},
      {"neither split nor join", BMIC_SPLIT_RESYNC, with(same, {{232, 2, 5}})},
      {"a split without drives", BMIC_SPLIT_RESYNC,
       with(half, {{56, 1, 1}, {232, 2, 5}, {10, 2, 0}})},
  };
  for (const auto& request : requests) {
    SCOPED_TRACE(request.what);
    EXPECT_EQ(send(request.code, request.data, request.unit).good(), request.is_accepted);
    restart();
    ASSERT_EQ(members_of(), (drive_set{0, 1})) << log_tail();
    EXPECT_TRUE(holds(0, 64));
  }
}

}  // namespace
