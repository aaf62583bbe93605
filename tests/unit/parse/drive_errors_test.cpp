/*
 * Feeds hand-made failed requests to the code that logs, counts and lists drive errors, then
 * checks what that left in the drive tables. The fixture hangs its own vectors into the global
 * drive and device tables and keeps one request, which is built afresh for every simulated
 * command. A test gives that request sense data or a time spent trying, passes it on, and reads
 * the log, the counters or the list of bad blocks. The list is shared by all drives, so it is set
 * up before each test and emptied after it.
 */
#include "src/parse/recovery/drive_errors.h"

#include <gmock/gmock.h>

#include <memory>

#include "src/bkgnd/media_errors.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/resource/preq.h"
#include "src/tasks/runtime/timeout_list.h"
#include "tests/support/pool_fixture.h"

namespace {

constexpr sense_code unreadable = {sense_medium_error, 0x11};

class DriveErrorsTest : public PoolTest {
 protected:
  DriveErrorsTest() {
    drive_params = drives_.data();
    PALMGR.PALDeviceInfo = devices_.data();
    for (drive_params_entry& drive : drives_) {
      drive.drive_present = 1;
      drive.blocks = uint64_t{1} << 40;
    }
    mp_init_counter_layout();
    mp_reset_control_words(0);
    media_error_list_init();
  }
  ~DriveErrorsTest() override {
    // The lists are cleared while the tables are still attached, because the number of listed
    // blocks is kept in drives_, which goes away with the fixture.
    for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) media_error_clear_drive(drive);
    drive_params = nullptr;
    PALMGR.PALDeviceInfo = nullptr;
  }

  // To drive 0.
  preq_struct& command(uint8_t opcode, uint64_t block, uint32_t count = 1) {
    *request_ = {};
    build_cdb(opcode, *request_, block, count);
    return *request_;
  }
  // There is only one request, and each call wipes it: a reference from an earlier call shows the
  // new command. Anything a test wants to add, such as the originator or the time tried, must be
  // set after this call.
  preq_struct& failed(uint8_t opcode, uint64_t block, sense_code sense) {
    set_block_sense(command(opcode, block), sense, block);
    return *request_;
  }

  std::vector<drive_params_entry> drives_{MAX_BMIC_DRIVES};
  std::vector<PAL_DEVICE_INFO> devices_{device_count};
  std::unique_ptr<preq_struct> request_ = std::make_unique<preq_struct>();
};

TEST_F(DriveErrorsTest, TheLogKeepsTheLast64ErrorsAndThoseOfDiscovery) {
  // Both names are bound to the log inside the drive entry, not to a copy, so the checks below see
  // each later change.
  const auto& [header, log] = drives_[0].drive_error_log;
  drives_[0].factory_monitor_data.service_time = 77;
  // Recorded before the logs are open: the count stays 0 until open_drive_error_logs, which then
  // brings this early error in as the first entry.
  record_drive_error(failed(SCSI_READ_10, 0x12'0000'0034, unreadable));
  EXPECT_EQ(header.errors_logged, 0u);
  open_drive_error_logs();
  ASSERT_EQ(header.errors_logged, 1u);
  // The block number is split in the entry: its low half 0x34 is at byte 8 and its high half 0x12
  // at byte 16, with the service time of 77 between them at byte 12. The opcode is 0x88, the
  // 16-byte read, although a 10-byte one was asked for, as such a block number needs more than 32
  // bits. The bytes not given here are zero.
  const uint8_t expected[20] = {1, 0x88, 2, 4, 3, 0, 0x11, 1, 0x34, 0, 0, 0, 77, 0, 0, 0, 0x12};
  EXPECT_EQ(memcmp(&log[0], expected, sizeof expected), 0);

  // With the early error in entry 0, blocks 1 to 63 fill entries 1 to 63 and block 64 wraps round
  // to entry 0. Hence 65 errors are counted, entry 0 holds block 64 and the next offset is 1.
  for (uint64_t block = 1; block <= 64; block++) {
    record_drive_error(failed(SCSI_WRITE_10, block, unreadable));
    record_drive_error(*request_);
  }
  EXPECT_EQ(header.errors_logged, 65u) << "a repetition is logged once";
  EXPECT_EQ(header.error_param_offset, 1);
  EXPECT_EQ(log[0].block, 64u);

  drives_[0].device_vendor = 1;
  EXPECT_FALSE(drive_error_in_table(0, 4, 0x09, 0x55));
  record_drive_error(failed(SCSI_READ_10, 9, {sense_recovered_error, 0x1C}));
  EXPECT_TRUE(drive_error_in_table(0, 4, 0x09, 0x55));
  EXPECT_FALSE(drive_error_in_table(0, 3, 0x09, 0x55));
}

TEST_F(DriveErrorsTest, WhatADriveRefusesAToolPushesNothingOutOfItsLog) {
  open_drive_error_logs();
  const struct {
    uint8_t opcode;
    sense_code sense;
    uint32_t logged;
  } answers[] = {
      {SCSI_LOG_SENSE, sense_invalid_field, 0},
      {SCSI_ATA_PASSTHRU_16, {sense_aborted_command, 0}, 0},
      {SCSI_READ_10, {sense_aborted_command, 0}, 1},
      {SCSI_READ_10, unreadable, 1},
  };
  const uint32_t& logged = drives_[0].drive_error_log.header.errors_logged;
  for (const auto& answer : answers) {
    const uint32_t before = logged;
    // The request is built as a plain read, and only then is its opcode replaced, so that the
    // sense data is made the same way for every row. The two reads at the end are both logged
    // because their sense data differs; an exact repetition would not be.
    failed(SCSI_READ_10, 5, answer.sense).code.originator_code = ORIG_PASS_THROUGH;
    request_->scsi_cdb[0] = answer.opcode;
    record_drive_error(*request_);
    EXPECT_EQ(logged - before, answer.logged) << uint32_t{answer.opcode};
  }
}

TEST_F(DriveErrorsTest, EachErrorCountsUnderItsCause) {
  const struct {
    uint8_t opcode;
    sense_code sense;
    monitoring_counter counter;
  } errors[] = {
      {SCSI_READ_10, unreadable, mp_read_errors_hard},
      {SCSI_WRITE_10, {sense_medium_error, 0x0C}, mp_write_errors_hard},
      {SCSI_WRITE_10, {sense_recovered_error, 0x0C, 0x01}, mp_reallocated_sectors},
      {SCSI_READ_10, {sense_data_protect, 0x27}, mp_media_failures},
      {SCSI_READ_10, {sense_aborted_command, 0x47}, mp_bus_faults},
      {SCSI_READ_10, {sense_recovered_error, 0x5D, 0x10}, mp_predictive_failure_errors},
  };
  // Each row names a different counter, so nothing is reset between rows. An error that also
  // counted under the counter of a later row would make that one read 2.
  for (const auto& error : errors) {
    count_drive_error(failed(error.opcode, 5, error.sense));
    EXPECT_EQ(mp_get_counter(0, error.counter, mp_copy::current), 1u) << error.counter;
  }
  EXPECT_EQ(drives_[0].predictive_failure_ascq, 0x10);

  // count_drive_error also changes the request: an abort that was caused by a timeout leaves it as
  // a command timeout.
  preq_struct& late = command(SCSI_READ_10, 5);
  late.iop_error = SMGR_ERR_ABORTED;
  late.abort_on_timeout = preq_timed_out;
  count_drive_error(late);
  EXPECT_EQ(late.iop_error, SMGR_ERR_CMD_TMO);
}

TEST_F(DriveErrorsTest, AFullListGivesUpOnlyBlocksThatCannotBeFixedOrHaveBeenWritten) {
  // Blocks 0 to 100 are one more than the list holds, so the count stops at 100. Adding block 7
  // again then changes the entry it has, which works even though the list is full.
  for (uint64_t block = 0; block < 101; block++) media_error_log_add(1, block, media_error_marked);
  EXPECT_EQ(drives_[1].media_error_count, 100u);
  media_error_log_add(1, 7, media_error_fails_reads);
  EXPECT_TRUE(media_error_fails_reads_of(1, 7));
  EXPECT_EQ(drives_[1].media_error_count, 100u);

  // Drive 0 has nothing listed yet, but is refused all the same: the limit is for all drives
  // together.
  media_error_log_add(0, 500, media_error_fails_reads);
  EXPECT_FALSE(media_error_fails_reads_of(0, 500));
  // Once block 7 is unfixable its entry may be given up. Block 500 takes the place, and drive 1
  // goes down from 100 to 99.
  media_error_mark_unfixable(1, 7);
  media_error_log_add(0, 500, media_error_fails_reads);
  EXPECT_TRUE(media_error_fails_reads_of(0, 500));
  EXPECT_FALSE(media_error_fails_reads_of(1, 7));
  EXPECT_EQ(drives_[1].media_error_count, 99u);

  media_error_mark_fixed(1, 8, 1);
  media_error_log_add(0, 600, media_error_fails_reads);
  EXPECT_TRUE(media_error_fails_reads_of(0, 500) && media_error_fails_reads_of(0, 600));
  EXPECT_EQ(drives_[1].media_error_count, 98u);
}

// The drive has only paused before it answered the second read.
TEST_F(DriveErrorsTest, ABlockThatHasFailedAtOnceSaysNothingOfItsNeighbours) {
  // Block 8 fails once without any time tried and then again after 5 seconds, and is not taken for
  // damage. Block 80 has only the slow failure, and is.
  for (const uint64_t damaged : {8, 80}) {
    if (damaged == 8) log_media_error(failed(SCSI_READ_10, 8, unreadable));
    preq_struct& slow = failed(SCSI_READ_10, damaged, unreadable);
    slow.tried_for = 5 * timestamps_per_second;
    log_media_error(slow);
    EXPECT_EQ(media_error_is_damage(0, damaged), damaged == 80);
  }
}

// With another copy at hand, a short try is enough to ask that one.
TEST_F(DriveErrorsTest, ADriveMayReadABlockAgainThatItHasNotTriedForLong) {
  // The two passes use blocks 8 and 40, so the entry of the first cannot influence the second.
  // After 1 second the block is known as damaged but may still be read; after 5 seconds its reads
  // fail.
  for (const uint32_t seconds : {1, 5}) {
    preq_struct& read = failed(SCSI_READ_10, 8 * seconds, unreadable);
    read.tried_for = seconds * timestamps_per_second;
    log_media_error(read);
    EXPECT_TRUE(media_error_is_damage(0, 8 * seconds));
    EXPECT_EQ(media_error_fails_reads_of(0, 8 * seconds), seconds == 5);
  }
}

// Else the block would count as lost, though the host's write has come through.
TEST_F(DriveErrorsTest, ABlockThatIsBeingWrittenIsNotDeclared) {
  drives_[0].write_cache_status = disable_read_ahead;
  const auto write = std::make_unique<preq_struct>();
  build_cdb(SCSI_WRITE_10, *write, 8, 1);
  // Being on the timeout list is what makes the write outstanding. It has to come off again before
  // the request is freed at the end of the test.
  timeout_list_insert(write.get(), 20, nullptr);
  log_media_error(failed(SCSI_READ_10, 8, unreadable));
  EXPECT_FALSE(media_error_fails_reads_of(0, 8));
  timeout_list_remove(write.get());
  log_media_error(failed(SCSI_READ_10, 8, unreadable));
  EXPECT_TRUE(media_error_fails_reads_of(0, 8));
}

TEST_F(DriveErrorsTest, ABlockIsAsBadAsBeforeWhenItsDriveRefusesAWriteThere) {
  media_error_log_add(0, 8, media_error_fails_reads);
  // This does more than answer false: letting a write through to a listed block suspends its
  // entry, and the failure of that write, logged below, puts it back in force.
  EXPECT_FALSE(media_error_fail_listed_read(command(SCSI_WRITE_10, 8)));
  EXPECT_FALSE(media_error_stands(0, 8));
  log_media_error(failed(SCSI_WRITE_10, 8, unreadable));
  EXPECT_TRUE(media_error_stands(0, 8));
}

TEST_F(DriveErrorsTest, ADeclaredBlockFailsOnlyTheReadsThatTouchIt) {
  // The block lies beyond 32 bits, so a comparison of the low halves alone would not do. Eight
  // blocks from far - 8 end just before it, those from far + 1 start just after it, and those from
  // far - 7 have it as their last block. The sense data must name the bad block, not the start of
  // the read.
  constexpr uint64_t far = 0x1'0000'0010;
  media_error_log_add(0, far, media_error_fails_reads);
  EXPECT_FALSE(media_error_fail_listed_read(command(SCSI_READ_10, far - 8, 8)));
  EXPECT_FALSE(media_error_fail_listed_read(command(SCSI_READ_10, far + 1, 8)));
  ASSERT_TRUE(media_error_fail_listed_read(command(SCSI_READ_10, far - 7, 8)));
  const decoded_sense sense = preq_decode_sense(*request_);
  EXPECT_TRUE(sense.valid);
  EXPECT_EQ(sense.information, far);
  EXPECT_EQ(sense.ascq, 0xEE);

  // A read that a tool passes through goes to the drive even if its block is listed. The sanitize
  // command below is let through too, and empties the list of the drive, as nothing of the old
  // contents will remain.
  command(SCSI_READ_10, far).code.originator_code = ORIG_PASS_THROUGH;
  EXPECT_FALSE(media_error_fail_listed_read(*request_));
  constexpr uint8_t sanitize[16] = {
      SCSI_ATA_PASSTHRU_16, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xB4};
  memcpy(request_->scsi_cdb, sanitize, sizeof sanitize);
  EXPECT_FALSE(media_error_fail_listed_read(*request_));
  EXPECT_EQ(drives_[0].media_error_count, 0u);
}

}  // namespace
