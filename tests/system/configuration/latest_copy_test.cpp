// The disks carry different copies of the configuration, and the latest one counts: rules 2 and 3
// of src/ris/load/history.h.
#include "host/kernel/clock.h"
#include "src/base/management_codes.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using LatestCopy = DisksWithAPast;

TEST_F(LatestCopy, ADiskOfADeletedUnitDoesNotOverwriteItsSuccessor) {
  start();
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  save(5);
  server.drive(1).unplug();
  sleep_for(5s);
  ASSERT_TRUE(unit().remove().good());
  restart();
  make(0, {.level = raid1, .members = {0, 2}}, 2);
  controller.reset();
  server.drive(1).plug();
  start();
  expect_to_keep(2);
}

// Both members were lost, one after the other. The first is back at a start with a new disk for the
// second, and the power goes when all disks but the first have the saved configuration.
TEST_F(LatestCopy, ANewMemberIsNotTakenForTheSourceOfTheSparesData) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  server.drive(0).unplug();
  sleep_for(5min);
  server.drive(1).unplug();
  sleep_for(30s);
  write(0, blocks, 9);
  place({{0, 0}, {3, 1}, {2, 2}});
  cut_start({0});
  start();
  expect_to_keep(9);
}

TEST_F(LatestCopy, TheStaleHalfOfAMirrorLosesThoughItHasRunAloneSince) {
  for (const bool neighbour_lacks_a_disk : {false, true}) {
    SCOPED_TRACE(neighbour_lacks_a_disk);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    make(1, {.level = raid5, .members = {2, 3, 4}}, 2);
    server.drive(1).unplug();
    sleep_for(20s);
    write(0, blocks, 9);
    save(20);
    start_with({{1, 1}});
    sleep_for(20s);
    std::vector<std::pair<unsigned, unsigned>> all = {{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}};
    if (neighbour_lacks_a_disk) all.pop_back();
    start_with(all);
    expect_to_keep(9);
    EXPECT_TRUE(some_unit_holds(2));
    wipe_all_disks();
  }
}

TEST_F(LatestCopy, TheFirstDiskOfAMirrorReturnsWhenBothHaveBeenReplaced) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}, {2, 1}});
  wait_for(unit_state::ok);
  start_with({{3, 0}, {2, 1}});
  wait_for(unit_state::ok);
  write(0, blocks, 9);
  start_with({{1, 0}, {2, 1}});
  expect_to_keep(9);
}

TEST_F(LatestCopy, TheFirstDisksOfAMirrorDoNotStandInForTheirSuccessors) {
  start_with({{0, 0}, {1, 1}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {4}}, 2);
  for (const auto& [disk, bay] : {std::pair{2u, 1u}, {3u, 0u}}) {
    server.drive(bay).unplug();
    sleep_for(5s);
    server.drive(disk).move_to(server.bay(bay), 0s);
    sleep_for(5s);
    wait_for(unit_state::ok);
  }
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}, {4, 4}});
  EXPECT_FALSE(some_unit_holds(1));
  start_with({{2, 1}, {3, 0}, {4, 4}});
  expect_to_keep(9);
}

TEST_F(LatestCopy, ADeletedUnitDoesNotReturnInPlaceOfThoseThatLackADisk) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid1, .members = {1, 4}}, 1);
  server.drive(4).unplug();
  sleep_for(20s);
  ASSERT_TRUE(unit().remove().good());
  make(0, {.level = raid1, .members = {2, 3}}, 2);
  make(1, {.level = raid1, .members = {0, 5}}, 3);
  server.drive(4).plug();
  sleep_for(20s);
  save(1);
  start_with({{1, 1}, {3, 3}, {4, 4}, {5, 5}});
  expect_to_keep(2);
  EXPECT_TRUE(some_unit_holds(3));
}

// Only the disk of the other unit has been told, and local NVRAM hasn't.
TEST_F(LatestCopy, ADeletionUnderANewSignatureMayBeCut) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid5, .members = {2, 3, 4}}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  const bytes nvram = server.local_nvram().read_back(0, nvram_size);
  cut_save({2, 3, 4}, [this] {
    const bytes deletion = with(configuration_buffer({}), {{0, 4, 99}});
    controller->begin(management_command(BMIC_SET_CONFIG, 1, buffer(deletion), true));
    sleep_for(1s);
  });
  server.local_nvram().overwrite(0, nvram);
  for (int life = 0; life < 2; life++) {
    start();
    expect_to_keep(1);
  }
}

// Disk 4 had dropped out before. Elsewhere disk 3 joins it under power, and gets a new unit.
TEST_F(LatestCopy, DisksThatHaveServedElsewhereBringTheirNewUnit) {
  start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {3}}, 2);
  make(2, {.members = {4}}, 3);
  server.drive(4).unplug();
  sleep_for(10s);
  save(40);
  server.drive(1).unplug();
  sleep_for(10s);
  server.drive(1).plug();
  sleep_for(60s);

  start_with({{4, 4}});
  server.drive(3).move_to(server.bay(3));
  sleep_for(60s);
  ASSERT_TRUE(unit(1).remove().good());
  make(1, {.members = {3}}, 4);

  start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
  for (const uint64_t fill : {1, 3, 4}) EXPECT_TRUE(some_unit_holds(fill));
}

// Disk 3 has the save that it has refused, but none of the later ones.
TEST_F(LatestCopy, AMirrorOutlivesItsDiskBesideOneWhoseRefusedSaveHasLanded) {
  start_with({{0, 0}, {1, 1}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {3}}, 2);
  server.drive(3).add_rule({.opcodes = ata_writes, .times = always});
  server.drive(1).unplug();
  sleep_for(10s);
  const block image{block_of(server.drive(0))};
  bytes landed = server.drive(0).dump(image, copy_sectors);
  landed[0] = 3;  // the drive's own index

  server.drive(1).plug();
  sleep_for(20s);
  wait_for(unit_state::ok);
  save(20);
  server.drive(0).unplug();
  sleep_for(10s);
  write(0, blocks, 9);
  place({{1, 1}, {3, 3}});
  server.drive(3).overwrite(image, landed);
  start();
  expect_to_keep(9);
  EXPECT_TRUE(some_unit_holds(2));
}

// Disk 0 takes no writes for a while, and disk 1 is rebuilt from it. By its old image, which disk 1
// knows as an earlier one, the mirror does without disk 1 anyway.
TEST_F(LatestCopy, AMirrorsDiskThatServesAloneIsLaterThoughItHasRefusedWritesBefore) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {0}, .first_block = blocks}, 2);
  server.drive(1).unplug();
  sleep_for(10s);
  write(0, blocks, 4);
  const block image{block_of(server.drive(0))};
  const bytes last_saved = server.drive(0).dump(image, 2 * copy_sectors);
  server.drive(0).add_rule({.opcodes = ata_writes, .times = always});
  server.drive(1).plug();
  sleep_for(60s);
  EXPECT_EQ(unit().state(), unit_state::ok);

  place({{0, 0}});
  server.drive(0).clear_rules();
  server.drive(0).overwrite(image, last_saved);  // a refused write may land in part
  start();
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 9));
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 9));
}

// Disk 2 runs beside disk 0 for a long time, and beside disk 1 later. So disk 0 counts on it, and
// has more saves.
TEST_F(LatestCopy, ADiskThatHasGoneOnElsewhereIsntTakenForOneThatTakesNoWrites) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {0, 2}, .first_block = blocks}, 2);
  make(2, {.level = raid1, .members = {3, 4}}, 3);
  start_with({{0, 0}, {2, 2}, {3, 3}, {4, 4}});
  save(30);
  server.drive(4).unplug();
  sleep_for(10s);

  start_with({{1, 1}});
  server.drive(2).move_to(server.bay(2));
  sleep_for(15s);
  unit(1).accept_media();
  write(0, blocks, 8);
  write(0, blocks, 9, 1);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  EXPECT_TRUE(holds(0, blocks, 8));
  EXPECT_TRUE(holds(0, blocks, 9, 1));
}

// It is tried in the place of disk 2, which is a spare since, and the member of bay 4 later.
TEST_F(LatestCopy, ADiskThatWasTriedElsewhereDoesNotBringItsOldDataBack) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid1, .members = {1, 5}, .spares = {0}, .exchanges_spares = true}, 1);
  make(1, {.level = raid1, .members = {2, 4}, .spares = {3}, .exchanges_spares = true}, 2);
  server.drive(1).unplug();
  sleep_for(20s);
  for (const unsigned disk : {5, 2}) server.drive(disk).unplug();
  sleep_for(3s);
  server.drive(1).move_to(server.bay(2));
  sleep_for(30s);
  start_with({{0, 0}, {2, 2}, {3, 3}, {4, 4}});
  server.drive(4).unplug();
  sleep_for(30s);
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 4}, {2, 2}, {3, 3}});
  sleep_for(30s);
  expect_to_keep(9);
}

TEST_F(LatestCopy, AFormerMemberIsRebuiltLikeAnyOtherDisk) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}, {2, 1}});
  sleep_for(60s);
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}});
  sleep_for(60s);
  server.drive(0).unplug();
  expect_to_keep(9);
}

// Its disks got saves that ours missed when the power went. And we have lost a disk since.
TEST_F(LatestCopy, AnArrayThatWasAwayKnowsLessOfOursThanWeDo) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.level = raid5, .members = {3, 4, 5}}, 2);
  controller.reset();
  for (const unsigned disk : {3, 4, 5}) {
    patch_copies(server.drive(disk),
                 [](StoredCopy& copy) { copy.set(update_count_at, 4, copy.update_count() + 9); });
  }
  start_with({{0, 0}, {1, 1}});
  write(0, blocks, 3);
  start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}, {5, 5}});
  expect_to_keep(3);
  EXPECT_TRUE(some_unit_holds(2));
}

}  // namespace
