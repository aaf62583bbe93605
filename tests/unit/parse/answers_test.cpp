// How commands are answered: the handlers' kit, completion and retries.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "src/bmic/performance_counts.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_log.h"
#include "src/event/event_notifier.h"
#include "src/parse/command_handler.h"
#include "src/resource/xrram.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"
#include "tests/unit/parse/host_path_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class AnswerTest : public HostPathTest {};

// The lengths lie around the record's 4 bytes. With 3 nothing is copied, not even the part that is
// there, so the parameters stay zero; with 5 the surplus byte is ignored.
TEST_F(AnswerTest, ParametersShorterThanTheirRecordAreAFailedCopy) {
  for (size_t length : {0, 3, 4, 5}) {
    SCOPED_TRACE(length);
    sent& command = make({0x27}, length);
    std::iota(command.data.begin(), command.data.end(), 1);
    lreq_struct* request = accept(command);
    std::array<uint8_t, 4> parameters = {};
    const bool fetched = fetch(*request, parameters.data(), parameters.size());
    EXPECT_EQ(fetched, length >= 4);
    EXPECT_THAT(parameters, fetched ? ElementsAre(1, 2, 3, 4) : ElementsAre(0, 0, 0, 0));
    // fetch() leaves its failure with the request, and completion turns it into sense key 4 with
    // code 0x43. The handler needs no error answer of its own.
    logical_request_complete(request);
    EXPECT_THAT(command.sense_data(), fetched ? bytes{} : sense(4, 0x43));
  }
}

// The reply is 3 bytes long. An allocation of 2 cuts it to "ab" without an error, while one of 9
// sends all 3 bytes and reports the shortfall as status 2 with a residual of 9 - 3 = 6.
TEST_F(AnswerTest, RepliesFitTheAllocationLength) {
  struct row {
    uint32_t allocation;
    uint32_t sent_bytes;
    uint16_t status;
    uint32_t residual;
  };
  for (const row& expected : {row{0, 0, 0, 0}, row{2, 2, 0, 0}, row{3, 3, 0, 0}, row{9, 3, 2, 6}}) {
    SCOPED_TRACE(expected.allocation);
    sent& command = make({0x12}, 9);
    lreq_struct* request = accept(command);
    EXPECT_EQ(reply_allocated(*request, "abc", 3, expected.allocation), handler_result::done);
    logical_request_complete(request);
    // c_str() ends the comparison at the first zero byte, so the part of the buffer that wasn't
    // written drops out: for an allocation of 2, "ab" and a zero compare equal to "ab".
    EXPECT_EQ(std::string(command.data.begin(), command.data.end()).substr(0, 3).c_str(),
              std::string("abc").substr(0, expected.sent_bytes));
    EXPECT_EQ(command.answer().command_status, expected.status);
    EXPECT_EQ(command.answer().residual, expected.residual);
  }
}

// The buffer is filled with 0xEE beforehand, and the first byte that still has this value shows
// how far the writing went. With room for 20 bytes the information is cut there; with no room
// nothing is written, yet the tag still says that there was an error.
TEST_F(AnswerTest, ErrorInformationFitsTheHostsBuffer) {
  for (uint32_t room : {0, 20, 64}) {
    SCOPED_TRACE(room);
    sent& command = make({0x12});
    command.list->error_length = room;
    std::memset(command.error, 0xEE, sizeof command.error);
    lreq_struct* request = accept(command);
    refuse(*request, sense_no_such_unit);
    logical_request_complete(request);
    EXPECT_TRUE(command.list->tag & tag_error_written);
    const auto* end = std::find(command.error, std::end(command.error), 0xEE);
    EXPECT_EQ(end - command.error, std::min<ptrdiff_t>(room, sizeof(error_information)));
  }
}

TEST_F(AnswerTest, CopiesFindTheirPlaceInTheList) {
  bytes first(4), last(8);
  lreq_struct* request = lreq_alloc();
  request->transfer.sg = request->transfer.simple_array;
  request->transfer.sg_count = 3;
  const auto address = [](bytes& memory) { return reinterpret_cast<uint64_t>(memory.data()); };
  request->transfer.simple_array[0] = {address(first), 4, 0};
  // An element without memory still takes up its 4 bytes of the list, so the last element begins
  // at offset 8.
  request->transfer.simple_array[1] = {sg_no_memory, 4, 0};
  request->transfer.simple_array[2] = {address(last), 8, 0};

  bytes numbers(20);
  std::iota(numbers.begin(), numbers.end(), 1);
  // From offset 2, the numbers 1 and 2 end the first element, 3 to 6 fall into the one without
  // memory and 7 to 14 fill the last. The numbers 15 to 20 lie beyond the list and are dropped,
  // which isn't an error.
  EXPECT_EQ(copy_sg_data(*request, numbers.data(), 20, 2, copy_to_list | copy_by_processor), 0u);
  EXPECT_THAT(first, ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(last, ElementsAre(7, 8, 9, 10, 11, 12, 13, 14));

  bytes back(4);
  // Offset 13 is byte 5 of the last element, which holds 12. Three bytes are left up to the list's
  // end at 16, so the fourth byte of the result stays zero.
  EXPECT_EQ(copy_sg_data(*request, back.data(), 4, 13, copy_from_list | copy_by_processor), 0u);
  EXPECT_THAT(back, ElementsAre(12, 13, 14, 0));
  lreq_free(request);
}

// Without copy_by_processor the copy must be split where the list's elements meet: 24 bytes become
// 8 and 16. Checking the last byte of each element shows that both pieces arrived in full.
TEST_F(AnswerTest, TheEngineCopiesPieceByPiece) {
  alignas(8) uint8_t first[8] = {}, last[16] = {};
  lreq_struct* request = lreq_alloc();
  request->transfer.sg = request->transfer.simple_array;
  request->transfer.sg_count = 2;
  request->transfer.simple_array[0] = {reinterpret_cast<uint64_t>(first), sizeof first, 0};
  request->transfer.simple_array[1] = {reinterpret_cast<uint64_t>(last), sizeof last, 0};

  bytes numbers(24);
  std::iota(numbers.begin(), numbers.end(), 1);
  EXPECT_EQ(copy_sg_data(*request, numbers.data(), 24, 0, copy_to_list), 0u);
  EXPECT_EQ(first[7], 8);
  EXPECT_EQ(last[15], 24);

  bytes back(24);
  dma_xfer_status record = {};
  EXPECT_EQ(copy_sg_data(*request, back.data(), 24, 0, copy_asynchronously, &record), 0u);
  EXPECT_EQ(back, numbers);
  // The record's count is back at zero once no piece of the copy is under way.
  EXPECT_EQ(record.sequence_count, 0u);

  // The list still holds the same numbers from the first copy, and a value combined by XOR with
  // itself is zero. A plain copy would leave the numbers there.
  EXPECT_EQ(copy_sg_data(*request, numbers.data(), 24, 0, copy_to_list | copy_by_xor), 0u);
  EXPECT_THAT(first, testing::Each(0));
  EXPECT_THAT(last, testing::Each(0));
  lreq_free(request);
}

// The host's buffer has 8 bytes. Offset 0 writes 1 to 8, offset 6 then puts 1 and 2 into the last
// two bytes, and offsets 8 and 100 write nothing. Each copy still returns 0.
TEST_F(AnswerTest, CopiesStayWithinTheHostsData) {
  sent& command = make({0x12}, 8);
  lreq_struct* request = accept(command);
  bytes numbers(20);
  std::iota(numbers.begin(), numbers.end(), 1);
  for (uint32_t offset : {0, 6, 8, 100}) {
    EXPECT_EQ(copy_sg_data(*request, numbers.data(), 20, offset, copy_to_list), 0u);
  }
  EXPECT_THAT(command.data, ElementsAre(1, 2, 3, 4, 5, 6, 1, 2));
  lreq_free(request);
}

class CompletionTest : public HostPathTest {
 protected:
  // As the drives leave a request.
  static void fail(lreq_struct& request, uint8_t status) {
    request.status = status;
    logical_request_complete(&request);
  }
  lreq_struct* take_retry() { return IoPathVars.retry_q.pop_front(); }

  // Set when the fixture is built, before a test takes its first record. TearDown() compares with
  // it, so every test here also checks that no request was lost.
  const uint32_t free_at_start_ = lreq_free_count();
  // The requests of these tests end without having begun.
  void SetUp() override { cache.read_ahead_requests_pending = cache.dma_requests_pending = 2; }
  void TearDown() override { EXPECT_EQ(lreq_free_count(), free_at_start_); }
};

// The host must hear nothing of the first failure, as the request goes back to the retry queue.
// The second failure completes it. The first command completes as 4 when all went well; the 6 is
// that tag with the error bit added.
TEST_F(CompletionTest, AFailureWithOneRetryIsRepeatedOnce) {
  sent& command = make({0x12});
  lreq_struct* request = accept(command);
  fail(*request, logical_retry | logical_retry_once | logical_fatal);
  ASSERT_EQ(take_retry(), request);
  EXPECT_THAT(completed, IsEmpty());
  fail(*request, logical_retry | logical_retry_once | logical_fatal);
  EXPECT_EQ(take_retry(), nullptr);
  EXPECT_THAT(completed, ElementsAre(6));
  EXPECT_EQ(command.sense_data(), sense(3, 0x11));
}

// The mark that the single retry is used up must not stay in the record. The second pass may get
// the same record again and must still be granted its retry. With a retry_count of 3, it is
// logical_retry_once that ends the retries.
TEST_F(CompletionTest, EveryUseOfARecordHasItsOwnRetry) {
  for (int use = 0; use < 2; use++) {
    lreq_struct* request = lreq_alloc();
    request->retry_count = 3;
    fail(*request, logical_retry | logical_retry_once | logical_fatal);
    EXPECT_EQ(take_retry(), request);
    fail(*request, logical_retry | logical_retry_once | logical_fatal);
    EXPECT_EQ(take_retry(), nullptr);
  }
}

// A request of the host gets three retries, so the fourth failure is final. It is then answered as
// sense key 3, code 0x11, although logical_fatal was not set.
TEST_F(CompletionTest, RetriesEndInAFailure) {
  sent& command = make({0x12});
  lreq_struct* request = accept(command);
  for (int retry = 0; retry < 3; retry++) {
    fail(*request, logical_retry);
    ASSERT_EQ(take_retry(), request);
  }
  fail(*request, logical_retry);
  EXPECT_EQ(take_retry(), nullptr);
  EXPECT_EQ(command.sense_data(), sense(3, 0x11));
}

// The sense data that refuse() stored goes to the host; a bad status found at completion must not
// replace it.
TEST_F(CompletionTest, AnAnswerOfTheHandlerStands) {
  sent& command = make({0x12});
  lreq_struct* request = accept(command);
  refuse(*request, sense_no_such_unit);
  fail(*request, SMGR_ERR_COMPLETION);
  EXPECT_EQ(command.sense_data(), sense(5, 0x25));
}

// The notifier must be set up and enabled before the failure. The event is taken out by the first
// event_notifier_next(), so the null at the end belongs to the second request, which names no
// drive.
TEST_F(CompletionTest, TheFailingDriveIsAnEvent) {
  init_event_notifier();
  event_notifier_enable(0);
  lreq_struct* request = accept(make({0x12}));
  request->fatal_phys_drive = 3;
  fail(*request, logical_fatal);
  const event_record* event = event_notifier_next(0);
  ASSERT_TRUE(event);
  EXPECT_EQ(event->event_class, 5);
  EXPECT_EQ(event->subclass, 1);
  fail(*accept(make({0x12})), logical_fatal);
  EXPECT_EQ(event_notifier_next(0), nullptr) << "no drive is to blame";
}

// The three answers differ in who ends the request: after 0 it still belongs to the callback's
// side and the test must free it, after 1 it is freed without a word to the host, and after 2 it
// is completed to the host and freed. A wrong free shows up in TearDown().
TEST_F(CompletionTest, TheCallbackDecidesWhatFollows) {
  for (const uint32_t answer : {0, 1, 2}) {
    SCOPED_TRACE(answer);
    completed.clear();
    lreq_struct* request = accept(make({0x12}));
    request->private_ = reinterpret_cast<void*>(uintptr_t{answer});
    request->callback = [](lreq_struct*, void* result, uint8_t) {
      return static_cast<callback_result>(reinterpret_cast<uintptr_t>(result));
    };
    logical_request_complete(request);
    EXPECT_EQ(completed.size(), answer == 2 ? 1u : 0u);
    if (answer == 0) lreq_free(request);
  }
}

TEST_F(CompletionTest, TheTransferBufferGoesWithTheRequest) {
  ASSERT_EQ(XRRAM_Init(), 0u);
  const uint32_t free_sectors = XRRAM_Free_Sectors();
  lreq_struct* request = accept(make({0x12}));
  ASSERT_TRUE(XRRAM_Alloc_No_Wait(8, &request->xrram_buffer_index));
  logical_request_complete(request);
  EXPECT_EQ(XRRAM_Free_Sectors(), free_sectors);
}

TEST_F(CompletionTest, ARequestOfTheCacheEndsThere) {
  lreq_struct* request = lreq_alloc();
  request->cache_fill_req = nullptr;
  request->retry_count = 1;
  request->request_type = req_cache;
  fail(*request, logical_fatal);
  ASSERT_EQ(take_retry(), request) << "what the cache couldn't get is tried again without it";

  // Now that the request has a cache_fill_req, completion must leave it to the cache. The callback
  // fails the test if it is reached, and TearDown() still expects the record back.
  request->cache_fill_req = request;
  request->request_type = req_cache;
  request->callback = [](lreq_struct*, void*, uint8_t) {
    return ADD_FAILURE(), callback_result::free_request;
  };
  logical_request_complete(request);
}

// A request with CACHE_DMA_NO_WAIT has two holders. The failure is answered to the host at once,
// but the record stays taken until the dispatcher lets go with free_logical_after_dma().
TEST_F(CompletionTest, AFailedNoWaitTransferFreesItsRequestOnce) {
  sent& command = make({0x12});
  lreq_struct* request = accept(command);
  request->Cache_XOR_Status.flags = CACHE_DMA_NO_WAIT;
  request->status = logical_fatal;
  hal_lreq_dma_callback(request);
  EXPECT_EQ(command.sense_data(), sense(3, 0x11));
  EXPECT_EQ(lreq_free_count(), free_at_start_ - 1) << "the dispatcher still holds it";
  free_logical_after_dma(request);
}

TEST_F(CompletionTest, APeripheralCommandThatCountsAsCompletedHidesNoOther) {
  sent& command = make({0x12});
  // A non-zero byte 7 in the address makes this a command to the peripheral device.
  command.list->lun[7] = 1;
  lreq_struct* request = accept(command);
  EXPECT_EQ(lreq_count_in_use_flagged(), 1u);
  request->Cache_XOR_Status.flags = CACHE_DMA_NO_WAIT;  // keeps the record after the completion
  logical_request_complete(request);
  // The record is still held for its transfer, but the host has its answer, so it may no longer
  // count as in use.
  EXPECT_EQ(lreq_count_in_use_flagged(), 0u);
  free_logical_after_dma(request);
}

// The first two requests carry the flags and a link to the next; the last is left as it was
// accepted. Completing the head alone must complete all three, first to last.
TEST_F(CompletionTest, AChainCompletesInItsOrder) {
  lreq_struct* chain[3];
  for (lreq_struct*& request : chain) request = accept(make({0x12}));
  for (int i = 0; i < 2; i++) {
    chain[i]->request_type |= req_reset_check | req_physical_device;
    chain[i]->next_outst = chain[i + 1];
  }
  logical_request_complete(chain[0]);
  EXPECT_THAT(completed, ElementsAre(4, 8, 12));
}

// The answer to the host and the end of the data move may come in either order. The first of them
// must leave the record alone, and the second frees it. The host gets one answer per request
// either way.
TEST_F(CompletionTest, ARequestIsFreedWhenItsDataMoveAndItsOwnerAreDone) {
  for (const bool host_first : {true, false}) {
    SCOPED_TRACE(host_first);
    lreq_struct* request = accept(make({0x12}));
    request->Cache_XOR_Status.flags = CACHE_DMA_NO_WAIT;
    const uint32_t free_before = lreq_free_count();
    host_first ? return_request_to_host(request) : free_logical_after_dma(request);
    EXPECT_EQ(lreq_free_count(), free_before);
    host_first ? free_logical_after_dma(request) : return_request_to_host(request);
    EXPECT_EQ(lreq_free_count(), free_before + 1);
  }
  EXPECT_EQ(completed.size(), 2u);
}

// Clearing the statistics must wait until the host has them. One command is counted; a read that
// fails to arrive leaves the count at 1, the next read delivers and clears it, and the third finds
// 0.
TEST_F(AnswerTest, StatisticsThatTheHostDidNotGetAreKept) {
  constexpr size_t record_length = 22248, command_count_at = 16;
  constexpr uint8_t clear_afterwards = 0x0D;
  drive_init();
  pms_clear();
  IoPathVars.pms_running = 1;
  pms_command_done({});
  const auto read_statistics = [&](bool arrives) {
    // The last two bytes give the record's length: 0x56E8 is 22248.
    sent& command = make({0x26, 0, 0, 0, clear_afterwards, 0, 0xA8, 0x56, 0xE8}, record_length);
    lreq_struct* const request = accept(command);
    const auto find_buffer = machine.find_command_buffer;
    const uint64_t tag = command.list->tag;
    // Hiding the command's buffer and tag makes the copy fail. Both are put back before
    // completion, as the answer itself must still reach the host.
    if (!arrives) {
      machine.find_command_buffer = nullptr;
      command.list->tag = 0;
    }
    bmic_pms_read(*request);
    machine.find_command_buffer = find_buffer;
    command.list->tag = tag;
    logical_request_complete(request);
    EXPECT_EQ(command.sense_data(), arrives ? bytes{} : sense(4, 0x43));
    return command.data[command_count_at];
  };
  EXPECT_EQ(read_statistics(false), 0);
  EXPECT_EQ(read_statistics(true), 1);
  EXPECT_EQ(read_statistics(true), 0);
  drive_params = nullptr;  // the other tests have no drives
}

}  // namespace
