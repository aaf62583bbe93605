#include "src/tasks/runtime/heartbeat.h"

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/hal_interrupts.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/rebuild_throttle.h"
#include "src/bkgnd/work_list.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/host_time.h"
#include "src/core/queues/port_reset.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/ctlr_led.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_ladder.h"

std::atomic<uint32_t> heartbeat_seconds;
std::atomic<bool> cli_lockup_requested;

namespace {

constexpr uint32_t beat_ticks = ticks_per_second;

event_group heartbeat_events;
timer_object heartbeat_timer;

uint32_t days_in_month(uint32_t year, uint32_t month) {
  constexpr uint8_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  const bool leap_year = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
  return month == 2 && leap_year ? 29 : days[(month + 11) % 12];  // the host may name month 0
}

uint32_t next_day(uint32_t date) {
  uint32_t year = date >> 16;
  uint32_t month = date >> 8 & 0xFF;
  uint32_t day = (date & 0xFF) + 1;
  if (day > days_in_month(year, month)) {
    day = 1;
    month++;
  }
  if (month > 12) {
    month = 1;
    year++;
  }
  return year << 16 | month << 8 | day;
}

void advance_clock() {
  constexpr uint32_t seconds_a_day = 86400;
  spin_guard lock(fw_clock_lock);
  if (fw_clock.date == 0) {
    fw_clock.uptime++;
  } else if (++fw_clock.seconds == seconds_a_day) {
    fw_clock.seconds = 0;
    fw_clock.date = next_day(fw_clock.date);
  }
}

void show_leds() {
  ctlr_led_set(led_heartbeat, led_toggle);
  // The periodic job updates the activity LED too; this stands in while it is held up.
  if (ctlr_led_table[led_activity].present &&
      ctlr_led_activity_seconds > bkgnd_periodic_job_seconds + 2) {
    ctlr_led_activity_update(false);
  }
}

void count_down_to_fault() {
  if (!fault_timer.armed) return;
  uint32_t& left = fault_timer.time_to_first_error != 0 ? fault_timer.time_to_first_error
                                                        : fault_timer.time_to_next_error;
  if (--left != 0) return;
  inject_fault();
  fault_timer.time_to_next_error = fault_timer.time_between_errors;
  if (fault_timer.time_between_errors == 0) fault_timer.armed = 0;
}

void count_down_to_drive_monitoring() {
  if (monitor_insert_countdown != 0 && --monitor_insert_countdown == 0) {
    monitor_pass_after_hotplug = 1;
  }
}

void count_minute_of_service(uint32_t drive) {
  drive_params_entry& params = drive_params[drive];
  if (!params.drive_present) return;
  mp_increment_counter(drive, mp_service_time);
  // The issue of requests adds to these at any moment.
  const uint32_t sectors_read = OS_atomic_exchange(&params.cached_sectors_read, 0);
  const uint32_t sectors_written = OS_atomic_exchange(&params.cached_sectors_written, 0);
  for (monitoring_record* copy : {&params.factory_monitor_data, &params.power_monitor_data}) {
    copy->sectors_read += sectors_read;
    copy->sectors_written += sectors_written;
  }
}

void count_minutes() {
  static uint8_t seconds;
  if (++seconds < 60) return;
  seconds = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) count_minute_of_service(drive);
}

void count_down_io_freezes() {
  if (PALMGR.IoFreezeOutstanding == 0) return;
  for (uint32_t device = 0; device <= sgpio_device; device++) io_freeze_timer_tick(device);
}

// Nobody hears the disks while the adapters are off: no time-out may count against them.
void watch_devices() {
  if (IoPathVars.sas_io_is_halted) return;
  if (IoPathVars.bus_reset_occurred) bus_reset_tick();
  count_down_io_freezes();
  timeout_expire_tick();
  device_action_tick();
}

void heartbeat_timer_timeout(uintptr_t) {
  if (cli_lockup_requested) {
    debug_printf(0, "Controller lockup requested via CLI command\n");
    lock_up(LOCKUP_CLI_FORCED_LOCKUP);
  }
  OS_event_flags_set(&heartbeat_events, event_heartbeat, event_set);
}

}  // namespace

void heartbeat_start() {
  // Without the heartbeat's clock no request would ever time out.
  if (OS_event_flags_create(&heartbeat_events, "HEARTBEAT") ||
      OS_timer_create(&heartbeat_timer, "TOTimer", heartbeat_timer_timeout, 0, beat_ticks,
                      beat_ticks, 0)) {
    lock_up(LOCKUP_THREAD_UNAVAILABLE);
  }
  host_time_resync();
}

void heartbeat_task(uintptr_t) {
  uint32_t seen;
  while (true) {
    OS_event_flags_get(&heartbeat_events, event_heartbeat, event_wait_main, &seen, no_time_limit);
    if (threads_stop_requested) break;
    heartbeat_tick();
  }
  // Before the farewell: after the last one the host may free everything.
  OS_timer_delete(&heartbeat_timer);
  task_should_exit();
}

// The heart beats from the creation of the tasks on, seconds before devices, cache and background
// exist.
void heartbeat_tick() {
  advance_clock();
  {
    stack_lock_guard lock;
    ++heartbeat_seconds;
    if (host_time_read().seconds == 3600) host_time_resync();
    if (IoPathVars.transport.heartbeat) IoPathVars.transport.heartbeat();
    update_cache_unit_shares();
    show_leds();
    count_down_to_fault();
    count_down_to_drive_monitoring();
    count_minutes();
    pms_periodic_update();
    watch_devices();
    kivo_channel_poll();
    if (IoPathVars.rebuild_running) rebuild_throttle_tick();
  }
  hal_report_stray_interrupts();
  PAL_API_OneSecTimer();
  cli_poll();
  bkgnd_queue_work(bkgnd_periodic_job);
}

void host_time_resync() {
  date_and_time now;
  if (OS_get_local_time(&now)) return;
  host_time_set(now.year / 100, now.year % 100, now.month, now.day, now.hour, now.minute,
                now.second);
}
