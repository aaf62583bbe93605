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
