// What a start makes of the drives that it finds.
#include <random>

#include "host/kernel/clock.h"
#include "src/base/management_codes.h"
#include "tests/system/configuration/disks_with_a_past.h"
#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/messages.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

class LoadTest : public ConfigTest {
 protected:
  explicit LoadTest(const server_options& options = server_with_disks(5)) : ConfigTest(options) {
    start();
  }

  // With the power off. Each pair names a disk and its new bay.
  void move_disks(const std::vector<std::pair<unsigned, unsigned>>& moves) {
    controller.reset();
    for (const auto& [disk, bay] : moves) server.drive(disk).unplug();
    for (const auto& [disk, bay] : moves) server.drive(disk).move_to(server.bay(bay), {});
  }
  void restart_without(const drive_set& disks) {
    controller.reset();
    for (unsigned disk = 0; disk < 5; disk++) {
      const bool wanted = !std::ranges::count(disks, disk);
      if (wanted && !server.drive(disk).plugged()) server.drive(disk).plug();
      if (!wanted) server.drive(disk).unplug();
    }
    start();
  }
  void hold_copy_writes(unsigned disk) {
    server.drive(disk).add_rule({.opcodes = ata_writes,
                                 .first = block_of(server.drive(disk)),
                                 .count = 2 * copy_sectors,
                                 .times = always,
                                 .action = rule_action::hold});
  }
  // The power goes when the other disks have taken the save that `begin` causes, but this one not.
  void cut_save_before_it_reaches(unsigned disk, const std::function<void()>& begin) {
    hold_copy_writes(disk);
    begin();
    for (int i = 0; i < 6000 && !server.drive(disk).held(); i++)
      sleep_for(std::chrono::milliseconds(10));
    ASSERT_TRUE(server.drive(disk).held()) << log_tail();
    sleep_for(std::chrono::milliseconds(100));
    controller->cut_power();
    server.drive(disk).clear_rules();
  }
};

TEST_F(LoadTest, DrivesAreFollowedToOtherBays) {
  create({.members = {0, 1}, .blocks = 1024});
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .first_block = 1024}, 1);
  write(0, 1024);
  write(0, 1024, 2, 1);
  const auto expect_intact = [&](const drive_set& members, unsigned spare) {
    EXPECT_EQ(members_of(1), members) << log_tail();
    EXPECT_EQ(unit(1).layout()->spares, drive_set{spare});
    EXPECT_EQ(unit(1).state(), unit_state::ok);
    EXPECT_TRUE(holds(0, 1024));
    EXPECT_TRUE(holds(0, 1024, 2, 1));
  };

  move_disks({{0, 1}, {1, 0}});
  start();
  EXPECT_TRUE(logged("MoveDrive D000 was previously in position D001"));
  EXPECT_TRUE(logged("MoveDrive D001 was previously in position D000"));
  expect_intact({1, 0, 2}, 3);

  move_disks({{0, 3}, {3, 2}, {2, 6}, {4, 1}});
  start();
  expect_intact({3, 0, 6}, 2);
  restart();
  EXPECT_FALSE(logged("MoveDrive"));
  expect_intact({3, 0, 6}, 2);
}

TEST_F(LoadTest, AMemberMayMoveIntoTheBayOfOneThatIsGone) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 64);
  controller.reset();
  server.drive(1).unplug();
  move_disks({{0, 1}});
  start();
  EXPECT_EQ(members_of(), (drive_set{1, 0})) << log_tail();
  EXPECT_EQ(unit().status().failed, 0b01u);
  EXPECT_TRUE(holds(0, 64));
}

TEST_F(LoadTest, ASubstituteThatChangesPlacesWithAMemberStaysInService) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 1024});
  write(0, 1024);
  restart_without({1});
  for (int i = 0; i < 600 && (unit().status().substitutes == 0 || unit().status().rebuilding);
       i++) {
    sleep_for(std::chrono::seconds(1));
  }
  move_disks({{0, 3}, {3, 0}});
  server.drive(2).unplug();
  start();
  EXPECT_EQ(unit().status().substitutes, 0b1u) << log_tail();
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(LoadTest, AMemberThatMissedAStartDoesNotComeBackWithStaleData) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  controller.reset();
  server.drive(0).unplug();
  bool acknowledged = false;
  load();
  cut_save_before_it_reaches(1, [&] {
    if (!controller->start(std::chrono::seconds(5))) return;
    controller->submit(unit().write_command(0, buffer(pattern(0, 8, 3))),
                       [&](const reply& answer) { acknowledged = answer.good(); });
  });
  EXPECT_FALSE(acknowledged) << "before the member's absence was saved";

  restart_without({0});
  EXPECT_TRUE(logged("Detected sudden missing drive 0 in unit 0"));
  write(0, 1024, 2);
  controller->cut_power();
  restart_without({});
  EXPECT_TRUE(holds(0, 1024, 2));
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

// A cut save reaches only the member that the next start misses: two images then have the same
// count of saves, and one voter each.
TEST_F(LoadTest, AMemberThatWasLeftBehindLosesATiedVote) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  restart_without({0});
  write(0, 1024, 2);
  controller->cut_power();
  const uint32_t saves = StoredCopy(server.drive(1)).update_count();
  patch_copies(server.drive(0), [&](StoredCopy& copy) { copy.set(update_count_at, 4, saves); });
  restart_without({});
  EXPECT_TRUE(holds(0, 1024, 2));
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

TEST_F(LoadTest, ReplacingTheWrongDriveChangesNothingOnTheOthers) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 1024});
  write(0, 1024);
  restart_without({2});
  controller.reset();
  const bytes before = StoredCopy(server.drive(0)).bytes;
  move_disks({{1, 7}, {4, 1}});
  server.drive(1).unplug();
  start();
  EXPECT_EQ(unit().state(), unit_state::wrong_replacement) << log_tail();
  EXPECT_EQ(unit(1).create({.members = {3}}).asc(), 0x26);
  move_disks({{4, 4}, {1, 1}});
  EXPECT_TRUE(StoredCopy(server.drive(0)).bytes == before);
  start();
  EXPECT_TRUE(holds(0, 1024));
}

// It was declared good without a rebuild, since its unit had nothing left to build it from.
TEST_F(LoadTest, TheNewDiskOfAFailedUnitIsNoWrongReplacementAfterACutSave) {
  create({.level = raid_level::raid1, .members = {2, 3}, .blocks = 1024});
  create({.members = {0, 1}}, 1);
  for (const uint8_t number : {0, 1}) write(0, 1024, 1, number);
  server.drive(3).unplug();
  server.drive(0).unplug();
  sleep_for(std::chrono::minutes(1));
  stop();
  server.drive(0).replace();
  sleep_for(std::chrono::seconds(3));
  load();
  cut_save_before_it_reaches(0, [&] { controller->start(std::chrono::seconds(3)); });
  start();
  EXPECT_TRUE(holds(0, 1024)) << log_tail();
  EXPECT_TRUE(unit(1).accept_media().good());
  write(0, 1024, 1, 1);
}

TEST_F(LoadTest, AReplacementOfTheWrongSizeOrKindIsFailed) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  const uint64_t size = server.drive(1).blocks() * 512;
  for (const auto& [options, reason, text] :
       {std::tuple{disk_options{.size = size - 4096}, 1u, "D001 isn't used: it is too small"},
        {disk_options{.size = size, .solid_state = true}, 38u,
         "D001 isn't used: it is of another"}}) {
    controller.reset();
    server.drive(1).replace(options);
    sleep_for(std::chrono::seconds(3));
    start();
    EXPECT_EQ(unit().state(), unit_state::degraded);
    EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), reason) << log_tail();
    EXPECT_TRUE(logged(text)) << log_tail();
  }
}

TEST_F(LoadTest, ADiskThatWasRefusedStaysSoWhenTheHostScansForDevices) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 1024});
  write(0, 1024);
  server.drive(3).replace({.size = (64 + reserved_blocks) * 512});
  sleep_for(std::chrono::seconds(30));
  EXPECT_TRUE(controller->run(scan_for_devices()).good());
  server.drive(2).unplug();
  sleep_for(std::chrono::seconds(60));
  EXPECT_EQ(unit().status().substitutes, 0u);
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(LoadTest, UnitsOfAnotherConfigurationAreTakenOverOnceAllTheirDrivesAreThere) {
  const unit_layout layout = {.members = {0, 1}, .blocks = 1024};
  ASSERT_TRUE(unit().configure(with(configuration_buffer(layout), {{0, 4, 77}})).good());
  write(0, 1024, 7);
  move_disks({{0, 6}, {1, 5}, {2, 0}, {3, 1}});
  restart_without({0, 1});
  create(layout);
  write(0, 1024);

  restart_without({1});
  EXPECT_EQ(unit(1).state(), unit_state::unused);
  for (int life = 0; life < 2; life++) {
    restart_without({});
    EXPECT_EQ(members_of(1), (drive_set{6, 5})) << log_tail();
    EXPECT_EQ(unit(2).state(), unit_state::unused);
    EXPECT_TRUE(holds(0, 1024));
    EXPECT_TRUE(holds(0, 1024, 7, 1));
  }
}

TEST_F(LoadTest, TheMajorityDecidesAndCopiesThatCannotBeRightAreNotUsed) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = 1024});
  write(0, 1024);
  controller.reset();
  patch_copies(server.drive(0),
               [](StoredCopy& copy) { copy.set(unit_at(0) + blocks_in_unit, 8, 512); });
  start();
  EXPECT_TRUE(logged("D000 RIS doesn't match vote selection"));
  EXPECT_TRUE(holds(0, 1024));
  wait_for(unit_state::ok);

  controller.reset();
  patch_copies(server.drive(1), [](StoredCopy& copy) { copy.set(drive_index_at, 2, 2); });
  start();
  EXPECT_EQ(unit().state(), unit_state::unused) << "two drives claim one index";
  EXPECT_TRUE(logged("  RIS D001 ID=0x02 V=1"));

  controller.reset();
  for (const unsigned disk : {0, 1, 2}) {
    patch_copies(server.drive(disk), [disk](StoredCopy& copy) {
      copy.set(drive_index_at, 2, disk);
      copy.set(unit_at(0) + members_in_unit + 4, 2, 0);
    });
  }
  start();
  EXPECT_EQ(unit().state(), unit_state::unused);
  EXPECT_TRUE(logged("U00 has duplicate drive map entries. map[2]=map[0]=0"));
}

server_options disks_of_sizes(std::initializer_list<uint64_t> data_blocks) {
  server_options options = server_with_disks(data_blocks.size());
  auto disk = options.disks.begin();
  for (const uint64_t blocks : data_blocks) (disk++)->size = (blocks + reserved_blocks) * 512;
  return options;
}

class SpareSearchTest : public LoadTest {
 protected:
  SpareSearchTest() : LoadTest(disks_of_sizes({2048, 2048, 4096, 4096, 8192, 4096, 3072, 1024})) {}
};

TEST_F(SpareSearchTest, AMissingSpareIsReplacedEvenIfAnOversizedOneHasToMakeRoom) {
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {4}});
  create({.level = raid_level::raid1, .members = {2, 3}, .spares = {5}}, 1);
  controller.reset();
  server.drive(5).unplug();
  for (const bool searches : {true, false}) {
    restart();
    EXPECT_EQ(bool(logged("Oversized spare 0x4 released")), searches);
    EXPECT_EQ(unit(0).layout()->spares, drive_set{6}) << log_tail();
    EXPECT_EQ(unit(1).layout()->spares, drive_set{4});
  }
}

TEST_F(SpareSearchTest, AnOversizedSpareStaysWithTheFailedUnitWhoseNewestDataItHas) {
  create({.level = raid_level::raid5, .members = {0, 1, 6}, .spares = {4}});
  create({.level = raid_level::raid1, .members = {2, 3}, .spares = {5}}, 1);
  for (const unsigned disk : {0, 1, 6, 4}) {
    server.drive(disk).unplug();
    sleep_for(std::chrono::seconds(60));
  }
  controller.reset();
  server.drive(4).plug();
  server.drive(5).unplug();
  start();
  EXPECT_EQ(unit(0).layout()->spares, drive_set{4}) << log_tail();
}

// Another unit needs a spare, too, and there is an unused disk.
TEST_F(SpareSearchTest, AMissingSpareStaysWithTheFailedUnitWhoseNewestDataItHas) {
  create({.level = raid_level::raid5, .members = {0, 1, 6}, .spares = {4}, .blocks = 1024});
  create({.level = raid_level::raid1, .members = {2, 3}, .spares = {4}}, 1);
  write(0, 1024);
  for (const unsigned disk : {0, 1, 4}) {
    server.drive(disk).unplug();
    sleep_for(std::chrono::seconds(60));
  }
  restart();
  controller.reset();
  server.drive(4).plug();
  start();
  EXPECT_TRUE(holds(0, 1024)) << log_tail();
}

TEST_F(LoadTest, APowerCutInAChangeLeavesTheOldOrTheNewConfiguration) {
  create({.members = {0, 1}, .blocks = 1024});
  unit_layout second = {.members = {1}, .blocks = 1024, .first_block = 1024};
  create(second, 1);
  write(0, 1024);
  write(0, 1024, 2, 1);
  for (const bool new_signature : {false, true}) {
    for (const unsigned late : {0, 1, 1}) {
      SCOPED_TRACE(testing::Message() << "signature " << new_signature << ", late " << late);
      second.blocks += 128;
      bytes request = configuration_buffer(second);
      if (new_signature) request = with(request, {{0, 4, second.blocks}});
      cut_save_before_it_reaches(late, [&] {
        controller->begin(management_command(BMIC_SET_CONFIG, 1, buffer(request), true));
      });
      start();
      ASSERT_TRUE(holds(0, 1024));
      ASSERT_TRUE(holds(0, 1024, 2, 1));
      EXPECT_EQ(unit(2).state(), unit_state::unused);
    }
  }
  const bytes deletion = with(configuration_buffer({}), {{0, 4, 99}});
  cut_save_before_it_reaches(0, [&] {
    controller->begin(management_command(BMIC_SET_CONFIG, 1, buffer(deletion), true));
  });
  start();
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(LoadTest, PowerCutsAtRandomMomentsOfChangesLoseNothing) {
  create({.members = {0, 1, 2}, .blocks = 1536});
  write(0, 1536);
  restart();
  std::mt19937_64 random(server.kernel().options().seed);
  unit_layout second = {.members = {1, 2}, .first_block = 1024};
  for (int round = 0; round < 6; round++) {
    for (const unsigned disk : {0, 1, 2})
      server.drive(disk).delay(std::chrono::milliseconds(random() % 8));
    second.blocks += 256;
    const bytes request = with(configuration_buffer(second), {{0, 4, 1 + random() % 2}});
    controller->begin(management_command(BMIC_SET_CONFIG, 1, buffer(request), true));
    for (int i = 0; i < 6000 && !logged("created or parameters modified"); i++) {
      sleep_for(std::chrono::milliseconds(1));
    }
    sleep_for(std::chrono::milliseconds(random() % 25));
    controller->cut_power();
    start();
    ASSERT_TRUE(holds(0, 1536)) << "round " << round;
  }
}

TEST_F(LoadTest, APowerCutInTheSaveAfterAMoveLosesNothing) {
  create({.members = {0, 1, 2}, .blocks = 1536});
  write(0, 1536);
  for (const auto& moves : {std::vector<std::pair<unsigned, unsigned>>{{0, 1}, {1, 0}}, {{1, 6}}}) {
    move_disks(moves);
    load();
    cut_save_before_it_reaches(1, [&] { controller->start(std::chrono::milliseconds(1)); });
    start();
    ASSERT_TRUE(holds(0, 1536));
  }
}

TEST_F(LoadTest, AFailedMemberWithAnEarlierSignatureNeverWinsTheVote) {
  const bytes mirror =
      configuration_buffer({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  ASSERT_TRUE(unit().configure(mirror).good());
  write(0, 1024);
  const auto go_on_without_drive_1 = [&](uint64_t pattern) {
    controller->cli("test fail_drive 1");
    write(0, 1024, pattern);
  };
  const auto beside = [](uint64_t signature, uint64_t blocks) {
    return with(configuration_buffer({.members = {2}, .blocks = blocks}), {{0, 4, signature}});
  };

  // A tool that sends back what it has read brings the signature of an older unit back.
  go_on_without_drive_1(2);
  ASSERT_TRUE(unit(1).configure(beside(77, 128)).good());
  ASSERT_TRUE(unit(1).configure(beside(number_in(mirror, 0, 4), 256)).good());
  restart();
  ASSERT_TRUE(holds(0, 1024, 2));
  wait_for(unit_state::ok);

  // The drives in service have a new signature, but the power goes before local NVRAM has it.
  go_on_without_drive_1(3);
  constexpr uint32_t nvram_size = 4096;
  const bytes nvram = server.local_nvram().read_back(0, nvram_size);
  ASSERT_TRUE(unit(1).configure(beside(78, 512)).good());
  controller->cut_power();
  controller.reset();
  server.local_nvram().overwrite(0, nvram);
  for (int life = 0; life < 2; life++) {
    restart();
    ASSERT_TRUE(holds(0, 1024, 3));
    EXPECT_EQ(unit(1).state(), unit_state::ok);
  }
}

TEST_F(LoadTest, ACutChangeOfTheSignatureLosesNothingWhenNvramKnowsNeitherOne) {
  create({.members = {0, 1, 2}, .blocks = 1536});
  write(0, 1536);
  uint32_t signature = 100;
  for (const drive_set& ahead : {drive_set{2}, {1, 2}}) {
    controller.reset();
    signature += 2;
    for (const unsigned drive : {0, 1, 2}) {
      const auto step = static_cast<uint32_t>(std::ranges::count(ahead, drive));
      patch_copies(server.drive(drive), [&](StoredCopy& copy) {
        copy.set(signature_at, 4, signature + step);
        copy.set(update_count_at, 4, copy.update_count() + step);
      });
    }
    start();
    ASSERT_TRUE(holds(0, 1536));
  }
}

TEST_F(LoadTest, ACutSaveLosesNothingWhenTheFirmwareRecordedNoSerialNumbers) {
  create({.members = {0, 1, 2}, .blocks = 1536});
  write(0, 1536);
  controller.reset();
  for (const unsigned drive : {0, 1, 2}) {
    patch_copies(server.drive(drive), [drive](StoredCopy& copy) {
      for (const unsigned each : {0, 1, 2}) {
        std::fill_n(&copy.bytes[serial_number_at(each)], serial_number_length, 0);
      }
      copy.set(update_count_at, 4, copy.update_count() + (drive == 1));
    });
  }
  start();
  EXPECT_TRUE(holds(0, 1536));
}

TEST_F(LoadTest, ANewMemberThatMissesItsFirstSaveIsNoWrongReplacement) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  restart_without({1});
  for (const bool cached : {false, true}) {
    unit(1).remove();
    const bytes request = configuration_buffer({.members = {2, 3}, .cached = cached});
    cut_save_before_it_reaches(3, [&] {
      controller->begin(management_command(BMIC_SET_CONFIG, 1, buffer(request), true));
    });
    start();
    ASSERT_TRUE(holds(0, 1024)) << "cached: " << cached;
    write(0, 256, 2, 1);
  }

  // Once it holds data, a drive without a copy is not believed. But nobody has exchanged it.
  controller.reset();
  for (const copy_at place : {copy_at::first, copy_at::second}) {
    StoredCopy(server.drive(4)).store(server.drive(3), place);
  }
  start();
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(LoadTest, ASpareInServiceThatMissesASaveStaysInService) {
  create({.level = raid_level::raid5, .members = {0, 1, 2}, .spares = {3}, .blocks = 1024});
  write(0, 1024);
  server.drive(0).unplug();
  sleep_for(std::chrono::seconds(60));
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  cut_save_before_it_reaches(
      3, [&] { controller->cli("set rebuild_priority 0", std::chrono::seconds(1)); });
  start();
  EXPECT_TRUE(holds(0, 1024));
}

TEST_F(LoadTest, ADriveUnderRebuildThatMissesASaveKeepsItsOtherUnits) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  create({.members = {1}, .blocks = 1024, .first_block = 1024}, 1);
  write(0, 1024);
  write(0, 1024, 2, 1);
  controller.reset();
  const uint32_t count = StoredCopy(server.drive(0)).update_count();
  patch_copies(server.drive(0), [count](StoredCopy& copy) {
    copy.set(update_count_at, 4, count + 1);
    copy.set(unit_at(0) + state_in_unit, 1, uint8_t(unit_state::needs_rebuild));
    copy.set(drive_state_at(0, 1), 1, 2);
    copy.set(drive_state_across_units_at(1), 1, 2);
  });
  start();
  EXPECT_TRUE(holds(0, 1024, 2, 1));
}

TEST_F(LoadTest, ADriveThatBringsOneUnitBackIsRebuiltForTheOther) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  create({.members = {1}, .blocks = 1024, .first_block = 1024}, 1);
  write(0, 1024);
  write(0, 1024, 2, 1);
  restart_without({1});
  write(0, 1024, 3);
  restart_without({});
  EXPECT_TRUE(holds(0, 1024, 2, 1));
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

TEST_F(LoadTest, ADeletedUnitDoesNotComeBackIntoSpaceThatIsUsedAgain) {
  unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024};
  create(mirror);
  create({.members = {1}, .blocks = 1024, .first_block = 1024}, 1);
  controller->cli("test fail_drive 1");
  ASSERT_TRUE(unit(1).remove().good());
  mirror.first_block = 1024;
  mirror.signature = 78;
  mirror.accepts_absent_drives = true;
  create(mirror, 2);
  write(0, 1024, 2, 2);
  restart();
  EXPECT_TRUE(holds(0, 1024, 2, 2));
  EXPECT_EQ(unit(1).state(), unit_state::unused);
}

TEST_F(LoadTest, AHybridMirrorTakesOnlyTheKindOfDriveThatItHasLost) {
  const uint64_t size = server.drive(1).blocks() * 512;
  const auto restart_with_new_drive = [&](bool solid_state) {
    controller.reset();
    server.drive(1).replace({.size = size, .solid_state = solid_state});
    sleep_for(std::chrono::seconds(3));
    start();
  };
  restart_with_new_drive(true);
  const bytes mirror =
      configuration_buffer({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  const bytes hybrid_of_sata_drives = with(mirror, {{26, 1, 0x10}, {57, 1, 0}, {131, 1, 8}});
  ASSERT_TRUE(send(BMIC_SET_CONFIG, hybrid_of_sata_drives).good()) << log_tail();
  EXPECT_EQ(members_of(), (drive_set{1, 0}));
  write(0, 1024);
  restart_with_new_drive(false);
  EXPECT_EQ(StoredCopy(server.drive(0)).get(failure_reason_at(1)), 38u) << log_tail();
  restart_with_new_drive(true);
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024));
}

TEST_F(LoadTest, AForeignDriveInTheBayOfAMemberIsNotTakenToHoldItsData) {
  const bytes foreign = configuration_buffer({.members = {4}, .blocks = 512, .first_block = 4096});
  const bytes incomplete = configuration_buffer({.members = {2, 3}, .blocks = 512});
  ASSERT_TRUE(unit().configure(with(foreign, {{0, 4, 77}})).good());
  ASSERT_TRUE(unit(1).configure(with(incomplete, {{0, 4, 77}})).good());
  write(0, 512, 7);
  restart_without({2, 3, 4});
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  controller.reset();
  server.drive(0).unplug();
  server.drive(2).plug();
  move_disks({{4, 0}});
  start();
  EXPECT_TRUE(holds(0, 512, 7, 1));
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({4, 1}, 0, 1024));
}

TEST_F(LoadTest, AUnitThatWasChangedOnAnotherControllerIsMergedAgain) {
  create({.members = {0}});
  create({.members = {1, 2}, .blocks = 1024}, 1);
  write(0, 1024, 2, 1);
  restart_without({1, 2});
  controller.reset();
  for (const unsigned drive : {1, 2}) {
    patch_copies(server.drive(drive), [drive](StoredCopy& copy) {
      copy.set(drive_index_at, 2, drive + 4);
      copy.set(signature_at, 4, 77);
      copy.set(update_count_at, 4, 1);
      copy.set(unit_at(1) + members_in_unit, 4, 0x0006'0005);
      copy.set(unit_at(0) + state_in_unit, 1, uint8_t(unit_state::unused));
      copy.set(unit_count_at, 1, 1);
      copy.set(drive_state_at(1, 5), 2, 0);
      std::fill_n(&copy.bytes[serial_number_at(0)], serial_number_length, 0);
    });
  }
  move_disks({{1, 2}, {2, 1}});
  start();
  EXPECT_TRUE(logged("Re-merging previously branched unit U01"));
  EXPECT_EQ(members_of(1), (drive_set{2, 1}));
  EXPECT_TRUE(holds(0, 1024, 2, 1));
}

TEST_F(LoadTest, AForeignUnitFindsItsSpareWhereItHasMovedWithTheMembers) {
  const unit_layout layout = {
      .level = raid_level::raid1, .members = {0, 1}, .spares = {2}, .blocks = 1024};
  ASSERT_TRUE(unit().configure(with(configuration_buffer(layout), {{0, 4, 77}})).good());
  write(0, 1024, 7);
  move_disks({{0, 4}, {1, 5}, {2, 6}, {3, 0}, {4, 2}});
  restart_without({0, 1, 2});
  create({.members = {0}, .blocks = 1024});
  controller->cli("set drive_cfg_flags 0x80");
  create({.members = {0}, .spares = {2}, .blocks = 1024});
  restart_without({});
  EXPECT_EQ(members_of(1), (drive_set{4, 5})) << log_tail();
  EXPECT_EQ(unit(1).layout().value_or(unit_layout{}).spares, drive_set{6});
  EXPECT_EQ(unit(0).layout()->spares, drive_set{2});
  EXPECT_TRUE(holds(0, 1024, 7, 1));
  EXPECT_EQ(ask(BMIC_SENSE_UNIT_STATUS, 1240, 1).at(498) & 1, 1) << "it counts as assigned";
}

TEST_F(LoadTest, ADiskMayClaimAnythingOfAUnitThatWasDeleted) {
  create({.members = {0}, .blocks = 1024});
  create({.members = {1}, .blocks = 1024}, 1);
  ASSERT_TRUE(unit(0).remove().good());
  controller.reset();
  patch_copies(server.drive(1), [](StoredCopy& copy) {
    copy.set(holders_saved_at, 4, 0);  // by firmware that kept no such record
    copy.set(unit_at(0) + drive_count_in_unit, 1, 200);
  });
  restart_without({0});
  EXPECT_EQ(unit(1).state(), unit_state::ok) << log_tail();
}

TEST_F(LoadTest, AnInterruptedBlockRepairIsFinishedEvenOnADriveThatHasMoved) {
  create({.level = raid_level::raid1, .members = {0, 1}, .blocks = 1024});
  write(0, 1024);
  constexpr uint32_t record = 90152, interrupted = record + 2180, kept_blocks = 0x6318;
  disk& damaged = server.drive(1);
  for (const bool data_was_kept : {false, true}) {
    controller.reset();
    for (const unsigned drive : {0, 1}) {
      patch_copies(server.drive(drive), [&](StoredCopy& copy) {
        copy.set(record, 8, 40);       // the block to repair
        copy.set(record + 64, 8, 40);  // and to restore
        copy.set(record + 2176, 2, 1);
        copy.set(record + 2178, 2, data_was_kept);
        copy.set(interrupted, 1, 1);
      });
    }
    if (data_was_kept) {
      damaged.overwrite(block{damaged.blocks() - reserved_blocks + kept_blocks}, pattern(40, 1));
      damaged.overwrite(block{40}, pattern(40, 1, 9));
      move_disks({{1, 6}});
    } else {
      damaged.make_unreadable(block{40});
    }
    start();
    EXPECT_TRUE(damaged.readable(block{40}, 1)) << log_tail();
    EXPECT_TRUE(xor_is_zero({0, 1}, 0, 1024)) << log_tail();
    EXPECT_EQ(unit().state(), unit_state::ok);
    EXPECT_EQ(StoredCopy(server.drive(0)).get(interrupted), 0u);
  }
}

class OldLayoutTest : public LoadTest {
 protected:
  OldLayoutTest() {
    controller.reset();
    server.drive(1).unplug();
    store_copies(279);
  }
  void store_copies(unsigned version) {
    for (const unsigned drive : {0, 2}) {
      disk& member = server.drive(drive);
      const StoredCopy copy = old_copy_of_mirror(member, drive, version);
      member.overwrite(block{256}, pattern(0, 4096));
      member.overwrite(block{block_of(member, copy_at::first)}, copy.bytes);
      member.overwrite(block{block_of(member, copy_at::old_second)}, copy.bytes);
    }
  }
};

TEST_F(OldLayoutTest, AnImageOfTheVersionBeforeIsConverted) {
  for (const bool converts : {true, false}) {
    restart();
    EXPECT_EQ(bool(logged("update_ris_format D000 - update RIS format from version 279 to 280")),
              converts);
    ASSERT_EQ(members_of(1), (drive_set{0, 1})) << log_tail();
    EXPECT_EQ(unit(1).status().substitutes, 0b100u);
    EXPECT_EQ(unit(1).status().rebuilding, 0u);
    EXPECT_EQ(number_in(ask(BMIC_ID_UNIT, 118, 1), 26, 6), 0x6E61'11223344u);
    EXPECT_TRUE(holds(0, 4096, 1, 1));
    const StoredCopy saved(server.drive(2));
    EXPECT_TRUE(saved.intact());
    EXPECT_EQ(saved.get_big(16, 2), 280u);
    EXPECT_EQ(saved.get(surface_delay_at, 4), 30u);
  }
}

TEST_F(OldLayoutTest, AnImageThatDoesNotNameItsLastUnitKeepsItsUnits) {
  store_copies(24);
  start();
  EXPECT_EQ(members_of(1), (drive_set{0, 1})) << log_tail();
  EXPECT_TRUE(holds(0, 4096, 1, 1));
}

TEST_F(OldLayoutTest, APowerCutInTheFirstSaveLosesNothing) {
  // The new first copy covers both old ones. Its write is cut when it has spoilt them.
  load();
  for (const unsigned drive : {0, 2}) {
    server.drive(drive).add_rule({.opcodes = ata_writes,
                                  .first = block_of(server.drive(drive)) + 8,
                                  .count = 1,
                                  .times = always,
                                  .action = rule_action::hold});
  }
  controller->start(std::chrono::seconds(5));
  ASSERT_TRUE(server.drive(0).held() && server.drive(2).held()) << log_tail();
  controller->cut_power();
  for (const unsigned drive : {0, 2}) {
    disk& member = server.drive(drive);
    member.clear_rules();
    member.overwrite(block{block_of(member) + 8}, pattern(0, 700));
  }
  start();
  EXPECT_TRUE(holds(0, 4096, 1, 1));
}

using LoadTestOfUsedDisks = DisksWithAPast;

TEST_F(LoadTestOfUsedDisks, DisksThatAllComeAfterTheStartServeAsAfterAStartWithThem) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.level = raid1, .members = {3, 4}}, 2);
  server.drive(3).unplug();
  sleep_for(20s);
  write(0, blocks, 9, 1);

  start_with({{5, 5}});
  for (const unsigned disk : {3, 0, 1, 4, 2}) {
    server.drive(disk).move_to(server.bay(disk), 0s);
    sleep_for(20s);
    EXPECT_EQ(unit().create({.members = {disk}}).asc(), 0x26);
  }
  EXPECT_TRUE(logged("disks with a configuration have just come"));
  sleep_for(60s);
  EXPECT_TRUE(logged("triggering host rescan"));
  EXPECT_TRUE(holds(0, blocks, 1));
  EXPECT_TRUE(holds(0, blocks, 9, 1));
  wait_for(unit_state::ok);
  wait_for(unit_state::ok, 1);
  create({.members = {5}}, 2);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, blocks, 9, 1));
}

TEST_F(LoadTestOfUsedDisks, ADiskThatStandsInForAMissingSpareIsNoWrongReplacement) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  start_with({{1, 1}, {2, 2}, {3, 3}, {5, 5}});
  EXPECT_EQ(unit(1).layout()->spares, drive_set{5});
  EXPECT_TRUE(holds(0, blocks, 1, 0));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

TEST_F(LoadTestOfUsedDisks, AUnitThatIsToBeAcceptedStillIsWhenAWrongReplacementHasBeenSettled) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  make(2, {.members = {4}}, 3);
  for (const unsigned lost : {3, 2}) {
    server.drive(lost).unplug();
    sleep_for(20s);
  }
  for (const unsigned back : {2, 3}) server.drive(back).plug();
  sleep_for(20s);
  server.drive(0).unplug();
  sleep_for(20s);
  start_with({{1, 1}, {2, 2}, {3, 3}, {5, 4}});
  ASSERT_EQ(unit(2).state(), unit_state::wrong_replacement);
  for (int i = 0; i < 2; i++) {
    ASSERT_TRUE(controller->run(management_command(BMIC_BYPASS_UNIT_STATE, 0)).good());
    EXPECT_TRUE(holds(0, blocks, 1, 0));
    for (const uint8_t waiting : {1, 2}) {
      EXPECT_EQ(unit(waiting).state(), unit_state::failed);
      EXPECT_TRUE(unit(waiting).status().media_exchanged);
    }
  }
}

}  // namespace
