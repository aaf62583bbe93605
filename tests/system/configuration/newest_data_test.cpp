// Which disks have a failed unit's newest data, so that it is accepted with that, and the log tells
// what is missing: src/ris/state/data_holders.h.
#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using NewestData = DisksWithAPast;

// A shelf loses its power for a moment, and one of its disks had missed writes by then. The other
// units' disks know it, too.
TEST_F(NewestData, AnAcceptedUnitHasItsNewestDataThoughAllItsDisksAreIn) {
  for (const raid_level level : {raid1, raid5}) {
    const drive_set members = level == raid1 ? drive_set{0, 1} : drive_set{0, 1, 2};
    for (const unsigned stale : {0, 1}) {
      for (const bool restarts : {false, true}) {
        SCOPED_TRACE(name_of(level) + " disk " + std::to_string(stale) +
                     (restarts ? " later" : ""));
        start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
        make(0, {.level = level, .members = members}, 1);
        make(1, {.members = {3}}, 3);
        server.drive(stale).unplug();
        sleep_for(5s);
        write(0, blocks, 9);
        for (const unsigned disk : members) server.drive(disk).unplug();
        sleep_for(5s);
        for (const unsigned disk : members) server.drive(disk).plug();
        sleep_for(20s);
        if (restarts) restart();
        ASSERT_TRUE(unit().accept_media().good()) << log_tail();
        EXPECT_TRUE(holds(0, blocks, 9));
        wait_for(unit_state::ok);
        server.drive(1 - stale).unplug();
        sleep_for(5s);
        EXPECT_TRUE(holds(0, blocks, 9)) << "the other disk wasn't rebuilt";
        wipe_all_disks();
      }
    }
  }
}

TEST_F(NewestData, TheLogNamesTheDiskThatAFailedUnitNeedsUntilItsNewestDataIsThere) {
  const std::string needs_disk_1 = "U00 has failed. It needs the disk back that was D001";
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.members = {3}}, 2);
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).unplug();
    sleep_for(5s);
  }
  EXPECT_TRUE(logged(needs_disk_1 + " (bay 2)")) << log_tail();
  start_with({{0, 0}, {2, 2}, {3, 3}});
  EXPECT_TRUE(logged(needs_disk_1)) << log_tail();
  server.drive(1).plug();
  EXPECT_TRUE(controller->wait_for_log("Its newest data is all there.")) << log_tail();
}

// The spare has the part of disk 0, which failed first and has the oldest data.
TEST_F(NewestData, TheLogAsksForTheSpareThoughAnotherDiskWasTriedInItsPlace) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  for (const unsigned disk : {0, 1, 3}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  server.drive(5).move_to(server.bay(3));
  sleep_for(60s);
  start_with({{2, 2}, {5, 3}});
  EXPECT_TRUE(logged("It needs the disk back that was D003")) << log_tail();
  EXPECT_FALSE(logged("It needs the disk back that was D000"));
}

// The newest data of a mirror is lost, and its owner prefers the older one to none.
TEST_F(NewestData, AUnitMayBeAcceptedWithOldDataAndTheLogTellsTheLoss) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).unplug();
    sleep_for(5s);
    if (disk == 0) write(0, blocks, 9);
  }
  server.drive(0).plug();
  sleep_for(20s);
  EXPECT_TRUE(unit().accept_media().good());
  expect_to_keep(1);
  EXPECT_TRUE(logged("U00 was accepted without the newest data of D001")) << log_tail();
}

// A RAID 5 that lives on its spare is deleted while two of its disks are away. Then the spare
// stands in for half of a mirror, until that is replaced.
TEST_F(NewestData, ASpareThatHasServedOthersSinceHasNoDataOfAnEarlierUnit) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {5}}, 1);
  make(1, {.level = raid1, .members = {3, 4}, .spares = {5}}, 2);
  server.drive(0).unplug();
  sleep_for(60s);
  start_with({{3, 3}, {4, 4}, {5, 5}});
  ASSERT_TRUE(unit(0).remove().good()) << log_tail();
  server.drive(3).unplug();
  sleep_for(60s);
  EXPECT_NE(unit(1).status().substitutes, 0u) << log_tail();
  server.drive(6).move_to(server.bay(3));
  sleep_for(2min);
  start_with({{1, 1}, {2, 2}, {5, 5}});
  expect_to_keep(1);
}

// The disk with the newest data of a failed mirror comes back, but can't read its configuration at
// first.
TEST_F(NewestData, ADiskWhoseConfigurationCannotBeReadIsNotTakenForABlankOne) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  sleep_for(5s);
  write(0, blocks, 9);
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).add_rule({.opcodes = ata_reads,
                            .first = block_of(server.drive(1)),
                            .count = 2 * copy_sectors,
                            .times = always});
  server.drive(1).plug();
  sleep_for(60s);
  server.drive(1).clear_rules();
  EXPECT_TRUE(logged("Its newest data is all there.")) << log_tail();
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(unit().accept_media().good());
  expect_to_keep(9);
}

// The spare that stood in for disk 1 is dead, and so is disk 0. That one has been replaced.
TEST_F(NewestData, AFormerMemberIsAcceptedRatherThanANewDisk) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  for (const unsigned disk : {1, 0, 2}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  server.drive(1).plug();
  sleep_for(60s);
  server.drive(3).move_to(server.bay(0));
  sleep_for(60s);
  EXPECT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(1);
}

// The spare was to become a member in place of disk 1. Disk 0 died in its rebuild.
TEST_F(NewestData, AMemberIsAcceptedRatherThanItsSuccessorThatWasNeverRebuilt) {
  for (const raid_level level : {raid1, raid5}) {
    SCOPED_TRACE(name_of(level));
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0,
         {.level = level,
          .members = level == raid1 ? drive_set{0, 1} : drive_set{0, 1, 2},
          .spares = {3},
          .exchanges_spares = true},
         1);
    controller->cli("set more_cfg_flags 4");  // rebuilds wait for the host's word
    for (const unsigned disk : {1, 0}) {
      server.drive(disk).unplug();
      sleep_for(20s);
    }
    start_with({{1, 1}, {2, 2}, {3, 3}});
    restart();
    EXPECT_EQ(unit().state(), unit_state::failed) << "nobody has accepted it";
    controller->cli("set more_cfg_flags 0");
    EXPECT_TRUE(unit().accept_media().good()) << log_tail();
    expect_to_keep(1);
    wipe_all_disks();
  }
}

// Then it already stands in for its successor when the second unit is accepted.
TEST_F(NewestData, AReplacedMemberIsAcceptedForEachOfItsUnits) {
  start_with({{0, 0}, {1, 1}, {3, 3}});
  for (const uint8_t number : {0, 1}) {
    make(number,
         {.level = raid1,
          .members = {0, 1},
          .spares = {3},
          .first_block = 2 * blocks * number,
          .exchanges_spares = true},
         1);
  }
  controller->cli("set more_cfg_flags 4");  // rebuilds wait for the host's word
  for (const unsigned disk : {1, 0}) {
    server.drive(disk).unplug();
    sleep_for(20s);
  }
  start_with({{1, 1}, {3, 3}});
  controller->cli("set more_cfg_flags 0");
  for (const uint8_t number : {0, 1}) {
    EXPECT_TRUE(unit(number).accept_media().good()) << log_tail();
  }
  sleep_for(60s);
  for (const uint8_t number : {0, 1}) EXPECT_TRUE(holds(0, blocks, 1, number));
}

// Disk 3 was replaced, and missed what was written since. Its own pair can do without it, but isn't
// there when somebody first tries to accept the unit.
TEST_F(NewestData, AReplacedMemberIsNotAcceptedBesideNewerData) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1, 2, 3}, .spares = {4}, .exchanges_spares = true}, 1);
  controller->cli("set more_cfg_flags 4");  // rebuilds wait for the host's word
  server.drive(3).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  for (const unsigned disk : {2, 0}) {
    server.drive(disk).unplug();
    sleep_for(20s);
  }
  start_with({{3, 3}, {4, 4}});
  ASSERT_TRUE(controller->run(management_command(BMIC_BYPASS_UNIT_STATE, 0)).good());
  EXPECT_EQ(unit().state(), unit_state::failed) << "the other pair is missing, too";
  start_with({{1, 1}, {2, 2}, {3, 3}, {4, 4}});
  controller->cli("set more_cfg_flags 0");
  EXPECT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(9);
}

// Disk 3 was to take its place, and has only what was written since. But disk 1 has become a spare,
// and stood in for another unit's member.
TEST_F(NewestData, AReplacedMemberThatHasServedOthersSinceIsNotAccepted) {
  start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {3}, .exchanges_spares = true}, 1);
  make(1, {.level = raid1, .members = {4, 5}, .spares = {3}}, 2);
  controller->cli("set more_cfg_flags 4");  // rebuilds wait for the host's word
  server.drive(1).unplug();
  sleep_for(20s);
  server.drive(1).plug();
  sleep_for(20s);
  write(0, blocks, 9);
  server.drive(4).unplug();
  sleep_for(20s);
  ASSERT_EQ(unit(1).status().substitutes, 1u << 1) << log_tail();
  write(0, blocks, 3, 1);
  server.drive(0).unplug();
  sleep_for(20s);
  ASSERT_TRUE(unit(1).remove().good());
  start_with({{1, 1}, {3, 3}, {5, 5}});
  EXPECT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(9);
}

// The RAID 5 has lost another disk as well, so it can't serve without what the spare had.
TEST_F(NewestData, AUnitDoesNotServeFromASpareThatHasServedOthersSince) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {5}}, 1);
  make(1, {.level = raid1, .members = {3, 4}, .spares = {5}}, 2);
  for (const unsigned disk : {0, 1}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  start_with({{3, 3}, {4, 4}, {5, 5}});
  ASSERT_TRUE(unit(0).remove().good()) << log_tail();
  server.drive(3).unplug();
  sleep_for(60s);
  server.drive(6).move_to(server.bay(3));
  sleep_for(2min);
  start_with({{2, 2}, {5, 5}});
  EXPECT_EQ(unit().state(), unit_state::failed) << log_tail();
}

// Their own server is switched off meanwhile. Before that its unit had lost some disks: none, so
// that it lends a member; or two, with the spare at work; or all.
TEST_F(NewestData, DisksThatHaveHelpedOutInAnotherServerHaveNoDataOfTheirUnit) {
  for (const unsigned lost : {0, 2, 3}) {
    SCOPED_TRACE(lost);
    start_with({{3, 3}, {4, 4}});
    make(0, {.level = raid1, .members = {3, 4}}, 2);
    start_with({{0, 0}, {1, 1}, {2, 2}, {5, 5}, {7, 7}});
    make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {5}}, 1);
    make(1, {.members = {7}}, 3);
    save(30);
    for (unsigned disk = 0; disk < lost; disk++) {
      server.drive(disk).unplug();
      sleep_for(60s);
    }
    help_out_in_another_server(lost ? 5 : 1);
    if (lost) {
      start_with({{2, 2}, {5, 5}, {7, 7}});
      EXPECT_EQ(unit().state(), unit_state::failed) << log_tail();
      EXPECT_FALSE(logged("Its newest data is all there."));
    } else {
      start_with({{0, 0}, {1, 1}, {2, 2}, {7, 7}});
      expect_to_keep(1);
    }
    wipe_all_disks();
  }
}

TEST_F(NewestData, AMemberThatWasWipedWhileThePowerWasOffHasNoNewestData) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0, 1}}, 1);
  controller.reset();
  server.drive(1).overwrite(block{0}, bytes(server.drive(1).blocks() * 512));
  start();
  EXPECT_EQ(unit().state(), unit_state::failed);
  EXPECT_TRUE(logged("It needs the disk back that was D001")) << log_tail();

  // Once the unit is accepted, it has.
  EXPECT_TRUE(unit().accept_media().good());
  controller->new_log();
  pull(1, unit_state::failed);
  EXPECT_THAT(controller->new_log(), testing::HasSubstr("It needs the disk back that was D001"));
}

// Disk 0 has missed writes, and the one that knows them is lost. Somebody tries another in its bay.
TEST_F(NewestData, TheLogAsksForTheNewestDataAlsoAfterADiskWasTried) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  server.drive(0).unplug();
  wait_for(unit_state::degraded);
  write(0, blocks, 9);
  start_with({{0, 0}, {2, 2}});
  server.drive(3).move_to(server.bay(1));
  sleep_for(60s);
  start_with({{0, 0}, {2, 2}});
  const std::string log = controller->log();
  EXPECT_THAT(log, testing::HasSubstr("It needs the disk back that was D001"));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("Its newest data is all there.")));
}

// The shelf with the others gets its power later.
TEST_F(NewestData, AnOldDiskThatStartsAloneLosesToTheOthersOnceTheyCome) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  server.drive(1).unplug();
  sleep_for(10s);
  write(0, blocks, 9);
  start_with({{1, 1}});
  for (const unsigned disk : {0, 2}) server.drive(disk).plug();
  sleep_for(60s);
  ASSERT_TRUE(unit().accept_media().good());
  expect_to_keep(9);
}

// Under other firmware, a RAID 0's only disk and a mirror's have changed places under power.
TEST_F(NewestData, DisksThatChangedPlacesUnderOtherFirmwareAreNotOverwritten) {
  for (const bool are_put_right : {false, true}) {
    SCOPED_TRACE(are_put_right);
    start_with_disk_beside_mirror();
    for (const unsigned disk : {0, 1}) server.drive(disk).unplug();
    sleep_for(10s);
    place({});
    patch_copies(server.drive(2), [](StoredCopy& copy) {
      std::fill(&copy.bytes[unknown_to_others], &copy.bytes[end_of_unknown], 0);
      copy.set(drive_state_at(0, 0), 1, 0);
      std::swap_ranges(&copy.bytes[serial_number_at(0)],
                       &copy.bytes[serial_number_at(0) + serial_number_length],
                       &copy.bytes[serial_number_at(1)]);
    });
    StoredCopy exchanged(server.drive(2));
    exchanged.set(drive_index_at, 2, 0);
    for (const copy_at at : {copy_at::first, copy_at::second}) exchanged.store(server.drive(1), at);
    if (are_put_right) {
      start_with({{0, 0}, {1, 1}, {2, 2}});
    } else {
      start_with({{0, 1}, {1, 0}, {2, 2}});
    }
    expect_to_keep(1);
    EXPECT_TRUE(some_unit_holds(2));
    wipe_all_disks();
  }
}

// The old disk lies in another bay, and its unit has failed again.
TEST_F(NewestData, ADiskWhoseSuccessorWasAcceptedUnderOtherFirmwareStaysOut) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0}}, 1);
  make(1, {.members = {1}}, 2);
  server.drive(0).unplug();
  sleep_for(5s);
  server.drive(0).plug();
  sleep_for(20s);
  save(1);
  server.drive(0).unplug();
  sleep_for(5s);
  server.drive(5).move_to(server.bay(0));
  sleep_for(20s);
  ASSERT_TRUE(unit().accept_media().good()) << log_tail();
  write(0, blocks, 9);
  server.drive(5).unplug();
  sleep_for(5s);
  place({{0, 3}, {1, 1}, {5, 0}});
  patch_copies(server.drive(1), [](StoredCopy& copy) {
    std::fill(&copy.bytes[unknown_to_others], &copy.bytes[end_of_unknown], 0);
  });
  StoredCopy of_successor(server.drive(1));
  of_successor.set(drive_index_at, 2, 0);
  for (const copy_at at : {copy_at::first, copy_at::second}) {
    of_successor.store(server.drive(5), at);
  }
  start();
  EXPECT_FALSE(some_unit_holds(1)) << "old data";
  EXPECT_EQ(server.drive(5).dump({0}, blocks), pattern(0, blocks, 9));
}

// The half of a mirror that had dropped out first is all that is there.
TEST_F(NewestData, AnOldHalfOfAMirrorThatFailedUnderOtherFirmwareIsNotTakenForTheNewest) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {2}}, 2);
  server.drive(0).unplug();
  sleep_for(5s);
  write(0, blocks, 9);
  server.drive(1).unplug();
  sleep_for(5s);
  place({{0, 0}, {2, 2}});
  patch_copies(server.drive(2), [](StoredCopy& copy) {
    std::fill(&copy.bytes[unknown_to_others], &copy.bytes[end_of_unknown], 0);
  });
  start();
  EXPECT_TRUE(logged("Leave out all disks that were missing")) << log_tail();
}

// By our records, disk 0 is missing. Other firmware has rebuilt it since, and gone on without
// disk 1 before the unit failed.
TEST_F(NewestData, ADiskThatOtherFirmwareHasRebuiltServesWithTheNewestData) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {2}}, 2);
  server.drive(0).unplug();
  sleep_for(5s);
  save(1);
  controller.reset();
  const bytes before = StoredCopy(server.drive(2)).bytes;
  start();
  server.drive(0).plug();
  sleep_for(60s);
  wait_for(unit_state::ok);
  server.drive(1).unplug();
  sleep_for(5s);
  write(0, blocks, 9);
  server.drive(0).unplug();
  sleep_for(5s);
  controller.reset();
  for (const unsigned disk : {0, 1, 2}) {
    patch_copies(server.drive(disk), [&](StoredCopy& copy) {
      std::copy(&before[unknown_to_others], &before[end_of_unknown],
                &copy.bytes[unknown_to_others]);
    });
  }
  start_with({{0, 0}, {2, 2}});
  expect_to_keep(9);
}

// The shelf loses its power soon after the next start.
TEST_F(NewestData, AUnitThatLostADiskUnderOtherFirmwareIsAcceptedWithItsNewestData) {
  for (const unsigned stale : {0, 1}) {
    SCOPED_TRACE(stale);
    const unsigned current = 1 - stale;
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    save(1);
    controller.reset();
    const bytes before = StoredCopy(server.drive(current)).bytes;
    start();
    server.drive(stale).unplug();
    sleep_for(20s);
    write(0, blocks, 9);
    controller.reset();
    patch_copies(server.drive(current), [&](StoredCopy& copy) {
      std::copy(&before[unknown_to_others], &before[end_of_unknown],
                &copy.bytes[unknown_to_others]);
    });
    start();
    server.drive(current).unplug();
    sleep_for(5s);
    for (const unsigned disk : {0, 1}) server.drive(disk).plug();
    sleep_for(20s);
    ASSERT_TRUE(unit().accept_media().good()) << log_tail();
    expect_to_keep(9);
    wipe_all_disks();
  }
}

// The spare has replaced disk 0, and disk 1 is dead. Then disk 2 is pulled by mistake, or the shelf
// loses its power for a moment.
TEST_F(NewestData, ASpareServesAgainWithTheNewestDataOfAFailedUnit) {
  for (const bool has_neighbour : {false, true}) {
    for (const drive_set& away : {drive_set{2}, {2, 3}, {3, 2}, {3}}) {
      for (const bool restarts : {false, true}) {
        SCOPED_TRACE(testing::PrintToString(away) + (has_neighbour ? " beside another array" : "") +
                     (restarts ? " with a restart" : ""));
        start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
        make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
        if (has_neighbour) make(1, {.members = {4}}, 2);
        for (const unsigned lost : {0, 1}) {
          server.drive(lost).unplug();
          sleep_for(60s);
          write(0, blocks, 7 + lost);
        }
        for (const unsigned disk : away) server.drive(disk).unplug();
        sleep_for(10s);
        if (restarts) {
          start_with({{2, 2}, {3, 3}, {4, 4}});
        } else {
          for (const unsigned disk : away) server.drive(disk).plug();
          sleep_for(20s);
        }
        if (unit().state() == unit_state::failed && !unit().accept_media().good()) {
          restart();
          unit().accept_media();
        }
        expect_to_keep(8);
        wipe_all_disks();
      }
    }
  }
}

// They have a disk and a spare in common. While one of them has failed, that disk is replaced, so
// that the others go on without the spare.
TEST_F(NewestData, ASpareThatServesAFailedUnitAgainHasOldDataOfOthers) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {3}}, 1);
  make(1, {.level = raid5, .members = {0, 1, 2}, .spares = {3}, .first_block = 4096}, 2);
  make(2, {.level = raid1, .members = {0, 1}, .spares = {3}, .first_block = 8192}, 3);
  server.drive(1).unplug();
  sleep_for(60s);
  for (const unsigned disk : {0, 2}) server.drive(disk).unplug();
  sleep_for(30s);
  server.drive(4).move_to(server.bay(1));
  sleep_for(2min);
  write(0, blocks, 9);
  for (const unsigned disk : {0, 2}) server.drive(disk).plug();
  sleep_for(3min);
  ASSERT_TRUE(unit(1).accept_media().good()) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 9));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  sleep_for(2min);
  EXPECT_TRUE(holds(0, blocks, 9));
}

// The spare has replaced disk 0, and disks 1 and 2 fail with no write in between. Disk 2 is dead.
TEST_F(NewestData, AUnitOnItsSpareCanBeAcceptedBesideTheMemberThatItReplaced) {
  for (const bool has_new_disk : {false, true}) {
    SCOPED_TRACE(has_new_disk ? "with a new disk in the dead one's bay" : "");
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
    server.drive(0).unplug();
    sleep_for(60s);
    write(0, blocks, 9);
    for (const unsigned disk : {1, 2}) {
      server.drive(disk).unplug();
      sleep_for(5s);
    }
    place({{0, 0}, {1, 1}, {3, 3}});
    if (has_new_disk) server.drive(4).move_to(server.bay(2), 0s);
    start();
    EXPECT_EQ(unit().state(), unit_state::failed) << "nobody has accepted it";
    EXPECT_TRUE(unit().accept_media().good()) << log_tail();
    expect_to_keep(9);
    wipe_all_disks();
  }
}

// Somebody tries an old copy in the place of a RAID 0's disk, and then puts that back.
TEST_F(NewestData, ADiskIsStillTheNewestAfterItsCopyWasTriedUnlessThatHasServed) {
  for (const bool serves : {false, true}) {
    SCOPED_TRACE(serves);
    start_raid0_with_old_copy_of_its_disk();
    start_with({{2, 0}, {1, 1}});
    ASSERT_EQ(unit().state(), unit_state::failed);
    if (serves) unit().accept_media();
    start_with({{0, 0}, {1, 1}});
    const char* const outlook =
        serves ? "It needs the disk back that was D000" : "Its newest data is all there.";
    EXPECT_TRUE(controller->wait_for_log(outlook)) << log_tail();
    EXPECT_TRUE(unit().accept_media().good());
    EXPECT_TRUE(holds(0, blocks, 9));
    wipe_all_disks();
  }
}

// A new disk was tried in its bay, while its copy was in another one.
TEST_F(NewestData, ADiskServesAgainAfterANewOneWasTriedInItsPlaceBesideItsCopy) {
  start_raid0_with_old_copy_of_its_disk();
  start_with({{5, 0}, {1, 1}, {2, 4}});
  ASSERT_EQ(unit().state(), unit_state::failed);
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 9));
}

// Disk 1 has missed a write, and came back under power with disk 2. The next start loses disk 0 for
// a while.
TEST_F(NewestData, AStartThatLosesADiskStillKnowsWhoHasAFailedUnitsNewestData) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  for (const unsigned disk : {1, 2}) {
    server.drive(disk).unplug();
    sleep_for(5s);
    if (disk == 1) write(0, blocks, 9);
  }
  for (const unsigned disk : {1, 2}) server.drive(disk).plug();
  sleep_for(60s);
  place({{0, 0}, {1, 1}, {2, 2}});
  start_and_lose(0);
  EXPECT_TRUE(logged("It needs the disk back that was D000"));

  controller.reset();
  server.drive(0).clear_rules();
  server.drive(0).wake();
  start();
  ASSERT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(9);
}

class NewestDataOnNamelessDisks : public DisksWithAPast {
 protected:
  NewestDataOnNamelessDisks()
      : DisksWithAPast(server_with_disks(8, 8 * blocks, {.serial_number = " "})) {}
};

// The spare has the part of disk 1.
TEST_F(NewestDataOnNamelessDisks, TheLogSendsNobodyForASpareThatIsThere) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  for (const unsigned disk : {1, 0, 2}) {
    server.drive(disk).unplug();
    sleep_for(60s);
  }
  for (const unsigned disk : {0, 1}) server.drive(disk).plug();
  sleep_for(60s);
  EXPECT_TRUE(logged("It needs the disk back that was D002"));
  EXPECT_FALSE(logged("It needs the disk back that was D003"));
}

// A RAID 5 lacks disk 2, and somebody lays another unit out anew with that one among its members.
TEST_F(NewestData, ANewLayoutWithAnAbsentDiskMovesNoOtherIntoItsPlace) {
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
