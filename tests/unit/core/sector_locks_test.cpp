#include "src/parse/recovery/sector_locks.h"

#include "src/core/stripe_locks/stripe_lock.h"
#include "tests/unit/core/request_core_fixture.h"

namespace {

using SectorLocksTest = RequestCoreTest;

TEST_F(SectorLocksTest, DoNotRelyOnTheLockOfAnotherPartOfTheCommand) {
  drive_params[0].physical_block_size_shift_factor = 5;
  const block_run two_rows = {0, 32};
  preq_struct& failed = request(0, 16);
  uint16_t other_part;
  ASSERT_FALSE(try_lock_stripe_range(48, 1, 0, *failed.logical, failed.stripe_index));
  ASSERT_FALSE(try_lock_stripe_range(0, 1, 0, *failed.logical, other_part));
  sector_locks rest;
  EXPECT_EQ(rest.take(failed, unit, two_rows), rest_of_sector::being_written);
  unlock_stripe(0, other_part);
  EXPECT_EQ(rest.take(failed, unit, two_rows), rest_of_sector::at_rest);
  EXPECT_TRUE(stripe_is_locked(0, unit, 0, 48));
}

}  // namespace
