#include "src/bkgnd/bkgnd_task.h"

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/drivefw.h"
#include "src/bkgnd/housekeeping.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/processes.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/scheduler.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/bkgnd/work_list.h"
#include "src/bmic/drive_firmware.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/event/event_notifier.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

void start_background() {
  monitor_pass_due = 1;
  rebuild_resume();
  if (rebuild_needed && !IoPathVars.expand_running && !IoPathVars.abnormal_volume_state) rebuild();
  surface_init();
  ddff_scan_drives();
  cli_register_command("bkgnd", nullptr, "process", bkgnd_process_show,
                       "Show all active background processes");
  kivo_channel_setup();
}

// While there is work the task rests only now and then, so that others get their turn.
void rest(bool did_work) {
  static uint32_t busy_cycles;
  constexpr uint32_t most_busy_cycles = 1000;
  if (did_work && ++busy_cycles < most_busy_cycles && !in_crash_or_vendor_mode()) return;
  if (did_work) busy_cycles = 0;
  OS_thread_sleep(2);
}

// Served whether or not the background is paused.
void serve_requests() {
  event_notifiers_complete_pending();
  if (!rescan_under_way) {
    // Commands may wait for drives and other tasks, which soon won't answer any more.
    if (stopped < shutting_down) cli_poll();
    diags_run_queue();
    ddff_answer_status_requests();
  }
  event_notifiers_end_waits();
}

// Returns whether there is more to do at once.
bool run_paused() {
  rebuild_make_way();
  if (!expand_step_forced || disabled_background_paused) return false;
  expand_step();
  return true;
}

bool run_background() {
  const uint32_t now = OS_time_get();
  const background_demand demand = bkgnd_housekeeping(now);
  bkgnd_run_work();
  if (drive_temperatures_polled) {
    drive_temperatures_polled = 0;
    kivo_channel.bkgnd_sampling_control = 0;
  }
  if (!global_ris || IoPathVars.abnormal_volume_state) return false;
  return bkgnd_schedule_step(now, demand.force_monitor, demand.idle_ticks);
}

}  // namespace

void bkgnd_task(uintptr_t) {
  start_background();
  bool did_work = true;
  while (true) {
    rest(did_work);
    did_work = false;
    serve_requests();
    if (bkgnd_acknowledge_pause()) {
      if (task_should_exit()) return;
      did_work = run_paused();
      continue;
    }
    if (in_switch_mode()) continue;
    bkgnd_run_processes();
    if (task_should_exit()) return;
    kivo_channel_poll();
    did_work = run_background();
  }
}
