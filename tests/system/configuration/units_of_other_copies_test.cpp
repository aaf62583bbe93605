// Disks from another server, or back from one, bring their units along: rule 5 of
// src/ris/load/history.h. Units that have failed here meanwhile have a file of their own,
// units_that_serve_again_test.cpp.
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using UnitsOfOtherCopies = DisksWithAPast;

TEST_F(UnitsOfOtherCopies, AUnitThatReturnsAfterItsDeletionCanBeDeletedAgain) {
  start_with_disk_beside_mirror();
  start_with({{0, 0}});
  ASSERT_TRUE(unit(1).remove().good());
  start_with({{0, 0}, {1, 1}, {2, 2}});
  EXPECT_TRUE(holds(0, blocks, 2, 1)) << "the disks don't know that it was deleted";
  ASSERT_TRUE(unit(1).remove().good());
  restart();
  EXPECT_EQ(unit(1).state(), unit_state::unused);
  EXPECT_TRUE(holds(0, blocks, 1));
}

TEST_F(UnitsOfOtherCopies, AnOldArrayThatReturnsTurnsNoDisksCacheOn) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  controller->cli("set drive_cfg_flags 1");
  save(20);
  start_with({{2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {2, 3}}, 2);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  for (const uint8_t number : {0, 1}) write(0, blocks, 8 + number, number);
  controller->cut_power();
  start();
  for (const uint8_t number : {0, 1}) EXPECT_TRUE(holds(0, blocks, 8 + number, number));
}

TEST_F(UnitsOfOtherCopies, AnArrayThatArrivesWithADiskMissingCostsUsNothing) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 2, 2);
  make(1, {.level = raid1, .members = {3, 4}}, 3, 2);
  save(10);
  start_with({{5, 0}});
  make(0, {.members = {0}}, 1);
  start_with({{5, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  restart();
  expect_to_keep(1);
  EXPECT_TRUE(some_unit_holds(3)) << "the mirror that came whole";
}

TEST_F(UnitsOfOtherCopies, UnitsThatShareADiskArriveTogether) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 2, 2);
  make(1, {.level = raid5, .members = {0, 1, 2}, .first_block = blocks}, 3, 2);
  start_with({{5, 5}});
  make(0, {.members = {5}}, 1);
  start_with({{0, 0}, {1, 1}, {5, 5}});
  start_with({{0, 0}, {1, 1}, {2, 2}, {5, 5}});
  for (const uint64_t fill : {1, 2, 3}) EXPECT_TRUE(some_unit_holds(fill));
}

TEST_F(UnitsOfOtherCopies, TwoArraysOfAnotherServerVisitTheSameBaysInTurn) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 2, 2);
  make(1, {.level = raid1, .members = {2, 3}, .first_block = blocks}, 3, 2);
  start_with({{5, 5}});
  make(0, {.members = {5}}, 1);
  start_with({{5, 5}, {0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  start_with({{5, 5}, {2, 0}, {3, 1}});
  EXPECT_TRUE(some_unit_holds(3));
  EXPECT_EQ(unit(1).state(), unit_state::failed);
}

TEST_F(UnitsOfOtherCopies, AnArrayBringsHomeWhatWasWrittenElsewhere) {
  for (const uint32_t signature : {same_signature, 0x777u}) {
    SCOPED_TRACE(signature);
    start_with({{5, 5}});
    make(0, {.members = {5}}, 7, signature);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
    make(1, {.level = raid1, .members = {3, 4}}, 3);
    start_with({{0, 0}, {1, 1}, {2, 2}, {5, 5}});
    for (uint8_t number = 0; number < 2; number++) {
      if (holds(0, blocks, 1, number)) write(0, blocks, 9, number);
    }
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    EXPECT_TRUE(some_unit_holds(3));
    expect_to_keep(9);
    wipe_all_disks();
  }
}

TEST_F(UnitsOfOtherCopies, ArraysThatLookAlikeAreServedSideBySide) {
  start_with({{2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {2, 3}}, 2);
  save(5);
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  EXPECT_TRUE(some_unit_holds(1));
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(UnitsOfOtherCopies, AMemberThatJoinedAnotherServersArrayIsNotTakenBack) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  controller.reset();
  const bytes nvram = server.local_nvram().read_back(0, nvram_size);
  start_with({{1, 1}, {2, 2}});
  ASSERT_TRUE(unit().remove().good());
  make(0, {.level = raid1, .members = {1, 2}}, 2, 0x777);
  place({{0, 0}, {1, 4}, {2, 5}});
  server.local_nvram().overwrite(0, nvram);
  start();
  expect_to_keep(1);
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(UnitsOfOtherCopies, AStrangerTakesAllOfOurUnitsAlongOrNone) {
  start_with({{4, 4}, {5, 5}, {6, 6}, {7, 7}});
  make(0, {.level = raid5, .members = {4, 5, 6, 7}}, 2);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.members = {3}}, 3);
  start_with({{0, 0}, {2, 2}, {3, 3}});
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {6, 6}, {7, 7}});
  EXPECT_TRUE(some_unit_holds(2));
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  expect_to_keep(9);
  EXPECT_TRUE(some_unit_holds(3));
}

// One of its disks has become ours, so both configurations know that disk's unit. Ours has seen
// another one of them, too, and noted it when a disk changed bays.
TEST_F(UnitsOfOtherCopies, AStrangerWhoseDiskWeHaveTakesAllOfOurUnitsAlongOrNone) {
  start_with({{4, 4}, {5, 5}, {6, 6}});
  make(0, {.level = raid1, .members = {4, 5}}, 2);
  make(1, {.members = {6}}, 4);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.members = {3}}, 3);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {6, 6}});
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 7}, {5, 5}, {6, 6}});
  save(1);
  start_with({{4, 4}, {5, 5}});
  save(10);
  start_with({{0, 0}, {1, 1}, {3, 3}, {5, 5}, {6, 6}});
  start_with({{0, 0}, {1, 1}, {3, 3}, {6, 6}});
  expect_to_keep(1);
  for (const uint64_t fill : {3, 4}) EXPECT_TRUE(some_unit_holds(fill));
}

}  // namespace
