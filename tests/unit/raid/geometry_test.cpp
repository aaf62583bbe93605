// Where blocks lie.
#include "src/raid/common/geometry.h"

#include <gmock/gmock.h>

#include <numeric>

#include "src/raid/common/parity/operations.h"
#include "src/raid/common/striping.h"
#include "tests/unit/raid/raid_fixture.h"

using testing::ElementsAre;
using testing::FieldsAre;

namespace {

using GeometryTest = RaidFixture;

std::vector<uint16_t> first_drives(size_t count) {
  std::vector<uint16_t> drives(count);
  std::iota(drives.begin(), drives.end(), 0);
  return drives;
}

// Each value builds on those before it, so the order matters. Nine drives in 3 groups give 3
// drives a group, 2 of them for data; with strips of 16 a row has 32 blocks, counted within one
// group. With 160 blocks a drive the unit has 160 * 2 * 3 = 960.
logical_cfg& in_groups(logical_cfg& unit, uint8_t groups) {
  unit.data_distribution_mode = distribution_parity_groups;
  unit.num_parity_groups = groups;
  unit.drives_per_parity_group = unit.physical_drive_count / groups;
  unit.primary_drive_count = unit.drives_per_parity_group - 1;
  unit.blocks_per_row = unit.primary_drive_count * unit.strip_size;
  unit.blocks_on_volume = unit.blocks_per_drive * unit.primary_drive_count * groups;
  return unit;
}

// The parity position, then those of the data columns.
std::string row_of(const logical_cfg& unit, uint64_t row) {
  const uint32_t parity = get_parity_drive_index(unit, row);
  std::string text = std::to_string(parity) + ':';
  for (uint32_t column = 0; column < unit.primary_drive_count; column++) {
    text += std::to_string(raid5_data_member_index(unit, column, parity));
  }
  return text + ' ';
}

TEST_F(GeometryTest, ParityRotatesAsTheUnitSays) {
  logical_cfg& unit = image.add_unit(0, raid_5, first_drives(4));
  const struct {
    uint8_t mode, shift;
    // Modes 0 and 2 move the parity down from the last drive, 1 and 3 up from the first. In modes
    // 0 and 1 the data fills the other drives in ascending order; in 2 and 3 it starts after the
    // parity and wraps round, as in 2:301. A shift of 1 keeps the parity in place for 2 rows. A
    // shift of 64 must keep it there for good, though shifting a 64-bit row number that far is
    // undefined in C++.
    const char* rows;
  } cases[] = {
      {0, 0, "3:012 2:013 1:023 0:123 3:012 "}, {1, 0, "0:123 1:023 2:013 3:012 0:123 "},
      {2, 0, "3:012 2:301 1:230 0:123 3:012 "}, {3, 0, "0:123 1:230 2:301 3:012 0:123 "},
      {0, 1, "3:012 3:012 2:013 2:013 1:023 "}, {0, 64, "3:012 3:012 3:012 3:012 3:012 "},
  };
  for (const auto& each : cases) {
    unit.parity_distribution_mode = each.mode;
    unit.parity_shift_factor = each.shift;
    std::string rows;
    for (uint64_t row = 0; row < 5; row++) rows += row_of(unit, row);
    EXPECT_EQ(rows, each.rows) << "mode " << +each.mode << ", shift " << +each.shift;
  }
}

// A rebuild or check that locked less would race with host writes.
TEST_F(GeometryTest, EveryBlockMapsBackAndLiesInTheLockOfItsMemberRange) {
  // The data starts at block 8 of each drive, so a mapping that forgets the offset cannot come
  // back to the same block.
  const test_unit_options options = {.strip = 16, .blocks_per_drive = 160, .offset = 8};
  logical_cfg& rotating = image.add_unit(3, raid_5, first_drives(5), options);
  rotating.parity_distribution_mode = 3;
  rotating.parity_shift_factor = 0;
  for (const logical_cfg* unit :
       {&image.add_unit(0, raid_0, first_drives(3), options),
        &image.add_unit(1, raid_mirror, first_drives(4), options),
        &in_groups(image.add_unit(2, raid_5, first_drives(9), options), 3), &rotating}) {
    const bool parity = unit->fault_tolerance_mode == raid_5;
    for (uint64_t block = 0; block < unit->blocks_on_volume; block++) {
      const stripe_location at = raid_locate_block(*unit, block);
      const uint32_t position = raid_data_position(*unit, at);
      const uint64_t member_block = unit->offset_to_data + at.member_offset;
      uint64_t back = 0;
      ASSERT_EQ((parity ? raid5_methods.reverse_map : raid_reverse_map)(*unit, position,
                                                                        member_block, back),
                reverse_map_result::data);
      ASSERT_EQ(back, block);
      // Each range ends at the block under test and reaches back by less than a strip, exactly one
      // strip of 16, or more than one. Those that would start before the data are left out.
      for (const uint64_t before : {0, 3, 16, 21}) {
        if (before > at.member_offset) continue;
        const unit_range lock = raid_member_lba_adjust(*unit, position, member_block - before,
                                                       static_cast<uint32_t>(before + 1));
        // One comparison checks both ends: if the block lay before the lock, the unsigned
        // difference would wrap round to a huge number.
        ASSERT_LT(block - lock.start, lock.length) << "block " << block << ", " << before;
      }
    }
  }
}

TEST_F(GeometryTest, AStripeMapKeepsOneRangeForEachColumn) {
  const logical_cfg& unit = image.add_unit(0, raid_0, first_drives(4));
  const raid_stripe_map map(unit, 300, 600, 10);
  EXPECT_FALSE(map.single_row);
  // Strips have 128 blocks and rows 512. Block 300 is 44 blocks into column 2, which gives 84
  // blocks there and 128 more in the next row: 212. Column 3 has 128 + 4 = 132. The buffer starts
  // at 10, so the pieces begin at 10, 94, 222 and 350, and the four counts add up to 600.
  EXPECT_THAT(std::vector(map.used().begin(), map.used().end()),
              ElementsAre(FieldsAre(44, 2, 212, 10, 84), FieldsAre(0, 3, 132, 94, 128),
                          FieldsAre(128, 0, 128, 222, 128), FieldsAre(128, 1, 128, 350, 128)));
  // Blocks 512 to 1023 are exactly the second row, while 511 and 512 lie on either side of a row
  // boundary.
  EXPECT_TRUE(raid_stripe_map(unit, 512, 512, 0).single_row);
  EXPECT_FALSE(raid_stripe_map(unit, 511, 2, 0).single_row);
}

TEST_F(GeometryTest, ZonesAreSixteenthsOfThePowerOfTwoAboveTheUnit) {
  const struct {
    uint64_t size, block, count;
    uint16_t mask;
  } cases[] = {
      {1 << 20, 0, 1 << 20, 0x00FF},
      {(1 << 20) - 1, 0, (1 << 20) - 1, 0xFFFF},
      {1 << 20, (1 << 17) - 1, 2, 0x0003},
      {uint64_t{3} << 40, uint64_t{1} << 41, 1, 0x0100},
      {5, 0, 5, 0x001F},
  };
  for (const auto& each : cases) {
    const logical_cfg unit = {.blocks_on_volume = each.size};
    EXPECT_EQ(raid_region_mask(unit, each.block, each.count), each.mask) << each.size;
  }
}

}  // namespace
