// Which disks a start may overwrite, and which it leaves as they are, since they may have data that
// no other disk has: rules 2 and 7 of src/ris/load/history.h, and the records of
// src/ris/state/data_holders.h.
#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

// Disk 1 is being rebuilt when the power goes. Disk 0 seems dead, so somebody accepts what disk 1
// has by then.
TEST_F(DisksWithAPast, TheSourceOfARebuildIsKeptThoughItsHalfBuiltTargetWasAccepted) {
  for (const bool returns_under_power : {false, true}) {
    SCOPED_TRACE(returns_under_power);
    start_with({{0, 0}, {1, 1}, {3, 3}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    make(1, {.members = {3}}, 2);
    server.drive(1).unplug();
    sleep_for(20s);
    write(0, blocks, 9);
    server.drive(1).add_rule({.opcodes = ata_writes, .count = blocks, .action = rule_action::hold});
    server.drive(1).plug();
    sleep_for(20s);
    ASSERT_EQ(unit().state(), unit_state::rebuilding);
    controller->cut_power();
    server.drive(1).clear_rules();

    start_with({{1, 1}, {3, 3}});
    sleep_for(20s);
    ASSERT_TRUE(unit().accept_media().good()) << log_tail();
    write(0, blocks / 2, 5);
    if (returns_under_power) {
      server.drive(0).move_to(server.bay(0), 0s);
    } else {
      start_with({{0, 0}, {1, 1}, {3, 3}});
    }
    sleep_for(60s);
    EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 9));
    wipe_all_disks();
  }
}

// Two mirrors share disk 1. The other disks drop out, and a spare of the one mirror stands in. Then
// disk 1 is taken for dead, and somebody accepts the old data of the other mirror.
TEST_F(DisksWithAPast, TheNewestHalfOfAMirrorIsKeptBesideASpareThatOnlyItsNeighbourHas) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {1, 2}}, 1);
  make(1, {.level = raid1, .members = {0, 1}, .spares = {3}, .first_block = blocks}, 2);
  for (const unsigned disk : {0, 2}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  write(0, blocks, 9);
  start_with({{0, 0}, {2, 2}, {3, 3}});
  ASSERT_TRUE(unit().accept_media().good());
  write(0, blocks, 5);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 9));
}

// Two mirrors share two disks, which are replaced one after the other. The old ones run alone for a
// while, and one mirror is deleted there. Then a start sees all four disks.
TEST_F(DisksWithAPast, ReplacedDisksThatHaveGoneOnDoNotHideTheDataOfTheirSuccessors) {
  for (const unsigned saves : {0, 5, 30}) {
    SCOPED_TRACE(saves);
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
    make(1, {.level = raid1, .members = {0, 1}, .spares = {2}, .first_block = blocks}, 2);
    for (const unsigned old : {0, 1}) {
      server.drive(old).unplug();
      sleep_for(5s);
      server.drive(4 + old).move_to(server.bay(old), 0s);
      sleep_for(5min);
    }
    write(0, blocks, 9, 0);
    write(0, blocks, 8, 1);

    start_with({{0, 0}, {1, 1}, {2, 2}});
    sleep_for(5min);
    if (unit(0).state() == unit_state::failed) unit(0).accept_media();
    save(saves);
    ASSERT_TRUE(unit(1).remove().good());
    start_with({{0, 5}, {1, 6}, {2, 2}, {4, 0}, {5, 1}});
    sleep_for(60s);
    start_with({{4, 0}, {5, 1}});
    for (const uint8_t number : {0, 1}) {
      if (unit(number).state() == unit_state::failed) unit(number).accept_media();
    }
    EXPECT_TRUE(some_unit_holds(9));
    EXPECT_TRUE(some_unit_holds(8));
    wipe_all_disks();
  }
}

// Both disks of a mirror are replaced, and the first new one dies. The other has a RAID 0 as well,
// and meets an old disk that has run alone for long.
TEST_F(DisksWithAPast, TheLastDiskWithAMirrorsNewestDataIsKeptThoughItBringsARaid0) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  for (const unsigned old : {0, 1}) {
    server.drive(old).unplug();
    sleep_for(5s);
    server.drive(4 + old).move_to(server.bay(old), 0s);
    sleep_for(60s);
  }
  make(1, {.members = {1}, .first_block = blocks}, 2);
  server.drive(4).unplug();
  sleep_for(20s);
  write(0, blocks, 9);

  start_with({{0, 0}});
  write(0, blocks, 5);
  save(30);
  start_with({{0, 0}, {5, 1}});
  sleep_for(60s);
  EXPECT_EQ(server.drive(5).dump({0}, blocks), pattern(0, blocks, 9));
  start_with({{5, 1}});
  EXPECT_TRUE(holds(0, blocks, 9, 0));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

// Disk 1 has the newest data, and a RAID 0. The mirror goes on with disk 0, and fails when a new
// disk takes that one's place. The next start has all of them.
TEST_F(DisksWithAPast, ADiskThatWasKeptStaysSoWhenItsMirrorAndItsRaid0AreBack) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {1}, .first_block = blocks}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  start_with({{0, 0}});
  write(0, blocks, 5);
  save(10);
  start_with({{0, 0}, {1, 1}});
  sleep_for(60s);
  server.drive(0).unplug();
  sleep_for(20s);
  server.drive(2).move_to(server.bay(0), 0s);
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  sleep_for(60s);
  start_with({{1, 1}});
  EXPECT_TRUE(some_unit_holds(9));
  EXPECT_TRUE(some_unit_holds(2));
}

// The mirror has gone on from its data, and has got another new disk since. But by their copies,
// disk 1 may as well have the newest data.
TEST_F(DisksWithAPast, AReplacedDiskBringsARaid0BackOnceItIsInsertedAgain) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {1}, .first_block = blocks}, 2);
  for (const unsigned old : {1, 0}) {
    server.drive(old).unplug();
    sleep_for(5s);
    server.drive(6 + old).move_to(server.bay(old));
    sleep_for(60s);
  }
  write(0, blocks, 9);
  start_with({{6, 0}, {1, 1}});
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 1));
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).plug();
  sleep_for(60s);
  ASSERT_TRUE(unit(1).accept_media().good()) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 9));
}

// A RAID 5 lacks disk 2, and somebody lays another unit out anew with that one among its members.
TEST_F(DisksWithAPast, ANewLayoutWithAnAbsentDiskMovesNoOtherIntoItsPlace) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.members = {3, 4}, .first_block = blocks}, 2);
  server.drive(2).unplug();
  sleep_for(30s);
  unit_layout anew = *unit(1).layout();
  anew.members = {2, 3, 4};
  anew.accepts_absent_drives = true;
  ASSERT_TRUE(unit(1).create(anew).good());
  restart();
  EXPECT_EQ(members_of(0), (drive_set{0, 1, 2}));
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

}  // namespace
