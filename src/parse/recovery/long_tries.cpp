#include "src/parse/recovery/long_tries.h"

#include <algorithm>
#include <utility>

#include "src/base/block.h"
#include "src/bkgnd/media_errors.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/ahci/sat/buffers.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/heartbeat.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

// How long a disk may take for a good block, in seconds. The first read may have to wait until the
// disk has ended its latest try, since some obey no reset before.
constexpr uint32_t after_try = 20;
// For the reads that follow it depends on what can stand in for the block: nothing, so the disk
// gets as long as for any read; parity, so it gets the time for a pause; or another drive's copy.
constexpr uint32_t without_redundancy = 20;
constexpr uint32_t prompt_or_paused = 7;
constexpr uint32_t prompt = 2;

// What the ERROR tasks spend on one command, whatever they try.
constexpr uint32_t all = 60 * ticks_per_second;
constexpr uint32_t all_if_served_elsewhere = 12 * ticks_per_second;

// A recovery has sent the read, and the drive was reset for another command before its time was up.
bool stands_in_untried(const preq_struct& request) {
  return is_request_of_recovery(request) && !(request.abort_on_timeout & preq_timed_out);
}

// The configuration, say, which belongs to no unit, has no copy that could stand in for the
// drive's.
uint32_t longest_read_of(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  if (stands_in_untried(request)) return without_redundancy;
  const bool of_unit = is_request_of_recovery(request) || unit_record_of(request);
  if (!of_unit || removal_loses_data(drive)) return without_redundancy;
  return has_copies_elsewhere(drive) ? prompt : prompt_or_paused;
}

bool can_be_served_elsewhere(const preq_struct& request) {
  if (is_request_of_recovery(request)) return false;  // it is what stands in for another drive
  const logical_cfg* const unit = unit_record_of(request);
  return unit && !unit_needs_drive(*unit, request.actual_drive);
}

// The device layer may try again after any error but a time-out.
bool reads_within(uint32_t longest_read, uint32_t drive, const block_run& run,
                  uint8_t retries = 0) {
  internal_command_desc read = drive_read_command(drive, run.first, recovery().work_buffer,
                                                  run.count * drive_block_size(drive));
  read.wait = 1;
  read.logical = recovery().logical;
  read.physical = &recovery_take_own_request();
  read.physical->retry_count = retries;
  read.flags = keep_retry_count;
  read.physical->collected.update_timeout = 1;
  read.physical->timeout_seconds = longest_read;
  const bool is_read = !command_failed(internal_command(read));
  read.physical->collected.update_timeout = 0;
  read.physical->timeout_seconds = 0;
  return is_read;
}

// Once may be chance, and is only noted. The units' own commands have waited meanwhile, so the
// drive was not busy.
bool is_slow_again(uint32_t drive) {
  constexpr uint32_t lately = 600;
  const uint32_t before = std::exchange(drive_params[drive].slow_at, heartbeat_seconds);
  return before != 0 && heartbeat_seconds - before < lately && !removal_loses_data(drive);
}

// A bad block that the drive reports itself is listed by then. If the read has ended early, for the
// sake of the link or the drive, it says nothing about the block.
time_out_cause judge_failed_piece(preq_struct& request, uint64_t block, bool has_had_its_time) {
  const uint32_t drive = request.actual_drive;
  if (preq_decode_sense(*recovery().own).key != sense_medium_error) {
    if (!has_had_its_time) return time_out_cause::unknown;
    media_error_log_add(drive, block, media_error_fails_reads | media_error_damaged);
  }
  excuse_time_outs(drive);
  set_block_sense(request, {sense_medium_error, asc_unrecovered_read, 0}, block);
  return time_out_cause::block;
}

time_out_cause read_pieces(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const uint32_t longest = longest_read_of(request);
  const uint32_t size = drive_block_size(drive), most = recovery_work_sectors * block_size / size;
  const block_run asked = blocks_of(request);
  const uint32_t began = OS_time_get();
  uint32_t pieces = 0;
  for (uint64_t block = asked.first, end; block < asked.end(); block = end, pieces++) {
    if (!time_is_left_for(request)) {
      const uint32_t taken = OS_time_get() - began;
      // More than half of the shorter limit, and about half a second for each piece.
      const bool is_slow =
          taken > all_if_served_elsewhere / 2 && taken / ticks_per_second > pieces / 2;
      return is_slow && is_slow_again(drive) ? time_out_cause::drive : time_out_cause::many_blocks;
    }
    end = std::min({physical_block_of(drive, block).end(), asked.end(), block + most});
    const block_run piece = {block, static_cast<uint32_t>(end - block)};
    const uint32_t sent = OS_time_get();
    if (!reads_within(longest, drive, piece)) {
      // Half of the time will do: a reset for another command may have ended the read early. But if
      // the drive was away, the time went to its reset.
      const bool has_had_its_time = recovery().own->iop_error != SMGR_ERR_SEL_TMO &&
                                    OS_time_get() - sent >= longest * ticks_per_second / 2;
      // The drive may have spent the time on another read, which it had before. So it is asked once
      // more, but no more often: beside a tool that reads all of the drive there is always another.
      const bool reads_it_now = recovery().own->abort_on_timeout & preq_beside_read &&
                                reads_within(longest, drive, piece, usual_retry_count);
      if (!reads_it_now) return judge_failed_piece(request, block, has_had_its_time);
    }
    if (!copy_list_data(request, (block - asked.first) * size,
                        {recovery().work_buffer, piece.count * size}, list_copy::to_list)) {
      return time_out_cause::unknown;
    }
  }
  request.driver_status = NON_FATAL_ERROR;
  return time_out_cause::none;
}

}  // namespace

examination::examination(uint32_t drive) : drive_(drive) { drive_queues[drive].is_examined = 1; }

examination::~examination() {
  drive_queues[drive_].is_examined = 0;
  restart_drive_queue(drive_);
}

bool time_is_left_for(const preq_struct& request) {
  const uint32_t now = OS_time_get();
  const uint32_t spent = request.logical->time_in_recovery + (now - recovery().began);
  return spent < (can_be_served_elsewhere(request) ? all_if_served_elsewhere : all);
}

time_out_cause find_time_out_cause(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const uint64_t elsewhere = drive_params[drive].metadata_start;
  if (elsewhere == 0) return time_out_cause::drive;
  const examination alone(drive);
  const uint32_t asked_at = OS_time_get();
  if (!reads_within(after_try, drive, {elsewhere, 1}, usual_retry_count)) {
    const bool may_try_for_another = recovery().own->abort_on_timeout & preq_beside_read;
    return may_try_for_another ? time_out_cause::another_read : time_out_cause::drive;
  }
  if (!is_drive_read(request)) return time_out_cause::unknown;
  recovery().began += OS_time_get() - asked_at;  // that went to the drive's latest try
  return read_pieces(request);
}
