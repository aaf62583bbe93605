/*
 * Checks how the direct path shares drives with the firmware: the split of a drive's queue, the
 * host's own request to change the settings, and the enabling of units. The tests set global
 * tables by hand, call one function and compare both the state and the printed text. Reading
 * text() also empties it, so each check sees what came after the one before.
 */
#include "src/core/direct_path.h"

#include "src/core/bypass/direct_path_state.h"
#include "src/core/queues/drive_queue.h"
#include "src/ris/ris.h"
#include "tests/unit/core/request_core_fixture.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

using DirectPathTest = RequestCoreTest;

TEST_F(DirectPathTest, TheFirmwaresShareOfAQueueFollowsTheHostsLoad) {
  drive_params_entry& params = drive_params[0];
  params.accel_io_path_enabled = 1;
  params.wcd_que_depth = 32;
  params.bmic_qdepth_limit = 24;
  const struct {
    // With 13 outstanding a limit of 16 falls to 12, with 20 it falls to 8, and with 4 a limit of
    // 8 rises to 12. The last row exceeds the reported 24 by one, which brings the message checked
    // below.
    uint32_t busy, before, after;
  } cases[] = {{20, 16, 8}, {4, 16, 16}, {4, 8, 12}, {10, 16, 16}, {13, 16, 12}, {25, 32, 8}};
  for (const auto& row : cases) {
    drive_queues[0].outstanding = row.busy;
    params.qdepth_limit = static_cast<uint16_t>(row.before);
    EXPECT_EQ(aio_adjust_drive_qdepth(0), row.after != row.before) << row.busy;
    EXPECT_EQ(params.qdepth_limit, row.after) << row.busy;
  }
  EXPECT_THAT(text(), HasSubstr("maximum reported qdepth for D000 (reported=24, queued=25)"));
}

TEST_F(DirectPathTest, TheHostsRequestIsRefusedForAnUnknownUnitOrWhenItIsShort) {
  uint8_t data[] = {4, 1, 0, 0, 5, 0, 0, 0};
  scatter_gather_element list = {reinterpret_cast<uint64_t>(data), sizeof data, 0};
  lreq_struct& logical = *lreq_alloc();
  logical.transfer.sg = &list;
  logical.transfer.sg_count = 1;
  EXPECT_EQ(fwdebug_set_aio(logical), 4u);
  EXPECT_THAT(text(), AllOf(HasSubstr("Host directly changed the AIO settings"),
                            HasSubstr("U05 is not a valid unit")));
  // Four bytes end before the 5 that names the unit.
  list.length = 4;
  EXPECT_EQ(fwdebug_set_aio(logical), 4u);
  EXPECT_EQ(text(), "");
}

TEST_F(DirectPathTest, ACachedUnitKeepsThoseOnItsDrivesOffTheDirectPath) {
  image.add_unit(1, raid_0, {2, 3});
  image->ctlr.cache.cache_status = cache_status_configured;
  image->ctlr.cache.logical_drive_disable_map[0] = 1;
  aio_allow_units(any_unit, true);
  aio_set_unit_enable(0, true);
  EXPECT_FALSE(aio_unit_enabled[0]);
  EXPECT_THAT(text(),
              HasSubstr("Rejecting AIO enable for U00. Caching is enabled for U01 on D002"));

  // Unit n has bit n, so 3 excludes both units.
  image->ctlr.cache.logical_drive_disable_map[0] = 3;
  aio_set_unit_enable(0, true);
  EXPECT_TRUE(aio_unit_enabled[0]);

  ris_free_metadata();
  EXPECT_FALSE(aio_unit_enabled[0]) << "the bypass would read an image that is gone";
}

}  // namespace
