/*
 * Builds an image with two units, alters it through a callback, gives it a checksum that fits the
 * altered contents, and hands it to ris_validate_copy. Because the checksum is computed after the
 * change, a refusal comes from the altered value and not from a stale sum. One test walks a table
 * of changes and compares the verdicts. The other two look at an accepted copy afterwards, since
 * validation also rewrites the image in place: it replaces unusable numbers and wipes leftovers of
 * units that aren't there.
 */
#include <gmock/gmock.h>

#include <bit>
#include <cstring>

#include "src/base/crc32.h"
#include "src/ris/image/copies.h"
#include "tests/support/machine_fixture.h"
#include "tests/support/test_image.h"

namespace {

struct spoilt_copy {
  // The source text of the change, printed when the case fails.
  const char* what;
  void (*change)(ris_metadata& copy);
  ris_copy_result result;
};

class ValidationTest : public MachineTest {
 protected:
  // A RAID 5 and a mirror, changed and then stored as a save would.
  static ris_copy_result validate(TestImage& image, void (*change)(ris_metadata&)) {
    // Units 0 and 2 leave a gap at 1, so there is a unit that doesn't exist below the highest one
    // in use. The cases for unit 1 depend on that gap.
    image.add_unit(0, raid_5, {0, 1, 2});
    image.add_unit(2, raid_mirror, {3, 4}, {.spares = {5}});
    ris_header& header = image->header.header;
    // This has to come before the change, or it would overwrite a valid_length that a case sets on
    // purpose.
    header.valid_length = ris_valid_length(2);
    change(*image);

    // A case may store an absurd length. The clamp keeps the sum inside the image and the
    // subtraction below from wrapping: 16 becomes 52, which leaves 0 bytes to sum from byte 52,
    // and UINT32_MAX becomes the longest valid length.
    const uint32_t length = std::clamp(header.valid_length, 52u, ris_longest_valid_length);
    auto stored = std::bit_cast<ris_stored_header>(header);
    // Version and length are assigned through the stored type, and the header goes back into the
    // image before the sum is taken. For older versions the sum begins at byte 8, so a later write
    // could change bytes that it covers.
    stored.version = header.version;
    stored.valid_length = header.valid_length;
    const uint32_t start = header.version < ris_version ? 8 : 52;
    header = std::bit_cast<ris_header>(stored);
    stored.crc = crc32_ieee(reinterpret_cast<uint8_t*>(&*image) + start, length - start);
    header = std::bit_cast<ris_header>(stored);
    return ris_validate_copy(*image, 0);
  }
};

// Both helpers are tied to the unit numbers that validate() adds: 0 for the RAID 5 and 2 for the
// mirror.
logical_cfg& parity(ris_metadata& copy) { return copy.array.logical[0].cfg; }
logical_cfg& mirror(ris_metadata& copy) { return copy.array.logical[2].cfg; }

// For a transformation from the layout that it has.
void queue(ris_metadata& copy, uint8_t unit) {
  // The old layout is stored under the unit's own number, and the unit takes the next free place
  // in the queue. A first call for unit 0 fills place 0 and makes the count 1; a second call puts
  // the same unit in place 1, which is the duplicate that the table expects to be refused.
  copy.array.logical_old_cfg[unit] = parity(copy);
  copy.array.logical[unit].logical_old_cfg_index = unit;
  copy.array.expand_unit_queue[copy.array.expand_unit_count++] = unit;
}

// Yields two initializers, the text and a lambda without captures that converts to the function
// pointer. Semicolons may separate statements, but a comma outside parentheses would split the
// macro's argument.
#define CHANGE(statements) #statements, [](ris_metadata & c) { statements; }

// Numbers that contradict each other are refused even if each is plausible alone. The RAID 5 on
// three drives has two data strips per row, so a strip of 1024 needs a row of 2048 and passes;
// doubling only blocks_per_row fails. The verdict matters as well as the refusal: broken counts
// and queues give ris_copy_invalid, while versions and unit layouts that can't be handled give
// ris_copy_unsupported.
TEST_F(ValidationTest, AcceptsOnlyCopiesWhoseNumbersAreSafeToUse) {
  const spoilt_copy cases[] = {
      {CHANGE(c.header.header.version = 329), ris_copy_valid},
      {CHANGE(c.header.header.valid_length = UINT32_MAX), ris_copy_valid},
      {CHANGE(parity(c).strip_size = 1024; parity(c).blocks_per_row = 2048), ris_copy_valid},
      {CHANGE(c.header.header.inactive_spare_drive = 1), ris_copy_idle_spare},

      {CHANGE(c.header.header.signature[7] = 0), ris_copy_invalid},
      {CHANGE(c.header.header.valid_length = 16), ris_copy_invalid},
      {CHANGE(c.header.bmic_index = 32), ris_copy_invalid},
      {CHANGE(c.array.logical_drive_count = 3), ris_copy_invalid},
      {CHANGE(c.array.physical_drive_count = 33), ris_copy_invalid},
      {CHANGE(c.array.last_unit_in_use = 1), ris_copy_invalid},
      {CHANGE(c.array.last_unit_in_use = 20; c.array.logical[20].cfg = mirror(c)),
       ris_copy_invalid},
      {CHANGE(c.array.expand_unit_count = 65), ris_copy_invalid},
      {CHANGE(c.array.expand_unit_count = 1), ris_copy_invalid},  // without an old layout
      {CHANGE(c.array.expand_unit_count = 1; c.array.expand_unit_queue[0] = 64), ris_copy_invalid},
      {CHANGE(queue(c, 1)), ris_copy_invalid},  // there is no such unit
      {CHANGE(queue(c, 0); queue(c, 0)), ris_copy_invalid},
      {CHANGE(queue(c, 0)), ris_copy_valid},

      {CHANGE(c.header.header.version = 8; c.header.header.valid_length = 269344),
       ris_copy_unsupported},
      {CHANGE(c.header.header.version = 330), ris_copy_unsupported},
      {CHANGE(parity(c).fault_tolerance_mode = raid_6), ris_copy_unsupported},
      {CHANGE(parity(c).strip_size = 48), ris_copy_unsupported},
      {CHANGE(parity(c).blk_size_shift_factor = 200), ris_copy_unsupported},
      {CHANGE(mirror(c).strip_size = 1024; mirror(c).blocks_per_row = 1024), ris_copy_unsupported},
      {CHANGE(parity(c).physical_drive_count = 200), ris_copy_unsupported},
      {CHANGE(parity(c).primary_drive_count = 0), ris_copy_unsupported},
      {CHANGE(parity(c).blocks_per_row = 0), ris_copy_unsupported},
      {CHANGE(parity(c).blocks_per_row *= 2), ris_copy_unsupported},
      {CHANGE(parity(c).blocks_on_volume *= 2), ris_copy_unsupported},
      {CHANGE(parity(c).blocks_on_volume = 0), ris_copy_unsupported},
      // Its first strip of 128 blocks lies on one member alone.
      {CHANGE(parity(c).blocks_on_volume = 140; parity(c).blocks_per_drive = 127),
       ris_copy_unsupported},
      {CHANGE(parity(c).blocks_on_volume = 140; parity(c).blocks_per_drive = 128), ris_copy_valid},
      {CHANGE(mirror(c).primary_drive_count = 2), ris_copy_unsupported},
      {CHANGE(parity(c).offset_to_data = UINT64_MAX), ris_copy_unsupported},
      {CHANGE(mirror(c).drive_map[1] = 32), ris_copy_unsupported},
      {CHANGE(mirror(c).drive_map[1] = mirror(c).drive_map[0]), ris_copy_unsupported},
      {CHANGE(map_add(mirror(c).spare_assignment_map, 32)), ris_copy_unsupported},
      {CHANGE(c.array.expand_unit_count = 1; c.array.logical[0].logical_old_cfg_index = 3),
       ris_copy_unsupported},
  };
  for (const spoilt_copy& each : cases) {
    // Each case needs a fresh image, because validate() adds the units to it and the previous
    // change would still be there.
    TestImage image;
    EXPECT_EQ(validate(image, each.change), each.result) << each.what;
  }
}

TEST_F(ValidationTest, MendsNumbersAndIgnoresWhatLiesBeyondTheChecksum) {
  TestImage image;
  const ris_copy_result result = validate(image, [](ris_metadata& copy) {
    copy.disk.global_spare_map[1] = copy.disk.global_spare_map[32] = 9000;
    copy.events.write_index = 60000;
    // The same index 3 makes the copy unsupported in the table above, where the unit is queued.
    // Here nothing will use the old layout, so the index is merely reset.
    copy.array.logical[0].logical_old_cfg_index = 3;  // it isn't queued
    parity(copy).drive_state[1] = 200;
    // The RAID 5 has members 0 to 2, so entry 3 is beyond its last member. A bad number there is
    // replaced, whereas one for a real member refuses the copy.
    parity(copy).drive_map[3] = 9000;
    // Bits 0, 2 and 3 are set, but bit 3 stands for a fourth member that the unit doesn't have.
    // Validation drops it and leaves 0b101.
    copy.disk.data_holders[0].members_with_data = 0b1101;
    parity(copy).num_parity_groups = parity(copy).drives_per_parity_group = 0;
    copy.array.remap.remap_interrupted = 1;
    copy.array.remap.bad_blocks = 9;
    // The first save to a blank drive, cut behind the last unit: zeros read as a unit in state OK.
    std::memset(static_cast<void*>(&copy.array.logical[3]), 0, 20 * sizeof(ris_logical));
  });
  // The checks below make sense only for an accepted copy, so the test ends here otherwise.
  ASSERT_EQ(result, ris_copy_valid);
  // An unusable entry falls back to its own index: 1 for entry 1 and 32 for entry 32.
  EXPECT_EQ(image->disk.global_spare_map[1], 1);
  EXPECT_EQ(image->disk.global_spare_map[32], 32);
  EXPECT_EQ(image->events.write_index, 0);
  EXPECT_EQ(image->array.logical[0].logical_old_cfg_index, no_old_cfg);
  EXPECT_EQ(image->array.logical[0].cfg.drive_state[1], drive_failed);
  EXPECT_EQ(image->array.logical[0].cfg.drive_map[3], no_such_drive);
  EXPECT_EQ(image->disk.data_holders[0].members_with_data, 0b101u);
  // Zero groups of zero drives turn into one group of all three members.
  EXPECT_EQ(image->array.logical[0].cfg.num_parity_groups, 1);
  EXPECT_EQ(image->array.logical[0].cfg.drives_per_parity_group, 3);
  EXPECT_EQ(image->array.remap.remap_interrupted, 0);
  EXPECT_EQ(image->array.logical[3].cfg.volume_state, volume_UNUSED);
}

TEST_F(ValidationTest, NothingIsLeftOfUnitsThatDoNotExist) {
  TestImage image;
  const ris_copy_result result = validate(image, [](ris_metadata& copy) {
    // Unit 1 gets a complete layout and is then marked unused, and old layout 5 belongs to no
    // queued unit. Both look real to code that doesn't check, so validation has to erase them.
    copy.array.logical[1].cfg = copy.array.logical_old_cfg[5] = parity(copy);
    copy.array.logical[1].cfg.volume_state = volume_UNUSED;
    copy.disk.data_holders[1].members_with_data = 0b111;
    map_add(copy.ctlr.cache.cache_failure_map, 1);
    map_add(copy.array.expand_failure_map, 1);
  });
  ASSERT_EQ(result, ris_copy_valid);
  // Unit 9 was not touched by the change and serves as the plain case beside the two leftovers.
  for (const logical_cfg& unit : {image->array.logical[1].cfg, image->array.logical_old_cfg[5],
                                  image->array.logical[9].cfg}) {
    logical_cfg unused = {};
    unused.volume_state = volume_UNUSED;
    // Comparing bytes catches a leftover in any field: apart from volume_state the layout must be
    // zero.
    EXPECT_EQ(std::memcmp(&unit, &unused, sizeof unit), 0);
  }
  // What is recorded about a unit outside its layout has to go too, or a unit created later under
  // number 1 would inherit it.
  EXPECT_EQ(image->disk.data_holders[1].members_with_data, 0u);
  EXPECT_FALSE(map_has(image->ctlr.cache.cache_failure_map, 1));
  EXPECT_FALSE(map_has(image->array.expand_failure_map, 1));
}

}  // namespace
