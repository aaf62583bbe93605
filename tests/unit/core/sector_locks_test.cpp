/*
 * Checks when the rest of a physical sector around a failed request may be taken: sector_locks
 * reports being_written while another part's lock is in the way, and at_rest once it holds the
 * rest itself.
 */
#include "src/parse/recovery/sector_locks.h"

#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/error_task.h"
#include "tests/unit/core/request_core_fixture.h"

namespace {

using SectorLocksTest = RequestCoreTest;

TEST_F(SectorLocksTest, DoNotRelyOnTheLockOfAnotherPartOfTheCommand) {
  // A sector has 2^5 = 32 blocks and so spans two strips of 16. Drive block 16 is in the second
  // row, which begins at block 48 of the unit.
  drive_params[0].physical_block_size_shift_factor = 5;
  const block_run two_rows = {0, 32};
  preq_struct& failed = request(0, 16);
  uint16_t other_part;
  ASSERT_FALSE(try_lock_stripe_range(48, 1, 0, *failed.logical, failed.stripe_index));
  ASSERT_FALSE(try_lock_stripe_range(0, 1, 0, *failed.logical, other_part));
  sector_locks rest;
  // The lock on the first row has the same owner and still counts as foreign.
  EXPECT_EQ(rest.take(failed, unit, two_rows), rest_of_sector::being_written);
  unlock_stripe(0, other_part);
  EXPECT_EQ(rest.take(failed, unit, two_rows), rest_of_sector::at_rest);
  EXPECT_TRUE(stripe_is_locked(0, unit, 0, 48));
}

// A part that has failed comes back to its own blocks, but not to those of the others.
TEST_F(SectorLocksTest, WaitForAPartOfACommandWhoseOtherPartHasFailed) {
  drive_params[0].physical_block_size_shift_factor = 6;
  const block_run four_rows = {0, 64};
  preq_struct& failed = request(0, 16);
  preq_struct& other = request(0, 32);
  uint16_t other_part;
  ASSERT_FALSE(try_lock_stripe_range(48, 1, 0, *failed.logical, failed.stripe_index));
  ASSERT_FALSE(try_lock_stripe_range(96, 1, 0, *other.logical, other.stripe_index));
  ASSERT_FALSE(try_lock_stripe_range(0, 1, 0, *other.logical, other_part));
  recover_q.push_back(other);
  sector_locks rest;
  EXPECT_EQ(rest.take(failed, unit, four_rows), rest_of_sector::being_written);
  // `other` keeps its own lock on the third row, at 96, but as it is in recover_q this one doesn't
  // count.
  unlock_stripe(0, other_part);
  EXPECT_EQ(rest.take(failed, unit, four_rows), rest_of_sector::at_rest);
  recover_q.remove(other);
}

}  // namespace
