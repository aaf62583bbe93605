// Which index a device gets, and what the table remembers of it.
#include "src/bkgnd/pause.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/entries.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/paths.h"
#include "src/pal/devices/phys.h"
#include "src/pal/events/event_ring.h"
#include "src/tasks/io_path.h"
#include "tests/unit/pal/pal_fixture.h"

using namespace DevState;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::vector<uint16_t> bay_indexes(uint32_t expander) {
  const uint16_t* const map = expander_info(expander).AssignedPhytoIndex;
  return {map + 4, map + pal_device(expander).NumPhys};
}

void remove_device(uint32_t index) {
  PAL_MGR_RemovePath(index, every_path, vacated_entry::remembers_device);
}

TEST_F(PalTest, ADirectDriveTakesTheSlotOfItsPhyWithItsConnectorAndRate) {
  hw_board.number_of_phys = 4;
  std::ranges::copy(std::array{3, 2, 1, 0}, hw_board.phy_map);
  hw_board.internal_connector_count = 2;
  hw_board.internal_connector[0] = {.logical_phy_map = 0x3, .index = 0};
  hw_board.internal_connector[1] = {.logical_phy_map = 0xC, .index = 1};
  PAL_API_UpdateCtlrPhyStatus(0, {.phy = 3, .rate = 0xAA});

  EXPECT_EQ(add(drive_on(3)), 0u);
  EXPECT_EQ(pal_device(0).NegLinkRate[0], 0xAA);
  EXPECT_EQ(device_path(0).ConnID, 0);
  EXPECT_EQ(add(drive_on(0)), 3u);
  EXPECT_EQ(device_path(3).ConnID, 1);
  EXPECT_EQ(add(drive_on(6)), 6u) << "past the board's list a slot is its phy";
  EXPECT_EQ(device_path(6).ConnID, board_no_connector);
  EXPECT_EQ(PAL_API_GetAttachedDeviceHandle(attached_controller, 3, 0), device_path(0).Handle);
  EXPECT_EQ(PAL_API_GetAttachedDeviceHandle(attached_controller, 2, 0), no_handle);

  drive_params[1].i2c_multipath_bp = 1;
  EXPECT_EQ(add(drive_on(2, device_SAS)), device_not_found) << "the second port of a drive";
  EXPECT_EQ(PALMGR.NumDevDropped, 0u);

  PAL_API_UpdateCtlrPhyStatus(0, {.phy = 3, .rate = 0x02});
  EXPECT_EQ(PALMGR.CtlrPhyActiveMap, 0u);
}

TEST_F(PalTest, ADriveWaitsInATemporaryEntryUntilItsPredecessorHasLeft) {
  add(drive_on(1));
  const uint64_t old_handle = device_path(1).Handle;
  const PAL_DEVICE_DESCRIPTOR successor = drive_on(1);
  ASSERT_EQ(add(successor), direct_slots);

  remove_device(1);
  EXPECT_EQ(PAL_API_DevHandleToIndex(old_handle, 0), device_not_found);
  EXPECT_EQ(leave_temporary_entry(direct_slots, 0), 1u);
  EXPECT_EQ(PAL_API_DevHandleToIndex(successor.Handle, 0), 1u);
  EXPECT_EQ(pal_device(direct_slots).DeviceType, device_NOT_ATTACHED);
  EXPECT_EQ(PALMGR.DevCount, 1u);
}

TEST_F(PalTest, ManagementDevicesGetAShareOfWhatDirectDrivesLeave) {
  PALMGR.InitCount = 0;
  PAL_MGR_Init({1, MAX_BMIC_DRIVES, 14, 7, 16});
  EXPECT_THAT(text(), HasSubstr("PAL_MGR_Init: NumMgmtDevices=4 MgmtDeviceStartIndex=24\n"));
}

TEST_F(PalTest, ManagementDevicesAreDroppedWhenTheirBlocksRunOut) {
  for (uint32_t index = 26; index >= 21; index--) EXPECT_EQ(add(expander_on(0xF, index, 1)), index);
  EXPECT_EQ(add(expander_on(0xF, 99, 1)), device_not_found);
  EXPECT_THAT(text(), HasSubstr("Dev Tbl OverFlow: New Device(dev_type=0x5) dropped!\n"));
  EXPECT_TRUE(PALMGR.Flags & manager_table_overflow);
}

TEST_F(PalTest, AnExpanderThatReturnsGetsItsDriveIndexesAndItsBoxBack) {
  hw_board.external_connector_count = 1;
  hw_board.external_connector[0] = {.logical_phy_map = 0xFF, .index = 8};
  const uint32_t first = add(expander_on(0x0F, 0xA0));
  const uint32_t second = add(expander_on(0xF0, 0xB0));
  PAL_API_AssignExpanderBoxIndex(first);
  PAL_API_AssignExpanderBoxIndex(second);
  EXPECT_THAT(bay_indexes(first), ElementsAre(8, 9, 10, 11));
  EXPECT_THAT(bay_indexes(second), ElementsAre(12, 13, 14, 15));
  EXPECT_EQ(add(drive_behind(second, 6)), 14u);
  EXPECT_EQ(device_path(14).CtlrPhyMap, 0xF0u);
  EXPECT_EQ(device_path(14).ConnID, 8);
  EXPECT_EQ(PAL_API_GetAttachedDeviceHandle(second, 6, 0), device_path(14).Handle);
  EXPECT_EQ(PAL_API_GetAttachedDeviceHandle(second, 0, 0), handle_of_controller);

  PAL_API_SaveFailedExpanderInfo(first);
  remove_device(first);
  const uint32_t returned = add(expander_on(0x0F, 0xA0));
  EXPECT_EQ(returned, first);
  PAL_API_AssignExpanderBoxIndex(returned);
  EXPECT_THAT(bay_indexes(returned), ElementsAre(8, 9, 10, 11));
  EXPECT_EQ(expander_info(returned).DefaultBoxIndex, 0);

  // Its drive is still there, so the old indexes can't be handed out again.
  PAL_API_SaveFailedExpanderInfo(second);
  remove_device(second);
  const uint32_t stranger = add(expander_on(0xF0, 0xB0, 10));
  EXPECT_THAT(bay_indexes(stranger), ElementsAre(16, 17, 18, 19, 20, 21, 22, 23, 24, 0xFFFF));
  EXPECT_THAT(text(), HasSubstr("Drive Indices overflow!!\n"));
}

TEST_F(PalTest, TheBaseOfAnAddressStandsInForAMissingBoxId) {
  constexpr uint64_t address = 0xFF00000000000050;  // its bytes as they travel
  EXPECT_EQ(PAL_API_SasAddressBase(address, 3), 0x50000000000000FCu);
  EXPECT_EQ(PAL_API_SasAddressBase(address, 4), 0x50000000000000F8u);
  EXPECT_EQ(PAL_API_SasAddressBase(address, 36), 0x5000000000000080u);
  EXPECT_EQ(PAL_API_SasAddressBase(address, 128), 0u);
  PAL_DEVICE_DESCRIPTOR expander = expander_on(0xF, address, 32);
  expander.BoxID = 0;
  EXPECT_EQ(expander_info(add(expander)).BoxID, 0x5000000000000080u);
}

// Two expanders of one box, and a drive with a path through each.
class TwoPathTest : public PalTest {
 protected:
  TwoPathTest() {
    expander_info(right).AssignedPhytoIndex[4] = expander_info(left).AssignedPhytoIndex[4];
    drive = add(drive_behind(left, 4));
    lonely = add(drive_behind(left, 5));
    post_arrival(drive_behind(right, 4));
  }
  void rf_mode(uint32_t expander, uint8_t flags) {
    PALMGR_EVT event = event_of_device(pal_event_rf_mode, expander);
    event.detail.phy = {.flags = flags};
    PAL_MGR_SetEvent(event);
  }
  uint32_t active_parent() { return device_path(drive).ParentDevIndex; }

  const uint32_t left = add(expander_on(0x0F, 0xA0));
  const uint32_t right = add(expander_on(0xF0, 0xB0));
  uint32_t drive;
  uint32_t lonely;
};

TEST_F(TwoPathTest, ADriveThatLosesOnePathGoesOnOverTheOther) {
  EXPECT_THAT(take_events(), ElementsAre(pal_event_new_path));
  ASSERT_EQ(pal_device(drive).PathsPresent, 2);
  const uint32_t lost_parent = active_parent();
  post_removal(device_path(drive).Handle);
  EXPECT_THAT(take_events(), ElementsAre(pal_event_path_lost));
  EXPECT_EQ(pal_device(drive).DevState, 0u);
  EXPECT_EQ(active_parent(), lost_parent == left ? right : left);
}

TEST_F(TwoPathTest, DrivesLeaveAnExpanderInRfModeOrWaitForIt) {
  rf_mode(left, phy_event_start);
  EXPECT_THAT(text(), HasSubstr("D026 entering RF mode\n"));
  EXPECT_EQ(active_parent(), right);
  EXPECT_EQ(pal_device(drive).DevState, 0u);
  EXPECT_EQ(pal_device(lonely).DevState, IO_FREEZE | IO_FREEZE_EXP_RF_MODE);
  rf_mode(right, phy_event_start);
  EXPECT_TRUE(device_is(drive, IO_FREEZE));

  rf_mode(left, 0);
  EXPECT_EQ(active_parent(), left);
  rf_mode(right, 0);
  for (const uint32_t device : {left, right, drive, lonely}) {
    EXPECT_EQ(pal_device(device).DevState, 0u) << device;
  }
  EXPECT_EQ(PALMGR.IoFreezeOutstanding, 0u);
}

TEST_F(PalTest, ARemovalCancelsAnArrivalThatStillWaits) {
  const PAL_DEVICE_DESCRIPTOR drive = drive_on(2);
  post_arrival(drive);
  post_removal(drive.Handle);
  EXPECT_THAT(take_events(), IsEmpty());
  EXPECT_THAT(removed_handles, ElementsAre(drive.Handle));
  EXPECT_EQ(PALMGR.DevCount, 0u);
}

TEST_F(PalTest, HostIoIsHeldUntilTheLastCountedRemovalHasLeftTheRing) {
  set_event_task_running(true);
  for (uint32_t phy = 0; phy < 3; phy++) add(drive_on(phy));
  disable_hotplug_events = hotplug_held_back;
  post_removal(device_path(0).Handle);
  EXPECT_FALSE(IoPathVars.driver_disabled);
  disable_hotplug_events = 0;
  post_removal(device_path(1).Handle);
  post_removal(device_path(2).Handle);
  for (int events = 0; events < 3; events++) {
    EXPECT_TRUE(IoPathVars.driver_disabled) << events;
    retire_oldest_event();
  }
  EXPECT_FALSE(IoPathVars.driver_disabled);
}

TEST_F(PalTest, AFullRingIsALockUp) {
  for (int events = 0; events < 1023; events++) PAL_MGR_SetEvent({.type = pal_event_rescan});
  EXPECT_THAT(locked_up_by([] { PAL_MGR_SetEvent({.type = pal_event_rescan}); }),
              HasSubstr("=LOCKUP_PAL_EVENT_OVERFLOW\n"));
}

TEST_F(PalTest, ARediscoveryForgetsAllButTheControllerAndQueuesNothing) {
  post_arrival(drive_on(2));
  initialise_manager();
  EXPECT_EQ(pal_device(2).DevPresStatus, 0u);
  EXPECT_EQ(pal_device(controller_device).DeviceType, device_PROTOCOL_ADAPTER);

  const PAL_DEVICE_DESCRIPTOR latecomer = drive_on(3);
  post_arrival(latecomer);
  EXPECT_EQ(add(latecomer), 3u) << "the scan finds it, too";
  EXPECT_EQ(PALMGR.DevCount, 1u);
  EXPECT_THAT(take_events(), IsEmpty());
}

// To release the handle of a drive that has gone leaves the stack lock.
TEST_F(PalTest, ADriveThatArrivesWhileTheTableIsEmptiedIsLeftToTheScan) {
  static PAL_DEVICE_DESCRIPTOR successor;
  successor = drive_on(2);
  add(drive_on(2));
  post_removal(device_path(2).Handle);
  root.RemoveHandle = [](PAL_ROOT*, uint64_t handle) -> uint32_t {
    removed_handles.push_back(handle);
    post_arrival(successor);
    return pal_success;
  };
  initialise_manager();
  EXPECT_EQ(removed_handles.size(), 1u);
  EXPECT_EQ(add(successor), 2u);
  EXPECT_THAT(take_events(), IsEmpty());
}

TEST_F(PalTest, DiscoveryFailsWithItsRootAndWaitsForMissedDevices) {
  root.ScanDevices = [](PAL_ROOT*) -> uint32_t { return 6; };
  EXPECT_EQ(PAL_API_DiscoverDevices(), 1u);
  EXPECT_THAT(text(), HasSubstr("scan device received unknown error (0x6)\n"));

  root.Flags = root_discovery_disabled | root_may_have_missed_devices;
  root.DiscoveryMissedDevices = 2;
  const uint32_t begin = OS_time_get();
  EXPECT_EQ(PAL_API_DiscoverDevices(), 0u);
  EXPECT_EQ(OS_time_get() - begin, 500u + 999u);
  EXPECT_THAT(text(), HasSubstr("Adapter 0 discovery missed 2 devices!\n"));
}

}  // namespace
