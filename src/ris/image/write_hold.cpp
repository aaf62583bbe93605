#include "src/ris/image/write_hold.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/idle_task.h"
#include "src/resource/lreq.h"
#include "src/resource/xrram.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"

namespace {

// Bit maps of units. The stack lock guards everything here; `held` is also read without it.
uint64_t changed_since_snapshot;
// The units changed since the snapshot, those whose change is being written, and failed ones.
interlocked<uint64_t> held;
interlocked<uint64_t> held_for_one_save;
uint32_t last_snapshot;
uint32_t last_saved_snapshot;
bool snapshot_was_refused;  // since writes were last completed

using write_queue = intrusive_queue<lreq_struct, &lreq_struct::next_retry>;
write_queue kept_writes;

bool flushes_unit(const lreq_struct& request) {
  return request.command == BMIC_SCSI_OP && request.CmdCdb[0] == SCSI_SYNC_CACHE_10;
}

// What the host is told, or what makes the cache let go of data. Nobody takes the other writes as a
// promise, and their tasks may be what the save waits for. A member that has failed took its cache
// with it, so a flush counts, too.
bool acknowledges_write(const lreq_struct& request) {
  return (request.command == BMIC_WRITE || request.command == BMIC_WRITE_TO_MEDIA ||
          flushes_unit(request)) &&
         request.request_type & (req_host | req_flush) && !request.failed();
}

// The drives that took the write may all be gone, and with them the record of those that didn't.
bool unit_has_failed(uint32_t unit) {
  return !global_ris || ris_unit(unit).volume_state == volume_FAILED;
}

uint64_t failed_among(uint64_t units) {
  uint64_t failed = 0;
  for (const uint32_t unit : set_bits(units)) {
    if (unit_has_failed(unit)) failed |= uint64_t{1} << unit;
  }
  return failed;
}

write_queue take_writes_that_may_end() {
  stack_lock_guard lock;
  write_queue ending = {};
  write_queue waiting = std::exchange(kept_writes, {});
  const bool refused = std::exchange(snapshot_was_refused, false);
  while (lreq_struct* request = waiting.pop_front()) {
    const bool lost = unit_has_failed(request->unit);
    const bool unsaved = ris_writes_are_held(request->unit);
    if (unsaved && !lost && !refused && ris_can_be_saved_later()) {
      kept_writes.push_back(*request);
      continue;
    }
    if (unsaved || lost) request->status |= logical_fatal;
    ending.push_back(*request);
  }
  return ending;
}

void complete_writes_that_may_end() {
  write_queue ending = take_writes_that_may_end();
  while (lreq_struct* request = ending.pop_front()) logical_request_complete(request);
}

}  // namespace

void ris_hold_writes_until_saved(uint32_t unit) {
  stack_lock_guard lock;
  changed_since_snapshot |= unit < unit_count ? uint64_t{1} << unit : UINT64_MAX;
  held |= changed_since_snapshot;
  ris_save_pending = 1;
}

void ris_hold_writes_for_one_save(uint32_t unit) {
  stack_lock_guard lock;
  held_for_one_save |= uint64_t{1} << unit;
  ris_save_pending = 1;
}

bool ris_writes_are_held(uint32_t unit) {
  return unit < unit_count && (held | held_for_one_save) >> unit & 1;
}

bool ris_keep_write_until_saved(lreq_struct& request) {
  if (!ris_writes_are_held(request.unit) || !acknowledges_write(request)) return false;
  // The data is on the drives, and recovery during the save may need the memory.
  if (!request.callback2 && request.xrram_buffer_index) {
    XRRAM_Free(std::exchange(request.xrram_buffer_index, nullptr));
  }
  {
    stack_lock_guard lock;
    kept_writes.push_back(request);
  }
  wake_idle_task();
  return true;
}

uint32_t ris_next_snapshot() { return last_snapshot + 1; }

bool ris_snapshot_is_saved(uint32_t number) { return number <= last_saved_snapshot; }

void ris_note_snapshot_taken() {
  changed_since_snapshot = 0;
  last_snapshot++;
}

void ris_note_snapshot_saved() {
  last_saved_snapshot = last_snapshot;
  // A failed unit's last writes must fail, so its hold goes on: if all drives left at once, the
  // save had none to write to, and they will come back under an image that calls them good.
  held = changed_since_snapshot | failed_among(held);
  held_for_one_save = 0;
  if (!kept_writes.empty()) wake_idle_task();
}

// Writes that come later have a save of their own tried.
void ris_note_snapshot_refused() {
  held_for_one_save = 0;
  if (kept_writes.empty()) return;
  snapshot_was_refused = true;
  wake_idle_task();
}

// Waits for one save only. While blocks are being repaired, there is always another one to come.
bool ris_save_change_for_host() {
  constexpr uint32_t longest_wait =
      60 * ticks_per_second;  // for a removal that is being dealt with
  const uint32_t begin = OS_time_get();
  stack_lock_guard lock;
  if (!global_ris) return true;
  const uint32_t snapshot = ris_next_snapshot();
  save_ris();
  while (!ris_snapshot_is_saved(snapshot)) {
    if (!ris_can_be_saved_later()) return false;
    if (OS_time_get() - begin >= longest_wait) {
      // The change may have given units another meaning, and no write may count on that yet.
      ris_hold_writes_until_saved(any_unit);
      return false;
    }
    stack_lock_pause outside;
    sleep_serving_deferred_work();
    save_ris();
  }
  return true;
}

bool ris_serve_kept_writes() {
  complete_writes_that_may_end();
  {
    stack_lock_guard lock;
    if (kept_writes.empty()) return false;
    if (!ris_save_in_progress || changed_since_snapshot) save_ris();
  }
  complete_writes_that_may_end();
  stack_lock_guard lock;
  return !kept_writes.empty();
}
