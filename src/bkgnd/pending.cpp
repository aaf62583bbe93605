// Answers for what isn't built yet.
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/bkgnd/work_list.h"
#include "src/resource/lreq.h"

void bkgnd_periodic_job() {}
uint32_t bkgnd_periodic_job_seconds;
uint8_t drive_temperatures_polled;
void ssd_wear_read_workload_page(uint32_t, lreq_struct&, std::span<uint8_t>) {}
void ssd_wear_read_percent_used(uint32_t, lreq_struct&, std::span<uint8_t>) {}
void ssd_wear_read_power_on_hours(uint32_t, lreq_struct&, std::span<uint8_t>) {}

uint8_t monitor_insert_countdown;
uint8_t monitor_pass_after_hotplug;
uint8_t monitor_pass_due;
uint8_t monitor_pass_in_progress;
uint32_t last_monitor_pass_time;
void drive_monitor_pass() { monitor_pass_due = monitor_pass_after_hotplug = 0; }
uint8_t seek_test_active;
void drive_seek_test() {}

uint32_t wear_poll_time;
