#include "project_ostrel/stop.h"

#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/enclosures.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/parse/management_task.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"

interlocked<uint8_t> stopped;
interlocked<uint32_t> threads_stop_requested;
interlocked<uint32_t> host_resumes;

namespace {

interlocked<uint8_t> resume_is_unfinished;

void enable_adapters() {
  for (uint32_t i = 0; i < PALMGR.PALRootCount; i++) {
    if (pal_roots[i].EnableAdapter) pal_roots[i].EnableAdapter(i);
  }
}

void let_drives_go() {
  stack_lock_guard lock;
  stopped = without_drives;
}

// Tasks may wait for requests that were with the drives when the sleep began. The adapter has been
// disabled since, and completes them only if the drives are reset.
void end_unanswered_requests() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) fail_outstanding_drive_requests(drive);
}

// What has waited for the end of a sleep.
void let_requests_go() {
  IoPathVars.sas_io_is_halted = 0;
  for (uint32_t i = 0; i < PALMGR.PALRootCount; i++) restart_port_queues(i);
}

}  // namespace

void keep_background_progress() {
  const bool surface_has_moved = surface_is_running() || surface_hours_are_unsaved();
  if (!IoPathVars.rebuild_running && !surface_has_moved) return;
  rebuild_keep_position();
  save_ris();
}

void stop_background_ios(stop_for purpose, uint32_t resumes) {
  const bool sleeps = purpose == stop_for::sleep;
  const auto called_off = [=] { return sleeps && host_resumes != resumes; };
  if (called_off()) return;
  stopped = sleeps ? asleep : shutting_down;
  // A task that has sent a command to the disabled adapter waits for ever. After a sleep its drive
  // is reset, and a machine that goes down takes the task along. But the stack can't be unloaded
  // under it, and to identify a new drive that hangs takes two and a half minutes.
  const uint32_t longest_wait = (purpose == stop_for::unload ? 600 : 90) * ticks_per_second;
  const uint32_t begin = OS_time_get();
  const auto wait_for_tasks = [&] {
    wait_serving_deferred_work([&] {
      return (bkgnd_rests_for_host() && stack_ready && !surface_operations_outstanding &&
              !ris_save_in_progress && !pal_events_are_pending() && !management_task_is_busy() &&
              !drive_leds_are_written()) ||
             OS_time_get() - begin >= longest_wait || called_off();
    });
  };
  if (IoPathVars.sas_io_is_halted) {
    if (sleeps) return;
    bkgnd_set_host_pause(true);  // it has answered before the sleep, and may run a debug line now
    let_drives_go();
    end_unanswered_requests();
    wait_for_tasks();
    return;
  }
  bkgnd_set_host_pause(true);
  if (cease_cache_activity(0)) {
    debug_printf(0, "Stop background I/O: cache flush succeeded!\n");
  } else {
    debug_printf(0, "Stop background I/O: cache flush failed!!!\n");
  }
  wait_for_tasks();
  if (!sleeps) {
    let_drives_go();
    wait_for_tasks();  // one may have begun something a moment before
  } else {
    // The background has written since the host's flush, and will go on where it rests now, though
    // the drives lose their power meanwhile. One that refuses will count as pulled.
    for (const uint32_t drive : set_bits(present_drives())) {
      if (!called_off()) drive_synchronize_cache(drive);
    }
    if (called_off()) return;
    IoPathVars.sas_io_is_halted = 1;
  }
  if (pal_roots[0].DisableAdapter) pal_roots[0].DisableAdapter(0);
  if (called_off()) enable_adapters();  // the resume may have done so a moment too early
}

void stop_all_threads() {
  // First the flag: a task that wakes must see it.
  {
    stack_lock_guard lock;
    threads_stop_requested = 1;
  }
  OS_stop_all_threads();
}

void stop_hal_adapter() {
  mutex_guard no_traffic(hal_i2c.doz_i2c_mutex);
  if (hal_adapter.operations.stop) hal_adapter.operations.stop(hal_adapter);
  hal_adapter = {};
}

// The host's thread doesn't wait, neither for disks nor for a sleep that is still under way.
void ts_resume_after_flush() {
  ++host_resumes;
  enable_adapters();
  resume_is_unfinished = 1;
  wake_parse_task();
}

// Whatever lost its power is set up as at a start, unless the stack shuts down: its hardware layer
// has stopped for good.
bool finish_resume() {
  if (!resume_is_unfinished || stopped >= shutting_down) [[likely]]
    return false;
  resume_is_unfinished = 0;
  hal_i2c_restart();  // first: whoever used the device before would try to recover it for minutes
  wait_serving_deferred_work([] { return !PAL_API_DevicesAreStarting(); });
  drop_clean_lines_of_unit(any_unit);  // another machine may have written
  host_time_resync();
  kivo_channel_setup();
  let_requests_go();
  aio_reevaluate_paths();  // not done during the sleep
  encl_init_needed = 1;
  stopped = not_stopped;
  bkgnd_set_host_pause(false);
  retry_failed_drives();
  return true;
}

uint64_t free_os_resources(uint64_t, uint64_t, uint64_t, uint64_t) {
  debug_printf(0, "free_os_resources\n");
  return OS_free_resources();
}
