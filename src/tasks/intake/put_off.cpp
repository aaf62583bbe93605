#include "src/tasks/intake/put_off.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/intrusive.h"
#include "src/base/management_codes.h"
#include "src/base/set_bits.h"
#include "src/bmic/flush_cache.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/issue.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/parse/error_task.h"
#include "src/parse/management_task.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/image/carriers.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/task_management/message_request.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// A drive that is silent in a long command is reset when that times out, and may answer again then.
constexpr uint32_t time_after_reset = 20;
constexpr uint32_t longest_wait = (long_timeout + time_after_reset) * ticks_per_second;

// These commands save the configuration on all drives, or bring the host's I/O to rest.
constexpr management_code commands_for_all_drives[] = {
    BMIC_SET_CONFIG,   BMIC_CLEAR_CONFIG,      BMIC_REORDER_UNITS, BMIC_SPLIT_RESYNC,
    BMIC_ACCEPT_MEDIA, BMIC_BYPASS_UNIT_STATE, BMIC_SET_CACHE,     BMIC_COMPONENT_FLASH};
// These need no drive at once, but may build on what one of the others changes.
constexpr management_code commands_that_follow[] = {
    BMIC_LABEL_UNIT, BMIC_SET_MP_DELAY, BMIC_SET_CTLR_PARAMS, BMIC_SET_SURFACE_ANALYSIS_CONFIG};

// Scans set all drives up anew. BKGND_ENABLE does so, too, when units may wait for it.
bool scans_devices(const lreq_struct& request) {
  return request.command == BMIC_PERFORM_DEVICE_MANAGEMENT || is_device_scan(request);
}

intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> commands;
uint32_t wait_began;
uint32_t first_scan_came;  // of those in the queue: they wait for a tool together
bool shuts_down;           // one of them is a shutdown
// A bit for each drive that
interlocked<uint32_t> asked;        // has a question,
interlocked<uint32_t> silent;       // hasn't answered since the wait began or it was reset,
interlocked<uint32_t> dead;         // hasn't answered in the whole wait,
interlocked<uint32_t> slow;         // has taken over a second for its last answer,
interlocked<uint32_t> always_slow;  // and for the one before: it isn't just flushing its cache.
uint32_t drives_seen;               // at the last look
bool scan_takes_long;

bool has_to_wait(const lreq_struct& request) {
  return std::ranges::count(commands_for_all_drives, request.command) || scans_devices(request) ||
         (!commands.empty() && std::ranges::count(commands_that_follow, request.command));
}

// What the drive had to finish first doesn't count: it rests in a scan.
void note_time_of_answer(const preq_struct& question) {
  const uint32_t drive = 1u << question.actual_drive;
  if (question.tried_for <= timestamps_per_second) {
    slow &= ~drive;
  } else {
    always_slow |= slow & drive;
    slow |= drive;
  }
}

// An error is an answer, too, but not one that the device layer reports in the drive's place.
callback_result note_answer(lreq_struct* question, void*, uint8_t) {
  const preq_struct& request = *question->physical;
  const uint32_t drive = 1u << request.actual_drive;
  if (!has_failed(request) || request.iop_error == SMGR_ERR_COMPLETION) {
    note_time_of_answer(request);
    silent &= ~drive;
    dead &= ~drive;
  }
  asked &= ~drive;
  request_deferred_work();
  return callback_result::free_request;
}

// Only a scan has to know whether a drive is always slow: the others would just wait for one more
// answer.
uint32_t drives_to_ask_again() {
  const bool is_scan = !commands.empty() && scans_devices(*commands.head);
  return is_scan ? slow & ~always_slow : 0;
}

// The question passes what waits in the drive's queue, but not what the drive has. So a command
// that may take long would end with it.
void ask_silent_drives() {
  const uint32_t drives = drives_where(
      present_drives(), [](uint32_t drive) { return !drive_runs_long_host_command(drive); });
  silent |= drives & ~std::exchange(drives_seen, drives);
  // What a drive has said before its reset counts no more.
  silent |=
      drives_where(drives, [](uint32_t drive) { return device_is(drive, DevState::UNDER_RESET); });
  silent &= drives;
  dead &= drives;
  slow &= drives;
  for (const uint32_t drive : set_bits((silent | drives_to_ask_again()) & ~asked)) {
    asked |= 1u << drive;
    if (!begin_internal_command(SCSI_TEST_UNIT_READY, drive, note_answer, nullptr)) {
      asked &= ~(1u << drive);
    }
  }
}

void begin_wait() {
  shuts_down = false;
  wait_began = OS_time_get();
  silent = dead = UINT32_MAX;
  slow = always_slow = 0;
  ask_silent_drives();
}

// The stack's own ones, too: it may start, or take new firmware.
bool runs_long_command(uint32_t drive) {
  const preq_struct* const oldest = find_outstanding_drive_request(drive);
  return oldest && oldest->timeout_seconds > long_timeout;
}

// When several are silent at once, something else may be to blame.
void give_up_only_drive_of(uint32_t drives) {
  if (!std::has_single_bit(drives)) return;
  const uint32_t drive = static_cast<uint32_t>(std::countr_zero(drives));
  if (!runs_long_command(drive) && !removal_loses_data(drive))
    fail_device(drive, nullptr, failure_missing_in_save);
}

// The command would have everybody wait until they are given up. An unused drive that is dead, too,
// doesn't save one of a unit, but several of units save an unused one.
void give_dead_drives_up() {
  const uint32_t all = dead;
  const uint32_t of_units =
      drives_where(all, [](uint32_t each) { return ris_drive_is_configured(each); });
  if (std::popcount(of_units) > 1) return;
  give_up_only_drive_of(of_units);
  give_up_only_drive_of(all & ~of_units);
}

bool scan_waits() {
  for (const lreq_struct& each : commands) {
    if (scans_devices(each)) return true;
  }
  return false;
}

// A scan is refused while a tool has a drive busy, and most such commands end soon.
bool tool_may_end_soon() {
  return OS_time_get() - first_scan_came < longest_wait &&
         drives_where(present_drives(), drive_runs_long_host_command);
}

// A flickering link lets some answers pass, so the drives must have answered everything for a
// moment.
bool wait_is_over() {
  if (shuts_down || threads_stop_requested) return true;
  if (OS_time_get() - wait_began >= longest_wait) {
    give_dead_drives_up();
    return true;
  }
  ask_silent_drives();
  if (scans_devices(*commands.head)) {
    // All units rest in a scan. Between two of them they go on.
    if (OS_time_get() - wait_began < ticks_per_second) return false;
    if (tool_may_end_soon() || pal_events_are_pending()) return false;
  }
  if (drives_to_ask_again()) return false;
  return silent == 0 && !management_task_is_busy() && drives_have_answered_for(ticks_per_second);
}

}  // namespace

bool put_off(lreq_struct& request) {
  const bool shutdown = request.command == BMIC_FLUSH_CACHE && flush_ends_service(request);
  if (shutdown ? commands.empty() : !has_to_wait(request)) return false;
  if (request.command == BMIC_ACCEPT_MEDIA && request.unit < unit_count) {
    unit_pending& flags = unit_pending_flags[request.unit];
    flags.accepted_outlook = flags.reported_outlook;
  }
  if (commands.empty()) begin_wait();
  if (!scan_waits()) first_scan_came = OS_time_get();
  shuts_down |= shutdown;
  commands.push_back(request);
  request_deferred_work();
  return true;
}

bool has_put_off_commands() { return !commands.empty(); }

lreq_struct* take_put_off_command() {
  if (commands.empty() || !wait_is_over()) return nullptr;
  // The event task may need minutes to give up a new disk that doesn't answer.
  scan_takes_long = present_drives() & (silent | always_slow) || pal_events_are_pending();
  return commands.pop_front();
}

void begin_next_wait() {
  if (!commands.empty() && !shuts_down) begin_wait();
}

lreq_struct* take_put_off_command_back() { return commands.pop_front(); }

bool scan_would_take_long() { return scan_takes_long; }
