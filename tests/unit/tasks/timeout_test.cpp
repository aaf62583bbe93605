// Requests that their drives don't finish in time.
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/base/scsi_codes.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/pal/events/event_ring.h"
#include "src/resource/preq.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "src/tasks/runtime/timeout_list.h"
#include "tests/support/pool_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// At file scope because a stage is a plain function pointer and can't reach the fixture.
std::vector<preq_struct*> expired;

class TimeoutTest : public PoolTest {
 protected:
  TimeoutTest() {
    expired.clear();
    // An arbitrary start; the tests rely on differences, and the one about wrapping sets its own.
    heartbeat_seconds = 1000;
    local_nvram_image = {};
    PALMGR = {};
    PALMGR.PALDeviceInfo = devices;
    drive_params = drives;
    create_event_ring();
    drive_queues_init();
    PALMGR.PALRootPtr[0] = &(pal_roots[0] = {});
    // Only the resets of device 0 ever end.
    pal_roots[0].ResetTarget = [](uint32_t, uint64_t) -> uint32_t {
      devices[0].DevState &= ~DevState::UNDER_RESET;
      return pal_success;
    };
    pal_roots[0].ResetAllPorts = [](uint32_t) -> uint32_t {
      pal_roots[0].AdapterState = adapter_reset_finished;
      return pal_success;
    };
    for (PAL_DEVICE_INFO& device : devices) {
      // The table is static and would otherwise carry states and retry counts from one test to the
      // next.
      device = {};
      device.DeviceType = device_SATA;
      device.Flags = device_takes_scsi;
    }
  }
  ~TimeoutTest() override { PALMGR = {}; }

  // A stage that only notes that the request's time was up.
  static void expire(preq_struct* request) {
    expired.push_back(request);
    // Being called doesn't take a request off the list; the stage has to do that, or the request
    // would stay due.
    timeout_list_remove(request);
  }

  // The clock moves before the ticks look at it, so a request with 5 seconds expires in the fifth
  // round. Device actions come after the timeouts, so one that a stage asks for can still be
  // handled in the same second.
  static void pass(uint32_t seconds) {
    for (; seconds > 0; seconds--) {
      ++heartbeat_seconds;
      timeout_expire_tick();
      device_action_tick();
    }
  }

  // The escalations logged since the last call, with their second.
  std::vector<std::string> escalations() {
    std::vector<std::string> found;
    for (const std::string& line : lines()) {
      if (line.find("Timeout PR=") == std::string::npos) continue;
      // Keeps only the name of the escalation. "reset=0 " has 8 characters, and the ninth skipped
      // is the separator behind it.
      found.push_back(line.substr(line.rfind("reset=0 ") + 9));
    }
    return found;
  }

  // A drive that never answers is reset 3 seconds after its time was up, and again after that.
  void expect_ladder(uint32_t seconds_to_second_reset, uint32_t seconds_to_lockup) {
    // Each step is checked twice, one second early and on time. The request expires at 20 and the
    // first reset follows at 23. With arguments 13 and 12 the second reset comes at 36 and the
    // lock-up at 48.
    timeout_list_insert(&first, 20, timeout_handler_stage1_abort);
    pass(22);
    EXPECT_THAT(escalations(), IsEmpty());
    pass(1);
    EXPECT_THAT(escalations(), ElementsAre("RESET DEVICE"));
    pass(seconds_to_second_reset - 1);
    EXPECT_THAT(escalations(), IsEmpty());
    pass(1);
    EXPECT_THAT(escalations(), ElementsAre("RE-RESET DEVICE"));
    pass(seconds_to_lockup - 1);
    EXPECT_THAT(escalations(), IsEmpty());
    EXPECT_THAT(locked_up_by([] { pass(1); }),
                HasSubstr("=LOCKUP_SMGR_RESET_TARGET_ERROR_STAGE5\n"));
  }

  static inline PAL_DEVICE_INFO devices[device_count];
  static inline drive_params_entry drives[MAX_BMIC_DRIVES];
  preq_struct first = {};
  preq_struct second = {};
  preq_struct third = {};
};

TEST_F(TimeoutTest, ExpireInTheOrderOfTheirSeconds) {
  // The second request is inserted later but is due earlier, so it must go first. The other two
  // share a second and expire in the order in which they were inserted.
  timeout_list_insert(&first, 5, expire);
  timeout_list_insert(&second, 3, expire);
  timeout_list_insert(&third, 5, expire);
  pass(2);
  EXPECT_THAT(expired, IsEmpty());
  pass(1);
  EXPECT_THAT(expired, ElementsAre(&second));
  pass(2);
  EXPECT_THAT(expired, ElementsAre(&second, &first, &third));
}

TEST_F(TimeoutTest, ASecondThatWasMissedIsMadeUpFor) {
  timeout_list_insert(&first, 1, expire);
  // The request falls due now, but no tick runs in this second. The next tick must take what is
  // overdue, not just what matches its own second.
  ++heartbeat_seconds;  // the tick had already looked
  pass(1);
  EXPECT_THAT(expired, ElementsAre(&first));
}

TEST_F(TimeoutTest, TheClockMayWrapAndNeverIsNever) {
  constexpr uint32_t never = 0x7FFFFFFF;
  // Four seconds later the clock has wrapped to 2, so times must be compared by their signed
  // difference. 0x7FFFFFFF is the largest such distance that still lies ahead. The third request
  // is inserted while the endless one is still listed, and must not be held up behind it.
  heartbeat_seconds = 0xFFFFFFFE;
  timeout_list_insert(&first, never, expire);
  timeout_list_insert(&second, 4, expire);
  pass(10);
  timeout_list_insert(&third, 1, expire);
  pass(1);
  EXPECT_THAT(expired, ElementsAre(&second, &third));
}

TEST_F(TimeoutTest, ARemovedRequestIsLeftAlone) {
  timeout_list_insert(&first, 1, expire);
  timeout_list_insert(&second, 2, expire);
  timeout_list_remove(&first);
  // Removing a request that is no longer listed must change nothing; the second one still has to
  // expire and leave both ends of the list empty.
  timeout_list_remove(&first);
  pass(2);
  EXPECT_THAT(expired, ElementsAre(&second));
  EXPECT_EQ(IoPathVars.outstanding_physicals.head, nullptr);
  EXPECT_EQ(IoPathVars.outstanding_physicals.tail, nullptr);
}

// Completions don't wait for the heartbeat: a stage may find the request done, or sent anew.
TEST_F(TimeoutTest, AStageLeavesARequestAloneThatHasCompleted) {
  timeout_list_insert(&first, 1, expire);
  ++heartbeat_seconds;
  // Looking up the due request leaves it on the list, so it can complete between this call and its
  // stage. The stage must then not put it back.
  ASSERT_EQ(timeout_list_due(), &first);
  timeout_list_remove(&first);
  timeout_handler_stage1_abort(&first);
  EXPECT_EQ(IoPathVars.outstanding_physicals.head, nullptr);

  timeout_list_insert(&first, 20, expire);
  // The request is listed again, but with another handler and a new time. Stages left over from
  // its earlier use must notice that: the first would lock up, the second would replace the
  // handler.
  timeout_handler_stage5_lockup(&first);
  timeout_handler_stage2_reset(&first);
  EXPECT_EQ(first.timeout_handler, expire);
  EXPECT_EQ(first.abort_on_timeout, 0);
  EXPECT_THAT(escalations(), IsEmpty());
}

TEST_F(TimeoutTest, ASilentDriveIsResetTwiceAndThenLocksTheStackUp) { expect_ladder(13, 12); }

// The download may have overtaken the read on its way to the drive.
TEST_F(TimeoutTest, AReadWaitsForADownloadThatWasSentJustAfterIt) {
  // Only a download sent within a second of the read holds it back. Alone, the read would lead to
  // a reset after 23 seconds; in the first round 31 have passed without one, in the second the
  // reset is logged.
  for (const uint32_t seconds_between : {1, 2}) {
    timeout_list_insert(&first, 20, timeout_handler_stage1_abort);
    pass(seconds_between);
    second.scsi_cdb[0] = SCSI_WR_BUFFER;
    second.scsi_cdb[1] = 5;  // a download that is saved
    timeout_list_insert(&second, 400, timeout_handler_stage1_abort);
    pass(30);
    EXPECT_EQ(escalations().empty(), seconds_between == 1) << seconds_between;
    // Both requests are used again in the next round and must be off the list before they are
    // inserted anew.
    timeout_list_remove(&first);
    timeout_list_remove(&second);
  }
}

TEST_F(TimeoutTest, ADeviceThatCouldNotAbortItsTasksIsResetAStageLater) {
  timeout_list_insert(&first, 1, timeout_handler_stage2_reset);
  // The stage that would reset the device passes it over in this state. The next stage comes after
  // the usual 13 seconds and does the reset, so the first one logged is already the "RE-RESET".
  devices[0].DevState = DevState::ABORT_TS_FAILED;
  pass(1);
  EXPECT_THAT(escalations(), IsEmpty());
  pass(13);
  EXPECT_THAT(escalations(), ElementsAre("RE-RESET DEVICE"));
}

// The request was on its way while the drive was failed, and reset for that.
TEST_F(TimeoutTest, AFailedDriveIsResetForWhatItStillHas) {
  devices[0].DevState = DevState::FAILED;
  timeout_list_insert(&first, 20, timeout_handler_stage1_abort);
  // The same 20 + 3 seconds as for a healthy drive: the FAILED state must not keep its requests
  // from being escalated.
  pass(23);
  EXPECT_THAT(escalations(), ElementsAre("RESET DEVICE"));
}

TEST_F(TimeoutTest, InASwitchTheStagesFollowFaster) {
  // With both settings the resets come at 23 and 27 seconds and the lock-up at 31, instead of 23,
  // 36 and 48.
  local_nvram_image.hal.more_nvram_flags = more_nvram_flag_switch_mode;
  IoPathVars.connectors_all_hba = 1;
  expect_ladder(4, 4);
}

TEST_F(TimeoutTest, TheControllersOwnRequestsWaitForItsReset) {
  devices[0].DeviceType = device_CNTRL;
  devices[0].DevState = DevState::UNDER_RESET;
  timeout_list_insert(&first, 1, expire);
  // The request is due after the first second but is held while the controller is under reset. It
  // expires in the first second after that state ends.
  pass(5);
  EXPECT_THAT(expired, IsEmpty());
  devices[0].DevState = 0;
  pass(1);
  EXPECT_THAT(expired, ElementsAre(&first));
}

TEST_F(TimeoutTest, ABusResetTakesTheDevicesOwnAway) {
  // A countdown that is running means a bus reset is under way. It covers the device as well, so
  // the device's own request is dropped without a message.
  bus_reset[0].countdown = 5;
  request_device_action(3, 0, device_action::reset);
  device_action_tick();
  EXPECT_EQ(devices[3].DevState, 0u);
  EXPECT_EQ(text(), "");
  bus_reset[0] = {};
}

TEST_F(TimeoutTest, ABusResetThatHangsIsTriedAgainAndThenReported) {
  PALMGR.PALRootCount = 1;
  reset_logical_request = lreq_alloc();
  // A retry of the bus reset uses these reserved requests, so each queue gets one first.
  for (drive_queue_struct& queue : drive_queues) queue.reserved_preq = preq_alloc();
  // One request that never comes back keeps the bus reset from finishing; the warning below
  // reports it as cmds=1.
  IoPathVars.physicals_outstanding = 1;
  bus_reset_state& reset = bus_reset[0];
  for (int retries = 1; retries <= 3; retries++) {
    // The first tick counts down in silence, the second reaches 0 and starts the next retry.
    reset.countdown = 2;
    bus_reset_tick();
    EXPECT_EQ(text(), "");
    bus_reset_tick();
    EXPECT_THAT(text(), HasSubstr("bus reset on retry threshold not exceeded\n"));
    EXPECT_EQ(reset.retries, retries);
  }
  // After three retries the next expiry only reports the failure and sets the countdown to 60.
  reset.countdown = 1;
  bus_reset_tick();
  EXPECT_THAT(text(), HasSubstr("WARNING: Adapter 0 bus reset failed, cmds=1\n"));
  EXPECT_EQ(reset.countdown, 60);

  // With nothing outstanding the last countdown runs out quietly and the retries start from 0
  // again.
  IoPathVars.physicals_outstanding = 0;
  for (int seconds = 0; seconds < 60; seconds++) bus_reset_tick();
  EXPECT_EQ(reset.retries, 0);
  EXPECT_EQ(text(), "");
  reset = {};
}

TEST_F(TimeoutTest, ADeviceWhoseResetsHangIsResetTwiceMore) {
  PALMGR.AddnlFlags = addnl_flag_device_reset;
  for (int resets = 0; resets < 3; resets++) {
    // Device 1 never finishes a reset here, so its state and start time are set anew for each
    // round.
    devices[1].DevState = DevState::UNDER_RESET;
    devices[1].DevResetTime = heartbeat_seconds;
    pass(12);
    EXPECT_EQ(devices[1].ResetRetryCnt, resets);
    EXPECT_TRUE(PALMGR.AddnlFlags);
    pass(1);
    // Twelve seconds pass without effect and the thirteenth acts. The first two rounds count a
    // retry each; the third finds the count at 2, leaves it there and gives the device up, which
    // clears the flag.
    EXPECT_EQ(devices[1].ResetRetryCnt, std::min(resets + 1, 2));
  }
  EXPECT_FALSE(PALMGR.AddnlFlags) << "the device was not given up";
}

}  // namespace
