// Disks that were used before, that come back, or that come from another server.
#include "tests/system/configuration/disks_with_a_past.h"

#include "host/kernel/clock.h"
#include "src/base/management_codes.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

TEST_F(DisksWithAPast, AUsedDiskInAMembersBayNeitherCountsAsTheMemberNorWinsTheVote) {
  for (const unsigned saves : {1, 2, 3, 9}) {
    SCOPED_TRACE(saves);
    start_with({{5, 0}, {6, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 2);
    save(saves);
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
    save(2);
    start_with({{0, 0}, {6, 1}, {2, 2}});
    expect_to_keep(1);
    wipe_all_disks();
  }
}

TEST_F(DisksWithAPast, AUsedDiskIsNoMemberEvenIfNoCopyListsSerialNumbers) {
  start_with({{5, 0}, {6, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 2);
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  place({{0, 0}, {6, 1}});
  for (const unsigned disk : {0, 6}) {
    patch_copies(server.drive(disk), [](StoredCopy& copy) {
      for (const unsigned index : {0, 1}) {
        std::fill_n(&copy.bytes[serial_number_at(index)], serial_number_length, 0);
      }
    });
  }
  start();
  server.drive(0).unplug();
  sleep_for(5s);
  EXPECT_FALSE(some_unit_holds(2));
}

TEST_F(DisksWithAPast, ADiskOfADeletedUnitDoesNotOverwriteItsSuccessor) {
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

TEST_F(DisksWithAPast, ASpareAtWorkMayBeTheLastOrTheFirstToHearThatItsUnitIsDeleted) {
  for (const drive_set& late : {drive_set{3}, drive_set{0, 2, 4}}) {
    const bool spare_is_last = late[0] == 3;
    SCOPED_TRACE(spare_is_last);
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
    make(0, {.level = raid1, .members = {0, 1}, .spares = {3}}, 1);
    make(1, {.level = raid1, .members = {2, 4}, .spares = {3}}, 2);
    server.drive(1).unplug();
    sleep_for(20s);
    cut_save(late, [this] {
      controller->begin(
          management_command(BMIC_SET_CONFIG, 0, buffer(configuration_buffer({})), true));
      sleep_for(1s);
    });
    start();
    EXPECT_EQ(unit(0).layout().has_value(), !spare_is_last);
    EXPECT_TRUE(spare_is_last || holds(0, blocks, 1, 0));
    if (spare_is_last) {
      server.drive(4).unplug();
      sleep_for(20s);
      EXPECT_TRUE(xor_is_zero({2, 3}, 0, blocks)) << log_tail();
    }
    EXPECT_TRUE(holds(0, blocks, 2, 1));
    wipe_all_disks();
  }
}

// The new layout reaches only the spare, of which the returning member's copy knows little.
TEST_F(DisksWithAPast, AMemberReturnsAlthoughTheSaveOfItsUnitsNewLayoutWasCut) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  server.drive(0).unplug();
  sleep_for(20s);
  cut_save({1}, [this] {
    unit_layout larger = *unit().layout();
    larger.blocks = 2 * blocks;
    larger.accepts_absent_drives = true;
    larger.signature = same_signature;
    controller->begin(
        management_command(BMIC_SET_CONFIG, 0, buffer(configuration_buffer(larger)), true));
    sleep_for(1s);
  });
  start_with({{0, 0}, {1, 1}, {2, 2}});
  sleep_for(60s);
  EXPECT_EQ(unit().status().failed, 0u);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks)) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 1));
}

TEST_F(DisksWithAPast, AReplacedMemberReturnsAsTheSpareOfOthersEvenIfItsUnitIsDeleted) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {4}, .exchanges_spares = true}, 1);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}, .exchanges_spares = true}, 2);
  server.drive(1).unplug();
  sleep_for(20s);
  ASSERT_EQ(unit(1).layout()->spares, drive_set{1});
  ASSERT_TRUE(unit(0).remove().good());
  start_with({{1, 1}, {2, 2}, {3, 3}});
  server.drive(2).unplug();
  sleep_for(60s);
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, blocks)) << log_tail();
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

TEST_F(DisksWithAPast, AnArrayThatWasAwayLeavesItsFormerSpareToALaterUnit) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  save(3);
  start_with({{2, 2}, {3, 3}});
  make(0, {.members = {2, 3}}, 2);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  server.drive(0).unplug();
  expect_to_keep(1);
  start_with({{2, 2}, {3, 3}});
  expect_to_keep(2);
}

TEST_F(DisksWithAPast, AnArrayThatWasAwayStillHasTheSpareThatItSharesWithAnother) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {4}}, 1);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
  start_with({{2, 2}, {3, 3}, {4, 4}});
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  EXPECT_EQ(unit(0).layout()->spares, drive_set{4});
  EXPECT_EQ(unit(1).layout()->spares, drive_set{4});
}

TEST_F(DisksWithAPast, AnArrayThatWasAwayFindsTheSpareThatStoodInAsItLeftIt) {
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

TEST_F(DisksWithAPast, AUnitThatReturnsAfterItsDeletionCanBeDeletedAgain) {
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

TEST_F(DisksWithAPast, IfBothHalvesOfAMirrorHaveRunAloneOneServesAndTheOtherIsKept) {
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
TEST_F(DisksWithAPast, TheNewestHalfOfAMirrorIsNotOverwrittenAfterALookAtTheStaleOne) {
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

class StubbornDisksWithAPast : public DisksWithAPast {
 protected:
  StubbornDisksWithAPast() : DisksWithAPast(server_with_disks(8, 4096, {.keeps_cache_on = true})) {}
};

TEST_F(StubbornDisksWithAPast, ADiskThatIsLeftAsItIsSleepsWithNothingInItsCache) {
  run_stale_half_of_mirror();
  start_with({{0, 0}, {1, 1}});
  sleep_for(60s);
  ASSERT_TRUE(controller->await(announce(sleep)).good());
  server.ahci().front()->power_cycle();
  resume();
  sleep_for(60s);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 2)) << log_tail();
}

TEST_F(DisksWithAPast, TheNewestHalfOfAMirrorIsKeptThoughItComesWhileTheStaleOneIsSaving) {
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

// The other one had failed, but nothing was left that knew.
TEST_F(DisksWithAPast, TheNewestHalfOfAMirrorServesAgainAfterItWasExchangedForANewDisk) {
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

TEST_F(DisksWithAPast, HalfOfAMirrorThatHasRunAloneIsKeptThoughBothWereAwaySince) {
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
TEST_F(DisksWithAPast, BothHalvesOfAMirrorThatHaveRunAloneAreKeptThoughOneLacksASave) {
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
TEST_F(DisksWithAPast, AStaleHalfThatStartsWithASpareDoesNotCostTheOtherItsData) {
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

TEST_F(DisksWithAPast, TheHalfThatWasPutAsideDoesNotReplaceTheOtherOneThatHasSlippedOut) {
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

TEST_F(DisksWithAPast, ALookAtTheOtherHalfOfAMirrorCostsNeither) {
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

TEST_F(DisksWithAPast, TheHalfThatServesStaysTheNewerOneWhenTheOtherIsPluggedIn) {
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
TEST_F(DisksWithAPast, ASpareThatHasTheNewestDataAloneIsNeitherOverwrittenNorOverlooked) {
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

// The spare has the newest data alone, slips out, and is kept when it is back.
TEST_F(DisksWithAPast, ADeletedUnitDoesNotReturnFromTheSpareThatWasKeptForIt) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  for (const unsigned lost : {0, 1, 2}) {
    server.drive(lost).unplug();
    sleep_for(60s);
  }
  server.drive(2).plug();
  sleep_for(20s);
  ASSERT_EQ(unit().state(), unit_state::failed);
  ASSERT_TRUE(unit().remove().good());
  restart();
  EXPECT_EQ(unit().state(), unit_state::unused);
  create({.members = {2}});
}

TEST_F(DisksWithAPast, ThatAllComeAfterTheStartServeAsAfterAStartWithThem) {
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

// Both members were lost, one after the other. The first is back at a start with a new disk for the
// second, and the power goes when all disks but the first have the saved configuration.
TEST_F(DisksWithAPast, ANewMemberIsNotTakenForTheSourceOfTheSparesData) {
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

// Two were lost, new ones took their places, and the host has restored the data from a backup.
TEST_F(DisksWithAPast, LostDisksThatReturnAreNotServedBesideTheirSuccessorsData) {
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

TEST_F(DisksWithAPast, ARaid0WhoseDisksWereStartedOneByOneGoesOnByItself) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0, 1}}, 1);
  for (const unsigned disk : {0, 1}) start_with({{disk, disk}});
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 1));
  restart();
  EXPECT_TRUE(holds(0, blocks, 1));
}

// A shelf loses its power for a moment, and one of its disks had missed writes by then. The other
// units' disks know it, too.
TEST_F(DisksWithAPast, AnAcceptedUnitHasItsNewestDataThoughAllItsDisksAreIn) {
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

TEST_F(DisksWithAPast, TheLogNamesTheDiskThatAFailedUnitNeedsUntilItsNewestDataIsThere) {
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

// Both halves of a mirror drop out, one after the other. The newest data returns in another bay.
TEST_F(DisksWithAPast, ADiskInAFreeBayServesAfterTheNextStartAndIsAwaitedUntilThen) {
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

// The newest data of a mirror is lost, and its owner prefers the older one to none.
TEST_F(DisksWithAPast, AUnitMayBeAcceptedWithOldDataAndTheLogTellsTheLoss) {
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
TEST_F(DisksWithAPast, ASpareThatHasServedOthersSinceHasNoDataOfAnEarlierUnit) {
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
TEST_F(DisksWithAPast, ADiskWhoseConfigurationCannotBeReadIsNotTakenForABlankOne) {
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
TEST_F(DisksWithAPast, AFormerMemberIsAcceptedRatherThanANewDisk) {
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

// As before, but the RAID 5 can't serve without what the spare had.
TEST_F(DisksWithAPast, AUnitDoesNotServeFromASpareThatHasServedOthersSince) {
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
TEST_F(DisksWithAPast, DisksThatHaveHelpedOutInAnotherServerHaveNoDataOfTheirUnit) {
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

TEST_F(DisksWithAPast, AMemberThatWasWipedWhileThePowerWasOffHasNoNewestData) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.members = {0, 1}}, 1);
  controller.reset();
  server.drive(1).overwrite(block{0}, bytes(server.drive(1).blocks() * 512));
  start();
  EXPECT_EQ(unit().state(), unit_state::failed);
  EXPECT_TRUE(logged("It needs the disk back that was D001")) << log_tail();
}

// A RAID 5 lives on its spare. The shelf with its last disk and half of a mirror loses its power.
TEST_F(DisksWithAPast, ASpareWithTheNewestDataOfAFailedUnitServesNoOther) {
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

// Disk 0 has missed writes, and the one that knows them is lost. Somebody tries another in its bay.
TEST_F(DisksWithAPast, TheLogAsksForTheNewestDataAlsoAfterADiskWasTried) {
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

// A disk of a RAID 0 drops out, and somebody tries a new one, or another unit's spare, in its bay.
TEST_F(DisksWithAPast, ADiskThatWasTriedInAFailedUnitsBayHasNoPartInItLater) {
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
TEST_F(DisksWithAPast, ADiskThatAFailedUnitAwaitsIsFreeForNoOtherUntilThatIsDeleted) {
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

// Disk 4 is tried in the bay of a RAID 0's disk. It alone gets the next save, and then half of the
// mirror is gone.
TEST_F(DisksWithAPast, AMirrorServesThoughTheLastSaveReachedOnlyADiskThatWasTried) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid0, .members = {2}}, 2);
  start_with({{0, 0}, {1, 1}, {4, 2}});
  cut_save({0, 1}, [this] { controller->cli("set rebuild_priority 16", 1s); });
  start_with({{0, 0}, {4, 2}});
  expect_to_keep(1);
}

// Somebody puts each into the other one's bay under power, and restarts the server.
TEST_F(DisksWithAPast, AFailedUnitsDiskAndAnotherUnitsMayChangePlaces) {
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

// The shelf with the others gets its power later.
TEST_F(DisksWithAPast, AnOldDiskThatStartsAloneLosesToTheOthersOnceTheyCome) {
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
TEST_F(DisksWithAPast, DisksThatChangedPlacesUnderOtherFirmwareAreNotOverwritten) {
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
TEST_F(DisksWithAPast, ADiskWhoseSuccessorWasAcceptedUnderOtherFirmwareStaysOut) {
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

TEST_F(DisksWithAPast, ALateDiskOfAUnitThatFailedUnderOtherFirmwareIsNoReplacement) {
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

// The half of a mirror that had dropped out first is all that is there.
TEST_F(DisksWithAPast, AnOldHalfOfAMirrorThatFailedUnderOtherFirmwareIsNotTakenForTheNewest) {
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
TEST_F(DisksWithAPast, ADiskThatOtherFirmwareHasRebuiltServesWithTheNewestData) {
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
TEST_F(DisksWithAPast, AUnitThatLostADiskUnderOtherFirmwareIsAcceptedWithItsNewestData) {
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
TEST_F(DisksWithAPast, ASpareServesAgainWithTheNewestDataOfAFailedUnit) {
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

// The spare has replaced disk 0, and disk 2 is dead. Disk 1 misses a start, and the spare is moved,
// before or after that.
TEST_F(DisksWithAPast, ASpareServesInAnyBayThoughItsUnitHasFailedMeanwhile) {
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

// They have a disk and a spare in common. While one of them has failed, that disk is replaced, so
// that the others go on without the spare.
TEST_F(DisksWithAPast, ASpareThatServesAFailedUnitAgainHasOldDataOfOthers) {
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
TEST_F(DisksWithAPast, AUnitOnItsSpareCanBeAcceptedBesideTheMemberThatItReplaced) {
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

// The spare has replaced disk 0. When the unit has failed, somebody tries it in a failed disk's
// bay.
TEST_F(DisksWithAPast, ASpareThatIsTriedInAnotherBayKeepsTheNewestData) {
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
TEST_F(DisksWithAPast, DisksThatWereMixedUpUnderPowerServeInAnyBayAfterTheNextStart) {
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
TEST_F(DisksWithAPast, NoDiskIsAcceptedInThePlaceOfAnotherThatFailedFirst) {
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
TEST_F(DisksWithAPast, MixedUpDisksKeepTheirPlacesThoughOnlyAnotherUnitsDiskKnowsThem) {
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

// A mirror and a RAID 0 lie on the same disks, and the mirror has got a new one in place of disk 1.
class DiskOfTwoUnits : public DisksWithAPast {
 protected:
  void replace_disk_of_mirror() {
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    make(1, {.members = {0, 1}, .first_block = blocks}, 2);
    server.drive(1).unplug();
    sleep_for(5s);
    server.drive(2).move_to(server.bay(1));
    sleep_for(5s);
    wait_for(unit_state::ok, 0);
    write(0, blocks, 9, 0);
  }
  void expect_both_units_whole() {
    if (unit(1).state() == unit_state::failed) unit(1).accept_media();
    EXPECT_TRUE(holds(0, blocks, 2, 1));
    wait_for(unit_state::ok, 0);
    server.drive(0).unplug();
    sleep_for(5s);
    EXPECT_TRUE(holds(0, blocks, 9, 0)) << "the returned disk wasn't rebuilt";
    wipe_all_disks();
  }
};

TEST_F(DiskOfTwoUnits, ARaid0sDiskServesAgainInItsOwnBayThoughAMirrorHasReplacedIt) {
  for (const bool lay_elsewhere : {false, true}) {
    SCOPED_TRACE(lay_elsewhere);
    replace_disk_of_mirror();
    if (lay_elsewhere) {
      start_with({{0, 0}, {1, 5}});
      EXPECT_TRUE(holds(0, blocks, 9, 0));
    }
    start_with({{0, 0}, {1, 1}});
    expect_both_units_whole();
  }
}

// The mirror's new disk goes into a free bay. The way back is to take it out again.
TEST_F(DiskOfTwoUnits, ARaid0sDiskServesAgainOnceItsSuccessorInAMirrorIsTakenOut) {
  for (const unsigned bay : {1, 4}) {
    SCOPED_TRACE(bay);
    replace_disk_of_mirror();
    start_with({{0, 0}, {1, 1}, {2, 4}});
    start_with({{0, 0}, {1, bay}});
    expect_both_units_whole();
  }
}

TEST_F(DisksWithAPast, ADiskThatAFailedUnitNeedsIsNoReplacementUntilThatIsDeleted) {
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

// Its mirror went on without it, and has failed since.
TEST_F(DisksWithAPast, ADiskStaysTheSpareThatItHasBecome) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).move_to(server.bay(4));
  sleep_for(60s);
  make(1, {.level = raid1, .members = {2, 3}, .spares = {4}}, 2);
  server.drive(0).unplug();
  sleep_for(60s);
  start_with({{1, 4}, {2, 2}, {3, 3}});
  server.drive(2).unplug();
  sleep_for(60s);
  server.drive(3).unplug();
  sleep_for(5s);
  EXPECT_TRUE(holds(0, blocks, 2, 1)) << log_tail();
}

TEST_F(DisksWithAPast, TheStaleHalfOfAMirrorLosesThoughItHasRunAloneSince) {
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

TEST_F(DisksWithAPast, TheFirstDiskOfAMirrorReturnsWhenBothHaveBeenReplaced) {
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

TEST_F(DisksWithAPast, TheFirstDisksOfAMirrorDoNotStandInForTheirSuccessors) {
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

TEST_F(DisksWithAPast, ADeletedUnitDoesNotReturnInPlaceOfThoseThatLackADisk) {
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

// The old disk has started alone, and by its copy all other units have failed. So the deleted unit
// may be back, until it is deleted once more.
TEST_F(DisksWithAPast, ADeletedUnitDoesNotOverwriteItsSuccessor) {
  for (const uint32_t signature : {same_signature, 0x777u}) {
    for (const bool misses_a_start : {false, true}) {
      SCOPED_TRACE(testing::Message() << signature << ' ' << misses_a_start);
      start_with_disk_beside_mirror();
      server.drive(2).unplug();
      sleep_for(20s);
      ASSERT_TRUE(unit(1).remove().good());
      make(1, {.members = {1}}, 3, signature);
      start_with({{2, 2}});
      save(10);
      misses_a_start ? start_with({{0, 0}, {2, 2}}) : start_with({{0, 0}, {1, 1}, {2, 2}});
      start_with({{0, 0}, {1, 1}, {2, 2}});
      sleep_for(60s);
      const std::optional<unit_layout> layout = unit(1).layout();
      if (layout && layout->level == raid1) {
        EXPECT_TRUE(unit(1).remove().good());
      }
      start_with({{0, 0}, {1, 1}});
      expect_to_keep(3);
      EXPECT_TRUE(some_unit_holds(1));
      wipe_all_disks();
    }
  }
}

TEST_F(DisksWithAPast, AMirrorGetsItsDiskBackThoughItsNeighbourThereWasDeletedMeanwhile) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {1, 2}, .first_block = blocks}, 2);
  start_with({{0, 0}, {2, 2}});
  ASSERT_TRUE(unit(1).remove().good());
  start_with({{0, 0}, {1, 1}, {2, 2}});
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 1));
  EXPECT_EQ(unit(1).state(), unit_state::unused);
}

// A copy takes the place of its original, at once or when that has gone on, or gives it back.
TEST_F(DisksWithAPast, AMemberAndItsCopyAreNeverTakenForEachOther) {
  using places = std::vector<std::pair<unsigned, unsigned>>;
  const places original = {{0, 0}, {1, 1}, {2, 2}};
  const places copy = {{0, 0}, {5, 1}, {2, 2}};
  const places copy_beside_original = {{0, 0}, {5, 1}, {2, 2}, {1, 4}};
  const places original_elsewhere = {{0, 0}, {2, 2}, {1, 4}};
  for (const std::vector<places>& starts : std::vector<std::vector<places>>{
           {original, copy}, {copy, original}, {copy, copy_beside_original, original_elsewhere}}) {
    SCOPED_TRACE(testing::PrintToString(starts));
    start_with(original);
    make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
    controller.reset();
    copy_disk(1, 5);
    start_with(starts[0]);
    write(0, blocks, 9);
    save(3);
    for (const places& next : std::span(starts).subspan(1)) start_with(next);
    expect_to_keep(9);
    wipe_all_disks();
  }
}

// Somebody tries an old copy in the place of a RAID 0's disk, and then puts that back.
TEST_F(DisksWithAPast, ADiskIsStillTheNewestAfterItsCopyWasTriedUnlessThatHasServed) {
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

// The copy stays in the server, which has also been started without the original.
TEST_F(DisksWithAPast, ADiskIsStillTheNewestBesideItsCopy) {
  start_raid0_with_old_copy_of_its_disk();
  start_with({{1, 1}, {2, 4}});
  ASSERT_EQ(unit().state(), unit_state::failed);
  start_with({{0, 0}, {1, 1}, {2, 4}});
  if (unit().state() == unit_state::failed) {
    EXPECT_TRUE(unit().accept_media().good());
  }
  EXPECT_TRUE(holds(0, blocks, 9));
}

// A new disk was tried in its bay, while its copy was in another one.
TEST_F(DisksWithAPast, ADiskServesAgainAfterANewOneWasTriedInItsPlaceBesideItsCopy) {
  start_raid0_with_old_copy_of_its_disk();
  start_with({{5, 0}, {1, 1}, {2, 4}});
  ASSERT_EQ(unit().state(), unit_state::failed);
  start_with({{0, 0}, {1, 1}});
  EXPECT_TRUE(holds(0, blocks, 9));
}

TEST_F(DisksWithAPast, ASpareMayBeTheOnlyOneThatKnowsOfALostMember) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  cut_save({1}, [this] {
    server.drive(0).unplug();
    sleep_for(2s);
  });
  start();
  expect_to_keep(1);
}

TEST_F(DisksWithAPast, AHalfBuiltSpareIsFreeAgainThoughTheSaveOfItsReleaseWasCut) {
  start();
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  server.drive(3).delay(1s);
  server.drive(0).unplug();
  wait_for(unit_state::rebuilding);
  controller->cut_power();
  controller.reset();
  server.drive(3).delay(0s);
  server.drive(0).plug(0s);
  cut_start({0, 3});
  start();
  EXPECT_EQ(unit().status().failed, 0u);
  expect_to_keep(1);
}

// Only the disk of the other unit has been told, and local NVRAM hasn't.
TEST_F(DisksWithAPast, ADeletionUnderANewSignatureMayBeCut) {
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

TEST_F(DisksWithAPast, AMemberWhoseCopyIsUnreadableIsNoWrongReplacement) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  make(1, {.level = raid1, .members = {3, 4}}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  controller.reset();
  server.drive(3).make_unreadable(block{block_of(server.drive(3))}, 2 * copy_sectors);
  start();
  EXPECT_TRUE(holds(0, blocks, 1, 0));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
}

// Disk 0 is being rebuilt when the power goes. Disk 1 answers no more once a start restores its
// copy of the configuration.
TEST_F(DisksWithAPast, AUnitWaitsForADiskThatDiesWhileAStartRestoresItsCopy) {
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
TEST_F(DisksWithAPast, AFailedUnitServesAgainThoughADiskThatItDoesNotNeedDiesInTheStart) {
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

// Disks 0 and 1 have changed places.
TEST_F(DisksWithAPast, ADiskThatMovedAndDiesWhileAStartRestoresItsCopyCostsNoOther) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  place({{0, 1}, {1, 0}, {2, 2}});
  start_and_lose(1);
  EXPECT_TRUE(holds(0, blocks, 1)) << log_tail();
  start_with({{0, 1}, {2, 2}});
  expect_to_keep(1);
}

// Disk 1 has missed a write, and came back under power with disk 2. The next start loses disk 0 for
// a while.
TEST_F(DisksWithAPast, AStartThatLosesADiskStillKnowsWhoHasAFailedUnitsNewestData) {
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

TEST_F(DisksWithAPast, ADiskThatStandsInForAMissingSpareIsNoWrongReplacement) {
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

TEST_F(DisksWithAPast, AnUnusedDiskIsNoWrongReplacementWhereOthersHaveMoved) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  start_with({{1, 1}, {3, 2}, {4, 3}});
  EXPECT_TRUE(holds(0, blocks, 1, 0));
  EXPECT_TRUE(holds(0, blocks, 2, 1));
  start_with({{1, 1}, {2, 3}, {3, 2}});
  wait_for(unit_state::ok, 1);
}

// Only the strangers' disks get that start's save, which also names a disk of ours as new.
TEST_F(DisksWithAPast, AnArrayIsTakenOverThoughThePowerGoesAndOneOfOurDisksComesBackJustThen) {
  start_with({{4, 4}, {5, 5}});
  make(0, {.level = raid1, .members = {4, 5}}, 2);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  save(20);
  server.drive(2).unplug();
  sleep_for(20s);
  write(0, blocks, 9);
  place({{0, 0}, {1, 1}, {2, 2}, {4, 4}, {5, 5}});
  cut_start({0, 1, 2});
  start();
  expect_to_keep(9);
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(DisksWithAPast, AStaleHalfIsRebuiltAlsoAfterAStartWithoutTheOther) {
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

TEST_F(DisksWithAPast, ADiskThatWasBeingRebuiltStaysSoThroughAStartWithoutItsSource) {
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

// Disk 4 had dropped out before. Elsewhere disk 3 joins it under power, and gets a new unit.
TEST_F(DisksWithAPast, DisksThatHaveServedElsewhereBringTheirNewUnit) {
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

// Disks 3 and 4 go read-only while the mirror lacks disk 1, at once or one after the other, so they
// never hear of what becomes of it. Later disk 0 drops out. The power is off when it is put back
// in, or a new one, or none.
TEST_F(DisksWithAPast, AMirrorOutlivesItsDisksBesideSomeThatTakeNoWrites) {
  using places = std::vector<std::pair<unsigned, unsigned>>;
  using story = std::pair<unsigned, places>;
  for (const auto& [saves_between, at_last] : {story{20, {{1, 1}, {3, 3}, {4, 4}}},
                                               {1, {{1, 1}, {3, 3}, {4, 4}, {0, 0}}},
                                               {1, {{1, 1}, {3, 3}, {4, 4}, {6, 0}}},
                                               {1, {{5, 1}, {3, 3}, {4, 4}, {0, 0}}},
                                               {0, {{1, 1}, {3, 3}, {4, 4}}},
                                               {0, {{1, 1}, {3, 3}, {4, 4}, {0, 0}}}}) {
    SCOPED_TRACE(testing::PrintToString(story{saves_between, at_last}));
    start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    make(1, {.members = {3, 4}}, 2);
    make(2, {.level = raid1, .members = {3, 4}, .first_block = blocks}, 4);
    server.drive(1).unplug();
    sleep_for(10s);
    const block image{block_of(server.drive(3))};
    std::map<unsigned, bytes> last_saved;
    for (const unsigned disk : {3, 4}) {
      last_saved[disk] = server.drive(disk).dump(image, 2 * copy_sectors);
      server.drive(disk).add_rule({.opcodes = ata_writes, .times = always});
      save(saves_between);
    }
    server.drive(at_last[0].first).move_to(server.bay(1));
    sleep_for(20s);
    wait_for(unit_state::ok);
    server.drive(0).unplug();
    sleep_for(10s);
    write(0, blocks, 3);
    if (!saves_between) unit(2).write(0, pattern(0, 8, 4));  // it goes on with one of its disks

    place({});
    for (const auto& [disk, copy] : last_saved) {
      server.drive(disk).overwrite(image, copy);  // a refused write may land in part
    }
    start_with(at_last);
    expect_to_keep(3);
    EXPECT_TRUE(some_unit_holds(2));
    EXPECT_TRUE(some_unit_holds(4));
    for (const unsigned disk : {3, 4}) server.drive(disk).clear_rules();
    wipe_all_disks();
  }
}

// Other firmware hasn't recorded which image disk 3 took last.
TEST_F(DisksWithAPast, AMirrorOutlivesItsDisksBesideOneThatTookNoWritesUnderOtherFirmware) {
  start_with({{0, 0}, {1, 1}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {3}}, 2);
  server.drive(1).unplug();
  sleep_for(10s);
  const block image{block_of(server.drive(3))};
  const bytes last_saved = server.drive(3).dump(image, 2 * copy_sectors);
  server.drive(3).add_rule({.opcodes = ata_writes, .times = always});
  save(1);
  place({{0, 0}, {3, 3}});
  server.drive(3).overwrite(image, last_saved);  // a refused write may land in part
  patch_copies(server.drive(0), [](StoredCopy& copy) {
    std::fill(&copy.bytes[unknown_to_others], &copy.bytes[end_of_unknown], 0);
  });
  start();
  server.drive(1).plug();
  sleep_for(20s);
  wait_for(unit_state::ok);
  server.drive(0).unplug();
  sleep_for(10s);
  write(0, blocks, 9);

  place({{0, 0}, {1, 1}, {3, 3}});
  server.drive(3).overwrite(image, last_saved);
  start();
  expect_to_keep(9);
  EXPECT_TRUE(some_unit_holds(2));
}

// Disk 3 has the save that it has refused, but none of the later ones.
TEST_F(DisksWithAPast, AMirrorOutlivesItsDiskBesideOneWhoseRefusedSaveHasLanded) {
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
TEST_F(DisksWithAPast, AMirrorsDiskThatServesAloneIsLaterThoughItHasRefusedWritesBefore) {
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
TEST_F(DisksWithAPast, ADiskThatHasGoneOnElsewhereIsntTakenForOneThatTakesNoWrites) {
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

// It serves alone, is away for a moment, and then the members are put back.
TEST_F(DisksWithAPast, ASpareWithAMirrorsLastDataKeepsThatThroughAStart) {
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

TEST_F(DisksWithAPast, AUnitThatOnlyWaitedForItsDisksGoesOnByItself) {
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

// The RAID 5 has gone on without disk 1 for a while, and then failed when disk 0 had a bad contact.
TEST_F(DisksWithAPast, ADiskThatBringsARaid0BackIsRebuiltForTheUnitThatReturnsWithIt) {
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

// Disk 0 dropped out first, but it was all that the server had at its next start.
TEST_F(DisksWithAPast, TheNewerHalfOfAMirrorIsKeptThoughARaid0NeedsItsDisk) {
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

// The mirror's newer data is on its spare, which has got it from disk 0.
TEST_F(DisksWithAPast, ARaid0ServesAgainThoughAMirrorHasGoneOnWithoutItsDisks) {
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

TEST_F(DisksWithAPast, ADiskOfAFailedUnitIsNotSpentOnAnotherOne) {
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

TEST_F(DisksWithAPast, AnOldArrayThatReturnsTurnsNoDisksCacheOn) {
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

TEST_F(DisksWithAPast, AUnitThatIsToBeAcceptedStillIsWhenAWrongReplacementHasBeenSettled) {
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

// All disks have been replaced since, and the old ones have gone on in another server.
TEST_F(DisksWithAPast, AnOldDiskThatReturnsBesideItsSuccessorsHidesThemAtMost) {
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

// Ours come back into the bays that two of its disks had.
TEST_F(DisksWithAPast, AStrangersMissingDisksDoNotCostUsOurs) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{2, 0}, {3, 1}, {4, 2}, {5, 3}});
  make(0, {.level = raid1, .members = {0, 1, 2, 3}}, 2, 0x777);
  start_with({{4, 2}, {5, 3}});
  start_with({{0, 0}, {1, 1}, {4, 2}, {5, 3}});
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}});
  expect_to_keep(1);
}

TEST_F(DisksWithAPast, ADiskThatWasExchangedDoesNotReturnAsItsSuccessor) {
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {2, 3}}, 2);
  server.drive(0).unplug();
  sleep_for(20s);
  start_with({{1, 1}, {2, 2}, {5, 3}});
  ASSERT_EQ(unit(1).state(), unit_state::wrong_replacement);
  ASSERT_TRUE(controller->run(management_command(BMIC_BYPASS_UNIT_STATE, 1)).good());
  wait_for(unit_state::ok, 1);
  write(0, blocks, 9, 1);
  start_with({{1, 1}, {2, 2}, {3, 3}});
  EXPECT_EQ(unit(1).state(), unit_state::wrong_replacement);
  start_with({{1, 1}, {2, 2}, {5, 3}});
  expect_to_keep(9);
}

// It is tried in the place of disk 2, which is a spare since, and the member of bay 4 later.
TEST_F(DisksWithAPast, ADiskThatWasTriedElsewhereDoesNotBringItsOldDataBack) {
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

TEST_F(DisksWithAPast, AFormerMemberIsRebuiltLikeAnyOtherDisk) {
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

TEST_F(DisksWithAPast, TheFirstDiskOfAMirrorReplacesAFailedOneBesideAnotherArray) {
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

TEST_F(DisksWithAPast, ADiskThatFailedInOneBayServesAnotherUnitElsewhere) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).move_to(server.bay(4), 0s);
  sleep_for(30s);
  make(1, {.members = {4}}, 2);
  cut_save({1}, [this] { controller->cli("set rebuild_priority 0", 1s); });
  start();
  EXPECT_TRUE(some_unit_holds(1));
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(DisksWithAPast, AnArrayThatArrivesWithADiskMissingCostsUsNothing) {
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

TEST_F(DisksWithAPast, UnitsThatShareADiskArriveTogether) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 2, 2);
  make(1, {.level = raid5, .members = {0, 1, 2}, .first_block = blocks}, 3, 2);
  start_with({{5, 5}});
  make(0, {.members = {5}}, 1);
  start_with({{0, 0}, {1, 1}, {5, 5}});
  start_with({{0, 0}, {1, 1}, {2, 2}, {5, 5}});
  for (const uint64_t fill : {1, 2, 3}) EXPECT_TRUE(some_unit_holds(fill));
}

TEST_F(DisksWithAPast, TwoArraysOfAnotherServerVisitTheSameBaysInTurn) {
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

TEST_F(DisksWithAPast, AnArrayIsTakenOverEvenIfThePowerGoesMeanwhile) {
  start_with({{3, 3}, {4, 4}, {5, 5}});
  make(0, {.level = raid5, .members = {3, 4, 5}}, 2, 0x777);
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  place({{0, 0}, {1, 1}, {3, 3}, {4, 4}, {5, 5}});
  cut_start({3, 4});
  start();
  EXPECT_TRUE(some_unit_holds(1));
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(DisksWithAPast, AnArrayThatWasAwayIsTakenBackEvenIfThePowerGoesMeanwhile) {
  start_with({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.members = {3, 4}}, 2);
  for (const drive_set& late : {drive_set{3}, {4}, {3, 4}, {0, 1}, {0, 1, 3}, {0, 1, 4}, {0, 3}}) {
    SCOPED_TRACE(testing::PrintToString(late));
    start_with({{0, 0}, {1, 1}});
    place({{0, 0}, {1, 1}, {3, 3}, {4, 4}});
    cut_start(late);
    start();
    EXPECT_TRUE(some_unit_holds(1));
    ASSERT_TRUE(some_unit_holds(2));
  }
}

TEST_F(DisksWithAPast, AnArrayThatWasAwayReturnsWithTheSpareThatHasItsData) {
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

// Its disks got saves that ours missed when the power went. And we have lost a disk since.
TEST_F(DisksWithAPast, AnArrayThatWasAwayKnowsLessOfOursThanWeDo) {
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

TEST_F(DisksWithAPast, HalfOfAMirrorThatWasAwayServesOnceItIsAccepted) {
  start_with_disk_beside_mirror();
  start_with({{0, 0}});
  start_with({{0, 0}, {1, 1}});
  EXPECT_EQ(unit(1).state(), unit_state::failed);
  ASSERT_TRUE(unit(1).accept_media().good());
  expect_to_keep(2);
}

TEST_F(DisksWithAPast, ADegradedArrayThatWasAwayIsServedAndRebuilt) {
  start_with_disk_beside_mirror();
  server.drive(2).unplug();
  sleep_for(20s);
  write(0, blocks, 9, 1);
  start_with({{0, 0}});
  start_with({{0, 0}, {1, 1}, {3, 2}});
  expect_to_keep(9);
  EXPECT_TRUE(xor_is_zero({1, 3}, 0, blocks));
}

TEST_F(DisksWithAPast, AMemberThatWasAwayIsRebuiltInAnyBay) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}});
  write(0, blocks, 9);
  start_with({{0, 2}, {1, 4}});
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, blocks, 9));
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
}

// Disk 1 has dropped out of one mirror and joined another, whose first disk moves while it is away.
TEST_F(DisksWithAPast, AMemberReturnsToTheUnitThatItWasInLast) {
  for (const std::vector<unsigned>& bays : {std::vector{4u}, {4u, 1u}}) {
    SCOPED_TRACE(bays.size());
    start_with({{0, 0}, {1, 1}, {2, 2}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    server.drive(1).unplug();
    sleep_for(5s);
    server.drive(1).move_to(server.bay(4), 0s);
    sleep_for(30s);
    make(1, {.level = raid1, .members = {2, 4}}, 2);
    for (const unsigned bay : bays) start_with({{0, 0}, {2, bay}});
    write(0, blocks, 9, 1);
    start_with({{0, 0}, {2, bays.back()}, {1, 5}});
    wait_for(unit_state::ok, 1);
    EXPECT_TRUE(xor_is_zero({1, 2}, 0, blocks));
    EXPECT_TRUE(holds(0, blocks, 9, 1));
    EXPECT_TRUE(holds(0, blocks, 1));
    wipe_all_disks();
  }
}

// Disk 1 has dropped out of one pair of mirrored disks. In the spare's bay, it stands in for a disk
// of the other pair, and then has the last copy of that one's data.
TEST_F(DisksWithAPast, AMemberThatBecameASpareReturnsAsTheSpare) {
  start();
  make(0, {.level = raid1, .members = {0, 1, 2, 3}, .spares = {4}}, 1);
  make(1, {.members = {5}}, 2);
  const auto unplug = [this](unsigned disk) {
    server.drive(disk).unplug();
    sleep_for(5s);
  };
  for (const unsigned disk : {4, 0, 1}) unplug(disk);
  server.drive(1).move_to(server.bay(4), 0s);
  sleep_for(60s);
  unplug(2);
  write(0, blocks, 9);
  unplug(1);
  start_with({{1, 4}, {3, 3}, {5, 5}});
  EXPECT_TRUE(holds(0, blocks, 9));
}

TEST_F(DisksWithAPast, DisksMayChangeBaysBeforeAndAfterASaveThatWasCut) {
  start();
  make(0, {.level = raid5, .members = {0, 1, 2}, .spares = {3}}, 1);
  place({{0, 1}, {1, 0}, {2, 2}, {3, 3}});
  cut_start({0, 1});
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  EXPECT_TRUE(holds(0, blocks));

  cut_save({0, 1}, [this] { controller->cli("set rebuild_priority 0", 1s); });
  start_with({{0, 1}, {1, 0}, {2, 2}, {3, 3}});
  EXPECT_TRUE(holds(0, blocks));
}

TEST_F(DisksWithAPast, AnArrayBringsHomeWhatWasWrittenElsewhere) {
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

TEST_F(DisksWithAPast, ArraysThatLookAlikeAreServedSideBySide) {
  start_with({{2, 2}, {3, 3}});
  make(0, {.level = raid1, .members = {2, 3}}, 2);
  save(5);
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
  EXPECT_TRUE(some_unit_holds(1));
  EXPECT_TRUE(some_unit_holds(2));
}

TEST_F(DisksWithAPast, AMemberThatJoinedAnotherServersArrayIsNotTakenBack) {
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

// Half of a stranger's mirror and half of ours: nothing tells which is at home here. The stranger
// misses a member, and a spare too.
TEST_F(DisksWithAPast, AStrangerMayHideAUnitButNotOverwriteIt) {
  for (const unsigned bay : {1, 2, 3}) {
    SCOPED_TRACE(bay);
    start_with({{5, 0}, {6, 1}, {7, 2}});
    make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 2);
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    start_with({{5, 0}, {1, bay}});
    sleep_for(60s);
    restart();
    start_with({{1, bay}});
    expect_to_keep(1);
    wipe_all_disks();
  }
}

TEST_F(DisksWithAPast, AStrangersMissingMemberCostsUsNoDiskEvenIfWeHaveItsUnit) {
  start_with({{3, 3}, {4, 4}, {5, 5}, {6, 6}, {7, 7}});
  make(0, {.level = raid5, .members = {3, 4, 5}}, 2);
  make(1, {.level = raid1, .members = {6, 7}}, 3);
  save(10);
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  start_with({{0, 0}, {1, 1}, {6, 6}, {7, 7}});
  EXPECT_TRUE(some_unit_holds(3));
  start_with({{0, 0}, {1, 7}, {3, 3}, {4, 4}, {5, 5}});
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}});
  expect_to_keep(1);
}

TEST_F(DisksWithAPast, AStrangerTakesAllOfOurUnitsAlongOrNone) {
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
TEST_F(DisksWithAPast, AStrangerWhoseDiskWeHaveTakesAllOfOurUnitsAlongOrNone) {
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

// Half of a mirror may have been put aside before its unit was deleted.
TEST_F(DisksWithAPast, ADiskOfADeletedUnitIsRebuiltOnlyIfItIsPluggedInUnderPower) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(1).unplug();
  sleep_for(5s);
  ASSERT_TRUE(unit().remove().good());
  make(0, {.level = raid1, .members = {0, 2}}, 2);
  start_with({{0, 0}, {1, 2}});
  EXPECT_TRUE(logged("pull it and insert it again: then it is rebuilt."));
  sleep_for(60s);
  ASSERT_TRUE(controller->await(announce(sleep)).good());
  server.ahci().front()->power_cycle();
  resume();
  sleep_for(60s);
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_EQ(server.drive(1).dump({0}, blocks), pattern(0, blocks, 1));

  server.drive(1).unplug();
  sleep_for(5s);
  server.drive(1).plug();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
  EXPECT_TRUE(holds(0, blocks, 2));
}

// The disk that failed is exchanged while the power is off, as in servers without hot-plug bays.
TEST_F(DisksWithAPast, ADiskOfAnotherArrayIsRebuiltOnceItIsClearedAndFreeOnceItsUnitIsDeleted) {
  for (const bool is_cleared : {true, false}) {
    SCOPED_TRACE(is_cleared ? "cleared" : "its unit deleted");
    start_with({{5, 0}, {6, 1}});
    make(0, {.members = {0, 1}}, 2, 0x777);
    start_with({{0, 0}, {1, 1}});
    make(0, {.level = raid1, .members = {0, 1}}, 1);
    server.drive(1).unplug();
    sleep_for(5s);
    start_with({{0, 0}, {6, 1}});
    EXPECT_TRUE(logged("D001 may have data that no other"));
    sleep_for(60s);
    ASSERT_EQ(unit().state(), unit_state::degraded);

    if (is_cleared) {
      EXPECT_TRUE(send(BMIC_CLEAR_CONFIG, with(bytes(8), {{0, 4, 2}, {4, 4, 1}})).good());
      wait_for(unit_state::ok);
      EXPECT_TRUE(xor_is_zero({0, 6}, 0, blocks));
      EXPECT_TRUE(holds(0, blocks, 1));
    } else {
      ASSERT_TRUE(unit().remove().good());
      EXPECT_TRUE(StoredCopy(server.drive(6)).intact()) << "the other array still needs it";
      make(0, {.members = {1}}, 3);
    }
    wipe_all_disks();
  }
}

TEST_F(DisksWithAPast, AMemberReturnsToOneUnitThoughItsOtherOneIsDeleted) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid1, .members = {0, 1}, .first_block = blocks}, 2);
  server.drive(1).unplug();
  sleep_for(5s);
  ASSERT_TRUE(unit(1).remove().good());
  start_with({{0, 0}, {1, 1}});
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
}

// Our spare is missing, but the bay of the other array's disk is a free one.
TEST_F(DisksWithAPast, AnArrayThatLacksADiskIsNotOverwrittenBeforeThatComes) {
  const bytes blank = server.local_nvram().read_back(0, nvram_size);
  const auto become_a_new_controller = [&] {
    controller.reset();
    server.local_nvram().overwrite(0, blank);
  };
  for (const bool is_new : {true, false}) {
    SCOPED_TRACE(is_new ? "a new controller" : "the same controller");
    become_a_new_controller();
    start_with({{5, 5}, {6, 6}});
    make(0, {.members = {5, 6}}, 2, 0x777);
    become_a_new_controller();
    start_with({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    make(0, {.level = raid5, .members = {0, 1, 3}, .spares = {2}}, 1);
    if (is_new) become_a_new_controller();
    start_with({{0, 0}, {1, 1}, {3, 3}, {5, 4}});
    sleep_for(60s);
    restart();
    server.drive(1).unplug();
    expect_to_keep(1);
    start_with({{0, 0}, {3, 3}, {5, 5}, {6, 6}});
    expect_to_keep(2);
    EXPECT_TRUE(some_unit_holds(1));
    wipe_all_disks();
  }
}

// Disks 0 and 1 share a serial number.
class DisksOfOneName : public DisksWithAPast {
 protected:
  DisksOfOneName() : DisksWithAPast(server_with_namesakes()) {}

  static server_options server_with_namesakes() {
    server_options options = server_with_disks(8);
    for (const unsigned disk : {0, 1}) options.disks[disk].serial_number = "AA000000000000000123";
    return options;
  }
};

TEST_F(DisksOfOneName, MayMissASave) {
  start();
  make(0, {.members = {0, 1}}, 1);
  for (const unsigned late : {0, 1}) {
    cut_save({late}, [this] { controller->cli("set rebuild_priority 0", 1s); });
    start();
    EXPECT_TRUE(holds(0, blocks));
  }
}

TEST_F(DisksOfOneName, TellNobodyWhichOfThemHasTheNewestData) {
  start();
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  sleep_for(30s);
  write(0, blocks, 9);
  server.drive(1).unplug();
  sleep_for(30s);
  server.drive(0).move_to(server.bay(1));
  EXPECT_TRUE(controller->wait_for_log("Leave out all disks that were missing")) << log_tail();
}

// Disk 2 has replaced disk 0, which is in another bay when the server starts without disk 1.
TEST_F(DisksOfOneName, AreNotTakenForEachOtherWhileOneIsAway) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  sleep_for(10s);
  server.drive(2).move_to(server.bay(0));
  sleep_for(60s);
  wait_for(unit_state::ok);
  write(0, blocks, 9);
  start_with({{2, 0}, {0, 5}});
  expect_to_keep(9);
}

// Disk 2 was only tried in the place of one of them, after the mirror had failed.
TEST_F(DisksOfOneName, DoNotLoseTheirPlaceToATriedDisk) {
  start_with({{0, 0}, {1, 1}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  server.drive(0).unplug();
  server.drive(1).unplug();
  sleep_for(10s);
  server.drive(0).plug();
  server.drive(2).move_to(server.bay(1));
  sleep_for(60s);
  start_with({{0, 0}, {1, 1}, {2, 2}});
  ASSERT_TRUE(unit().accept_media().good()) << log_tail();
  expect_to_keep(1);
}

class DisksWithoutNames : public DisksWithAPast {
 protected:
  DisksWithoutNames() : DisksWithAPast(server_with_disks(8, 8 * blocks, {.serial_number = " "})) {}
};

// The spare has the part of disk 1.
TEST_F(DisksWithoutNames, SendNobodyForASpareThatIsThere) {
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

}  // namespace
