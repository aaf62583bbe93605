// Which disks a start may overwrite, and which it leaves as they are, since they may have data that
// no other disk has: rules 2 and 7 of src/ris/load/history.h, and the records of
// src/ris/state/data_holders.h.
#include "host/kernel/clock.h"
#include "tests/system/configuration/disks_with_a_past.h"

using namespace host;
using namespace std::chrono_literals;
using enum raid_level;

namespace {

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
