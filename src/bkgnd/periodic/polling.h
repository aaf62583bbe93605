// What the periodic job does, and how often. All of it runs in the BKGND task; times are in ticks.
#pragma once

#include <array>
#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"

constexpr uint32_t usual_poll_interval = ticks_per_minute;

uint32_t bkgnd_drive_poll_interval();  // temperatures and predicted failures
uint32_t bkgnd_wce_poll_interval();    // the write caches of the host's own drives
uint32_t bkgnd_sep_poll_interval();

// The intervals as the controller's parameters report them.
enum periodic_timer_type : uint8_t {
  timer_drive_temperature = 1,
  timer_predictive_failure = 2,
  timer_ssd_usage = 3,
  timer_drive_write_cache = 4,
  timer_sep_status = 5,
  timer_expander_status = 6,
};
struct periodic_timer {
  periodic_timer_type type;
  uint32_t (*interval)();
};
extern const std::array<periodic_timer, 6> periodic_timer_table;

// Anybody may set it: the host is to look for its devices again.
extern interlocked<uint8_t> host_rescan_requested;

// Finds boxes and bays and starts the cache, as soon as the host can tell about its platform. After
// a minute without that it does so already, and then once more. Called every second.
void bkgnd_host_platform_info();

void bkgnd_poll_drives(uint32_t now);
void bkgnd_poll_enclosure(uint32_t now);
void bkgnd_read_sep_logs();

bool temperature_is_older_than(uint32_t drive, uint32_t ticks);
// A drive that is spun down, or busy with a long command of the host, is left alone; the
// temperature of the former becomes unknown.
void bkgnd_poll_temperature(uint32_t drive);
