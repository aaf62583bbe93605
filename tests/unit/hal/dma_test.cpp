// What the engine promises about completion records, and how it takes bad requests.
#include "hal_ostrel/misc/dma/dma.h"

#include <atomic>
#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "tests/support/pool_fixture.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// Moves, fills, checks and list moves run on small buffers, and the tests then compare memory with
// the completion record given to each request. A record counts its open requests in
// sequence_count; a move or check that brings the count to zero runs the callback, while a fill
// just lowers it. DmaTest holds the buffers, one record and a counting callback. Where timing
// matters, start() adds tasks that share a record and join() waits for them. A last fixture
// repeats the contest between tasks on the wall clock.
uint64_t at(const void* memory) { return reinterpret_cast<uint64_t>(memory); }

class DmaTest : public PoolTest {
 protected:
  DmaTest() {
    OS_spin_lock_init(&xor_spin_lock);
    calls = 0;
    // The bytes run from 1 to 251 and start over, so source[250] is 251 and source[251] is 1. None
    // is zero, which lets the tests take a zero in the destination for a byte that nobody wrote.
    for (size_t i = 0; i < sizeof source; i++) source[i] = static_cast<uint8_t>(i % 251 + 1);
  }

  // The callback of a record: it must find the stack lock free.
  static void count_call(dma_xfer_status* status) {
    // The count has already reached zero when the callback runs, so a callback may look at the
    // record as finished.
    EXPECT_EQ(status->sequence_count, 0u);
    EXPECT_NE(OS_stack_lock_not_held(), 0u);
    calls++;
  }

  // Static because the callback is a plain function without access to the fixture; the constructor
  // therefore resets it for each test.
  static inline uint32_t calls;
  uint8_t source[4096];
  uint8_t destination[4096] = {};
  dma_xfer_status record = {.callback = count_call};
};

TEST_F(DmaTest, TheLastMoveRunsTheCallbackOnceOutsideTheStackLock) {
  stack_lock_guard lock;
  // Two completions are due: the first move leaves 1, the one with dma_no_completion leaves it at
  // 1, and the XOR takes it to 0.
  record.sequence_count = 2;
  EXPECT_EQ(HAL_API_DMA_SimpleMove(0, at(source), at(destination), 100, &record), 0u);
  EXPECT_EQ(calls, 0u);
  HAL_API_DMA_SimpleMove(dma_no_completion, at(source), at(destination), 0, &record);
  EXPECT_EQ(record.sequence_count, 1u);
  // An XOR works on whole words of 8 bytes, so of the 12 asked for 8 are done. These become zero,
  // being XORed with their own copy, and bytes 8 to 99 keep the first move's data.
  HAL_API_DMA_SimpleMove(dma_xor, at(source), at(destination), 12, &record);
  EXPECT_EQ(calls, 1u);
  // A move takes the callback out of the record before it ends, unlike a check, which leaves it
  // set.
  EXPECT_EQ(record.callback, nullptr);
  EXPECT_EQ(OS_stack_lock_not_held(), 0u) << "the caller has its lock back";
  EXPECT_TRUE(std::all_of(destination, destination + 8, [](uint8_t byte) { return byte == 0; }));
  EXPECT_EQ(memcmp(destination + 8, source + 8, 92), 0);
}

TEST_F(DmaTest, AfterALockUpNobodyLeavesTheStackLock) {
  stack_lock_guard lock;
  // With the stack lock disabled the callback runs while the caller still holds the lock, the
  // reverse of what count_call expects.
  stack_lock_enabled = 0;
  record = {.sequence_count = 1, .callback = [](dma_xfer_status*) {
              EXPECT_EQ(OS_stack_lock_not_held(), 0u);
              calls++;
            }};
  HAL_API_DMA_SimpleMove(0, at(source), at(destination), 100, &record);
  EXPECT_EQ(calls, 1u);
}

TEST_F(DmaTest, FillsNeverCallAndChecksLeaveTheCallbackSet) {
  record.sequence_count = 1;
  // The second word of the pattern lies first in memory, lowest byte first: destination[0] is 0x00
  // from its end, and destination[8] is 0x08 from the first word.
  HAL_API_DMA_PatternFill(0, 0x0F0E0D0C0B0A0908, 0x0706050403020100, at(destination), 64, &record);
  EXPECT_EQ(record.sequence_count, 0u);
  EXPECT_EQ(calls, 0u);
  for (uint8_t i = 0; i < 64; i++) EXPECT_EQ(destination[i], i % 16);

  record.sequence_count = 1;
  HAL_API_DMA_PatternCheck(0, 0x0F0E0D0C0B0A0908, 0x0706050403020100, at(destination), 64, &record);
  EXPECT_EQ(calls, 1u);
  EXPECT_EQ(record.status, 0);
  EXPECT_EQ(record.callback, count_call);

  // One byte goes from 4 to 5. The callback is still set from the check before, so restoring the
  // count is enough for another call.
  destination[20]++;
  record.sequence_count = 1;
  HAL_API_DMA_PatternCheck(0, 0x0F0E0D0C0B0A0908, 0x0706050403020100, at(destination), 64, &record);
  EXPECT_EQ(calls, 2u);
  EXPECT_EQ(record.status, dma_data_mismatch);

  stack_lock_guard lock;
  record.sequence_count = 1;
  HAL_API_DMA_ZeroFill(at(destination), 30, &record, 0);
  // Bytes 0 to 29 are cleared, and the pattern itself has a zero at 32 and at 48, which makes 32
  // in the first 64.
  EXPECT_EQ(std::count(destination, destination + 64, 0), 30 + 2);
  EXPECT_EQ(calls, 2u);
}

TEST_F(DmaTest, AFillThatWaitsWaitsForTheOthersOfItsRecord) {
  for (const bool crash_mode : {false, true}) {
    hal_host_adapter_table.host_start_option_flags = crash_mode ? uint32_t{start_option_crash} : 0;
    // One completion belongs to the other task's move and one to the fill. The fill must let that
    // task run while it waits, or the count would stay at 1.
    record = {.sequence_count = 2};
    start(crash_mode ? task_PARSE : task_BKGND, [this] {
      OS_thread_sleep(5);
      HAL_API_DMA_SimpleMove(0, at(source), at(destination), 8, &record);
    });
    const uint32_t start = OS_time_get();
    HAL_API_DMA_PatternFill(dma_wait, 0, 0, at(destination), 8, &record);
    EXPECT_GE(OS_time_get() - start, 4u);
    EXPECT_EQ(record.sequence_count, 0u);
    join();
  }
}

TEST_F(DmaTest, AMoveNeedsItsAddresses) {
  EXPECT_THAT(locked_up_by([&] { HAL_API_DMA_SimpleMove(0, 0, at(destination), 8, &record); }),
              AllOf(HasSubstr("HalDmaSoftMove: Address of 0!!!"),
                    HasSubstr("LOCKUP_MEM_ILLEGAL_DMA_SG_LIST")));
}

TEST_F(DmaTest, APatternHasToFit) {
  // Ten bytes are no whole number of 8-byte words, and the request ends in a lock-up instead of a
  // partial fill.
  EXPECT_THAT(locked_up_by([&] { HAL_API_DMA_PatternFill(0, 0, 1, at(destination), 10, &record); }),
              HasSubstr("HAL_BAD_DMA_CDB"));
}

TEST_F(DmaTest, AListMoveFailsWhileTheHostCantMapItsBuffer) {
  scatter_gather_element list[] = {{at(source), 8, 0}};
  const dma_sg_move_request request = {
      .byte_count = 8, .source_count = 1, .source = list, .status = &record};
  // The linear side of a list move is the address in the record's context, which is still 0 here.
  // That gives an error status, whereas a simple move with an address of 0 locks up.
  HAL_API_DMA_SgMove(&request);
  EXPECT_EQ(record.status, dma_fatal_error);
}

struct list_case {
  const char* name;
  std::vector<uint32_t> lengths;
  uint32_t count;  // as the request gives it
  uint32_t bytes;
  // The lesser of the bytes asked for and the bytes that the list holds.
  uint32_t moved;
};

TEST_F(DmaTest, ListsAreFollowedNoFurtherThanTheyReach) {
  // With a count, empty elements are passed over. Without one, the list ends at its first empty
  // element or once the bytes are done, so {100, 0} yields 100 of 4000 bytes.
  const list_case cases[] = {
      {"whole elements", {100, 7, 300}, 3, 407, 407},
      {"part of the last element", {100, 300}, 2, 150, 150},
      {"nothing", {100}, 1, 0, 0},
      {"empty elements", {0, 100, 0, 0, 50}, 5, 150, 150},
      {"a list that ends too early", {100, 50}, 2, 4000, 150},
      {"no count", {100, 50}, 0, 150, 150},
      {"neither a count nor bytes", {100, 0}, 0, 4000, 100},
      {"no list", {}, 1, 100, 0},
  };
  for (const list_case& each : cases) {
    for (const bool into_list : {false, true}) {
      // The elements lie in reverse order, so that no two of them make one.
      std::vector<scatter_gather_element> list;
      uint8_t* const listed = into_list ? destination : source;
      uint64_t end = at(listed) + sizeof source;
      for (const uint32_t length : each.lengths) {
        end -= length;
        // Empty elements get the address 0, so a move that looked at it before the length would
        // fail.
        list.push_back({length ? end : 0, length, 0});
      }
      memset(destination, 0, sizeof destination);
      record = {.sequence_count = 1,
                .callback = count_call,
                .context = at(into_list ? source : destination)};
      calls = 0;

      dma_sg_move_request request = {.byte_count = each.bytes, .status = &record};
      if (into_list) {
        request.flags = dma_sg_into_destination;
        request.destination_count = each.count;
        request.destination = list.data();
      } else {
        request.source_count = each.count;
        request.source = list.data();
      }
      HAL_API_DMA_SgMove(&request);

      uint32_t offset = 0;
      for (const scatter_gather_element& element : list) {
        // Traced for 150 bytes in {100, 300}: the first element gives 100, the second min(300, 50)
        // = 50. The offset can't pass moved, so the subtraction doesn't wrap.
        const uint32_t length = std::min(element.length, each.moved - offset);
        if (length == 0) continue;
        const auto* linear = (into_list ? source : destination) + offset;
        EXPECT_EQ(memcmp(reinterpret_cast<void*>(element.address), linear, length), 0) << each.name;
        offset += length;
      }
      // The source has no zeros, so this count also finds bytes written beyond those that should
      // move.
      EXPECT_EQ(std::count(destination, std::end(destination), 0), sizeof destination - each.moved)
          << each.name;
      // A list that is too short still moves what it has and still runs its callback, but the
      // record ends with an error.
      EXPECT_EQ(record.status, each.moved < each.bytes ? dma_fatal_error : 0) << each.name;
      EXPECT_EQ(calls, 1u) << each.name;
    }
  }
}

TEST_F(DmaTest, AStaleWakeUpDoesNotEndTheWaitBeforeTheCompletionIsDone) {
  lreq_struct* logical = lreq_alloc();
  logical->wake_id = task_BKGND;
  preq_struct* physical = lreq_take_embedded_preq(*logical);
  dma_xfer_status& status = physical->wcxc_transfer_status;
  status.sequence_count = 1;
  start(task_BKGND, [&] {
    hal_dma_wait_physical(physical, &status);
    EXPECT_EQ(status.callback_sub, nullptr) << "the completion has yet to use the record";
  });
  start(task_PARSE, [&] {
    OS_thread_sleep(3);
    // The count is zero and the task is awake, yet the dispatch comes 3 later. A wait that trusted
    // the count alone would return while the completion still uses the record.
    status.sequence_count = 0;  // the completion has got this far
    wake_suspended_task(task_BKGND);
    OS_thread_sleep(3);
    hal_dma_completion_dispatch(&status);
  });
  join();
}

TEST_F(DmaTest, ATaskWaitsForTheMovesOfItsRequest) {
  lreq_struct* logical = lreq_alloc();
  logical->wake_id = task_BKGND;
  preq_struct* physical = lreq_take_embedded_preq(*logical);
  dma_xfer_status& status = physical->wcxc_transfer_status;
  status.sequence_count = 2;
  start(task_BKGND, [&] {
    hal_dma_wait_physical(physical, &status);
    EXPECT_EQ(status.sequence_count, 0u);
    // Waiting again on a finished record has to return at once, as nobody is left to wake the
    // task.
    hal_dma_wait_physical(physical, &status);
  });
  start(task_PARSE, [&] {
    OS_thread_sleep(3);
    HAL_API_DMA_SimpleMove(0, at(source), at(destination), 8, &status);
    wake_suspended_task(task_BKGND);  // for something else
    OS_thread_sleep(3);
    HAL_API_DMA_SimpleMove(0, at(source), at(destination), 8, &status);
  });
  join();
  EXPECT_EQ(status.flags, 0);
  lreq_free(logical);
}

TEST_F(DmaTest, AFailedTransferFailsItsRequest) {
  // Static, since the lambda that sets it can't capture anything.
  static lreq_struct* finished;
  lreq_struct* logical = lreq_alloc();
  logical->Cache_XOR_Status = {
      .status = dma_data_mismatch,
      .sequence_count = 1,
      .callback = cache_no_dma_wait_complete,
      .callback_sub = [](void* request) { finished = static_cast<lreq_struct*>(request); }};
  // This takes the count from 1 to 0 and runs the record's callback, which logs the error, marks
  // the request as failed and hands it to callback_sub.
  hal_dma_complete(&logical->Cache_XOR_Status);
  EXPECT_EQ(finished, logical);
  EXPECT_EQ(logical->status, 4);
  EXPECT_THAT(text(), HasSubstr("NO_DMA_WAIT_CACHE completed w/ error=0x20\n"));
  lreq_free(logical);
}

class WallClockDmaTest : public PoolTest {
 protected:
  WallClockDmaTest() : PoolTest(on_wall_clock()) { OS_spin_lock_init(&xor_spin_lock); }
};

TEST_F(WallClockDmaTest, DataOfSeveralTasksMeetsInOneBuffer) {
  constexpr task_id tasks[] = {task_PARSE, task_BKGND, task_FLUSH, task_ERROR};
  constexpr uint32_t moves = 301;  // odd: each source is in the result at the end
  static std::atomic<uint32_t> calls;
  calls = 0;
  uint8_t result[600] = {};
  // 301 moves from each of 4 tasks make 1204 completions, and the callback may run on whichever
  // task does the last.
  dma_xfer_status record = {.sequence_count = moves * static_cast<uint32_t>(std::size(tasks)),
                            .callback = [](dma_xfer_status*) { calls++; }};
  for (const task_id task : tasks) {
    start(task, [&, task] {
      uint8_t source[600];
      // Each task has a bit of its own. If two tasks read and wrote the buffer at the same time,
      // one XOR would be lost and its bit would be missing at the end.
      memset(source, 1 << task, sizeof source);
      for (uint32_t i = 0; i < moves; i++) {
        HAL_API_DMA_SimpleMove(dma_xor, at(source), at(result), sizeof source, &record);
      }
    });
  }
  join();
  EXPECT_EQ(calls, 1u);
  EXPECT_EQ(std::count(result, std::end(result), 0b11110), std::ssize(result));
}

}  // namespace
