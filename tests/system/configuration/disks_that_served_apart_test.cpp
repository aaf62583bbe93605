// Two groups of a unit's disks have each served it without the other, so nothing tells which has
// the newer data. One serves, and the other is left as it is: rule 7 of src/ris/load/history.h.
#include <set>

#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using DisksThatServedApart = DisksWithAPast;

TEST_F(DisksThatServedApart, IfBothHalvesOfAMirrorHaveRunAloneOneServesAndTheOtherIsKept) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  for (const unsigned disk : {0, 1}) {
    start_with({{disk, disk}});
    write(0, blocks, 10 + disk);
  }
  for (int starts = 0; starts < 2; starts++) {
    start_with({{0, 0}, {1, 1}});
    sleep_for(60s);
    for (const unsigned disk : {0, 1}) {
      EXPECT_EQ(server.drive(disk).dump({0}, blocks), pattern(0, blocks, 10 + disk));
    }
  }
  const unsigned loser = holds(0, blocks, 10) ? 1 : 0;
  start_with({{loser, loser}});
  EXPECT_TRUE(holds(0, blocks, 10 + loser));
  for (const bool is_kept : {true, false}) {
    server.drive(1 - loser).plug();
    sleep_for(60s);
    EXPECT_EQ(unit().state(), is_kept ? unit_state::degraded : unit_state::ok);
    EXPECT_EQ(server.drive(1 - loser).dump({0}, blocks),
              pattern(0, blocks, 10 + (is_kept ? 1 - loser : loser)));
    server.drive(1 - loser).unplug();
    sleep_for(20s);
  }
}

// Somebody took out the wrong disk, saw old data, and put it back.
TEST_F(DisksThatServedApart, TheNewestHalfOfAMirrorIsNotOverwrittenAfterALookAtTheStaleOne) {
  for (const bool comes_back_under_power : {false, true}) {
    SCOPED_TRACE(comes_back_under_power);
    run_stale_half_of_mirror();
    if (comes_back_under_power) {
      server.drive(1).move_to(server.bay(1), 0s);
    } else {
      start_with({{0, 0}, {1, 1}});
    }
    sleep_for(60s);
    server.drive(1).unplug();  // a bad contact
    sleep_for(300ms);
    server.drive(1).plug();
    sleep_for(60s);
    EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 2));
    start_with({{1, 1}});
    EXPECT_TRUE(holds(0, blocks, 2));
    wipe_all_disks();
  }
}

class DisksThatServedApartWithCachesOn : public DisksWithAPast {
 protected:
  DisksThatServedApartWithCachesOn()
      : DisksWithAPast(server_with_disks(8, 4096, {.keeps_cache_on = true})) {}
};

TEST_F(DisksThatServedApartWithCachesOn, ADiskThatIsLeftAsItIsSleepsWithNothingInItsCache) {
  run_stale_half_of_mirror();
  start_with({{0, 0}, {1, 1}});
  sleep_for(60s);
  ASSERT_TRUE(controller->await(announce(sleep)).good());
  server.ahci().front()->power_cycle();
  resume();
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 2)) << log_tail();
}

TEST_F(DisksThatServedApart, TheNewestHalfOfAMirrorIsKeptThoughItComesWhileTheStaleOneIsSaving) {
  const drive_rule waits[] = {{.opcodes = {ata_flush_cache}, .action = rule_action::hold},
                              {.opcodes = ata_writes, .action = rule_action::hold}};
  for (const drive_rule& wait : waits) {
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    start_with({{1, 1}});
    write(0, blocks, 2);
    save(5);
    start_with({{0, 0}});
    controller->cli("set drive_cfg_flags 1");
    server.drive(0).add_rule(wait);
    controller->cli("set rebuild_priority 3", 1s);
    server.drive(1).plug();
    ASSERT_TRUE(controller->wait_for_log("D001 (bay 2) may have data that no other")) << log_tail();
    ASSERT_EQ(server.drive(0).held(), 1u);
    server.drive(0).release();
    sleep_for(60s);
    EXPECT_TRUE(holds(0, blocks, 1));
    EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 2));
    EXPECT_GT(StoredCopy(server.drive(0)).update_count(),
              StoredCopy(server.drive(1)).update_count());
    wipe_all_disks();
  }
}

TEST_F(DisksThatServedApart, HalfOfAMirrorThatHasRunAloneIsKeptThoughBothWereAwaySince) {
  for (const unsigned saves : {0, 1, 2, 5}) {
    SCOPED_TRACE(saves);
    start_with({{0, 0}, {1, 1}, {3, 3}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    make(1, {.members = {3}}, 2);
    start_with({{1, 1}});
    write(0, blocks, 9);
    save(saves);
    start_with({{0, 0}, {3, 3}});
    write(0, blocks, 1);
    save(1);
    start_with({{3, 3}});
    start_with({{0, 0}, {1, 1}, {3, 3}});
    sleep_for(60s);
    EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 9));
    EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 1));
    wipe_all_disks();
  }
}

// The last save before a power cut has reached only the disk of the other unit.
TEST_F(DisksThatServedApart, BothHalvesOfAMirrorThatHaveRunAloneAreKeptThoughOneLacksASave) {
  for (const auto& [saves, has_raid_0] : {std::pair(1, false), {2, false}, {1, true}, {2, true}}) {
    SCOPED_TRACE(testing::PrintToString(std::pair(saves, has_raid_0)));
    start_with({{0, 0}, {2, 2}, {3, 3}});
    make(0, {.level = raid1, .members = {2, 3}}, 1);
    make(1, {.members = {0}}, 2);
    if (has_raid_0) make(2, {.members = {3}, .first_block = 4096}, 3);
    start_with({{0, 0}, {2, 2}});
    write(0, blocks, 12);
    sleep_for(5s);
    cut_save({2}, [this] { controller->cli("set rebuild_priority 16", 1s); });
    start_with({{3, 3}});
    write(0, blocks, 13);
    save(saves);
    start_with({{0, 0}, {2, 2}, {3, 3}});
    sleep_for(60s);
    for (const unsigned disk : {2, 3}) {
      EXPECT_EQ(server.drive(disk).dump({0}, blocks), pattern(0, blocks, 10 + disk));
    }
    wipe_all_disks();
  }
}

// The spare has heard of the other half's writes, but got its data from the stale one.
TEST_F(DisksThatServedApart, AStaleHalfThatStartsWithASpareDoesNotCostTheOtherItsData) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2, 3}}, 1);
  server.drive(1).unplug();
  sleep_for(60s);
  write(0, blocks, 9);
  start_with({{1, 1}, {3, 3}});
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  sleep_for(60s);
  EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 9));
}

TEST_F(DisksThatServedApart, TheHalfThatWasPutAsideDoesNotReplaceTheOtherOneThatHasSlippedOut) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{1, 1}});
  start_with({{0, 0}});
  save(30);
  start_with({{0, 0}, {1, 1}});
  write(0, blocks, 9);
  server.drive(0).unplug();
  sleep_for(2s);
  server.drive(0).plug();
  sleep_for(20s);
  start_with({{0, 0}, {1, 1}});
  EXPECT_EQ(unit(0).state(), unit_state::failed);
  ASSERT_TRUE(unit(0).accept_media().good());
  expect_to_keep(9);
}

TEST_F(DisksThatServedApart, ALookAtTheOtherHalfOfAMirrorCostsNeither) {
  start_with({{0, 0}, {1, 1}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {3}}, 2);
  start_with({{1, 1}});
  write(0, blocks, 9);
  save(5);
  start_with({{0, 0}, {3, 3}});
  write(0, blocks, 4);
  for (int look = 0; look < 2; look++) {
    start_with({{0, 0}, {1, 1}, {3, 3}});
    expect_to_keep(9);
    EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 4));
    start_with({{0, 0}, {3, 3}});
  }
}

TEST_F(DisksThatServedApart, TheHalfThatServesStaysTheNewerOneWhenTheOtherIsPluggedIn) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{1, 1}});
  save(30);
  start_with({{0, 0}});
  server.drive(1).move_to(server.bay(1), 0s);
  sleep_for(20s);
  write(0, blocks, 9);
  start_with({{0, 0}, {1, 1}});
  expect_to_keep(9);
}

// Two mirrors share it. It stands in for disk 0 when disk 1 is lost, too.
TEST_F(DisksThatServedApart, ASpareThatHasTheNewestDataAloneIsNeitherOverwrittenNorOverlooked) {
  enum class absence { of_a_moment, of_two_moments, at_one_start, at_a_start_with_a_stale_disk };
  for (const absence away : {absence::of_a_moment, absence::of_two_moments, absence::at_one_start,
                             absence::at_a_start_with_a_stale_disk}) {
    SCOPED_TRACE(static_cast<int>(away));
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.level = raid1, .members = {0, 1}, .spares = {4}}, 1);
    make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
    for (const unsigned lost : {0, 1}) {
      server.drive(lost).unplug();
      sleep_for(60s);
    }
    write(0, blocks, 9);
    if (away == absence::of_a_moment || away == absence::of_two_moments) {
      server.drive(4).unplug();
      sleep_for(20s);
      if (away == absence::of_two_moments) {
        server.drive(4).plug();
        sleep_for(20s);
        server.drive(4).unplug();
        sleep_for(20s);
      }
    } else if (away == absence::at_one_start) {
      start_with({{2, 2}, {3, 3}});
    } else {
      start_with({{0, 0}, {2, 2}, {3, 3}});
    }
    server.drive(4).move_to(server.bay(4), 0s);
    sleep_for(20s);
    server.drive(2).unplug();
    sleep_for(60s);
    start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
    sleep_for(60s);
    EXPECT_TRUE(some_unit_holds(2));
    if (away == absence::at_a_start_with_a_stale_disk) {
      EXPECT_EQ(server.drive(4).dump({0}, blocks), pattern(0, blocks, 9));
      start_with({{4, 4}});
    }
    EXPECT_TRUE(some_unit_holds(9));
    wipe_all_disks();
  }
}

// Disk 0 dropped out first, but it was all that the server had at its next start.
TEST_F(DisksThatServedApart, TheNewerHalfOfAMirrorIsKeptThoughARaid0NeedsItsDisk) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {0, 1}, .first_block = blocks}, 2);
  server.drive(0).unplug();
  sleep_for(5s);
  write(0, blocks, 9);
  start_with({{0, 0}});
  write(0, blocks, 5);
  start_with({{0, 0}, {1, 1}});
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 9)) << log_tail();
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).plug();
  sleep_for(60s);
  EXPECT_TRUE(holds(0, blocks, 5));
  EXPECT_TRUE(unit(1).accept_media().good()) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

// All disks have been replaced since, and the old ones have gone on in another server.
TEST_F(DisksThatServedApart, AnOldDiskThatReturnsBesideItsSuccessorsHidesThemAtMost) {
  for (const unsigned visitor : {0, 1}) {
    SCOPED_TRACE(visitor);
    const bytes nvram = server.local_nvram().read_back(0, nvram_size);
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    for (const unsigned disk : {0, 1}) {
      server.drive(disk).unplug();
      sleep_for(5s);
      server.drive(disk + 2).move_to(server.bay(disk), 0s);
      sleep_for(20s);
    }
    write(0, blocks, 9);
    controller.reset();
    const bytes own_nvram = server.local_nvram().read_back(0, nvram_size);
    server.local_nvram().overwrite(0, nvram);
    start_with({{0, 0}, {1, 1}});
    write(0, blocks, 5);
    save(40);
    controller.reset();
    server.local_nvram().overwrite(0, own_nvram);
    start_with({{2, 0}, {3, 1}, {visitor, 5}});
    sleep_for(60s);
    start_with({{2, 0}, {3, 1}});
    expect_to_keep(9);
    EXPECT_EQ(unit(0).state(), unit_state::ok);
    wipe_all_disks();
  }
}

TEST_F(DisksThatServedApart, TheFirstDiskOfAMirrorReplacesAFailedOneBesideAnotherArray) {
  start_with({{0, 0}, {1, 1}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {4}}, 2);
  for (const auto& [old, disk, bay] : {std::array{0u, 2u, 0u}, {1u, 3u, 1u}, {2u, 0u, 0u}}) {
    server.drive(old).unplug();
    sleep_for(5s);
    server.drive(disk).move_to(server.bay(bay), 0s);
    sleep_for(5s);
    wait_for(unit_state::ok);
  }
}

// Disk 0 drops out, and misses writes. The next start has no disk 1, but perhaps another unit's
// disk that knows of these writes. So disk 0 serves its old data, and then disk 1 is back.
TEST_F(DisksThatServedApart, BothHalvesOfAMirrorAreKeptHoweverOftenEachWasSavedAlone) {
  for (const auto& [saves_of_newest, saves_of_old] : {std::pair(0u, 0u), {1u, 1u}, {20u, 5u}}) {
    for (const bool has_neighbour : {false, true}) {
      for (const bool returns_under_power : {false, true}) {
        SCOPED_TRACE(testing::PrintToString(
            std::tuple(saves_of_newest, saves_of_old, has_neighbour, returns_under_power)));
        start_with({{0, 0}, {1, 1}, {3, 3}});
        make(0, {.level = raid1, .members = {0, 1}}, 1);
        make(1, {.members = {3}}, 2);
        server.drive(0).unplug();
        sleep_for(20s);
        write(0, blocks, 9);
        save(saves_of_newest);

        place({{0, 0}});
        if (has_neighbour) server.drive(3).plug(0s);
        start();
        sleep_for(20s);
        if (has_neighbour) {
          EXPECT_TRUE(unit().accept_media().good());
        }
        write(0, blocks, 5);
        save(saves_of_old);
        if (returns_under_power) {
          server.drive(1).move_to(server.bay(1), 0s);
        } else {
          start_with({{0, 0}, {1, 1}, {3, 3}});
        }
        sleep_for(60s);
        EXPECT_EQ(server.drive(0).dump({0}, blocks), pattern(0, blocks, 5));
        EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 9));
        wipe_all_disks();
      }
    }
  }
}

// Disk 1 is being rebuilt when the power goes. Disk 0 seems dead, so somebody accepts what disk 1
// has by then.
TEST_F(DisksThatServedApart, TheSourceOfARebuildIsKeptThoughItsHalfBuiltTargetWasAccepted) {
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

// Only disks 0 and 1 have the newest data. Disk 0 seems dead, so somebody accepts the old data of
// the others. Once disk 0 is found to be well, it is put back while those are out.
TEST_F(DisksThatServedApart, TheNewestDataOfAnAcceptedUnitIsBackWithTheDiskThatItWentOnWithout) {
  for (const auto& [level, members] :
       {std::pair(raid5, drive_set{0, 1, 2}), std::pair(raid1, drive_set{0, 1, 2, 3})}) {
    SCOPED_TRACE(members.size());
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0, {.level = level, .members = members}, 1);
    for (const unsigned disk : {3, 2}) {
      server.drive(disk).unplug();
      sleep_for(20s);
    }
    write(0, blocks, 9);
    start_with({{1, 1}, {2, 2}, {3, 3}});
    ASSERT_TRUE(unit().accept_media().good()) << log_tail();
    sleep_for(60s);
    start_with({{0, 0}, {1, 1}});
    if (unit().state() == unit_state::failed) unit().accept_media();
    EXPECT_TRUE(holds(0, blocks, 9));
    wipe_all_disks();
  }
}

// Disk 2 is out, and its spare has stood in for it. Then the spare and disk 1 change places, so
// what disk 2 knows of their bays is wrong.
TEST_F(DisksThatServedApart, AMemberIsRebuiltThoughItsSpareHasMovedToWhereAnotherMemberWas) {
  for (const bool returns_under_power : {false, true}) {
    SCOPED_TRACE(returns_under_power);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
    server.drive(2).unplug();
    sleep_for(60s);
    start_with({{0, 0}, {3, 1}, {1, 3}});
    write(0, blocks, 9);
    if (returns_under_power) {
      server.drive(2).move_to(server.bay(2), 0s);
    } else {
      start_with({{0, 0}, {3, 1}, {2, 2}, {1, 3}});
    }
    sleep_for(60s);
    EXPECT_EQ(unit().status().substitutes, 0u) << log_tail();
    wipe_all_disks();
  }
}

// A copy of disk 1 has taken its place in a RAID 0. Then it replaces a member of a mirror.
TEST_F(DisksThatServedApart, ADiskWhoseCopyServesARaid0IsFreeForOtherUnits) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  place({});
  copy_disk(1, 4);
  start_with({{0, 0}, {4, 1}, {2, 2}});
  server.drive(1).move_to(server.bay(3), 0s);
  sleep_for(60s);
  EXPECT_EQ(unit(1).state(), unit_state::ok) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 1));
}

// Two mirrors share disk 1. The other disks drop out, and a spare of the one mirror stands in. Then
// disk 1 is taken for dead, and somebody accepts the old data of the other mirror.
TEST_F(DisksThatServedApart, TheNewestHalfOfAMirrorIsKeptBesideASpareThatOnlyItsNeighbourHas) {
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
TEST_F(DisksThatServedApart, ReplacedDisksThatHaveGoneOnDoNotHideTheDataOfTheirSuccessors) {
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
TEST_F(DisksThatServedApart, TheLastDiskWithAMirrorsNewestDataIsKeptThoughItBringsARaid0) {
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
TEST_F(DisksThatServedApart, ADiskThatWasKeptStaysSoWhenItsMirrorAndItsRaid0AreBack) {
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
TEST_F(DisksThatServedApart, AReplacedDiskBringsARaid0BackOnceItIsInsertedAgain) {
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
  EXPECT_TRUE(logged("U01 has failed. It needs D001, which is left as it is."));
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).plug();
  sleep_for(60s);
  ASSERT_TRUE(unit(1).accept_media().good()) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 9));
}

// Both have served alone, and the latest configuration is on another unit's disk.
TEST_F(DisksThatServedApart, TheSameHalfOfAMirrorServesAtEveryStart) {
  for (const unsigned first : {0, 1}) {
    for (const unsigned saves : {0, 5}) {
      SCOPED_TRACE(testing::PrintToString(std::pair(first, saves)));
      start_with({{0, 0}, {1, 1}, {3, 3}});
      make(0, {.level = raid1, .members = {0, 1}}, 1);
      make(1, {.members = {3}}, 2);
      start_with({{first, first}});
      write(0, blocks, 10 + first);
      save(saves);
      start_with({{1 - first, 1 - first}});
      write(0, blocks, 11 - first);
      save(3);
      start_with({{3, 3}});
      save(30);
      std::set<std::pair<bool, bool>> served;
      for (int starts = 0; starts < 3; starts++) {
        start_with({{0, 0}, {1, 1}, {3, 3}});
        sleep_for(60s);
        served.emplace(some_unit_holds(10), some_unit_holds(11));
      }
      EXPECT_EQ(served.size(), 1u);
      for (const unsigned disk : {0, 1}) {
        EXPECT_EQ(server.drive(disk).dump({0}, blocks), pattern(0, blocks, 10 + disk));
      }
      wipe_all_disks();
    }
  }
}

// Each mirror's newest data ends on another disk, and one of them may be deleted beside its old
// data.
TEST_F(DisksThatServedApart, TwoMirrorsOnTheSameDisksMayGoApart) {
  for (const unsigned saves : {0, 20}) {
    for (const bool deletes : {false, true}) {
      SCOPED_TRACE(testing::PrintToString(std::pair(saves, deletes)));
      start_with({{0, 0}, {1, 1}, {3, 3}});
      make(0, {.level = raid1, .members = {0, 1}}, 1);
      make(1, {.level = raid1, .members = {0, 1}, .first_block = blocks}, 2);
      make(2, {.members = {3}}, 3);
      start_with({{1, 1}, {3, 3}});
      write(0, blocks, 9, 0);
      save(saves);
      start_with({{0, 0}});
      write(0, blocks, 8, 1);
      if (deletes) {
        ASSERT_TRUE(unit(0).remove().good());
      }
      save(3);
      start_with({{0, 0}, {1, 1}, {3, 3}});
      sleep_for(60s);
      for (const auto& [disk, fill] : {std::pair(1u, 9u), {0u, 8u}}) {
        start_with({{disk, disk}});
        EXPECT_TRUE(some_unit_holds(fill));
      }
      wipe_all_disks();
    }
  }
}

// Its mirror has lost both members since. Another one that shares the spare lacks a disk.
TEST_F(DisksThatServedApart, ASpareWithTheLastCopyIsKeptHoweverOftenItIsInserted) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {4}}, 1);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
  server.drive(0).unplug();
  sleep_for(60s);
  server.drive(4).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  for (const unsigned disk : {1, 2}) {
    server.drive(disk).unplug();
    sleep_for(20s);
  }
  for (int insertions = 0; insertions < 2; insertions++) {
    server.drive(4).plug();
    sleep_for(60s);
    EXPECT_EQ(server.drive(4).dump({0}, blocks), pattern(0, blocks, 1));
    server.drive(4).unplug();
    sleep_for(10s);
  }
}

// Disk 1 was replaced in a mirror that has lost all its disks since, and is tried in the place of
// another mirror's disk.
TEST_F(DisksThatServedApart, AFormerMemberOfAFailedUnitServesAnotherOnceItIsInsertedAgain) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(5).move_to(server.bay(1), 0s);
  sleep_for(60s);
  for (const unsigned disk : {0, 5, 2}) {
    server.drive(disk).unplug();
    sleep_for(10s);
  }
  for (const unit_state expected : {unit_state::degraded, unit_state::ok}) {
    server.drive(1).unplug();
    sleep_for(10s);
    server.drive(1).move_to(server.bay(2), 0s);
    sleep_for(60s);
    EXPECT_EQ(unit(1).state(), expected);
    const bool is_kept = expected == unit_state::degraded;
    EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, is_kept ? 1 : 2));
  }
}

// Disks 0 and 1 have no serial numbers.
class NamelessDisksThatServedApart : public DisksWithAPast {
 protected:
  NamelessDisksThatServedApart() : DisksWithAPast(server_with_nameless_disks()) {}

  static server_options server_with_nameless_disks() {
    server_options options = server_with_disks(8);
    for (const unsigned disk : {0, 1}) options.disks[disk].serial_number = " ";
    return options;
  }
};

TEST_F(NamelessDisksThatServedApart, ANamelessDiskThatWasReplacedMayReplaceItsSuccessor) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  for (const auto& [old, replacement] : {std::pair(0, 4), std::pair(1, 5), std::pair(4, 0)}) {
    server.drive(old).unplug();
    sleep_for(20s);
    server.drive(replacement).move_to(server.bay(old % 4), 0s);
    sleep_for(60s);
    EXPECT_EQ(unit().state(), unit_state::ok) << log_tail();
  }
}

}  // namespace
