// Resets that take their time, fail or are refused, and the host requests that wait for them.
#include "src/core/queues/drive_queue.h"
#include "src/pal/device_control.h"
#include "src/pal/devices/phys.h"
#include "src/task_management/tmf_list.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/services_task.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "tests/unit/pal/pal_fixture.h"

using namespace DevState;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// Time moves here only when a test calls serve(), because an empty task holds the place of the
// services task. Waits can therefore be counted period by period. Device 0 is one drive with two
// LUNs, 0 and 1.
class ResetTest : public PalTest {
 protected:
  ResetTest() {
    services_initialize();
    start(task_SERVICES, [] {});  // the tests serve in its place
    add(drive_on(0));
    drive_params[0].non_disk_device_present = 1;
    drive_params[0].lun_cnt = 2;
  }
  ~ResetTest() override { tmf_remove_device_records(tmf_every_device); }

  uint32_t state() { return pal_device(0).DevState; }
  void serve(int periods) {
    while (periods--) tmf_service_tick(0, services[service_task_management], 0);
  }
  // The first text() is called for its effect: it drops the output captured so far, so that only
  // the lines of this listing are counted. Each listed function is recognised by its one line with
  // timeout_counts.
  size_t functions_listed() {
    text();
    tmf_list_show(0, nullptr);
    return std::ranges::count_if(
        lines(), [](const std::string& line) { return line.find("timeout_counts") != line.npos; });
  }
  // ASSERT_EQ returns from this helper alone, so the calling test goes on even if the reset wasn't
  // sent.
  void send_device_reset() {
    IoPathVars.connectors_all_hba = 1;
    ASSERT_EQ(host_device_reset(lreq_alloc(), 0, the_active_path), tmf_result::sent);
  }
};

// The second reset is turned away while the first runs and doesn't reach the root. Completion
// leaves a freeze of 3, which the freeze event raises to 120. From then on the device's own
// IO_UNFREEZE no longer ends it; the unfreeze event does, and the count of outstanding freezes
// must return to 0.
TEST_F(ResetTest, AResetEndsInAFreezeThatOthersMayProlong) {
  EXPECT_EQ(PAL_API_ResetDevice(0, the_active_path), pal_success);
  EXPECT_EQ(PAL_API_ResetDevice(0, the_active_path), pal_reset_busy);
  EXPECT_THAT(resets, SizeIs(1));
  report(0, RESET_COMPLETED);
  EXPECT_EQ(state(), IO_FREEZE | IO_FREEZE_RETRY_REQ);
  EXPECT_EQ(pal_device(0).ioFreezeCountdown, 3u);

  PAL_MGR_SetEvent(event_of_device(pal_event_freeze, 0));
  EXPECT_EQ(pal_device(0).ioFreezeCountdown, 120u);
  report(0, IO_UNFREEZE);
  EXPECT_TRUE(device_is(0, IO_FREEZE));
  PAL_MGR_SetEvent(event_of_device(pal_event_unfreeze, 0));
  EXPECT_EQ(state(), 0u);
  EXPECT_EQ(PALMGR.IoFreezeOutstanding, 0u);
}

// A reported failure repeats the reset until three have been sent: the first two reports cause no
// event, the third gives the device up. A reset that the root refuses outright raises the same
// event.
TEST_F(ResetTest, AResetThatFailsThreeTimesOrIsRefusedFailsTheDevice) {
  PAL_API_ResetDevice(0, 0);
  report(0, RESET_FAILED);
  report(0, RESET_FAILED);
  EXPECT_THAT(take_events(), IsEmpty());
  report(0, RESET_FAILED);
  EXPECT_THAT(resets, SizeIs(3));
  EXPECT_THAT(take_events(), ElementsAre(pal_event_device_failed));

  reset_status = pal_failed;
  drive_queues[0].outstanding = 1;
  EXPECT_EQ(PAL_API_ResetDevice(0, 0), pal_failed);
  EXPECT_THAT(take_events(), ElementsAre(pal_event_device_failed));
}

TEST_F(ResetTest, WhatTheRootRefusesLeavesNothingBlocked) {
  EXPECT_NE(PAL_API_ClearTaskSet(0, 0, 0), pal_success);
  EXPECT_NE(PAL_API_QueryTaskSet(0, 0, 0), pal_success);
  EXPECT_NE(PAL_API_QueryTask(0, 0, nullptr, nullptr), pal_success);
  root.Protocol = protocol_virtual;
  EXPECT_EQ(PAL_API_SetAdapterPhy({.phy_map = 1}), pal_invalid);
  EXPECT_EQ(state(), 0u);

  reset_status = pal_failed;
  // Nothing before this got as far as a reset, so the nine recorded are the attempts made for this
  // one host request. Afterwards neither a device flag nor a listed function may remain.
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, the_active_path, 1), tmf_result::failed);
  EXPECT_THAT(resets, SizeIs(9));
  EXPECT_EQ(state(), 0u);
  EXPECT_EQ(functions_listed(), 0u);

  EXPECT_EQ(PAL_API_ResetAllPorts(0), pal_failed);
  EXPECT_EQ(root.AdapterState, adapter_reset_finished);
  EXPECT_EQ(bus_reset[0].countdown, 0);
  EXPECT_FALSE(IoPathVars.bus_reset_occurred);
}

// LUN 2 lies beyond the two the drive has. The second request for LUN 1 sends no reset of its own:
// it stays listed until the first completes, and ends in the next service period.
TEST_F(ResetTest, AnEqualLunResetWaitsForTheFirst) {
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, 0, 2), tmf_result::rejected);
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, 0, 1), tmf_result::sent);
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, 0, 1), tmf_result::sent);
  EXPECT_THAT(resets, SizeIs(1));
  // The same function for another LUN counts as a new one. It is withdrawn at once so that the
  // listing below holds just the two for LUN 1.
  tmf_entry* other_lun;
  EXPECT_EQ(tmf_store_request(nullptr, 0, 0, 0, tmf_lun_reset, &other_lun), tmf_storage::stored);
  EXPECT_TRUE(tmf_withdraw(other_lun, 0, tmf_lun_reset));
  serve(30);
  EXPECT_EQ(functions_listed(), 2u);

  PAL_API_CompleteDeviceTaskMgmt(0, device_path(0).Handle, 1, RESET_COMPLETED);
  EXPECT_EQ(functions_listed(), 1u);
  serve(1);
  EXPECT_EQ(functions_listed(), 0u);
}

// The completion arrives inside the call that then reports pal_no_device. The sender must notice
// that its function has already ended, and so answers sent instead of failing it a second time.
TEST_F(ResetTest, AFunctionThatEndedDuringItsFailedSendingEndsOnce) {
  root.ResetLU = [](uint32_t, uint64_t handle, uint64_t) -> uint32_t {
    PAL_API_CompleteDeviceTaskMgmt(0, handle, 0xFFFF, HOT_REMOVED);
    return pal_no_device;
  };
  EXPECT_EQ(host_passthru_lun_reset(nullptr, 0, 0, 0), tmf_result::sent);
  EXPECT_THAT(text(), HasSubstr("FAILED: Lun Reset for D000: device was removed\n"));
}

TEST_F(ResetTest, TheHostWaitsForTheDrivesCommandsButNotForEver) {
  const uint32_t free_requests = lreq_free_count();
  drive_queues[0].outstanding = 2;
  send_device_reset();
  report(0, RESET_COMPLETED);
  serve(5);
  EXPECT_TRUE(device_is(0, UNDER_RESET));
  EXPECT_EQ(lreq_free_count(), free_requests - 1);
  drive_queues[0].outstanding = 0;
  serve(1);
  EXPECT_FALSE(device_is(0, UNDER_RESET));
  EXPECT_EQ(lreq_free_count(), free_requests);

  drive_queues[0].outstanding = 2;
  send_device_reset();
  report(0, RESET_COMPLETED);
  // The wait lasts 20 periods: after 19 nothing has failed, and the 20th gives up with the two
  // commands still outstanding.
  serve(19);
  EXPECT_THAT(text(), Not(HasSubstr("FAILED")));
  serve(1);
  EXPECT_THAT(text(), HasSubstr("FAILED: Device Reset for D000: 2 commands still outstanding\n"));
}

TEST_F(ResetTest, ADriveGetsTwoNewHandlesAndNoOldOne) {
  // Static, so that the lambda can use it without a capture.
  static uint64_t offered;
  root.HandleSwap = [](uint32_t, uint64_t, uint64_t* handle) -> uint32_t {
    *handle = offered;
    return pal_success;
  };
  // Each swap takes the offered handle and clears both state flags. After handles 1 and 2 the
  // limit is reached, and the next swap is only reported.
  for (offered = 1; offered <= 2; offered++) {
    PAL_API_SetDeviceState(0, TO_HANDLE_SWAP | UNDER_RESET);
    EXPECT_EQ(PAL_API_DeviceHandleSwap(0, 0), pal_success);
    EXPECT_EQ(device_path(0).Handle, offered);
    EXPECT_EQ(state(), 0u);
  }
  PAL_API_DeviceHandleSwap(0, 0);
  EXPECT_THAT(text(), HasSubstr("Max device handle swaps (3) for D000 reached"));

  // The second drive is offered the handle it already has.
  offered = device_path(add(drive_on(1))).Handle;
  PAL_API_DeviceHandleSwap(1, 0);
  EXPECT_THAT(text(), HasSubstr("Device handle swap for D001 was a duplicate"));
}

}  // namespace
