// A unit that has failed for want of its disks is back at the start that finds them: the second
// half of rule 5 of src/ris/load/history.h.
#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using UnitsThatServeAgain = DisksWithAPast;

TEST_F(UnitsThatServeAgain, AnArrayThatWasAwayStillHasTheSpareThatItSharesWithAnother) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {4}}, 1);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
  start_with({{2, 2}, {3, 3}, {4, 4}});
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  EXPECT_EQ(unit(0).layout()->spares, drive_set{4});
  EXPECT_EQ(unit(1).layout()->spares, drive_set{4});
}

// The other one had failed, but nothing was left that knew.
TEST_F(UnitsThatServeAgain, TheNewestHalfOfAMirrorServesAgainAfterItWasExchangedForANewDisk) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(1).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  server.drive(0).unplug();
  sleep_for(5s);
  server.drive(0).plug();
  sleep_for(20s);
  start_with({{2, 0}, {1, 1}});
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 1)) << "no disk has newer data";

  start_with({{0, 0}});
  ASSERT_TRUE(unit().accept_media().good()) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 9));
  for (int insertions = 0; insertions < 2; insertions++) {
    server.drive(1).unplug();
    sleep_for(5s);
    server.drive(1).move_to(server.bay(1));
    sleep_for(60s);
  }
  EXPECT_EQ(unit().state(), unit_state::ok);
  expect_to_keep(9);
}

// Two were lost, new ones took their places, and the host has restored the data from a backup.
TEST_F(UnitsThatServeAgain, LostDisksThatReturnAreNotServedBesideTheirSuccessorsData) {
  for (const raid_level level : {raid0, raid5}) {
    SCOPED_TRACE(name_of(level));
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = level, .members = {0, 1, 2}}, 1);
    start_with({{0, 0}, {3, 1}, {4, 2}});
    ASSERT_TRUE(unit().accept_media().good());
    wait_for(unit_state::ok);
    write(0, blocks, 9);
    start_with({{0, 0}});
    start_with({{0, 0}, {1, 1}, {2, 2}});
    EXPECT_EQ(unit().state(), unit_state::failed);
    wipe_all_disks();
  }
}

TEST_F(UnitsThatServeAgain, ARaid0WhoseDisksWereStartedOneByOneGoesOnByItself) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0, 1}}, 1);
  for (const unsigned disk : {0, 1}) start_with({{disk, disk}});
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 1));
  restart();
  EXPECT_TRUE(holds(0, blocks, 1));
}

// The spare has replaced disk 0, and disk 2 is dead. Disk 1 misses a start, and the spare is moved,
// before or after that.
TEST_F(UnitsThatServeAgain, ASpareServesInAnyBayThoughItsUnitHasFailedMeanwhile) {
  for (const unsigned bay_then : {1, 3}) {
    for (const unsigned bay : {0, 3, 6}) {
      SCOPED_TRACE(testing::PrintToString(std::pair(bay_then, bay)));
      start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
      make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
      make(1, {.level = raid1, .members = {4, 5}, .spares = {3}}, 2);
      for (const unsigned lost : {0, 2}) {
        server.drive(lost).unplug();
        sleep_for(60s);
        write(0, blocks, 7 + lost);
      }
      start_with({{3, bay_then}, {4, 4}, {5, 5}});
      start_with({{1, 1}, {3, bay}, {4, 4}, {5, 5}});
      expect_to_keep(9);
      wipe_all_disks();
    }
  }
}

// Disk 0 is being rebuilt when the power goes. Disk 1 answers no more once a start restores its
// copy of the configuration.
TEST_F(UnitsThatServeAgain, AUnitWaitsForADiskThatDiesWhileAStartRestoresItsCopy) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  server.drive(0).unplug();
  sleep_for(5s);
  write(0, blocks, 9);
  server.drive(0).add_rule(
      {.opcodes = ata_writes, .count = blocks, .times = always, .action = rule_action::hold});
  server.drive(0).plug();
  for (int i = 0; i < 60 && !server.drive(0).held(); i++) sleep_for(1s);
  ASSERT_TRUE(server.drive(0).held()) << log_tail();
  controller->cut_power();
  controller.reset();
  server.drive(0).clear_rules();

  start_and_lose(1);
  EXPECT_EQ(unit().state(), unit_state::failed) << log_tail();

  controller.reset();
  server.drive(1).clear_rules();
  server.drive(1).wake();
  start();
  expect_to_keep(9);
}

// The spare has replaced disk 1, which another unit still uses. When the RAID 5 has failed, all its
// disks are put back, and it doesn't need disk 1.
TEST_F(UnitsThatServeAgain, AFailedUnitServesAgainThoughADiskThatItDoesNotNeedDiesInTheStart) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {5, 5}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  make(1, {.level = raid1, .members = {1, 5}, .first_block = blocks}, 2);
  server.drive(1).unplug();
  sleep_for(60s);
  write(0, blocks, 9);
  for (const unsigned disk : {0, 3}) {
    server.drive(disk).unplug();
    sleep_for(5s);
  }
  server.drive(1).plug();
  wait_for(unit_state::ok, 1);
  ASSERT_EQ(unit().state(), unit_state::failed);

  place({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {5, 5}});
  start_and_lose(1);
  EXPECT_TRUE(holds(0, blocks, 9)) << log_tail();
}

TEST_F(UnitsThatServeAgain, AStaleHalfIsRebuiltAlsoAfterAStartWithoutTheOther) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  server.drive(1).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  start_with({{1, 1}, {2, 2}, {3, 3}});
  EXPECT_EQ(unit().state(), unit_state::failed);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 9, 0));
}

TEST_F(UnitsThatServeAgain, ADiskThatWasBeingRebuiltStaysSoThroughAStartWithoutItsSource) {
  uint64_t fill = 0;
  for (const bool has_neighbour : {false, true}) {
    SCOPED_TRACE(has_neighbour ? "beside another array" : "alone");
    start_with({{0, 0}, {1, 1}, {3, 3}});
    make(0, {.level = raid1, .members = {0, 1}}, ++fill);
    if (has_neighbour) make(1, {.members = {3}}, 9);
    server.drive(1).unplug();
    sleep_for(20s);
    server.drive(5).add_rule({.opcodes = ata_writes, .count = blocks, .action = rule_action::hold});
    server.drive(5).move_to(server.bay(1), 0s);
    sleep_for(20s);
    EXPECT_EQ(unit().status().rebuilding, 0b10u);
    controller->cut_power();
    server.drive(5).clear_rules();
    start_with({{5, 1}, {3, 3}});
    EXPECT_EQ(unit().state(), unit_state::failed);
    start_with({{0, 0}, {5, 1}, {3, 3}});
    wait_for(unit_state::ok);
    EXPECT_TRUE(holds(0, blocks, fill, 0));
    wipe_all_disks();
  }
}

// It serves alone, is away for a moment, and then the members are put back.
TEST_F(UnitsThatServeAgain, ASpareWithAMirrorsLastDataKeepsThatThroughAStart) {
  for (const unsigned bay : {2, 5}) {
    SCOPED_TRACE(bay);
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
    for (const unsigned disk : {1, 0}) {
      server.drive(disk).unplug();
      sleep_for(60s);
    }
    write(0, blocks, 2);
    server.drive(2).unplug();
    sleep_for(5s);
    server.drive(2).plug();
    sleep_for(20s);
    start_with({{0, 0}, {1, 1}, {2, bay}});
    if (unit().state() == unit_state::failed) unit().accept_media();
    EXPECT_TRUE(holds(0, blocks, 2)) << log_tail();
    wipe_all_disks();
  }
}

TEST_F(UnitsThatServeAgain, AUnitThatOnlyWaitedForItsDisksGoesOnByItself) {
  for (const raid_level level : {raid0, raid5}) {
    SCOPED_TRACE(name_of(level));
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = level, .members = {0, 1, 2}}, 1);
    start_with({{1, 1}});
    EXPECT_EQ(unit().state(), unit_state::failed);
    start_with({{0, 0}, {1, 1}, {2, 2}});
    EXPECT_TRUE(holds(0, blocks, 1));
    wipe_all_disks();
  }
}

// A RAID 1+0 loses its disks one after the other, and some slip back in. Nothing was written after
// it had failed.
TEST_F(UnitsThatServeAgain, AUnitGoesOnWithAllDisksThatHaveItsNewestData) {
  for (const drive_set& moved : {drive_set{3, 1, 0}, {3, 1, 3, 2, 0}}) {
    SCOPED_TRACE(testing::PrintToString(moved));
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0, {.level = raid1, .members = {0, 1, 2, 3}}, 1);
    for (const unsigned disk : moved) {
      server.drive(disk).plugged() ? server.drive(disk).unplug() : server.drive(disk).plug();
      sleep_for(60s);
    }
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    EXPECT_TRUE(holds(0, blocks, 1));
    wait_for(unit_state::ok);
    wipe_all_disks();
  }
}

// The RAID 5 has gone on without disk 1 for a while, and then failed when disk 0 had a bad contact.
TEST_F(UnitsThatServeAgain, ADiskThatBringsARaid0BackIsRebuiltForTheUnitThatReturnsWithIt) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.members = {0, 1}, .first_block = blocks}, 2);
  server.drive(1).unplug();
  sleep_for(5s);
  write(0, blocks, 9, 0);
  server.drive(0).lose_contact(5s);
  sleep_for(20s);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  wait_for(unit_state::ok, 0);
  EXPECT_TRUE(holds(0, blocks, 9, 0));
}

// The mirror's newer data is on its spare, which has got it from disk 0.
TEST_F(UnitsThatServeAgain, ARaid0ServesAgainThoughAMirrorHasGoneOnWithoutItsDisks) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  make(1, {.members = {0, 1}, .first_block = blocks}, 2);
  for (const unsigned disk : {1, 0}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  EXPECT_TRUE(holds(0, blocks, 2, 1)) << log_tail();
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 9));
}

TEST_F(UnitsThatServeAgain, AnArrayThatWasAwayReturnsWithTheSpareThatHasItsData) {
  for (const raid_level level : {raid1, raid5}) {
    SCOPED_TRACE(name_of(level));
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0,
         {.level = level,
          .members = level == raid5 ? drive_set{0, 1, 2} : drive_set{0, 1},
          .spares = {4}},
         1);
    make(1, {.members = {3}}, 2);
    for (const unsigned lost : {0, 1}) {
      server.drive(lost).unplug();
      sleep_for(60s);
    }
    write(0, blocks, 9);
    start_with({{3, 3}});
    start_with({{2, 2}, {3, 3}, {4, 4}});
    expect_to_keep(9);
    EXPECT_TRUE(some_unit_holds(2));
    wipe_all_disks();
  }
}

TEST_F(UnitsThatServeAgain, HalfOfAMirrorThatWasAwayServesOnceItIsAccepted) {
  start_with_disk_beside_mirror();
  start_with({{0, 0}});
  start_with({{0, 0}, {1, 1}});
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  ASSERT_TRUE(unit(1).accept_media().good());
  expect_to_keep(2);
}

TEST_F(UnitsThatServeAgain, ADegradedArrayThatWasAwayIsServedAndRebuilt) {
  start_with_disk_beside_mirror();
  server.drive(2).unplug();
  sleep_for(20s);
  write(0, blocks, 9, 1);
  start_with({{0, 0}});
  start_with({{0, 0}, {1, 1}, {3, 2}});
  expect_to_keep(9);
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, blocks));
}

}  // namespace
