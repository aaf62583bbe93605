#include "src/bkgnd/pause.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/host_requests.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/discovery.h"
#include "src/parse/management_task.h"
#include "src/resource/lreq.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint32_t> background_pause_requested_by_kx;
interlocked<uint8_t> background_pause_requested_by_host;
interlocked<uint8_t> background_paused_by_kx;
interlocked<uint8_t> background_paused_by_host;
uint8_t disabled_background_paused;
uint8_t background_paused;
interlocked<uint8_t> disable_hotplug_events;
uint32_t sep_scan;

namespace {

constexpr uint32_t hold_hotplug_events = 1;  // BKGND_DISABLE's block value

// The background task is the caller, waits for the caller, or has left.
bool background_cannot_answer() {
  return current_task() == task_BKGND || debug_request_in_progress || threads_stop_requested;
}

void await_surface_analysis() {
  wait_serving_deferred_work([] { return !surface_operations_outstanding; });
}

// An event that an earlier hold has missed stays missed.
void hold_events_back() {
  stack_lock_guard lock;
  disable_hotplug_events |= hotplug_held_back;
}

// False: an event was missed. Later ones would be misunderstood, so the hold lasts until the
// rescan.
bool end_hold_without_rescan() {
  stack_lock_guard lock;
  if (disable_hotplug_events & hotplug_event_missed && !sep_scan && startup_discovery_done) {
    return false;
  }
  disable_hotplug_events = 0;
  return true;
}

// False: the scan was refused, and the hold goes on.
bool find_missed_devices() {
  debug_printf(0, "Starting back-end device discovery\n");
  const rescan_result result = rescan_devices();
  if (result == rescan_result::failed) {
    debug_printf(0, "Back-end device discovery failed; aborting...\n");
  }
  return result != rescan_result::refused;
}

handler_result answer_when_background_rests(lreq_struct& request) {
  // The host may withdraw the pause meanwhile.
  wait_serving_deferred_work(
      [] { return bkgnd_rests_for_host() || !background_pause_requested_by_host; });
  await_surface_analysis();
  debug_printf(0, "host background disk suspend (disable_hot_plug=0x%X)\n", disable_hotplug_events);
  return good(request);
}

}  // namespace

// Requests change and are acknowledged under the lock: whoever asks again right after a release
// must not take the old acknowledgement for a new one.

bool bkgnd_acknowledge_pause() {
  stack_lock_guard lock;
  const uint8_t for_configuration = background_pause_requested_by_kx != 0;
  background_paused_by_kx = for_configuration;
  background_paused_by_host = background_pause_requested_by_host.number();
  disabled_background_paused = IoPathVars.driver_disabled;
  background_paused = background_paused_by_kx || background_paused_by_host ||
                      disabled_background_paused || cache_writes_preserved_data();
  return background_paused;
}

bool bkgnd_is_asked_to_pause() {
  stack_lock_guard lock;
  return background_pause_requested_by_kx || background_pause_requested_by_host;
}

// Without the stack lock: after a lock-up nobody gets it any more, and the caller has a mutex that
// the lock-up's report needs.
bool bkgnd_pause_is_awaited() {
  return (background_pause_requested_by_kx && !background_paused_by_kx) ||
         (background_pause_requested_by_host && !background_paused_by_host);
}

bool bkgnd_pause_for_config(const rest_limit& limit) {
  {
    stack_lock_guard lock;
    ++background_pause_requested_by_kx;
  }
  const auto rests = [] { return background_paused_by_kx || background_cannot_answer(); };
  return limit.wait_until(rests) &&
         limit.wait_until([] { return !surface_operations_outstanding; });
}

void bkgnd_resume_after_config() {
  stack_lock_guard lock;
  require(background_pause_requested_by_kx != 0, LOCKUP_UNEXPECTED_PROGRAM_ERROR);
  --background_pause_requested_by_kx;
}

void bkgnd_set_host_pause(bool on) {
  {
    stack_lock_guard lock;
    background_pause_requested_by_host = on;
    // A paused background still runs debug commands: it is asked anew.
    if (on) background_paused_by_host = 0;
  }
  if (!on) wake_parse_task();  // spares may be waiting to be put in
}

bool bkgnd_rests_for_host() { return background_paused_by_host || background_cannot_answer(); }

// The next command may be the one that ends the pause, so it has to begin here.
handler_result host_background_suspend(lreq_struct& request) {
  bkgnd_set_host_pause(true);
  if (static_cast<uint32_t>(request.block) == hold_hotplug_events) hold_events_back();
  return leave_to_management_task(request, answer_when_background_rests);
}

handler_result host_background_resume(lreq_struct& request) {
  debug_printf(0, "host_background_resume (disable_hot_plug=0x%X, sep_scan=%u)\n",
               disable_hotplug_events, sep_scan);
  if (!end_hold_without_rescan() && !find_missed_devices()) return refuse(request, sense_busy);
  sep_scan = 0;
  bkgnd_set_host_pause(false);
  return leave_to_management_task(request, [](lreq_struct& enabled) {
    sleep_ticks(ticks_per_second);
    return good(enabled);
  });
}
