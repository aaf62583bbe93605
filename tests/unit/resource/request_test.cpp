// The pools of logical and physical requests.
#include <map>

#include "src/cli/request_report.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/tasks/io_path.h"
#include "tests/support/pool_fixture.h"

using testing::HasSubstr;

// Exercises the pools of logical and physical requests: who gets the next free one, how many are
// held back for tasks that others wait for, and what goes back along with a request. take_all
// lowers a pool to the point where task_BKGND has to wait, so that a test can free one request at
// a time and watch who is served. Sleeps between the steps let the started tasks reach their wait
// first.
class RequestTest : public PoolTest {
 protected:
  void* shared_list(uint32_t shares) {
    // Four bytes for the share count, then 65 elements of 16 bytes.
    void* list = __mem_alloc(LPRAM, false, 4 + 65 * 16);
    static_cast<shared_sg_list*>(list)->shares = shares;
    return list;
  }

  // Until a task that nobody waits for finds none.
  template <class Request>
  static std::vector<Request*> take_all(Request* (*take)(), uint32_t (*free_count)()) {
    std::vector<Request*> taken;
    while (free_count() > requests_left_to_others(task_BKGND)) taken.push_back(take());
    return taken;
  }
};

class CrashModeTest : public PoolTest {
 protected:
  CrashModeTest() : PoolTest(simulated(), true) {}
};

TEST_F(CrashModeTest, ThePoolsAreSmall) {
  EXPECT_EQ(lreq_pool_records().size(), 64u);
  // 64 - 43 = 21 logical and 196 - 132 = 64 physical requests are taken before the test begins.
  EXPECT_EQ(lreq_free_count(), 43u);
  EXPECT_EQ(preq_pool_records().size(), 196u);
  EXPECT_EQ(preq_free_count(), 132u);
  EXPECT_EQ(IoPathVars.physicalsforbypass, nullptr);
}

TEST_F(RequestTest, WaitersAreServedInTheirOrder) {
  const auto taken = take_all(lreq_alloc, lreq_free_count);
  std::string served;
  for (const task_id task : {task_BKGND, task_SERVICES, task_MANAGEMENT}) {
    start(task, [&served, task] {
      lreq_alloc();
      // Appended once the request is there, so the string records the order of service by task
      // number.
      served += std::to_string(task) + " ";
    });
    OS_thread_sleep(1);
  }
  EXPECT_EQ(served, "");
  lreq_free(taken[0]);
  OS_thread_sleep(1);
  EXPECT_EQ(served, "4 ");

  // A task that wakes and finds nothing, as when another was quicker, waits behind the others.
  wake_suspended_task(task_SERVICES);
  OS_thread_sleep(1);
  EXPECT_EQ(served, "4 ");
  lreq_free(taken[1]);
  OS_thread_sleep(1);
  EXPECT_EQ(served, "4 7 ");
  lreq_free(taken[2]);
  join();
  EXPECT_EQ(served, "4 7 5 ");
}

TEST_F(RequestTest, TheLastOnesAreForTheTasksThatOthersWaitFor) {
  std::vector<lreq_struct*> taken;
  while (lreq_struct* request = lreq_alloc_no_wait()) taken.push_back(request);
  // Leaves 16 free. task_BKGND gets 6 and waits at 10, task_PARSE gets 4 and waits at 6, and
  // task_ERROR takes the last 6.
  EXPECT_EQ(taken.size(), 1056u - 21 - 16);
  std::map<task_id, uint32_t> got;
  for (const task_id task : {task_BKGND, task_PARSE}) {
    start(task, [&got, task] {
      for (uint32_t i = 0; i < 12; i++) lreq_alloc(), got[task]++;
    });
    OS_thread_sleep(1);
  }
  EXPECT_EQ(got[task_BKGND], 6u);
  EXPECT_EQ(got[task_PARSE], 4u);
  start(task_ERROR, [&] {
    for (uint32_t i = 0; i < 6; i++) lreq_alloc(), got[task_ERROR]++;
  });
  OS_thread_sleep(1);
  EXPECT_EQ(got[task_ERROR], 6u);

  // What comes free is for the one that needs it more, though the other has waited for longer.
  for (uint32_t i = 0; i < 7; i++) lreq_free(taken[i]);
  // Seven are free now, one above the limit of task_PARSE, which takes it; task_BKGND would need
  // more than 10.
  OS_thread_sleep(1);
  EXPECT_EQ(got[task_BKGND], 6u);
  EXPECT_EQ(got[task_PARSE], 5u);
  // These 33 cover the 13 requests still wanted and leave more than 10, so both tasks can end.
  for (uint32_t i = 7; i < 40; i++) lreq_free(taken[i]);
  join();
}

TEST_F(RequestTest, AWakeMeantForSomethingElseChangesNothing) {
  const auto taken = take_all(preq_alloc, preq_free_count);
  int served = 0;
  for (const task_id task : {task_BKGND, task_MANAGEMENT}) {
    start(task, [&served] {
      preq_alloc();
      served++;
    });
  }
  OS_thread_sleep(1);
  // Nothing has been freed, so after each wake the task has to go back to waiting without a
  // request.
  for (int i = 0; i < 3; i++) wake_suspended_task(task_BKGND);
  OS_thread_sleep(1);
  EXPECT_EQ(served, 0);
  preq_free(taken[0]);
  preq_free(taken[1]);
  join();
  EXPECT_EQ(served, 2);
}

TEST_F(RequestTest, AReleaseNeverOverlooksATaskThatBeginsToWait) {
  static decltype(os_services::OS_atomic_compare_exchange) exchange;
  // The sleep before each exchange stretches the moment between reading a word and replacing it.
  // The former function is kept in a static because its replacement, a plain function pointer,
  // cannot capture.
  exchange = std::exchange(os_service_table.OS_atomic_compare_exchange,
                           [](volatile uint32_t* word, uint32_t value, uint32_t comparand) {
                             OS_thread_sleep(1);
                             return exchange(word, value, comparand);
                           });
  const auto taken = take_all(lreq_alloc, lreq_free_count);
  // Both see nobody wait, and are held up before they put their requests down.
  start(task_PARSE, [&] { lreq_free(taken[0]); });
  start(task_FLUSH, [&] { lreq_free(taken[1]); });
  OS_stall_us(1000);
  start(task_BKGND, [] { lreq_alloc(); });
  OS_stall_us(14000);
  // Two requests came back and the waiter took one. Had the releases overlooked it, there would be
  // one more.
  EXPECT_EQ(lreq_free_count(), requests_left_to_others(task_BKGND) + 1);
  join();
}

TEST_F(RequestTest, EachLogicalRequestKeepsItsOwnPhysicalOne) {
  lreq_struct* const request = lreq_alloc();
  preq_struct* const own = lreq_take_embedded_preq(*request);
  // Counted after the embedded request was taken and equal after its release, so that request
  // never enters the pool.
  const uint32_t free = preq_free_count();
  EXPECT_EQ(own->logical, request);
  EXPECT_EQ(request->lreq_flags, lreq_physical_used);
  preq_free(own);
  EXPECT_EQ(preq_free_count(), free);
  lreq_free(request);
  EXPECT_EQ(request->lreq_flags, 0);
  EXPECT_EQ(request->physical, own);
}

TEST_F(RequestTest, LongListsGoWithTheirRequest) {
  const uint32_t free = SHRAM_Avail();
  const uint32_t lists = preq_sg_free_count + lreq_sg_free_count;
  const auto release_with = [&](uint32_t elements, void* list) {
    preq_struct* const request = preq_alloc();
    request->transfer.sg_count = elements;
    request->transfer.sg_ptr = static_cast<shared_sg_list*>(list);
    request->transfer.PAL_sg_ptr = __mem_alloc(SHRAM, false, 100);
    preq_free(request);
    // The record stays readable after its release. Null means that the list was freed; otherwise
    // it was kept, and the caller has to free it.
    return request->transfer.PAL_sg_ptr;
  };
  void* const kept = release_with(64, nullptr);
  EXPECT_NE(kept, nullptr);
  __mem_free(SHRAM, kept);

  // With one share left, the first release lowers the count to 0 and leaves the list in place; the
  // second release frees it.
  void* const shared = shared_list(1);
  EXPECT_EQ(release_with(65, shared), nullptr);
  EXPECT_EQ(static_cast<shared_sg_list*>(shared)->shares, 0u);
  EXPECT_EQ(release_with(65, shared), nullptr);
  EXPECT_EQ(SHRAM_Avail(), free);

  lreq_struct* const request = lreq_alloc();
  request->transfer.sg = static_cast<scatter_gather_element*>(__mem_alloc(LPRAM, false, 65 * 16));
  request->transfer.sg_count = 65;
  lreq_free(request);
  EXPECT_EQ(request->transfer.sg, nullptr);
  // One for the shared list, freed by its last holder, and one for the list of the logical
  // request.
  EXPECT_EQ(preq_sg_free_count + lreq_sg_free_count, lists + 2);
}

TEST_F(RequestTest, SenseDataReachesTheHost) {
  ciss_cmd command = {};
  lreq_struct* const request = lreq_alloc();
  request->host_object.type = transport_ciss;
  request->host_object.transport.data = &command;
  // Filled with ones so that the zeros expected in bytes 3 and 13 must have been written.
  memset(command.error.sense, 0xFF, sizeof command.error.sense);
  lreq_set_sense(request, 1, 0, 5, 0x24, 0);
  EXPECT_EQ(request->status, 0x10);
  EXPECT_EQ(command.error.scsi_status, 2);
  // The 18 bytes are the 8 up to and including the length byte, plus the 10 which that byte
  // announces.
  EXPECT_EQ(command.error.sense_length, 18);
  EXPECT_EQ(command.error.sense[0], 0x70);
  EXPECT_EQ(command.error.sense[2], 5);
  EXPECT_EQ(command.error.sense[3], 0);
  EXPECT_EQ(command.error.sense[7], 10);
  EXPECT_EQ(command.error.sense[12], 0x24);
  EXPECT_EQ(command.error.sense[13], 0);
  // Here the third argument matters: 100 arrives as the residual, and the status returns to 0
  // after the earlier 0x10.
  lreq_set_sense(request, 2, 100, 0, 0, 0);
  EXPECT_EQ(request->status, 0);
  EXPECT_EQ(command.error.residual, 100u);
}

TEST_F(RequestTest, FailedBypassRequestsCanBeLogged) {
  preq_struct& request = preq_bypass_records()[1023];
  log_physical_request_error(request, 3, 0);
  EXPECT_THAT(text(), HasSubstr("Fatal [ctrl] PR=0x"));
}

TEST_F(RequestTest, OnlyTasksHaveReservedRequests) {
  lreq_struct* reserved = nullptr;
  start(task_BKGND, [&] { reserved = get_thread_logical(); });
  join();
  EXPECT_EQ(reserved->lreq_flags, lreq_reserved);
  // The test's own thread was not started as a task, so it has no reserved request and the call
  // locks up.
  EXPECT_THAT(locked_up_by([] { get_thread_logical(); }), HasSubstr("=LOCKUP_LOGICAL_NOT_FOUND"));
}
