// How a task waits and is woken.
#include "project_ostrel/locks.h"
#include "src/resource/lreq.h"
#include "src/tasks/completion/logical_completion.h"
#include "tests/support/pool_fixture.h"

using testing::HasSubstr;

namespace {

class SuspensionTest : public PoolTest {};

TEST_F(SuspensionTest, AWakeIsKeptUntilTheTaskWaits) {
  start(task_BKGND, [] {
    suspend_until_complete();  // woken before it started
    suspend_until_complete();
  });
  // This wake comes before the task has waited and must be remembered: it ends the first wait,
  // while the second one still blocks and keeps the task in the list of threads.
  wake_suspended_task(task_BKGND);
  OS_thread_sleep(10);
  EXPECT_THAT(machine.threads(), HasSubstr("BKGND"));
  wake_suspended_task(task_BKGND);
  join();
}

TEST_F(SuspensionTest, TheStackLockIsFreeWhileItsHolderWaits) {
  bool changed = false;
  start(task_BKGND, [&] {
    stack_lock_guard lock;
    while (!changed) suspend_until_complete();
    // The wait has to give the lock up, or task_ERROR could never take it to make the change, and
    // has to hold it again on return.
    EXPECT_FALSE(OS_stack_lock_not_held());
  });
  start(task_ERROR, [&] {
    OS_thread_sleep(5);
    stack_lock_guard lock;
    changed = true;
    wake_suspended_task(task_BKGND);
  });
  join();
}

TEST_F(SuspensionTest, TheEndOfARequestWakesTheTaskThatWaitsForIt) {
  lreq_struct* request = lreq_alloc();
  request->request_type = req_task_waits;
  request->status = SMGR_OK;
  // The completion finds the task to wake here. The task frees the request itself once it is
  // awake.
  request->wake_id = task_BKGND;
  start(task_BKGND, [&] {
    suspend_until_complete();
    lreq_free(request);
  });
  // Lets the task reach its wait, so that the completion has to wake it.
  OS_thread_sleep(1);
  logical_request_complete(request);
  join();
}

TEST_F(SuspensionTest, NobodyIsWokenWhoIsNotThere) {
  // A wake for a number without a waiting task has to pass without a message.
  for (const uint32_t task : {7u, 20u, 21u, uint32_t{task_external}}) wake_suspended_task(task);
  EXPECT_EQ(text(), "");
}

TEST_F(SuspensionTest, TheCompletionTaskIsWarned) {
  start(task_CMPLT, [] { suspend_until_complete(); });
  // The warning doesn't replace the wait, so a wake is sent too and join() can't hang.
  wake_suspended_task(task_CMPLT);
  join();
  EXPECT_THAT(text(), HasSubstr("BUG BUG! Do not suspend from Completion Task!!\n"));
}

TEST_F(SuspensionTest, OnlyTasksMayWait) {
  // The call comes from the test's own thread, which is no task that could be suspended.
  EXPECT_THAT(locked_up_by([] { suspend_until_complete(); }),
              HasSubstr("function=suspend_until_complete, file=task, line=1017\n"));
}

}  // namespace
