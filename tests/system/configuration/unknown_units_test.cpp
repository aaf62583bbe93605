// A disk has a part of a unit that the configuration lacks. It is left as it is, since the rest may
// come later, but it is free if the unit was deleted: rule 6 of src/ris/load/history.h.
#include "host/kernel/clock.h"
#include "src/base/management_codes.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

using UnknownUnits = DisksWithAPast;

TEST_F(UnknownUnits, ASpareAtWorkMayBeTheLastOrTheFirstToHearThatItsUnitIsDeleted) {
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

TEST_F(UnknownUnits, AReplacedMemberReturnsAsTheSpareOfOthersEvenIfItsUnitIsDeleted) {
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

TEST_F(UnknownUnits, AnArrayThatWasAwayLeavesItsFormerSpareToALaterUnit) {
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

// The spare has the newest data alone, slips out, and is kept when it is back.
TEST_F(UnknownUnits, ADeletedUnitDoesNotReturnFromTheSpareThatWasKeptForIt) {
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

// The old disk has started alone, and by its copy all other units have failed. So the deleted unit
// may be back, until it is deleted once more.
TEST_F(UnknownUnits, ADeletedUnitDoesNotOverwriteItsSuccessor) {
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

TEST_F(UnknownUnits, AMirrorGetsItsDiskBackThoughItsNeighbourThereWasDeletedMeanwhile) {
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

// Ours come back into the bays that two of its disks had.
TEST_F(UnknownUnits, AStrangersMissingDisksDoNotCostUsOurs) {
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

// Half of a stranger's mirror and half of ours: nothing tells which is at home here. The stranger
// misses a member, and a spare too.
TEST_F(UnknownUnits, AStrangerMayHideAUnitButNotOverwriteIt) {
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

TEST_F(UnknownUnits, AStrangersMissingMemberCostsUsNoDiskEvenIfWeHaveItsUnit) {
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

// Half of a mirror may have been put aside before its unit was deleted.
TEST_F(UnknownUnits, ADiskOfADeletedUnitIsRebuiltOnlyIfItIsPluggedInUnderPower) {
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
TEST_F(UnknownUnits, ADiskOfAnotherArrayIsRebuiltOnceItIsClearedAndFreeOnceItsUnitIsDeleted) {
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

TEST_F(UnknownUnits, AMemberReturnsToOneUnitThoughItsOtherOneIsDeleted) {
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
TEST_F(UnknownUnits, AnArrayThatLacksADiskIsNotOverwrittenBeforeThatComes) {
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

}  // namespace
