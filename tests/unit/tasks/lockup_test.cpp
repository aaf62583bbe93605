// Contexts that fail at the same time.
#include "src/tasks/runtime/lockup.h"

#include "project_ostrel/locks.h"
#include "tests/support/pool_fixture.h"

using testing::HasSubstr;

namespace {

class LockupTest : public PoolTest {
 protected:
  // Kept so that the hook of fail_at() can pass lines on to the one it replaces; otherwise they
  // would be missing there.
  LockupTest() { previous_print_ = machine.on_print; }

  static void fail(uint32_t code) { lock_up_or_dump(code, {"somewhere", "test", 1}); }

  // Has a task fail as soon as `text` is printed.
  void fail_at(const char* text, uint32_t code, void (*wait)() = OS_thread_relinquish) {
    machine.on_print = [this, text](std::string_view line) {
      if (line.find(text) != line.npos) reached_ = true;
      previous_print_(line);
    };
    // The hook only sets a flag. The failure itself comes from a task of its own, so it meets the
    // first one from another context.
    start(task_ERROR, [this, code, wait] {
      while (!reached_) wait();
      fail(code);
    });
  }

 private:
  std::function<void(std::string_view)> previous_print_;
  bool reached_ = false;
};

// The first may be waiting for the lock that the second one holds.
TEST_F(LockupTest, OneReportsAndTheOtherHalts) {
  fail_at(" function=somewhere", LOCKUP_FAULT_INJECTION, [] {
    if (OS_stack_lock_not_held()) OS_stack_lock_control(0, OS_stack_lock_handle());
    OS_timestamp();
  });
  // Gives the waiting task time to enter its loop before the other one fails.
  OS_thread_sleep(10);
  start(task_BKGND, [] { fail(LOCKUP_BAD_SCSI_OPCODE); });
  OS_thread_sleep(100);
  // The failure that began to report keeps its code, although the other one came while it was
  // printing.
  EXPECT_EQ(lockup_code, LOCKUP_BAD_SCSI_OPCODE);
  const std::string log = text();
  EXPECT_THAT(log, HasSubstr("=LOCKUP_BAD_SCSI_OPCODE\n"));
  EXPECT_THAT(log, HasSubstr("Recursive "));
}

// LOCKUP_DROP_DEAD leads to a dump, and the printed command shows that it is under way. The real
// lock-up that arrives then must not be swallowed by it: its code is the one that stands at the
// end.
TEST_F(LockupTest, AFailureDuringADumpIsReportedAfterIt) {
  fail_at("### 'show queues'", LOCKUP_FAULT_INJECTION);
  start(task_BKGND, [] { fail(LOCKUP_DROP_DEAD); });
  OS_thread_sleep(100);
  EXPECT_EQ(lockup_code, LOCKUP_FAULT_INJECTION);
  EXPECT_THAT(text(), HasSubstr("=LOCKUP_FAULT_INJECTION\n"));
}

TEST_F(LockupTest, TwoDumpsLetTheStackGoOn) {
  fail_at("### 'show queues'", LOCKUP_DROP_DEAD);
  start(task_BKGND, [] { fail(LOCKUP_DROP_DEAD); });
  // Both tasks return from their dumps, so they can be joined. In the tests above they may halt
  // for good, which is why those only sleep for a while.
  join();
  EXPECT_EQ(lockup_code, 0u);
  EXPECT_EQ(lockup_in_progress, 0u);
  EXPECT_TRUE(stack_lock_enabled);
  EXPECT_TRUE(OS_stack_lock_not_held());
}

}  // namespace
