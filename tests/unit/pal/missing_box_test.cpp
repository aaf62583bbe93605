// The load of the configuration behind expanders, which SATA ports can't give.
#include <gmock/gmock.h>

#include <cstring>
#include <memory>

#include "src/base/byte_order.h"
#include "src/encl/common/boxes.h"
#include "src/pal/devices/expanders.h"
#include "src/ris/load/reconcile.h"
#include "src/tasks/io_path.h"
#include "tests/support/test_image.h"
#include "tests/unit/pal/pal_fixture.h"

using testing::HasSubstr;

namespace {

// The image has a unit in box 0, on drives 8 and 9. The start found one box, with one drive.
class MissingBoxTest : public PalTest {
 protected:
  MissingBoxTest() {
    IoPathVars.connectors_all_raid = 1;
    image.add_unit(0, raid_mirror, {8, 9});
    image->disk.box[0] = {.protocol = box_SES,
                          .connector_name = {'1', 'E'},
                          .starting_drive_index = 8,
                          .box_on_port = 1,
                          .flags = ris_box_present | ris_box_external,
                          .num_drive_entries = 4};
    to_bytes<le64>(image->disk.box[0].sas_address, 0xA0);

    expander = add(expander_on(0x0F, 0xB0));
    EXPECT_EQ(add(drive_behind(expander, 5)), 9u);
    handle = device_path(9).Handle;
    drive_params[9].drive_present = 1;
    drive_params[9].box_index = 0;
    SAS_ENCLOSURE_DATA& box = sas_enclosure[0];
    box.present = box.external = box.num_expanders = box.box_on_port = 1;
    box.protocol = box_SES;
    box.exp_dev_index[0] = static_cast<uint16_t>(expander);
    box.starting_drive_index = 8;
    box.num_drive_entries = 4;
    records[9].ris = &*image;
  }
  ~MissingBoxTest() override {
    memset(sas_enclosure, 0, sizeof sas_enclosure);
    IoPathVars.connectors_all_raid = 0;
  }

  TestImage image;
  std::vector<drive_ris_data> records{MAX_BMIC_DRIVES};
  config_load load = {records};
  uint32_t expander;
  uint64_t handle;
};

TEST_F(MissingBoxTest, AnotherBoxGivesUpTheNumberAndTheIndexesOfTheMissingOne) {
  records[9].bmic_index = 13;
  make_room_for_missing_boxes(load, *image);
  EXPECT_THAT(text(), HasSubstr("  Box 00: 1E[01] D008 - D011\n"));
  EXPECT_FALSE(sas_enclosure[0].present);
  EXPECT_EQ(sas_enclosure[1].starting_drive_index, 12);
  EXPECT_FALSE(drive_params[9].drive_present);
  EXPECT_EQ(drive_params[13].box_index, 1);
  EXPECT_EQ(device_path(13).Handle, handle);
  EXPECT_EQ(records[13].bmic_index, 13);
  EXPECT_EQ(expander_info(expander).AssignedPhytoIndex[5], 13);
  EXPECT_EQ(PAL_FEI[0].AssignedPhytoIndex[1], 9);

  EXPECT_TRUE(update_box_table(load));
  EXPECT_TRUE(image->disk.box[0].flags & ris_box_missing);
  EXPECT_EQ(image->disk.box[1].starting_drive_index, 12);
  EXPECT_FALSE(update_box_table(load));
}

TEST_F(MissingBoxTest, ANewBoxWithTheOldDrivesIsAReplacement) {
  records[9].bmic_index = 9;
  // Another server's disk outside of the box says nothing of the member that is missing there.
  const auto foreign = std::make_unique<ris_metadata>();
  records[1] = {.ris = foreign.get(), .bmic_index = 8, .ris_valid = 1};
  make_room_for_missing_boxes(load, *image);
  EXPECT_THAT(text(), HasSubstr("Box 0 replacement detected!\n"));
  EXPECT_EQ(device_path(9).Handle, handle);
  EXPECT_TRUE(update_box_table(load));
  EXPECT_NE(from_bytes<le64>(image->disk.box[0].sas_address), 0xA0u);
}

}  // namespace
