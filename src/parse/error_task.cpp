#include "src/parse/error_task.h"

#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/drive/common/discovery.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/parse/recovery/failed_request.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

event_group error_events;
recover_queue recover_q;
preq_struct* active_recover_request[error_task_count];
uint32_t recover_requests_total;

namespace {

// What each task works on. Guarded by the stack lock.
struct {
  uint32_t drives;
  bool answer_is_missing;
} in_hand[error_task_count];

uint32_t own_place() { return place_of_error_task(current_task()); }

interlocked<uint8_t> some_answer_was_missing;
interlocked<uint32_t> last_missing_answer;  // in ticks, if there was one

void note_missing_answer() {
  last_missing_answer = OS_time_get();
  some_answer_was_missing = 1;
}

// Drives with a command that a task has sent once more. Their other failed commands wait here: a
// drive that tries for seconds would let them time out, were they all sent together. Guarded by the
// stack lock.
uint32_t drives_at_second_try;

// The drives that the task may have to wait for. Only drives with SCSI commands need a repair with
// saved copies, and the image has room for one. So each of them also brings the same further bit:
// the tasks never work on two of them at a time.
uint32_t drives_behind(const preq_struct& request) {
  constexpr uint32_t any_scsi_drive = 1u << controller_device;
  uint32_t drives = 1u << request.actual_drive;
  if (drive_speaks_scsi(request.actual_drive)) drives |= any_scsi_drive;
  const lreq_struct& parent = *request.logical;
  if (!global_ris || parent.unit >= unit_count || !parent.volume_data) return drives;
  for (const uint16_t member : parent.volume_data->members()) {
    drives |= 1u << member | 1u << ris_drive_for(member);
  }
  return drives;
}

bool other_task_has(uint32_t drives) { return in_hand[1 - own_place()].drives & drives; }

bool may_need_stale_block(const preq_struct& request) {
  for (const uint32_t drive : set_bits(drives_behind(request))) {
    if (drive_queues[drive].has_stale_block) return true;
  }
  return false;
}

// During a discovery nobody knows which drive an index stands for: only its own commands are
// served, and second tries wait for its end. Otherwise a flush that has lost a block comes before
// all others of its array: their recovery would read that block, and a second try waits for the
// outcome. What becomes of a second try tells whether the drive is to blame, so the drive's other
// requests wait for it.
bool must_wait(const preq_struct& request) {
  if (discovery_in_progress) return !is_firmware_request(request);
  if (flush_has_lost_data(request)) return false;
  return has_bit(drives_at_second_try, request.actual_drive) || may_need_stale_block(request);
}

preq_struct* take_request_locked() {
  REQUIRE_STACK_LOCK();
  for (preq_struct& request : recover_q) {
    if (must_wait(request)) continue;
    if (other_task_has(drives_behind(request))) continue;
    recover_q.remove(request);
    return &request;
  }
  return nullptr;
}

// The writes to a busy row follow each other without a gap. So the request queues up for its blocks
// like them, and then tries its drive once more: when that fails, it has its lock.
void wait_for_stripe(preq_struct& request) {
  request.next_request = nullptr;
  request.sequence = &request;
  request.unlock_count = 1;
  request.code.stripe_operation = 1;
  lock_stripe_and_schedule(request);
}

// The requests of a write hold their blocks already. They stay in the ERROR task's queue until the
// writes beside them have ended.
bool queues_for_stripe(const preq_struct& postponed) {
  return is_host_io(postponed) && !is_drive_write(postponed) && !postponed.sequence;
}

preq_struct* take_unanswered_read_of_scan(uint32_t drive) {
  stack_lock_guard lock;
  for (preq_struct& request : recover_q) {
    if (request.actual_drive != drive || !is_read_of_scan(request) || !was_not_answered(request)) {
      continue;
    }
    recover_q.remove(request);
    return &request;
  }
  return nullptr;
}

// A scan reads many rows at once, and the host may wait for each of them. If the drive has tried so
// long for a bad block that they all timed out, only that one is repaired, and the scan comes back
// for the others.
void let_other_rows_of_scan_go(uint32_t drive) {
  while (preq_struct* const read = take_unanswered_read_of_scan(drive)) {
    note_failed_command(*read);
    read->driver_status = FATAL_ERROR | RETRY;
    read->retry_count = 0;
    physical_post_process(*read);
  }
}

// False when the queue is empty.
bool serve_next_request() {
  preq_struct* request;
  progress result = progress::postponed;
  bool shall_queue_for_stripe = false;
  {
    stack_lock_guard lock;
    if (recover_q.empty()) return false;
    request = active_recover_request[own_place()] = take_request_locked();
    if (request) {
      recover_requests_total++;
      in_hand[own_place()] = {drives_behind(*request), was_not_answered(*request)};
      lreq_struct& parent = *request->logical;
      recovery().began = OS_time_get();
      result = resolve_failed_request(*request);
      parent.time_in_recovery += OS_time_get() - recovery().began;
      active_recover_request[own_place()] = nullptr;
      if (std::exchange(in_hand[own_place()], {}).answer_is_missing) note_missing_answer();
      if (result == progress::sent_again) drives_at_second_try |= 1u << request->actual_drive;
      if (result == progress::postponed) {
        shall_queue_for_stripe = queues_for_stripe(*request);
        if (!shall_queue_for_stripe) recover_q.push_back(*request);  // the other task may take it
      }
    }
  }
  if (result == progress::done) {
    if (recovery().dealt_with_bad_block && is_read_of_scan(*request)) {
      let_other_rows_of_scan_go(request->actual_drive);
    }
    request->retry_count = 0;
    physical_post_process(*request);
  } else if (result == progress::sent_again) {
    queue_drive_request(*request);
  } else if (shall_queue_for_stripe) {
    wait_for_stripe(*request);
  } else {
    sleep_ticks(1);
  }
  return true;
}

}  // namespace

void recover_queue_physical(preq_struct& request) {
  if (is_request_of_recovery(request)) return physical_post_process(request);
  {
    stack_lock_guard lock;
    if (request.retry_count == sent_by_error_task) {
      // What becomes of it may settle the others of its drive.
      recover_q.push_front(request);
      end_second_try(request);
    } else {
      recover_q.push_back(request);
    }
  }
  stack_lock_pause outside;
  OS_event_flags_set(&error_events, event_error, event_set);
  OS_event_flags_set(&error_events, event_error_2, event_set);
}

void end_second_try(const preq_struct& request) {
  stack_lock_guard lock;
  drives_at_second_try &= ~(1u << request.actual_drive);
  note_missing_answer();  // the first try's: only a request that wasn't answered is sent again
}

void note_failed_command(const preq_struct& failed) {
  if (was_not_answered(failed)) note_missing_answer();
}

bool drives_have_answered_for(uint32_t ticks) {
  stack_lock_guard lock;
  if (drives_at_second_try) return false;
  for (const auto& work : in_hand) {
    if (work.answer_is_missing) return false;
  }
  for (const preq_struct& failed : recover_q) {
    if (was_not_answered(failed)) return false;
  }
  return !some_answer_was_missing || OS_time_get() - last_missing_answer >= ticks;
}

uint32_t error_tasks_at_work() { return in_crash_mode() ? 1 : error_task_count; }

bool error_tasks_are_busy() { return active_recover_request[0] || active_recover_request[1]; }

void error_task(uintptr_t) {
  const uint32_t event = own_place() == 0 ? event_error : event_error_2;
  while (!task_should_exit()) {
    while (own_place() < error_tasks_at_work() && serve_next_request()) continue;
    uint32_t seen;
    OS_event_flags_get(&error_events, event, event_wait_main, &seen, no_time_limit);
  }
}
