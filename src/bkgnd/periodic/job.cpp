// The job that runs once a second, and paces what is due every minute, hour or day.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/discovery.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"

uint32_t bkgnd_periodic_job_seconds;
interlocked<uint8_t> host_rescan_requested;

namespace {

// When each was done last. Only the BKGND task touches them.
uint32_t sep_log_time;
uint32_t scan_hour_time;
uint32_t minute_time;
uint32_t hour_time;
uint32_t day_time;

// True when the period is over: the next one begins.
bool restart_if_over(uint32_t& start, uint32_t now, uint32_t period) {
  if (now - start < period) return false;
  start = now;
  return true;
}

bool has_normal_configuration() {
  stack_lock_guard lock;
  return global_ris && !IoPathVars.abnormal_volume_state;
}

void read_sep_logs_when_due(uint32_t now) {
  if (now - sep_log_time < 90 * ticks_per_second) return;
  if (IoPathVars.driver_disabled || !startup_discovery_done) {
    return;
  }
  bkgnd_read_sep_logs();
  sep_log_time = OS_time_get();
}

void count_scan_hour(uint32_t now) {
  if (now - scan_hour_time <= surface_scan_hour_seconds() * ticks_per_second) return;
  if (!has_normal_configuration()) return;
  scan_hour_time = now;
  surface_timer_tick();
}

void pass_on_rescan_request() {
  if (!host_rescan_requested.exchange(0)) return;
  debug_printf(0, "triggering host rescan...\n");
  HOST_trigger_rescan();
}

// The image holds counters that no change of their own saves.
void save_stale_configuration() {
  if (has_normal_configuration() && ris_last_save_is_older_than(12 * ticks_per_hour)) save_ris();
}

}  // namespace

uint32_t bkgnd_drive_poll_interval() {
  return std::max<uint32_t>(kivo_channel.kivo_command_fetch_interval, usual_poll_interval);
}
uint32_t bkgnd_wce_poll_interval() { return 11 * usual_poll_interval; }
uint32_t bkgnd_sep_poll_interval() { return usual_poll_interval; }

constinit const std::array<periodic_timer, 6> periodic_timer_table = {{
    {timer_drive_temperature, bkgnd_drive_poll_interval},
    {timer_predictive_failure, bkgnd_drive_poll_interval},
    {timer_ssd_usage, ssd_usage_poll_interval},
    {timer_drive_write_cache, bkgnd_wce_poll_interval},
    {timer_sep_status, bkgnd_sep_poll_interval},
    {timer_expander_status, bkgnd_wce_poll_interval},
}};

void bkgnd_periodic_job() {
  if (!stack_ready) return;
  const uint32_t now = OS_time_get();
  read_sep_logs_when_due(now);
  count_scan_hour(now);
  bkgnd_host_platform_info();
  pass_on_rescan_request();
  {
    stack_lock_guard lock;
    bkgnd_periodic_job_seconds = heartbeat_seconds;
  }
  if (!restart_if_over(minute_time, now, usual_poll_interval)) return;
  bkgnd_poll_drives(now);
  if (!restart_if_over(hour_time, now, ticks_per_hour)) return;
  save_stale_configuration();
  if (restart_if_over(day_time, now, 24 * ticks_per_hour)) surface_daily_report();
}
