// When the SERVICES task calls a service.
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/start.h"
#include "src/cli/command_line.h"
#include "src/tasks/runtime/services_task.h"
#include "tests/support/pool_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

// At file scope because the service's callback captures nothing and could not reach a member of
// the fixture.
std::vector<uint32_t> calls;  // their ticks

class ServiceTest : public PoolTest {
 protected:
  ServiceTest() {
    calls.clear();
    local_nvram_image = {};
    threads_stop_requested = 0;
    cli_command_running = true;  // no time in front of the lines
    // The test service takes over a slot of the global table, and has to be there before the task
    // starts to look at it.
    service_ = {.descriptor = &description_, .id = 0, .disable_mask = 0x80};
    start(task_SERVICES, [] { services_task(0); });
  }
  ~ServiceTest() override {
    // The task runs until it is asked to stop. It must be joined before the flag is cleared, or it
    // might miss the request and go on.
    threads_stop_requested = 1;
    join();
    threads_stop_requested = 0;
    cli_command_running = false;
  }

  service_state& service_ = services[service_task_management];

 private:
  static constexpr service_desc description_ = {
      .name = "Test",
      .flags = 0,
      .period = 100,
      .periodic = [](uint32_t, service_state&, uint32_t) { calls.push_back(OS_time_get()); }};
};

// The delay of 3000 comes out as 300 ticks and the period is 100, so calls fall at about 300, 400
// and 500. At 550 there are three.
TEST_F(ServiceTest, RunsOncePerPeriodUntilItStops) {
  const uint32_t start = OS_time_get();
  service_start(0, 3000);
  service_start(0, 0);  // it runs already
  OS_thread_sleep(550);
  ASSERT_THAT(calls, SizeIs(3));
  EXPECT_NEAR(calls[0] - start, 300, 1);
  EXPECT_NEAR(calls[2] - calls[0], 200, 2);
  EXPECT_EQ(text(), "  Test has started\n");

  service_stop(service_);
  // Time enough for five more periods, none of which may bring a call.
  OS_thread_sleep(500);
  EXPECT_THAT(calls, SizeIs(3));
  EXPECT_EQ(service_restart(0, 0), 0);
  // Half a period: a restart without delay calls the service at once instead of a period later.
  OS_thread_sleep(50);
  EXPECT_THAT(calls, SizeIs(4));
  EXPECT_EQ(text(), "  Test is stopped\n  Test is restarted\n");
}

TEST_F(ServiceTest, OneDisabledDuringItsDelayDoesNotRun) {
  service_start(0, 3000);
  // Matches the service's disable_mask. The flag is set after the start was accepted, so it has to
  // be looked at again when the delay is over.
  local_nvram_image.service_flags = 0x80;
  OS_thread_sleep(500);
  EXPECT_THAT(calls, SizeIs(0));
  EXPECT_FALSE(service_.running);
  EXPECT_EQ(text(), "Skipping start of service 0 Test, disabled in nvram\n");
}

}  // namespace
