// Answers for what isn't built yet.
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/bkgnd_task.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/idle_task.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/command_line.h"
#include "src/resource/lreq.h"
#include "src/ris/ris.h"
#include "src/tasks/task_table.h"

event_group idle_events;

void bkgnd_task(uintptr_t) {
  while (!task_should_exit()) {
    write_interlocked(background_paused_by_host,
                      read_interlocked(background_pause_requested_by_host));
    cli_poll();
    OS_thread_sleep(10);
  }
}

void idle_task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&idle_events, event_idle, event_wait_main, &seen, 500);
  }
}

uint32_t bkgnd_periodic_job_seconds;
mem_pool* bkgnd_task_pool;
void media_error_list_init() {}
void bkgnd_queue_work(bkgnd_routine) {}
void bkgnd_periodic_job() {}

uint8_t drive_monitor_holdoff;
uint8_t drive_monitor_requested;

void surface_reset_unit(uint32_t) {}
bool expand_unit_is_queued(uint32_t) { return false; }
logical_cfg* logical_request_to_logical_data(lreq_struct& request) {
  return &ris_unit(request.unit);
}
void expand_resume() {}
void expand_request_done(lreq_struct&) {}

uint8_t background_paused;
void rebuild_suspend_throttle() {}
void surface_set_scan_period(uint32_t) {}
lreq_struct* expand_lreq;
