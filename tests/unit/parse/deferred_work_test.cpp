// Requests that others leave for the PARSE task.
#include "src/tasks/intake/deferred_work.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"
#include "tests/unit/parse/host_path_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DeferredWorkTest : public HostPathTest {
 protected:
  // Six zero bytes are the CDB of TEST UNIT READY. It needs no data, so in these tests it is
  // completed as soon as it is dispatched.
  lreq_struct* test_unit_ready() { return accept(make(bytes(6))); }
};

TEST_F(DeferredWorkTest, IsDispatchedInItsOrder) {
  lreq_struct* requests[4];
  for (lreq_struct*& request : requests) request = test_unit_ready();
  queue_for_dispatch(nullptr);
  process_deferred_work();
  EXPECT_THAT(completed, IsEmpty());

  EXPECT_TRUE(queue_debug_request(*requests[0]));
  queue_for_dispatch(requests[1]);
  queue_for_dispatch(requests[2]);
  const uint32_t retries = total_logical_retries;
  retry_logical_request(*requests[3]);
  EXPECT_EQ(total_logical_retries, retries + 1);
  process_deferred_work();
  // Requests complete as 4, 8, 12 and 16 in the order they were accepted. The retry, queued last,
  // goes first; the two queued for dispatch follow in their order. The debug request has to wait
  // for the call between commands.
  EXPECT_THAT(completed, ElementsAre(16, 8, 12)) << "a command's handler may be waiting";
  process_deferred_work_between_commands();
  EXPECT_THAT(completed, ElementsAre(16, 8, 12, 4));
  EXPECT_FALSE(IoPathVars.dispatch_ready_logical_needed);
}

TEST_F(DeferredWorkTest, ADebugRequestIsRefusedOnceTheTasksAreToStop) {
  lreq_struct* request = test_unit_ready();
  threads_stop_requested = 1;
  EXPECT_FALSE(queue_debug_request(*request)) << "its sender would wait for ever";
  threads_stop_requested = 0;
  // A refused request stays with its sender, which must free it.
  lreq_free(request);
}

// Whoever pauses the background or waits for quiet may hold the lock.
TEST_F(DeferredWorkTest, ARetryWaitsForTheTransferOfTheFirstTry) {
  lreq_struct* request = test_unit_ready();
  request->Cache_XOR_Status.flags = CACHE_DMA_NO_WAIT;
  request->Cache_XOR_Status.sequence_count = 1;
  retry_logical_request(*request);
  // This thread ends the transfer but needs the lock that the main thread holds while it waits in
  // process_deferred_work(). The wait must therefore give the lock up for a time, or neither would
  // go on.
  machine.spawn("DMA", [&] {
    OS_thread_sleep(10);
    EXPECT_THAT(completed, IsEmpty());
    stack_lock_guard lock;
    write_interlocked(request->Cache_XOR_Status.sequence_count, 0u);
  });
  {
    stack_lock_guard lock;
    process_deferred_work();
  }
  EXPECT_EQ(completed.size(), 1u);
  // The thread uses this test's variables by reference, so it must have ended before they go.
  machine.join_spawned();
}

}  // namespace
