// What needs more than the server has: a root with phys of its own, external cables, enclosure
// pages, boxes with several expanders in a module.
#include <gmock/gmock.h>

#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/drive/common/expanders.h"
#include "src/drive/common/phy/checks.h"
#include "src/drive/common/phy/settings.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/phy_settings.h"
#include "src/encl/common/locations.h"
#include "src/encl/common/managed_cables.h"
#include "src/event/event_notifier.h"
#include "src/hw/board/board.h"
#include "src/pal/devices/expanders.h"
#include "tests/unit/pal/pal_fixture.h"

using testing::HasSubstr;

namespace {

class ScriptedPhyTest : public PalTest {
 protected:
  ScriptedPhyTest() {
    board_build_connectors(internal_connectors(2, {0x0F, 0xF0}));
    hw_board.min_sas_link_rate = link_rate_1_5;
    hw_board.max_sas_link_rate = link_rate_6;
    root.PhyEnable = 0;
    root.PALSetAdapterPhy = [](auto...) -> uint32_t { return pal_success; };
  }
  ~ScriptedPhyTest() override { phy_settings_lengths_table = {}; }

  static uint32_t add_behind(uint32_t parent, uint32_t phy, uint64_t address, uint64_t box_id) {
    PAL_DEVICE_DESCRIPTOR expander = expander_on(1u << phy, address);
    expander.NumHops = 2;
    expander.ParentHandle = device_path(parent).Handle;
    expander.BoxID = box_id;
    return add(expander);
  }
};

TEST_F(ScriptedPhyTest, AChangeThatFailsLeavesThePhyOffAndNothingPending) {
  add(drive_on(1));
  root.Protocol = protocol_virtual;
  phy_enable_sas_phys(0x2);
  EXPECT_THAT(text(), HasSubstr("PAL_API_SetAdapterPhy call failed (0x7)"));
  EXPECT_EQ(pal_device(1).DevState, 0u);

  root.Protocol = 0;
  phy_enable_sas_phys(0x4);
  EXPECT_THAT(text(), HasSubstr("SetAdapterPhy timed out\n"));
  EXPECT_EQ(root.PhyEnable | root.PhySettingPendingMap, 0u);

  root.PALSetAdapterPhy = [](auto...) { return root.PhySettingPendingMap = 0; };
  phy_enable_sas_phys(0x8000'0004);
  EXPECT_EQ(root.PhyEnable, 0x4u);
}

TEST_F(ScriptedPhyTest, AConnectorIsLimitedOnlyToRatesThatTheBoardHas) {
  local_nvram_image.connector_phy_rate_limits[1] = 0;
  EXPECT_FALSE(phy_set_connector_rate_limit(1, link_rate_3));
  EXPECT_FALSE(phy_set_connector_rate_limit(1, link_rate_12));
  EXPECT_FALSE(phy_set_connector_rate_limit(2, link_rate_6));
  EXPECT_TRUE(phy_set_connector_rate_limit(1, link_rate_6));
  EXPECT_FALSE(phy_set_connector_rate_limit(1, link_rate_6));
  EXPECT_TRUE(phy_set_connector_rate_limit(1, 0));
  EXPECT_THAT(text(), HasSubstr("index=1 from 6GB/s (0xa) to Unknown (0x0)\n"));
}

TEST_F(ScriptedPhyTest, ACopperCableGetsTheSettingForItsLength) {
  hw_board.external_connector_count = 1;
  const auto setting_of = [](cable_kind kind, uint8_t length, uint8_t technology) {
    mancab_cable_record[0] = {.kind = kind,
                              .upper_page_0 = {.length = length, .technology = technology}};
    return phy_setting_index_for_connector(connector_side::external, 0);
  };
  EXPECT_EQ(setting_of(cable_passive_copper, 2, 0xA0), phy_setting_default_external);
  static constexpr phy_setting_lengths lengths[] = {{1, 5, 0, 4}, {0, 6, 4, 8}};
  phy_settings_lengths_table = lengths;
  EXPECT_EQ(setting_of(cable_passive_copper, 2, 0xA0), 5);
  EXPECT_EQ(setting_of(cable_passive_copper, 2, 0x00), 6);
  EXPECT_EQ(setting_of(cable_passive_copper, 8, 0xA0), phy_setting_default_external);
  EXPECT_EQ(setting_of(cable_optical, 2, 0), phy_setting_no_back_channel);
  EXPECT_STREQ(phy_setting_name(6), "external [4 to 8) meters");
}

TEST_F(ScriptedPhyTest, TheControllersOwnPhysAreJudgedFromTheirLastChange) {
  static uint32_t count;
  root.GetPhyErrorCounters = [](PAL_ROOT*, phy_error_counters* counters) -> uint32_t {
    counters->InvalidDwordCount = count;
    return pal_success;
  };
  init_event_notifier();
  const auto reports = [&](uint32_t errors) {
    count = errors;
    check_phy_errors();
    return text().find("Error(s) detected on controller phy 3\n") != std::string::npos;
  };
  PALMGR.CtlrPhyActiveMap = root.PhyStsChgdMap = 0x8;
  start(task_BKGND, [&] {
    EXPECT_FALSE(reports(9000));
    EXPECT_FALSE(reports(9500));
    EXPECT_TRUE(reports(9501));
    EXPECT_FALSE(reports(10501));
    EXPECT_FALSE(reports(0));
    EXPECT_TRUE(reports(1001));
  });
  join();
  EXPECT_EQ(root.ErrorEventGeneratedMap, 0x8u);
}

TEST_F(ScriptedPhyTest, AnEnclosuresPagesAreReadOnlyAsFarAsTheyGo) {
  std::vector<uint8_t> configuration(12 + 36);
  configuration[10] = 255;
  configuration[11] = 36;
  configuration.insert(configuration.end(), {0x17, 12, 0, 0, 0x04, 2, 0, 0});
  EXPECT_EQ(ses_elements_before_expanders(configuration), std::nullopt);
  configuration.insert(configuration.end(), {0x19, 1, 0, 0});
  EXPECT_EQ(ses_elements_before_expanders(configuration), 16u);
  configuration[11] = 255;
  EXPECT_EQ(ses_elements_before_expanders(configuration), std::nullopt);

  std::vector<uint8_t> status(13 + 4 * 16 + 5 * 2 + 1);
  status.back() = 0x42;
  EXPECT_FALSE(ses_reports_failed_phy(status, 16, 1));
  EXPECT_TRUE(ses_reports_failed_phy(status, 16, 2));
  EXPECT_FALSE(ses_reports_failed_phy(status, 16, 3));
}

TEST_F(ScriptedPhyTest, InABoxWithSubExpandersEachHasItsMirrorInTheOtherModule) {
  constexpr uint64_t box_id = 0xA0;
  PAL_DEVICE_DESCRIPTOR second_top = expander_on(0xF0, 0xB0);
  second_top.BoxID = box_id;
  const uint32_t left = add(expander_on(0x0F, box_id)), right = add(second_top);
  const uint32_t left_front = add_behind(left, 4, 0xC0, box_id);
  const uint32_t left_rear = add_behind(left, 5, 0xD0, box_id);
  const uint32_t right_rear = add_behind(right, 5, 0xE0, 0x1234);
  // This board is known to report an identifier of its own.
  std::memcpy(drive_params[right_rear].inquiry.vendor_id, "ELMSTRAN", 8);
  std::memcpy(drive_params[right_rear].inquiry.product_id, "ES60 REAR 2", 11);
  for (const uint32_t expander : {left_front, left_rear, right_rear}) {
    expander_apply_board_flags(expander);
  }
  EXPECT_TRUE(expander_info(right_rear).Flags & expander_adjust_bays_by_30);
  EXPECT_EQ(find_expander_in_same_box(left), right);
  EXPECT_EQ(find_expander_in_same_box(right_rear), left_rear);
  EXPECT_EQ(find_expander_in_same_box(left_front), device_not_found);
}

}  // namespace
