// A disk that has only missed a save still has its units' data, whether the power went meanwhile or
// the disk takes no writes: rule 4 of src/ris/load/history.h.
#include "host/kernel/clock.h"
#include "src/base/management_codes.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using MissedSaves = DisksWithAPast;

// The new layout reaches only the spare, of which the returning member's copy knows little.
TEST_F(MissedSaves, AMemberReturnsAlthoughTheSaveOfItsUnitsNewLayoutWasCut) {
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

// Disk 4 is tried in the bay of a RAID 0's disk. It alone gets the next save, and then half of the
// mirror is gone.
TEST_F(MissedSaves, AMirrorServesThoughTheLastSaveReachedOnlyADiskThatWasTried) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}}, 1);
  make(1, {.level = raid0, .members = {2}}, 2);
  start_with({{0, 0}, {1, 1}, {4, 2}});
  cut_save({0, 1}, [this] { controller->cli("set rebuild_priority 16", 1s); });
  start_with({{0, 0}, {4, 2}});
  expect_to_keep(1);
}

TEST_F(MissedSaves, ASpareMayBeTheOnlyOneThatKnowsOfALostMember) {
  start_with({{0, 0}, {1, 1}, {2, 2}});
  make(0, {.level = raid1, .members = {0, 1}, .spares = {2}}, 1);
  cut_save({1}, [this] {
    server.drive(0).unplug();
    sleep_for(2s);
  });
  start();
  expect_to_keep(1);
}

TEST_F(MissedSaves, AHalfBuiltSpareIsFreeAgainThoughTheSaveOfItsReleaseWasCut) {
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

// Only the strangers' disks get that start's save, which also names a disk of ours as new.
TEST_F(MissedSaves, AnArrayIsTakenOverThoughThePowerGoesAndOneOfOurDisksComesBackJustThen) {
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

// Disks 3 and 4 go read-only while the mirror lacks disk 1, at once or one after the other, so they
// never hear of what becomes of it. Later disk 0 drops out. The power is off when it is put back
// in, or a new one, or none.
TEST_F(MissedSaves, AMirrorOutlivesItsDisksBesideSomeThatTakeNoWrites) {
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
TEST_F(MissedSaves, AMirrorOutlivesItsDisksBesideOneThatTookNoWritesUnderOtherFirmware) {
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

TEST_F(MissedSaves, ADiskThatFailedInOneBayServesAnotherUnitElsewhere) {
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

TEST_F(MissedSaves, AnArrayIsTakenOverEvenIfThePowerGoesMeanwhile) {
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

TEST_F(MissedSaves, AnArrayThatWasAwayIsTakenBackEvenIfThePowerGoesMeanwhile) {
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

TEST_F(MissedSaves, DisksMayChangeBaysBeforeAndAfterASaveThatWasCut) {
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

}  // namespace
