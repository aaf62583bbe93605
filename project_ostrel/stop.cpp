#include "project_ostrel/stop.h"

#include "hal_ostrel/hw/hal_adapter.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/write_cache.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/parse/management_task.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/save.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"

interlocked<uint8_t> stop_has_begun;
interlocked<uint8_t> shutdown_has_begun;
interlocked<uint32_t> threads_stop_requested;

void keep_background_progress() {
  const bool surface_has_moved = surface_is_running() || surface_hours_are_unsaved();
  if (!IoPathVars.rebuild_running && !surface_has_moved) return;
  rebuild_keep_position();
  save_ris();
}

void stop_background_ios(stop_for purpose) {
  stop_has_begun = 1;
  if (purpose != stop_for::sleep) shutdown_has_begun = 1;
  bkgnd_set_host_pause(true);
  if (cease_cache_activity(0)) {
    debug_printf(0, "Stop background I/O: cache flush succeeded!\n");
  } else {
    debug_printf(0, "Stop background I/O: cache flush failed!!!\n");
  }
  // A task that has sent a command to the disabled adapter waits for ever. After a sleep its drive
  // is reset, and a machine that goes down takes the task along. But the stack can't be unloaded
  // under it, and to identify a new drive that hangs takes two and a half minutes.
  const uint32_t longest_wait = (purpose == stop_for::unload ? 600 : 90) * ticks_per_second;
  const uint32_t begin = OS_time_get();
  wait_serving_deferred_work([begin, longest_wait] {
    return (bkgnd_rests_for_host() && stack_ready && !surface_operations_outstanding &&
            !ris_save_in_progress && !pal_events_are_pending() && !management_task_is_busy() &&
            !drive_leds_are_written()) ||
           OS_time_get() - begin >= longest_wait;
  });
  // The background has written since the host's flush, and will go on where it rests now, though
  // the drives lose their power meanwhile. One that refuses will count as pulled.
  if (purpose == stop_for::sleep) {
    for (const uint32_t drive : set_bits(present_drives())) drive_synchronize_cache(drive);
  }
  if (pal_roots[0].DisableAdapter) pal_roots[0].DisableAdapter(0);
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

void ts_resume_after_flush() {
  for (uint32_t i = 0; i < PALMGR.PALRootCount; i++) {
    if (pal_roots[i].EnableAdapter) pal_roots[i].EnableAdapter(i);
  }
  kivo_channel_setup();
  stop_has_begun = 0;
  bkgnd_set_host_pause(false);
  retry_failed_drives();
}

uint64_t free_os_resources(uint64_t, uint64_t, uint64_t, uint64_t) {
  debug_printf(0, "free_os_resources\n");
  return OS_free_resources();
}
