#include "src/scsi_targets/controller/unit_flush.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/intrusive.h"
#include "src/base/management_codes.h"
#include "src/base/set_bits.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/parse/command_handler.h"
#include "src/parse/recovery/error_resolution.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"

namespace {

using flush_queue = intrusive_queue<lreq_struct, &lreq_struct::next_for_parse>;

enum class flush_step : uint8_t { none, writes_end, members_flush };

// Of the two counts one is open: the unit's writes are added there. It counts one for itself, so
// only the closed one falls to 0. That one is what a flush waits for: first the writes that were in
// it, if it has closed the open one, then the members. Units don't share cache lines.
struct alignas(64) unit_flush {
  interlocked<uint32_t> counts[2] = {interlocked<uint32_t>{1}, interlocked<uint32_t>{0}};
  interlocked<uint32_t>* open = &counts[0];
  flush_step step = flush_step::none;
  interlocked<uint32_t> failed;        // a bit for each member
  interlocked<uint8_t> has_lost_data;  // and nobody was told yet
  flush_queue running;
  flush_queue next;
  bool next_waits_for_writes = false;

  interlocked<uint32_t>& closed_count() { return counts[open == &counts[0]]; }
  void close_open_count() {
    closed_count() = 1;
    open = &closed_count();
    --closed_count();
  }
};
constinit unit_flush flushes[unit_count] = {};
interlocked<uint8_t> some_flush_goes_on;

// A failed member may stay in its bay for days, and nothing in its cache counts any more.
bool does_without(uint32_t number, uint32_t drive) {
  stack_lock_guard lock;
  const logical_cfg& unit = ris_unit(number);
  return unit.volume_state != volume_FAILED && unit.drive_state[drive] == drive_failed;
}

// The successor of a pulled member may still be starting: it isn't asked to flush in its place, and
// isn't to blame. During a discovery no drive counts as present, though most are found again.
bool has_left(uint32_t drive) {
  return !drive_params[drive].drive_present && !discovery_in_progress;
}

bool is_held_by_removal(uint32_t unit) { return has_bit(units_held_by_removals, unit); }

// What a member has confirmed and can't store is missing in its copy. So it goes, unless data would
// go with it. One that was pulled goes with its removal, if that is still to come.
void give_member_up(uint32_t unit, const preq_struct& flush) {
  const uint32_t drive = flush.actual_drive;
  if (has_left(drive) || discovery_in_progress || threads_stop_requested) return;
  if (drive_is_gone(drive) && is_held_by_removal(unit)) return;
  if (!removal_loses_data(drive)) fail_device(drive, &flush, failure_deferred_write);
}

bool was_flushed(const preq_struct& flush) {
  const bool has_no_cache = preq_decode_sense(flush).key == sense_illegal_request;
  return !command_failed(flush.driver_status) || has_no_cache;
}

// On the CMPLT task.
callback_result end_member(lreq_struct* member, void* context, uint8_t) {
  auto& flush = *static_cast<unit_flush*>(context);
  preq_struct& request = *member->physical;
  if (!was_flushed(request)) {
    if (!has_left(request.actual_drive) && member->retry_count-- != 0) {
      member->physical_count = 1;
      request.retry_count = usual_retry_count;
      request.reset_count = 0;
      queue_drive_request(request);
      return callback_result::taken_over;
    }
    const auto unit = static_cast<uint32_t>(&flush - flushes);
    stack_lock_guard lock;
    if (!does_without(unit, request.actual_drive)) {
      flush.failed |= 1u << request.actual_drive;
      give_member_up(unit, request);
    }
  }
  if (--flush.closed_count() == 0) wake_flushes();
  return callback_result::free_request;
}

void begin_member(uint32_t drive, unit_flush& flush) {
  ++flush.closed_count();
  if (begin_internal_command(SCSI_SYNC_CACHE_10, drive, end_member, &flush)) return;
  flush.failed |= 1u << drive;
  --flush.closed_count();
}

// Goes on after a failure, so that as much as possible is safe.
void flush_members(uint32_t unit, unit_flush& flush) {
  flush.closed_count() = 1;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!drive_params[drive].drive_present || does_without(unit, drive)) continue;
    if (!ris_drive_is_new_or_old_member(drive, unit)) continue;
    if (drive_cache_is_on(drive)) begin_member(drive, flush);
  }
  --flush.closed_count();
}

// Only members that are still in service can make it fail. That the others aren't is on the drives
// before the host is told: see write_hold.h.
void answer(uint32_t unit, unit_flush& flush) {
  bool failed = flush.has_lost_data.exchange(0);
  for (const uint32_t drive : set_bits(flush.failed.exchange(0))) {
    failed |= !does_without(unit, drive);
  }
  while (lreq_struct* request = flush.running.pop_front()) {
    if (failed) request->status |= logical_fatal;
    logical_request_complete(request);
  }
}

void continue_flush(uint32_t unit) {
  unit_flush& flush = flushes[unit];
  while (flush.closed_count() == 0) {
    switch (flush.step) {
      case flush_step::none:
        if (flush.next.empty()) return;
        flush.running = flush.next.take_all();
        if (std::exchange(flush.next_waits_for_writes, false)) flush.close_open_count();
        flush.step = flush_step::writes_end;
        break;
      case flush_step::writes_end:
        flush.step = flush_step::members_flush;
        flush_members(unit, flush);
        break;
      case flush_step::members_flush:
        if (flush.failed && is_held_by_removal(unit)) return;
        flush.step = flush_step::none;
        answer(unit, flush);
        break;
    }
  }
}

// A flush of everything counts one for itself, and one for each part.
void end_part(lreq_struct& whole, bool failed) {
  if (failed) {
    stack_lock_guard lock;
    refuse(whole, sense_medium_failed);
  }
  if (--whole.physical_count == 0) logical_request_complete(&whole);
}

callback_result end_unit(lreq_struct* unit, void* whole, uint8_t) {
  end_part(*static_cast<lreq_struct*>(whole), unit->failed());
  return callback_result::free_request;
}

// What the cache of a drive without a unit holds is nobody's data, unless the host has the drive.
bool loses_data(uint32_t lone_drive) { return drive_is_on_hba_connector(lone_drive); }

callback_result end_lone_drive(lreq_struct* drive, void* whole, uint8_t) {
  const preq_struct& flush = *drive->physical;
  const bool failed = !was_flushed(flush) && loses_data(flush.actual_drive);
  end_part(*static_cast<lreq_struct*>(whole), failed);
  return callback_result::free_request;
}

// A unit's flush ends like the host's own: only when the drives know which members it did without.
// The hold on a failed unit never ends, and there is nothing to tell.
void begin_unit(uint32_t unit, lreq_struct& whole) {
  // Commands that wait for the PARSE task may have all requests.
  lreq_struct* free_request;
  wait_serving_deferred_work([&] { return (free_request = lreq_alloc_no_wait()) != nullptr; });
  lreq_struct& part = *free_request;
  part.status = SMGR_OK;
  part.retry_count = 0;
  part.unit = static_cast<uint8_t>(unit);
  part.callback = end_unit;
  part.private_ = &whole;
  if (ris_unit(unit).volume_state != volume_FAILED) {
    part.command = BMIC_SCSI_OP;
    part.CmdCdb[0] = SCSI_SYNC_CACHE_10;
    part.request_type = req_flush | req_foreground;
  }
  ++whole.physical_count;
  flush_unit(part, open_writes::wait_for);
}

// Spares, too: one whose cache isn't empty counts as pulled after a sleep.
void begin_lone_drive(uint32_t drive, lreq_struct& whole) {
  ++whole.physical_count;
  if (!begin_internal_command(SCSI_SYNC_CACHE_10, drive, end_lone_drive, &whole)) {
    end_part(whole, loses_data(drive));
  }
}

void begin_parts(lreq_struct& whole) {
  set_bits units(0);
  uint32_t lone_drives = 0;
  {
    stack_lock_guard lock;
    if (global_ris) units = existing_units();
    // A flush would wait behind an erase, and end it.
    lone_drives = drives_where(present_drives(), [](uint32_t drive) {
      return drive_cache_is_on(drive) && !ris_drive_is_new_or_old_member(drive, any_unit) &&
             (loses_data(drive) || !drive_runs_long_host_command(drive));
    });
  }
  whole.physical_count = 1;
  for (const uint32_t unit : units) begin_unit(unit, whole);
  for (const uint32_t drive : set_bits(lone_drives)) begin_lone_drive(drive, whole);
}

}  // namespace

void flush_everything(lreq_struct& request) {
  begin_parts(request);
  end_part(request, false);
}

void flush_everything_and_wait(lreq_struct& request) {
  begin_parts(request);
  wait_serving_deferred_work([&] { return request.physical_count == 1; });
  request.physical_count = 0;
}

void flush_unit(lreq_struct& request, open_writes unanswered) {
  const uint32_t unit = request.unit;
  flushes[unit].next.push_back(request);
  flushes[unit].next_waits_for_writes |= unanswered == open_writes::wait_for;
  continue_flush(unit);
}

void continue_flushes() {
  if (!some_flush_goes_on.exchange(0)) return;
  for (uint32_t unit = 0; unit < unit_count; unit++) continue_flush(unit);
}

bool has_flush_to_continue() { return some_flush_goes_on; }

void have_flushes_wait_for(lreq_struct& request) {
  if (request.command == BMIC_READ) return;
  if (request.flush_count) return;  // since its first dispatch
  request.flush_count = flushes[request.unit].open;
  ++*request.flush_count;
}

void have_flushes_do_without(uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (does_without(unit, drive)) flushes[unit].failed &= ~(1u << drive);
  }
}

void set_unit_has_lost_data(uint32_t unit, bool lost) { flushes[unit].has_lost_data = lost; }

void wake_flushes() {
  some_flush_goes_on = 1;
  request_deferred_work();
}
