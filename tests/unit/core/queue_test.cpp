/*
 * Exercises the drive queues and the stripe locks over a root that only collects commands.
 * Requests enter through schedule_physical_requests() or lock_stripe_and_schedule(), wait in a
 * queue or behind a lock, and show up in `sent` once they are let go. finish() ends the oldest
 * one, and that completion is what lets the next ones go, so the blocks returned by finish_all()
 * are the order of dispatch. Many tests set qdepth_limit to 1, so that everything behind the first
 * request has to be ordered by the queue.
 */
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bkgnd/rebuild.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"
#include "tests/unit/core/request_core_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DriveQueueTest : public RequestCoreTest {
 protected:
  void read(uint64_t block, uint32_t type = req_host | req_unit) {
    schedule_physical_requests(&request(0, block, type));
  }
};

TEST_F(DriveQueueTest, NoRequestStarvesBehindAStreamThatStaysAheadOfTheHead) {
  drive_params[0].qdepth_limit = 1;
  IoPathVars.max_elevator_trend_count = 2;  // a pass takes three insertions
  // Block 1 goes to the drive at once and the other ten wait. Within a pass blocks go out in
  // ascending order. 105 comes when the first pass is full, so it has to wait for the second
  // although it lies between 100 and 110, and there 5 and 7 go ahead of it.
  for (const uint64_t block : {1, 100, 130, 110, 120, 105, 5, 7, 6, 2, 125}) read(block);
  // The first pass is full after 120, the second after 7; the rest has spilled.
  EXPECT_THAT(finish_all(), ElementsAre(1, 100, 110, 120, 130, 5, 7, 105, 2, 6, 125));
  EXPECT_EQ(completed.size(), 11u);
}

TEST_F(DriveQueueTest, LowPriorityWorkWaitsUntilSomebodyNeedsItsBlocks) {
  drive_params[0].qdepth_limit = 1;
  read(1);
  for (const uint64_t block : {300, 100, 200}) read(block, req_flush);
  read(400);
  read(500, req_physical_device);  // urgent

  // Block 195 is in row 195 / 48 = 4, which begins at 192, so the boost reaches the waiting
  // request for 200. That one was the last of the low-priority requests, and taking it out must
  // leave a tail to which 350 can be added.
  lreq_struct wanted = {.unit = 0, .block = 195, .block_count = 1, .volume_data = &unit};
  boost_low_priority_range(wanted);  // its row, 192 to 239
  read(350, req_flush);              // the queue's tail has survived
  // The boosted 200 goes behind the ordinary 400. Those still at low priority leave in order of
  // arrival, 300 before 100, and not by block.
  EXPECT_THAT(finish_all(), ElementsAre(1, 500, 400, 200, 300, 100, 350));
}

TEST_F(DriveQueueTest, ARotatingDriveTakesNothingNewWhileItsOldestCommandIsOverdue) {
  // There is room for eight commands, so it is the age of the first read, and not the depth, that
  // holds the second one back.
  drive_params[0].qdepth_limit = 8;
  update_elevator_settings(5);
  read(1);
  OS_thread_sleep(2);
  read(2);
  EXPECT_EQ(sent.size(), 1u);
  finish();
  // The count is one again because the end of 1 has sent 2.
  EXPECT_EQ(sent.size(), 1u);

  drive_params[0].rpm = rpm_solid_state;
  OS_thread_sleep(2);
  read(3);
  EXPECT_THAT(finish_all(), ElementsAre(2, 3));
}

TEST_F(DriveQueueTest, RequestsWaitForABlockedDeviceAndEndWithAFailedOne) {
  pal_device(0).DevState = DevState::UNDER_RESET;
  read(1);
  read(2);
  EXPECT_THAT(sent, IsEmpty());
  pal_device(0).DevState = 0;
  // Nothing is at the drive whose completion could start the queue again, so the change of state
  // has to be followed by this call.
  restart_drive_queue(0);
  EXPECT_THAT(finish_all(), ElementsAre(1, 2));

  // These don't go to the ERROR task. The second comes after the drive's queue was emptied.
  pal_device(0).DevState = DevState::HOT_REMOVED;
  read(3, req_physical_device);
  drive_params[0].drive_present = 0;
  fail_outstanding_drive_requests(0);
  read(4, req_physical_device);
  // Neither request has reached the root, so there are no blocks to return. The call also gives
  // the completion task the time to report both failures.
  EXPECT_THAT(finish_all(), IsEmpty());
  EXPECT_THAT(completed, ElementsAre(0, 0, FATAL_ERROR, FATAL_ERROR));
}

// One that doesn't answer its reset, either.
TEST_F(DriveQueueTest, ARequestThatComesWhileASilentDeviceIsFailedEndsToo) {
  constexpr uint32_t expander = 20;
  pal_device(expander) = pal_device(0);
  pal_device(expander).DeviceType = device_EXP;
  // The reset hook below captures nothing, so it can reach the test only through a variable with
  // static storage. The function is assigned anew in each run because it holds `this`.
  static std::function<void()> during_reset;
  during_reset = [this] {
    finish();
    preq_struct& late = request(expander, 2, req_physical_device);
    // The late request goes straight into the drive's queue instead of through
    // schedule_physical_requests(), so the test fills in its target itself.
    late.actual_drive = expander;
    late.logical->volume_data = nullptr;
    queue_drive_request(late);
  };
  PALMGR.PALRootPtr[0] = &pal_roots[0];
  pal_roots[0].ResetTarget = [](uint32_t, uint64_t) -> uint32_t {
    during_reset();
    return pal_success;
  };
  schedule_physical_requests(&request(expander, 1, req_physical_device));
  ASSERT_EQ(sent.size(), 1u);
  fail_device(expander, nullptr, failure_hardware_error);
  OS_thread_sleep(1);
  // Both requests must have ended: the one that was at the device when the reset began, and the
  // one that was queued during it.
  EXPECT_EQ(drive_queues[expander].queued, 0u);
  EXPECT_EQ(completed.size(), 2u);
}

TEST_F(DriveQueueTest, TimeOutsFollowTheCommandAndAreTheSameAtEveryRetry) {
  // Deadlines are absolute values of heartbeat_seconds; the difference gives the time that the
  // request was granted when it was sent.
  const auto seconds_of = [](preq_struct& request) {
    schedule_physical_requests(&request);
    return request.timeout_value - heartbeat_seconds;
  };
  const auto read_of = [&](uint32_t blocks) -> preq_struct& {
    preq_struct& read = request(0, 0);
    build_cdb(SCSI_READ_10, read, 0, blocks);
    return read;
  };
  EXPECT_EQ(seconds_of(read_of(1024)), 20u);
  EXPECT_EQ(seconds_of(read_of(1025)), 60u);
  EXPECT_EQ(seconds_of(read_of(1)), 60u) << "it may wait behind the long one";
  finish_all();
  EXPECT_EQ(seconds_of(read_of(1)), 20u);
  finish_all();

  preq_struct& own = request(0, 0, req_own_timeout);
  own.timeout_seconds = 7;
  EXPECT_EQ(seconds_of(own), 7u);
  // The clock moves on before the drive reports busy. A retry that kept its first deadline would
  // be 1000 seconds short, while one with a fresh deadline has its 7 seconds again.
  heartbeat_seconds = heartbeat_seconds + 1000;
  finish(scsi_busy);
  EXPECT_EQ(own.timeout_value - heartbeat_seconds, 7u);
  finish_all();

  preq_struct& unlimited = request(0, 0, req_own_timeout);
  // Zero stands for no limit. It must become a deadline far away and not one that expires at once.
  unlimited.timeout_seconds = 0;
  EXPECT_EQ(seconds_of(unlimited), 0x7FFFFFFFu);
}

TEST_F(DriveQueueTest, AFullTaskSetCostsNoRetryWhileTheDriveHasOtherCommands) {
  read(1);
  read(2);
  preq_struct& refused = *sent.front();
  // finish() ends the front of `sent`, and a refused command comes back at its end. The swap puts
  // it in front again, so that the same request is refused five times while the other read stays
  // at the drive.
  for (int i = 0; i < 5; i++) {
    finish(scsi_task_set_full);
    ASSERT_EQ(sent.back(), &refused);
    std::swap(sent.front(), sent.back());
  }
  EXPECT_EQ(refused.retry_count, 2);
  finish_all();
  EXPECT_THAT(completed, ElementsAre(0, 0));
}

TEST_F(DriveQueueTest, TheQueueGoesOnBehindACommandThatAFullDriveRefusedForGood) {
  drive_params[0].qdepth_limit = 1;
  read(1, req_physical_device);
  read(2);
  // Without retries left this refusal is final. As the drive takes one command at a time, 2 can go
  // only if the failed end of 1 gives its place back.
  sent.front()->retry_count = 0;
  finish(scsi_task_set_full);
  EXPECT_THAT(finish_all(), ElementsAre(2));
}

TEST_F(DriveQueueTest, AWriteReachesASubstituteUnderConstructionAndThenItsMember) {
  // Drive 3 now stands in for member 0, and its state says that it is still being filled.
  image->disk.global_spare_map[0] = 3;
  unit.drive_state[3] = drive_rebuilding;
  lreq_struct writer = {.volume_data = &unit};
  uint16_t lock;
  // A result of false means that the lock was granted.
  ASSERT_FALSE(try_lock_stripe_range(0, 1, 0, writer, lock));
  std::vector<uint16_t> drives;
  for (const uint8_t opcode : {SCSI_WRITE_10, SCSI_READ_10}) {
    schedule_physical_requests(&request(0, 5, req_host, opcode));
    // Goes on until the root is empty, so a second command that is sent when the first one ends is
    // recorded too.
    for (; !sent.empty(); finish()) drives.push_back(sent.front()->actual_drive);
  }
  // The write goes to the substitute 3 and then to member 0, while the read goes to member 0
  // alone. The two commands of the write give a single completion.
  EXPECT_THAT(drives, ElementsAre(3, 0, 0));
  EXPECT_THAT(completed, ElementsAre(0, 0));
}

// Meanwhile the member has its data back, and the drive may have been rebuilt for another one.
TEST_F(DriveQueueTest, NobodyGetsWhatASubstituteReadsAfterItsRelease) {
  // The first round leaves the map as it was when the read was sent, and the read succeeds. In the
  // second the entry no longer names drive 3 when the data arrives, so a command that the drive
  // ended well is still reported as failed.
  for (const uint16_t now_for_member : {3, 0}) {
    image->disk.global_spare_map[0] = 3;
    read(1, req_physical_device);
    image->disk.global_spare_map[0] = now_for_member;
    finish();
  }
  OS_thread_sleep(1);
  EXPECT_THAT(completed, ElementsAre(0, FATAL_ERROR));
}

TEST_F(DriveQueueTest, OnlyRebuiltBlocksAreReadAndWritesToALostMemberAreDropped) {
  unit.drive_state[0] = drive_rebuilding;
  unit.drive_state[1] = drive_failed;
  // Block 100 is the first that hasn't been rebuilt: 99 can be read from the drive, 100 can't.
  rebuild_state = {.large_current_block = 100};
  IoPathVars.rebuild_running = 1;
  constexpr uint32_t without_recovery = req_physical_device;
  read(99, without_recovery);
  read(100, without_recovery);
  // A write to the failed member ends with NON_FATAL_ERROR without going to a drive, whereas the
  // read of the same block below is a FATAL_ERROR.
  schedule_physical_requests(&request(1, 7, without_recovery, SCSI_WRITE_10));
  schedule_physical_requests(&request(1, 7, without_recovery, SCSI_READ_10));
  OS_thread_sleep(1);
  EXPECT_THAT(completed, ElementsAre(FATAL_ERROR, NON_FATAL_ERROR, FATAL_ERROR));
  EXPECT_THAT(finish_all(), ElementsAre(99));
  IoPathVars.rebuild_running = 0;
}

TEST_F(DriveQueueTest, DepthsLeaveTheDriveAReserveAndObeyTheOverride) {
  // A drive with a depth of 32 keeps four back, which leaves 28, but one with 8 gives all of them.
  // Without a depth of its own the host gets 65535 - 4 = 65531. An override of 4 lowers the
  // firmware's limit and leaves the host its 28. One of 64 needs the option to go beyond the
  // drive's depth, and 65535 gives 28 with the option or without it.
  const struct {
    uint16_t own, wanted;
    bool may_exceed;
    uint16_t firmware, host;
  } cases[] = {
      {32, 65535, false, 28, 28}, {8, 0, false, 8, 8},     {0, 0, false, 32, 65531},
      {32, 4, false, 4, 28},      {32, 64, false, 28, 28}, {32, 64, true, 64, 64},
      {32, 65535, true, 28, 28},
  };
  for (const auto& row : cases) {
    drive_params[0].wcd_que_depth = row.own;
    local_nvram_image.max_drive_queue_depth = row.wanted;
    IoPathVars.diags_options = row.may_exceed ? uint32_t{diags_override_queue_depth} : 0;
    update_drive_queue_depth(0);
    EXPECT_EQ(drive_params[0].qdepth_limit, row.firmware) << row.own << " " << row.wanted;
    EXPECT_EQ(drive_params[0].bmic_qdepth_limit, row.host) << row.own << " " << row.wanted;
  }
}

// Rows are 48 blocks long.
class StripeLockTest : public RequestCoreTest {
 protected:
  // Makes the request ask for a lock on `length` blocks of the unit from `start`. `unlocks` is the
  // number of commands that must end before the lock is given back: a lone write has one, a parity
  // update has its two writes. The request is its own sequence unless the caller links it to
  // another.
  preq_struct& locking(preq_struct& request, uint64_t start, uint32_t length, uint8_t unlocks = 1) {
    request.stripe = start;
    request.stripe_length = length;
    request.code.stripe_operation = 1;
    request.unlock_count = unlocks;
    request.sequence = &request;
    return request;
  }
  // Named by its block on the drive.
  void write(uint64_t name, uint64_t start, uint32_t length, uint32_t type = req_host) {
    lock_stripe_and_schedule(locking(request(0, name, type, SCSI_WRITE_10), start, length));
  }
  std::vector<uint64_t> at_drives() {
    std::vector<uint64_t> names;
    for (const preq_struct* request : sent) names.push_back(request->block);
    return names;
  }

  // Two reads, named 1 and 2, then a data write 3 and a parity write 4. Returns the first write.
  preq_struct& start_parity_update() {
    preq_struct& first_read = locking(request(0, 1, req_physical_device), 0, 48, 2);
    lreq_struct& logical = *first_read.logical;
    preq_struct& second_read = piece_of(logical, 3, 2, SCSI_READ_10);
    preq_struct& data = piece_of(logical, 0, 3, SCSI_WRITE_10);
    preq_struct& parity = piece_of(logical, 3, 4, SCSI_WRITE_10);
    first_read.next_request = &second_read;
    // Both reads point to the data write, whose count of 2 falls as they end; at zero the data
    // write goes, together with the parity write linked behind it. The lock taken by the first
    // read covers all four commands.
    first_read.sequence = second_read.sequence = data.sequence = &data;
    data.sequence_count = 2;
    data.next_request = parity.sequence = &parity;
    lock_stripe_and_schedule(first_read);
    return data;
  }

  // Locks fall when their commands end, so these are finished first. A lock that a test took
  // without a command has to be released in the test itself.
  void TearDown() override {
    finish_all();
    EXPECT_EQ(locked_stripes, 0u);
    EXPECT_EQ(locked_stripe_waiting, 0u);
  }
};

TEST_F(StripeLockTest, OnlyRangesThatOverlapExcludeEachOther) {
  write(1, 40, 8);             // ends with its row
  write(2, 48, 49);            // one block into the third row
  write(3, 256 * 48 + 40, 8);  // on the chain of the first
  write(4, 96, 1);
  write(5, 47, 1);
  // These 89 blocks end at 256 * 48 + 40, which is the first block of 3. A lock that looked only
  // at the row where the range begins would miss it.
  write(6, 255 * 48, 48 + 41);  // crosses into the third one's row
  // Shares the third row with 2, whose last block is 96, and still goes at once: ranges are
  // compared by blocks, not by rows.
  write(7, 97, 1);
  EXPECT_THAT(at_drives(), ElementsAre(1, 2, 3, 7));
  // Each end frees the one that it held up: 1 frees 5, 2 frees 4, and 3 frees 6. All of them line
  // up behind 7, which is already at the drive.
  EXPECT_THAT(finish_all(), ElementsAre(1, 2, 3, 7, 5, 4, 6));
}

TEST_F(StripeLockTest, NoWriteOvertakesAnEarlierOneOnTheSameBlocks) {
  write(1, 0, 30);
  write(2, 30, 2);
  write(3, 25, 10);  // waits for both
  write(4, 0, 5);    // is granted in between, which must not make us forget 3
  write(5, 20, 6);   // only 3 is in its way once 1 has ended
  write(6, 33, 8);   // no lock is in its way at all
  // The end of 1 frees blocks 0 to 29. Write 4 takes 0 to 4 and goes, 3 still waits for 2, and 5
  // shares block 25 with the waiting 3.
  finish();
  EXPECT_THAT(at_drives(), ElementsAre(2, 4));
  EXPECT_THAT(finish_all(), ElementsAre(2, 4, 3, 5, 6));
}

// A steady load would keep low-priority writes waiting, and with them the task and the host.
TEST_F(StripeLockTest, ATaskStandsInLineAndHasThoseBeforeItHurry) {
  drive_params[0].qdepth_limit = 1;
  drive_params[0].rpm = rpm_solid_state;
  const auto read = [&](uint64_t name) { schedule_physical_requests(&request(0, name)); };
  read(1);
  write(2, 0, 8, req_flush);
  write(3, 4, 8, req_flush);
  std::optional<uint16_t> lock;
  start(task_BKGND, [&] {
    lreq_struct& owner = *lreq_alloc();
    owner.volume_data = &unit;
    lock = lock_stripe_range_wait(0, 48, 0, owner);
    lreq_free(&owner);
  });
  // Gives the task time to get in line, which is when the low-priority writes before it are
  // boosted.
  OS_thread_sleep(1);
  read(4);
  write(5, 40, 8);  // behind the task, though nobody has locked these blocks
  // 2 goes ahead of 4 because the task waits for it. 3 gets its lock only when 2 has ended, and by
  // then 4 is in the queue.
  EXPECT_THAT(finish_all(), ElementsAre(1, 2, 4, 3));
  ASSERT_TRUE(lock);
  // The task ended with the lock still held, so the test gives it back, and that lets 5 go.
  unlock_stripe(0, *lock);
  EXPECT_THAT(at_drives(), ElementsAre(5));
}

TEST_F(StripeLockTest, ALockIsReleasedFromItsChainAfterTheLayoutHasChanged) {
  write(1, 100, 8);
  // Block 100 is in row 2 when rows have 48 blocks, but in row 6 when they have 16. A release that
  // worked out the row again would search the wrong chain and leave the lock behind, and the
  // second write would wait.
  unit.blocks_per_row = 16;
  finish();
  unit.blocks_per_row = 48;
  write(2, 100, 8);
  EXPECT_THAT(at_drives(), ElementsAre(2));
}

TEST_F(StripeLockTest, WritesFollowTheLastReadAndTheLastWriteUnlocks) {
  start_parity_update();
  write(9, 47, 1);
  // What is at the drives before each finish(): no write goes while a read is left, then both go
  // together, and 9 has to wait for the end of the second one.
  const std::vector<uint64_t> steps[] = {{1, 2}, {2}, {3, 4}, {4}, {9}};
  for (const auto& expected : steps) {
    EXPECT_EQ(at_drives(), expected);
    finish();
  }
  EXPECT_THAT(completed, ElementsAre(0, 0));
}

TEST_F(StripeLockTest, AFailedReadEndsTheWritesUnsentEvenWhileTheirDataStillMoves) {
  preq_struct& data = start_parity_update();
  dma_xfer_status& parity_move = data.next_request->wcxc_transfer_status;
  // One transfer into the parity write is still under way. Until it ends, neither the request may
  // complete nor its lock go to the waiting write 9.
  parity_move.sequence_count = 1;
  write(9, 0, 1);
  sent.front()->retry_count = 0;
  finish(scsi_check_condition, sense_hardware_error);
  finish();
  OS_thread_sleep(1);
  EXPECT_THAT(at_drives(), IsEmpty());
  EXPECT_THAT(completed, IsEmpty());

  // With the transfer over, the logical request ends once, with the read's failure, and its lock
  // passes to 9.
  hal_dma_complete(&parity_move);
  OS_thread_sleep(1);
  EXPECT_THAT(completed, ElementsAre(FATAL_ERROR));
  EXPECT_THAT(at_drives(), ElementsAre(9));
}

TEST_F(StripeLockTest, AChainWaitsForTheDataOfItsFirstRequest) {
  preq_struct& first = request(0, 1);
  first.next_request = &piece_of(*first.logical, 1, 2, SCSI_READ_10);
  // Only the first request has a transfer open, yet the second must not go ahead of it. Both wait
  // on wait_physical, which has to be empty afterwards.
  first.wcxc_transfer_status.sequence_count = 1;
  schedule_physical_requests(&first);
  EXPECT_THAT(at_drives(), IsEmpty());
  hal_dma_complete(&first.wcxc_transfer_status);
  EXPECT_THAT(at_drives(), ElementsAre(1, 2));
  EXPECT_EQ(wait_physical.head, nullptr);
}

}  // namespace
