#include "src/parse/recovery/long_tries.h"

#include "src/bkgnd/media_errors.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

// In seconds: what a disk takes for a good block if it ends its latest try first, because it
// doesn't obey a reset before; and once it answers. It may pause, and gets the time for that unless
// another copy can stand in for the block.
constexpr uint32_t after_try = 20;
constexpr uint32_t prompt_or_paused = 7;
constexpr uint32_t prompt = 2;

bool reads_within(uint32_t longest_read, uint32_t drive, const block_run& run) {
  internal_command_desc read =
      drive_read_command(drive, run.first, recovery().area, run.count * drive_block_size(drive));
  read.wait = 1;
  read.logical = recovery().logical;
  read.physical = &recovery_take_own_request();
  read.physical->retry_count = 0;
  read.physical->collected.update_timeout = 1;
  read.physical->timeout_seconds = longest_read;
  const bool is_read = !command_failed(internal_command(read));
  read.physical->collected.update_timeout = 0;
  read.physical->timeout_seconds = 0;
  return is_read;
}

// Nobody else comes across the block meanwhile, so a read that isn't answered was for it.
class examination {
 public:
  explicit examination(uint32_t drive) : drive_(drive) { drive_queues[drive].is_examined = 1; }
  ~examination() {
    drive_queues[drive_].is_examined = 0;
    restart_drive_queue(drive_);
  }

 private:
  const uint32_t drive_;
};

}  // namespace

time_out_cause find_time_out_cause(preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const uint64_t elsewhere = drive_params[drive].metadata_start;
  if (elsewhere == 0) return time_out_cause::drive;
  const examination alone(drive);
  if (!reads_within(after_try, drive, {elsewhere, 1})) {
    const bool may_try_for_another = recovery().own->abort_on_timeout & preq_beside_read;
    return may_try_for_another ? time_out_cause::another_read : time_out_cause::drive;
  }
  if (!is_drive_read(request)) return time_out_cause::unknown;

  const uint32_t longest = has_copies_elsewhere(drive) ? prompt : prompt_or_paused;
  const block_run asked = blocks_of(request);
  const bool is_certain = request.reset_count > 1 &&
                          !(request.abort_on_timeout & preq_beside_read) &&
                          physical_block_of(drive, asked.first).contains(asked);
  uint64_t block = asked.first;
  while (!is_certain && block < asked.end() &&
         reads_within(longest, drive, physical_block_of(drive, block))) {
    block = physical_block_of(drive, block).end();
  }
  if (block >= asked.end()) return time_out_cause::unknown;
  // One that the drive reports itself is listed as it deserves.
  const bool is_reported =
      !is_certain && preq_decode_sense(*recovery().own).key == sense_medium_error;
  if (!is_reported) {
    media_error_log_add(drive, block, media_error_fails_reads | media_error_damaged);
  }
  excuse_time_outs(drive);
  set_block_sense(request, {sense_medium_error, asc_unrecovered_read, 0}, block);
  return time_out_cause::block;
}
