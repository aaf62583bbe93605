// What the background task does next, and how others pause it.
#include <atomic>
#include <random>
#include <utility>

#include "project_ostrel/start.h"
#include "project_ostrel/stop.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/bkgnd_task.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/bkgnd/processes.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/scheduler.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/bkgnd/work_list.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_log.h"
#include "src/event/event_notifier.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "tests/support/pool_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A tick is a hundredth of a second: 3600 * 100.
constexpr uint32_t hours = 360000;

class BackgroundTest : public PoolTest {
 protected:
  explicit BackgroundTest(const host::machine_options& options = simulated()) : PoolTest(options) {
    init_event_notifier();
    drive_init();
    bkgnd_create_work_list();
    // These globals outlive a test, so each fixture resets them. The call of text() discards what
    // the initialization printed, which lets tests compare the output from here on.
    threads_stop_requested = 0;
    sa = {};
    PALMGR.MgmtDevEndIndex = last_management_device + 1;  // there is no device table
    ran.clear();
    text();
  }

  // Runs the background beside the tasks that the test started, until these have ended.
  void run_with_background() {
    // The other tasks must have been started before, since a count of 0 ends the loop at once. The
    // stop request comes after they are done, because they may depend on the background to answer
    // them.
    start(task_BKGND, [] { bkgnd_task(0); });
    while (others_) OS_thread_sleep(1);
    threads_stop_requested = 1;
    join();
  }
  void start_other(task_id task, std::function<void()> body) {
    // Counted here and not in the task, so that run_with_background() can't see 0 before the task
    // has had its first turn.
    others_++;
    start(task, [this, body] {
      body();
      others_--;
    });
  }

  // Static because work routines are plain functions without a context, so they can't reach the
  // fixture.
  static std::vector<int> ran;

 private:
  uint32_t others_ = 0;
};
std::vector<int> BackgroundTest::ran;

TEST_F(BackgroundTest, ATemperatureIsOldEvenAfterAYear) {
  const auto is_old_after = [](uint32_t ticks) {
    // The subtraction may wrap below zero, which is harmless as long as the age is computed as an
    // unsigned difference.
    drive_params[0].last_overheated_check_time = OS_time_get() - ticks;
    return temperature_is_older_than(0, usual_poll_interval);
  };
  EXPECT_FALSE(is_old_after(0));
  EXPECT_FALSE(is_old_after(usual_poll_interval));
  EXPECT_TRUE(is_old_after(usual_poll_interval + 1));
  // A year is 3153600000 ticks. That fits into 32 bits but is above 2^31, so a signed comparison
  // would take it for a time in the future.
  EXPECT_TRUE(is_old_after(365 * 24 * hours));
}

TEST_F(BackgroundTest, TheLatestWorkComesFirstAndEachOnce) {
  // Kept in a variable because work is recognized by its address; a second lambda with the same
  // body would count as different work.
  const bkgnd_routine first = [] { ran.push_back(1); };
  bkgnd_queue_work(first);
  bkgnd_queue_work([] { ran.push_back(2); });
  bkgnd_queue_work(first);
  bkgnd_queue_work([] {
    ran.push_back(3);
    bkgnd_queue_work([] { ran.push_back(4); });
  });
  bkgnd_run_work();
  // The last one queued, 3, runs first, and 4, which it queues itself, goes ahead of the older 2.
  // The repeated first is ignored and doesn't move up, so 1 comes last.
  EXPECT_THAT(ran, ElementsAre(3, 4, 2, 1));
  bkgnd_queue_work(first);
  bkgnd_run_work();
  EXPECT_EQ(ran.size(), 5u) << "it may be queued again";
}

TEST_F(BackgroundTest, WorkThatComesBeforeThereIsAListIsDropped) {
  // Without its pool the list doesn't exist yet. The pool is put back before the work is run, to
  // show that the routine was dropped and not merely delayed.
  mem_pool* const pool = std::exchange(bkgnd_task_pool, nullptr);
  bkgnd_queue_work([] { ran.push_back(1); });
  bkgnd_task_pool = pool;
  bkgnd_run_work();
  EXPECT_TRUE(ran.empty());
  EXPECT_EQ(text(), "");
}

TEST_F(BackgroundTest, AProcessRunsInStepsUntilItIsDone) {
  auto* process = static_cast<bkgnd_process*>(__mem_alloc(LPRAM, true, sizeof(bkgnd_process)));
  *process = {.step = [](void*) {
    ran.push_back(1);
    // 1 asks for another step and 0 ends the process. The third step returns 0, so the list is
    // empty after the third cycle.
    return ran.size() < 3 ? 1 : 0;
  }};
  bkgnd_process_list = process;
  bkgnd_run_processes();
  EXPECT_EQ(ran.size(), 1u) << "one step a cycle";
  bkgnd_process_show(0, nullptr);
  EXPECT_THAT(text(), HasSubstr(" Start: 0 Run Count: 1\n"));
  bkgnd_run_processes();
  bkgnd_run_processes();
  EXPECT_EQ(bkgnd_process_list, nullptr);
}

TEST_F(BackgroundTest, ABusyHostHoldsBackWhatHasNoPriority) {
  constexpr uint32_t longest_wait = 20;  // ticks
  uint32_t now = 1000;
  // The second argument is false here: it says whether the monitor pass may go ahead despite the
  // host's requests, and is tested separately below.
  const auto runs = [&now](uint32_t idle_ticks) {
    return bkgnd_schedule_step(now, false, idle_ticks);
  };
  IoPathVars.logical_io_submitted = 1;
  IoPathVars.rebuild_running = 1;
  IoPathVars.expand_needed = 1;
  // One idle tick is enough for the rebuild. This run at 1000 also starts the wait that the next
  // checks measure.
  EXPECT_TRUE(runs(1));
  IoPathVars.rebuild_running = 1;
  // At 1019 the last step is 19 ticks old and the host still wins; at 1020 the limit of 20 is
  // reached.
  now += longest_wait - 1;
  EXPECT_FALSE(runs(0)) << "nor does a transformation begin meanwhile";
  now++;
  EXPECT_TRUE(runs(0)) << "a steady load mustn't stop it for ever";
  IoPathVars.rebuild_running = 0;

  expand_disable_code = 1;
  EXPECT_FALSE(runs(1));
  // The disable code stops a transformation from starting, but not one that is under way. Unlike
  // the rebuild, it then still needs an idle host.
  IoPathVars.expand_running = 1;
  EXPECT_TRUE(runs(1)) << "once started it goes on";
  EXPECT_FALSE(runs(0));
  IoPathVars.expand_needed = IoPathVars.expand_running = expand_disable_code = 0;

  monitor_pass_due = 1;
  EXPECT_FALSE(runs(1)) << "its commands would disturb the host's";
  EXPECT_TRUE(bkgnd_schedule_step(1000, true, 0)) << "but it can't wait for ever";
  EXPECT_EQ(monitor_pass_due, 0) << "without drives the pass is over at once";
  // The countdown holds the pass back even when it could otherwise wait no longer.
  monitor_insert_countdown = monitor_pass_due = 1;
  EXPECT_FALSE(bkgnd_schedule_step(1000, true, 0)) << "a drive has just come";
  // The flags are globals and would change the schedule of the tests that follow.
  monitor_insert_countdown = monitor_pass_due = 0;
}

TEST_F(BackgroundTest, SurfaceAnalysisWaitsLessTheOlderTheLastScanIs) {
  // Three rules overlap here. Normally the idle time must exceed the delay: 31 passes for 30, but
  // 30 doesn't. After two days half of a delay of 30 is enough, so 15 passes and 14 doesn't, while
  // a delay of 31 isn't halved. After three days, time since the last step alone decides. First
  // parity ignores the age of the scan and runs after any idle tick or after 3 seconds.
  const struct {
    const char* title;
    bool first_parity;
    uint32_t since_scan;  // ticks
    uint32_t since_step;  // this and the next in tenths of a second
    uint32_t delay;
    uint32_t idle;
    bool due;
  } cases[] = {
      {"the host is idle for long enough", false, hours, 0, 30, 31, true},
      {"not quite", false, hours, 999, 30, 30, false},
      {"the first parity needs little", true, hours, 0, 30, 1, true},
      {"and comes now and then anyway", true, hours, 30, 30, 0, true},
      {"but not all the time", true, 99 * hours, 29, 30, 0, false},
      {"at most three seconds apart", true, hours, 30, 600, 0, true},
      {"after two days less idle time will do", false, 49 * hours, 0, 30, 15, true},
      {"though not none", false, 49 * hours, 999, 30, 14, false},
      {"unless the delay was chosen", false, 49 * hours, 0, 31, 15, false},
      {"after three days it comes at its delay", false, 73 * hours, 40, 40, 0, true},
      {"and not before", false, 73 * hours, 39, 40, 0, false},
  };
  for (const auto& test : cases) {
    const uint32_t now = test.since_step * 10;  // the last step was at 0
    sa.initialization_pass = test.first_parity;
    // The time of the scan wraps below zero, as now is smaller than the age; the unsigned
    // difference is still right.
    sa.last_scan_completion_time = now - test.since_scan;
    EXPECT_EQ(surface_analysis_is_due(now, test.delay, test.idle), test.due) << test.title;
  }
}

TEST_F(BackgroundTest, TheHostPausesItButCannotRescanDevicesThatAreDisabled) {
  start_other(task_MANAGEMENT, [] {
    lreq_struct& request = *lreq_alloc();
    // Makes the suspend wait until the background has stopped, so that the checks right after it
    // can expect the pause.
    request.block = 1;
    host_background_suspend(request);
    EXPECT_TRUE(background_paused);
    EXPECT_EQ(disable_hotplug_events, hotplug_held_back);
    // A missed event would normally cause a rescan on resume. Clearing startup_discovery_done must
    // prevent it, and the output at the end shows whether it did.
    disable_hotplug_events |= hotplug_event_missed;
    startup_discovery_done = 0;
    const uint32_t begin = OS_time_get();
    host_background_resume(request);
    // The resume takes at least 100 ticks, one second.
    EXPECT_GE(OS_time_get() - begin, 100u);
    EXPECT_FALSE(background_paused);
    lreq_free(&request);
  });
  run_with_background();
  EXPECT_THAT(text(), testing::Not(HasSubstr("Starting back-end device discovery\n")));
}

TEST_F(BackgroundTest, APauseByTheParseTaskServesWhatTheBackgroundWaitsFor) {
  // The background waits for a request that the parse task has to dispatch, while the parse task
  // waits for the background to pause. Unless the pause dispatches requests as it waits, neither
  // can go on.
  bkgnd_queue_work([] {
    lreq_struct& request = *lreq_alloc();
    request.command = BMIC_NO_OP;
    request.request_type = req_task_waits;
    request.wake_id = task_BKGND;
    ran.push_back(1);
    queue_for_dispatch(&request);
    wait_for_logical_request(request);
    lreq_free(&request);
    ran.push_back(2);
  });
  start_other(task_PARSE, [] {
    while (ran.empty()) OS_thread_sleep(1);
    bkgnd_pause_for_config();
    // The pause may return only after the work has finished, including the part behind its wait.
    EXPECT_EQ(ran.size(), 2u);
    bkgnd_resume_after_config();
  });
  run_with_background();
}

lreq_struct& no_op_for(task_id waiter) {
  lreq_struct& request = *lreq_alloc();
  request.command = BMIC_NO_OP;
  request.request_type = req_task_waits;
  request.wake_id = waiter;
  return request;
}

TEST_F(BackgroundTest, WaitsOfTheParseTaskServeDeferredWork) {
  // The surface scan's last operation, and the background's rest, each wait for a dispatch.
  const auto after_a_dispatch = [](interlocked<uint32_t>* done_at_0) {
    // Nothing waits for this request by task, so the type is reset to 0 and a callback reports the
    // end instead. The callback also frees the request.
    lreq_struct& request = no_op_for(task_PARSE);
    request.request_type = 0;
    request.private_ = done_at_0;
    request.callback = [](lreq_struct*, void* count, uint8_t) {
      *static_cast<interlocked<uint32_t>*>(count) = 0;
      background_paused_by_host = 1;
      return callback_result::free_request;
    };
    *done_at_0 = 1;
    queue_for_dispatch(&request);
  };
  start(task_PARSE, [&] {
    // No background task runs in this test. Pretending that it has already paused leaves the
    // outstanding surface operation as the one thing to wait for.
    background_paused_by_kx = 1;
    after_a_dispatch(&surface_operations_outstanding);
    bkgnd_pause_for_config();
    bkgnd_resume_after_config();

    interlocked<uint32_t> waiting;
    background_paused_by_host = 0;
    stack_ready = 1;
    // Now the pause itself is what's missing: the callback sets background_paused_by_host, so the
    // stop can end only if it serves the dispatch.
    after_a_dispatch(&waiting);
    stop_background_ios(stop_for::shutdown);
    EXPECT_EQ(waiting, 0u);
  });
  join();
}

TEST_F(BackgroundTest, AWithdrawnPauseEndsTheWaitForIt) {
  background_pause_requested_by_host = 0;
  background_paused_by_host = 0;
  // There is no background task to confirm the pause. The suspend has to notice that the request
  // for it was withdrawn, or the join would not return.
  start(task_MANAGEMENT, [] {
    lreq_struct& request = *lreq_alloc();
    host_background_suspend(request);
    lreq_free(&request);
  });
  start(task_PARSE, [] {
    while (!background_pause_requested_by_host) OS_thread_sleep(1);
    bkgnd_set_host_pause(false);
  });
  join();
}

TEST_F(BackgroundTest, TheBackgroundTellsTheHostOfEventsThatOthersCannot) {
  start_other(task_PARSE, [] {
    lreq_struct& request = *lreq_alloc();
    request.callback = [](lreq_struct*, void*, uint8_t) {
      ran.push_back(1);
      return callback_result::free_request;
    };
    // The request is kept until an event arrives; its callback then frees it, so the task mustn't
    // touch it again.
    EXPECT_EQ(bmic_notify_on_event(request), handler_result::kept);
    while (ran.empty()) OS_thread_sleep(1);
  });
  // Gives the task time to register its request before the event is logged.
  OS_thread_sleep(2);
  _log_event(event_unit_state_changed);  // this isn't one of the stack's tasks
  // The event is logged but not yet delivered. That takes the background, which starts with the
  // next call.
  EXPECT_TRUE(ran.empty());
  run_with_background();
}

// Tasks change the configuration while the background always has something to do.
class PauseStorm : public BackgroundTest {
 public:
  // The seed also drives the simulated machine, so a failing run can be repeated from its number.
  explicit PauseStorm(uint64_t seed) : BackgroundTest({.seed = seed}), seed_(seed) {}

  // Public, since the test below builds the object and calls this directly. SetUp and TearDown are
  // therefore not run, and the constructors do all the preparation.
  void TestBody() override {
    for (const task_id task : {task_PARSE, task_ERROR, task_PAL_EVENT}) {
      start_other(task, [this, task] {
        // Each task gets its own sequence, which depends on the seed and the task alone.
        std::mt19937_64 random(seed_ * 32 + task);
        for (int i = 0; i < 20; i++) change_configuration(random);
      });
    }
    run_with_background();
    work_done += ran.size();
    // With several tasks pausing at once, no request for a pause may be left over when all have
    // resumed.
    EXPECT_EQ(background_pause_requested_by_kx, 0u);
  }

  static inline size_t work_done;

 private:
  static void work() {
    ran.push_back(0);
    // The flag stays set across a sleep, because that is when another task gets to run and could
    // see work during its pause.
    working_ = true;
    OS_thread_sleep(1);
    working_ = false;
  }

  // The random delay, 0 to 7 ticks, lets the pause arrive before, during or after the work. Three
  // tasks may queue the same routine while it still waits, and then it runs once for all of them.
  static void change_configuration(std::mt19937_64& random) {
    bkgnd_queue_work(work);
    OS_thread_sleep(random() % 8);
    bkgnd_pause_for_config();
    for (uint32_t ticks = random() % 5; ticks > 0; ticks--) {
      EXPECT_FALSE(working_);
      OS_thread_sleep(1);
    }
    // Repeated after the loop for a pause of 0 ticks, and to catch work that began during the last
    // sleep.
    EXPECT_FALSE(working_);
    bkgnd_resume_after_config();
  }

  static inline bool working_;
  const uint64_t seed_;
};

TEST(PauseStormTest, NothingRunsWhileTheConfigurationChanges) {
  const uint64_t first = simulated().seed;
  // Stops at the first seed that fails, and the trace names it.
  for (uint64_t seed = first; seed < first + 100 && !testing::Test::HasFailure(); seed++) {
    SCOPED_TRACE(seed);
    PauseStorm(seed).TestBody();
  }
  // At most 60 runs per seed are possible, 3 tasks with 20 rounds each. The lower limit keeps the
  // test from passing merely because the background had nothing to do.
  EXPECT_GT(PauseStorm::work_done, 500u) << "there was hardly anything to pause";
}

}  // namespace
