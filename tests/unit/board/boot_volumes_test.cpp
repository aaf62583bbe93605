// The drives and units that the server boots from.
#include <gtest/gtest.h>

#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/drive/common/drive_params.h"

namespace {

// Taking the array by reference keeps its size, so sizeof gives 16 here and not the size of a
// pointer.
void set_identifier(uint8_t (&identifier)[16], uint8_t value) {
  memset(identifier, value, sizeof identifier);
}

TEST(BootVolumes, DrivesAreFoundByTheirIdentifier) {
  // Static, because the global drive_params still points here after the test, and because it
  // starts out zeroed: no drive has an identifier yet.
  static drive_params_entry drives[MAX_BMIC_DRIVES];
  drive_params = drives;
  local_nvram& image = local_nvram_image;
  uint16_t primary;
  uint16_t secondary;
  set_identifier(image.primary_boot_unit_id, 0);
  set_identifier(image.secondary_boot_unit_id, 0);
  // Both results are written even when nothing is found; the variables had no value before.
  EXPECT_FALSE(boot_vol_find_drives(&primary, &secondary));
  EXPECT_EQ(primary, 0xFFFF) << "drives without an identifier must not match";

  set_identifier(drive_params[3].page83_identifier, 33);
  set_identifier(drive_params[31].page83_identifier, 44);
  // The primary is the drive with the higher index, so the order of the drives can't decide which
  // is which.
  set_identifier(image.primary_boot_unit_id, 44);
  set_identifier(image.secondary_boot_unit_id, 33);
  EXPECT_TRUE(boot_vol_find_drives(&primary, &secondary));
  EXPECT_EQ(primary, 31);
  EXPECT_EQ(secondary, 3);

  set_identifier(image.secondary_boot_unit_id, 44);
  boot_vol_find_drives(&primary, &secondary);
  EXPECT_EQ(primary, 31);
  EXPECT_EQ(secondary, 0xFFFF) << "a boot volume isn't both";
}

}  // namespace
