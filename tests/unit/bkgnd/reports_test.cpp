// What takes days, or hardware that the simulated server lacks.
#include "src/bkgnd/surface_analysis.h"
#include "src/drive/common/setup/log_pages.h"
#include "src/event/event_notifier.h"
#include "tests/support/pool_fixture.h"
#include "tests/support/test_image.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using DailyReportTest = PoolTest;

// The report is run once for each simulated day. The 7th run complains and the 6 before it print
// nothing, so a week passes between complaints.
TEST_F(DailyReportTest, ComplainsEveryWeekWithoutAPassAndTellsWhenOneHasCome) {
  init_event_notifier();
  TestImage image;
  surface_record& surface = image.add_unit(3, raid_5, {0, 1, 2}).surface;
  // A second unit without redundancy runs along as a control: after all 257 reports its day count
  // must still be 0.
  image.add_unit(4, raid_0, {3});
  const auto after_days = [&](unsigned days) {
    // Throws away what was printed before, so that the result holds only the output of these days.
    text();
    while (days--) surface_daily_report();
    return text();
  };
  EXPECT_EQ(after_days(6), "");
  EXPECT_THAT(after_days(1), HasSubstr("U03 has not completed a Surface Analysis pass in 7 days."));
  // 6 + 1 + 248 makes 255 days, the largest number that eight bits hold. The next report must
  // still complain, and names 245, which is a multiple of 7.
  after_days(255 - 7);
  EXPECT_THAT(after_days(1), HasSubstr("in 245 days.")) << "the count doesn't wrap to 0";

  // A higher pass count is all the report needs to tell that a pass has ended. It then starts the
  // days again from 0.
  surface.passes++;
  EXPECT_THAT(after_days(1), HasSubstr("U03 has completed a surface analysis pass."));
  EXPECT_EQ(surface.days_since_last_sa_pass, 0);
  EXPECT_EQ(image->array.logical[4].cfg.surface.days_since_last_sa_pass, 0);
}

using ScanResetTest = PoolTest;

// Configuration commands wait for the operation, so no host can bring this about at will.
TEST_F(ScanResetTest, TheEndOfAnOperationFromBeforeIsOnlyCounted) {
  TestImage image;
  logical_cfg& unit = image.add_unit(3, raid_5, {0, 1, 2});
  unit.surface.block = unit.offset_to_data + 128;
  sa = {};
  // One request is under way in two parts. Its end lies 256 blocks into the data, while the unit's
  // position is at 128.
  sa.vol[3] = {.running = 1,
               .non_blocking_outstanding = 1,
               .outstanding_sub_operations = 2,
               .operation_end = unit.offset_to_data + 256};
  surface_operations_outstanding = 1;

  // The reset puts the position back to the start of the data while both parts are still to
  // complete.
  surface_reset_unit(3);
  // The first part leaves the request outstanding; only the second one ends it.
  surface_request_complete(3);
  EXPECT_EQ(surface_operations_outstanding, 1u);
  surface_request_complete(3);
  EXPECT_EQ(surface_operations_outstanding, 0u);
  EXPECT_EQ(sa.vol[3].non_blocking_outstanding, 0);
  // Had the late completion stored its operation_end, the new scan would skip the first 256
  // blocks.
  EXPECT_EQ(uint64_t{unit.surface.block}, uint64_t{unit.offset_to_data});
  EXPECT_EQ(sa.current_max_mem_usage, 0u);
}

TEST(LogPageTest, OnlyParametersWithinThePageAndWithinWhatCameCount) {
  using bytes = std::vector<uint8_t>;
  const auto codes_in = [](const bytes& page) {
    std::vector<uint16_t> codes;
    for_each_log_parameter(page, 0x15, [&](uint16_t code, auto) { codes.push_back(code); });
    return codes;
  };
  // Four header bytes with the length 14, then parameter 0 with 4 bytes of value (8 in all) and
  // parameter 7 with 2 (6 in all). The top bit of 0x95 isn't part of the page code 0x15.
  bytes page = {0x95, 0, 0, 14, 0, 0, 0, 4, 0, 0, 1, 2, 0, 7, 0, 2, 9, 9};
  EXPECT_THAT(codes_in(page), ElementsAre(0, 7));
  EXPECT_EQ(background_scan_power_on_minutes(page), 0x102u);
  EXPECT_FALSE(log_parameter_value<be32>(page, 0x15, 7)) << "it is too short";

  // Parameter 7 needs 6 bytes and only 5 came, so it is left out whole.
  EXPECT_THAT(codes_in({page.begin(), page.end() - 1}), ElementsAre(0));
  EXPECT_THAT(codes_in({page.begin(), page.begin() + 3}), IsEmpty());
  // Now all bytes are there, but the page's own length ends one byte before parameter 7 does.
  page[3] = 13;
  EXPECT_THAT(codes_in(page), ElementsAre(0));
  page[0] = 0x11;
  EXPECT_THAT(codes_in(page), IsEmpty());
}

}  // namespace
