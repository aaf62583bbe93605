// A disk that a failed unit waits for is spent on no other one, whatever bay it is in, and a disk
// that was only tried in its place has no part in the unit: src/ris/state/data_holders.h.
#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using AwaitedDisks = DisksWithAPast;

TEST_F(AwaitedDisks, AnArrayThatWasAwayFindsTheSpareThatStoodInAsItLeftIt) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  make(1, {.level = raid1, .members = {1, 4}, .spares = {3}, .first_block = blocks}, 2);
  server.drive(0).unplug();
  sleep_for(1min);
  start_with({{3, 3}, {4, 4}});
  sleep_for(1min);
  EXPECT_EQ(unit(1).state(), unit_state::degraded);
  start_with({{1, 1}, {3, 3}, {4, 4}});
  EXPECT_TRUE(unit(0).accept_media().good()) << "disk 2 may have gone on elsewhere";
  EXPECT_TRUE(holds(0, blocks, 1));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

// Both halves of a mirror drop out, one after the other. The newest data returns in another bay.
TEST_F(AwaitedDisks, ADiskInAFreeBayServesAfterTheNextStartAndIsAwaitedUntilThen) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  sleep_for(30s);
  write(0, blocks, 9);
  server.drive(1).unplug();
  sleep_for(10s);
  server.drive(1).move_to(server.bay(3));
  sleep_for(60s);
  server.drive(0).plug();
  sleep_for(60s);
  EXPECT_FALSE(logged("Its newest data is all there."));
  start_with({{0, 0}, {1, 3}});
  expect_to_keep(9);
}

// A RAID 5 lives on its spare. The shelf with its last disk and half of a mirror loses its power.
TEST_F(AwaitedDisks, ASpareWithTheNewestDataOfAFailedUnitServesNoOther) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {5}}, 1);
  make(1, {.level = raid1, .members = {3, 4}, .spares = {5}}, 2);
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).unplug();
    sleep_for(90s);
  }
  write(0, blocks, 9);
  for (const unsigned disk : {2, 3}) server.drive(disk).unplug();
  sleep_for(90s);
  EXPECT_TRUE(logged("U01 needs its spare D005 (bay 6), but that has the newest data of U00"))
      << log_tail();
  for (const unsigned disk : {2, 3}) server.drive(disk).plug();
  EXPECT_TRUE(controller->wait_for_log("Its newest data is all there.")) << log_tail();
  EXPECT_TRUE(unit().accept_media().good());
  EXPECT_TRUE(holds(0, blocks, 9));
}

// A disk of a RAID 0 drops out, and somebody tries a new one, or another unit's spare, in its bay.
TEST_F(AwaitedDisks, ADiskThatWasTriedInAFailedUnitsBayHasNoPartInItLater) {
  for (const unsigned tried : {4, 5}) {
    SCOPED_TRACE(tried);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.members = {0, 1}}, 1);
    make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
    for (const unsigned disk : {1u, tried}) server.drive(disk).unplug();
    sleep_for(20s);
    server.drive(tried).move_to(server.bay(1));
    sleep_for(60s);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {tried, tried}});
    if (unit().state() == unit_state::failed) unit().accept_media();
    EXPECT_TRUE(holds(0, blocks, 1, 0));
    EXPECT_TRUE(holds(0, blocks, 2, 1));
    wipe_all_disks();
  }
}

// Somebody puts a RAID 0's disk into a free bay, where it looks unused.
TEST_F(AwaitedDisks, ADiskThatAFailedUnitAwaitsIsFreeForNoOtherUntilThatIsDeleted) {
  const auto move_disk_away = [this] {
    server.drive(1).unplug();
    sleep_for(10s);
    server.drive(1).move_to(server.bay(4));
    sleep_for(60s);
  };
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.members = {0, 1}}, 1);
  unit_layout mirror = {.level = raid1, .members = {2, 3}};
  make(1, mirror, 2);
  mirror.blocks = blocks;
  mirror.spares = {4};
  move_disk_away();
  EXPECT_FALSE(unit(1).configure(configuration_buffer(mirror)).good());
  EXPECT_FALSE(unit(2).create({.members = {4}, .blocks = blocks}).good());
  server.drive(3).unplug();
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  if (unit().state() == unit_state::failed) unit().accept_media();
  EXPECT_TRUE(holds(0, blocks, 1));

  move_disk_away();
  EXPECT_TRUE(unit(0).remove().good());
  EXPECT_TRUE(unit(1).configure(configuration_buffer(mirror)).good()) << log_tail();
}

// Somebody puts each into the other one's bay under power, and restarts the server.
TEST_F(AwaitedDisks, AFailedUnitsDiskAndAnotherUnitsMayChangePlaces) {
  for (const bool are_put_right : {false, true}) {
    SCOPED_TRACE(are_put_right);
    start_with_disk_beside_mirror();
    for (const unsigned disk : {0, 2}) server.drive(disk).unplug();
    sleep_for(10s);
    for (const unsigned disk : {0, 2}) {
      server.drive(disk).move_to(server.bay(2 - disk));
      sleep_for(30s);
    }
    if (are_put_right) {
      start_with({{0, 0}, {1, 1}, {2, 2}});
    } else {
      start_with({{0, 2}, {1, 1}, {2, 0}});
    }
    if (unit().state() == unit_state::failed) unit().accept_media();
    expect_to_keep(1);
    EXPECT_TRUE(some_unit_holds(2));
    wipe_all_disks();
  }
}

TEST_F(AwaitedDisks, ALateDiskOfAUnitThatFailedUnderOtherFirmwareIsNoReplacement) {
  start_with_disk_beside_mirror();
  server.drive(0).unplug();
  sleep_for(5s);
  place({{1, 1}, {2, 2}});
  for (const unsigned disk : {1, 2}) {
    patch_copies(server.drive(disk), [](StoredCopy& copy) {
      std::fill(&copy.bytes[unknown_to_others], &copy.bytes[end_of_unknown], 0);
    });
  }
  start();
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(0).move_to(server.bay(1));
  sleep_for(60s);
  EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 1));
}

// The spare has replaced disk 0. When the unit has failed, somebody tries it in a failed disk's
// bay.
TEST_F(AwaitedDisks, ASpareThatIsTriedInAnotherBayKeepsTheNewestData) {
  for (const unsigned bay : {0, 2}) {
    SCOPED_TRACE(bay);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
    make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
    make(1, {.level = raid1, .members = {4, 5}, .spares = {3}}, 2);
    server.drive(0).unplug();
    sleep_for(60s);
    write(0, blocks, 8);
    for (const unsigned disk : {1, 2}) server.drive(disk).unplug();
    sleep_for(10s);
    server.drive(3).move_to(server.bay(bay));
    sleep_for(60s);
    save(1);
    start_with({{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
    if (unit().state() == unit_state::failed) {
      EXPECT_TRUE(logged("Its newest data is all there.")) << log_tail();
      unit().accept_media();
    }
    expect_to_keep(8);
    wipe_all_disks();
  }
}

// Two disks are pulled under power, and each comes back into the other one's bay.
TEST_F(AwaitedDisks, DisksThatWereMixedUpUnderPowerServeInAnyBayAfterTheNextStart) {
  for (const unit_layout& layout :
       {unit_layout{.members = {0, 1}, .strip = 16}, unit_layout{.level = raid1, .members = {0, 1}},
        unit_layout{.level = raid5, .members = {0, 1, 2}, .strip = 16}}) {
    for (const bool are_put_right : {false, true}) {
      SCOPED_TRACE(name_of(layout.level) + (are_put_right ? " put right" : ""));
      start_with({{0, 0}, {1, 1}, {2, 2}});
      make(0, layout, 1);
      for (const unsigned disk : {0, 1}) server.drive(disk).unplug();
      sleep_for(5s);
      for (const unsigned disk : {0, 1}) server.drive(disk).move_to(server.bay(1 - disk));
      sleep_for(20s);
      EXPECT_FALSE(unit().accept_media().good()) << "no disk has the data of its bay";
      start_with(are_put_right
                     ? std::vector<std::pair<unsigned, unsigned>>{{0, 0}, {1, 1}, {2, 2}}
                     : std::vector<std::pair<unsigned, unsigned>>{{0, 1}, {1, 0}, {2, 2}});
      if (unit().state() == unit_state::failed) unit().accept_media();
      expect_to_keep(1);
      wipe_all_disks();
    }
  }
}

// Half of the disks drop out before the unit fails, and may have missed writes for all it knows.
TEST_F(AwaitedDisks, NoDiskIsAcceptedInThePlaceOfAnotherThatFailedFirst) {
  for (const drive_set& pulled : {drive_set{0, 1, 2, 3}, {2, 3, 0}}) {
    for (const bool are_put_right : {false, true}) {
      SCOPED_TRACE(testing::PrintToString(pulled) + (are_put_right ? " put right" : ""));
      start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
      make(0, {.level = raid1, .members = {0, 1, 2, 3}, .strip = 16}, 1);
      for (const unsigned disk : pulled) {
        server.drive(disk).unplug();
        sleep_for(5s);
      }
      std::vector<std::pair<unsigned, unsigned>> places = {{2, 3}, {3, 2}};
      if (pulled.size() == 4) places.insert(places.end(), {{0, 1}, {1, 0}});
      for (const auto& [disk, bay] : places) server.drive(disk).move_to(server.bay(bay));
      sleep_for(20s);
      EXPECT_FALSE(unit().accept_media().good()) << "no disk has the data of its bay";
      if (pulled.size() == 3) places.push_back({1, 1});
      if (are_put_right) {
        for (auto& [disk, bay] : places) bay = disk;
      }
      start_with(places);
      if (unit().state() == unit_state::failed) unit().accept_media();
      expect_to_keep(1);
      wipe_all_disks();
    }
  }
}

// The only disk that has heard of the failure was away before, so the others' copies don't know it.
TEST_F(AwaitedDisks, MixedUpDisksKeepTheirPlacesThoughOnlyAnotherUnitsDiskKnowsThem) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .strip = 16}, 1);
  make(1, {.members = {3}}, 2);
  server.drive(3).unplug();
  sleep_for(10s);
  for (const unsigned disk : {1, 2}) server.drive(disk).unplug();
  sleep_for(5s);
  for (const unsigned disk : {1, 2}) server.drive(disk).move_to(server.bay(3 - disk));
  server.drive(3).plug();
  sleep_for(30s);
  start_with({{1, 2}, {2, 1}, {3, 3}});
  ASSERT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(1);
}

TEST_F(AwaitedDisks, ADiskThatAFailedUnitNeedsIsNoReplacementUntilThatIsDeleted) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  const auto put_into_failed_bay = [this] {
    server.drive(3).unplug();
    sleep_for(5s);
    server.drive(1).move_to(server.bay(3));
    sleep_for(60s);
  };
  put_into_failed_bay();
  EXPECT_TRUE(logged("D003 (bay 4) belongs in another bay"));
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  EXPECT_TRUE(holds(0, blocks, 1));
  wait_for(unit_state::ok, 1);

  put_into_failed_bay();
  put_into_failed_bay();
  EXPECT_EQ(unit(1).state(), unit_state::degraded);
  ASSERT_TRUE(unit(0).remove().good());
  put_into_failed_bay();
  EXPECT_EQ(unit(1).state(), unit_state::ok);
  server.drive(2).unplug();
  sleep_for(5s);
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

TEST_F(AwaitedDisks, ADiskOfAFailedUnitIsNotSpentOnAnotherOne) {
  for (const bool as_spare : {false, true}) {
    SCOPED_TRACE(as_spare ? "in the bay of a spare" : "in the bay of a failed member");
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.members = {0, 1}}, 1);
    make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
    server.drive(1).unplug();
    sleep_for(20s);
    server.drive(5).move_to(server.bay(1), 0s);
    sleep_for(20s);
    const unsigned missing = as_spare ? 4 : 3, other = as_spare ? 3 : 4;
    start_with({{0, 0}, {5, 1}, {2, 2}, {other, other}, {1, missing}});
    sleep_for(60s);
    server.drive(2).unplug();
    sleep_for(60s);
    start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
    EXPECT_TRUE(holds(0, blocks, 1, 0));
    EXPECT_TRUE(holds(0, blocks, 2, 1));
    wipe_all_disks();
  }
}

}  // namespace
