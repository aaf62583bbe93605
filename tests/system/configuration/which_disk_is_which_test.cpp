// Disks change their bays, are replaced or cloned, or share a serial number, and each is still
// found at its own place in its units: rule 1 of src/ris/load/history.h.
#include "host/kernel/clock.h"
#include "src/base/management_codes.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using WhichDiskIsWhich = DisksWithAPast;

TEST_F(WhichDiskIsWhich, AUsedDiskInAMembersBayNeitherCountsAsTheMemberNorWinsTheVote) {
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

TEST_F(WhichDiskIsWhich, AUsedDiskIsNoMemberEvenIfNoCopyListsSerialNumbers) {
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

// A mirror and a RAID 0 lie on the same disks, and the mirror has got a new one in place of disk 1.
class WhichDiskIsWhichInTwoUnits : public DisksWithAPast {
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

TEST_F(WhichDiskIsWhichInTwoUnits, ARaid0sDiskServesAgainInItsOwnBayThoughAMirrorHasReplacedIt) {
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
TEST_F(WhichDiskIsWhichInTwoUnits, ARaid0sDiskServesAgainOnceItsSuccessorInAMirrorIsTakenOut) {
  for (const unsigned bay : {1, 4}) {
    SCOPED_TRACE(bay);
    replace_disk_of_mirror();
    start_with({{0, 0}, {1, 1}, {2, 4}});
    start_with({{0, 0}, {1, bay}});
    expect_both_units_whole();
  }
}

// Its mirror went on without it, and has failed since.
TEST_F(WhichDiskIsWhich, ADiskStaysTheSpareThatItHasBecome) {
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

// A copy takes the place of its original, at once or when that has gone on, or gives it back.
TEST_F(WhichDiskIsWhich, AMemberAndItsCopyAreNeverTakenForEachOther) {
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

// The copy stays in the server, which has also been started without the original.
TEST_F(WhichDiskIsWhich, ADiskIsStillTheNewestBesideItsCopy) {
  start_raid0_with_old_copy_of_its_disk();
  start_with({{1, 1}, {2, 4}});
  ASSERT_EQ(unit().state(), unit_state::failed);
  start_with({{0, 0}, {1, 1}, {2, 4}});
  if (unit().state() == unit_state::failed) {
    EXPECT_TRUE(unit().accept_media().good());
  }
  EXPECT_TRUE(holds(0, blocks, 9));
}

TEST_F(WhichDiskIsWhich, AMemberWhoseCopyIsUnreadableIsNoWrongReplacement) {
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

// Disks 0 and 1 have changed places.
TEST_F(WhichDiskIsWhich, ADiskThatMovedAndDiesWhileAStartRestoresItsCopyCostsNoOther) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid5, .members = {0, 1, 2}}, 1);
  place({{0, 1}, {1, 0}, {2, 2}});
  start_and_lose(1);
  EXPECT_TRUE(holds(0, blocks, 1)) << log_tail();
  start_with({{0, 1}, {2, 2}});
  expect_to_keep(1);
}

TEST_F(WhichDiskIsWhich, AnUnusedDiskIsNoWrongReplacementWhereOthersHaveMoved) {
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

TEST_F(WhichDiskIsWhich, ADiskThatWasExchangedDoesNotReturnAsItsSuccessor) {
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

TEST_F(WhichDiskIsWhich, AMemberThatWasAwayIsRebuiltInAnyBay) {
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
TEST_F(WhichDiskIsWhich, AMemberReturnsToTheUnitThatItWasInLast) {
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
TEST_F(WhichDiskIsWhich, AMemberThatBecameASpareReturnsAsTheSpare) {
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

// Disks 0 and 1 share a serial number.
class WhichDiskIsWhichAmongNamesakes : public DisksWithAPast {
 protected:
  WhichDiskIsWhichAmongNamesakes() : DisksWithAPast(server_with_namesakes()) {}

  static server_options server_with_namesakes() {
    server_options options = server_with_disks(8);
    for (const unsigned disk : {0, 1}) options.disks[disk].serial_number = "AA000000000000000123";
    return options;
  }
};

TEST_F(WhichDiskIsWhichAmongNamesakes, NamesakesMayMissASave) {
  start();
  make(0, {.members = {0, 1}}, 1);
  for (const unsigned late : {0, 1}) {
    cut_save({late}, [this] { controller->cli("set rebuild_priority 0", 1s); });
    start();
    EXPECT_TRUE(holds(0, blocks));
  }
}

TEST_F(WhichDiskIsWhichAmongNamesakes, NamesakesTellNobodyWhichOfThemHasTheNewestData) {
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
TEST_F(WhichDiskIsWhichAmongNamesakes, NamesakesAreNotTakenForEachOtherWhileOneIsAway) {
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
TEST_F(WhichDiskIsWhichAmongNamesakes, NamesakesDoNotLoseTheirPlaceToATriedDisk) {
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

}  // namespace
