// What the drives are asked once a minute, or every so many minutes.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/bkgnd/ssd_wear.h"
#include "src/bkgnd/work_list.h"
#include "src/core/queues/issue.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/identify.h"
#include "src/drive/common/temperature.h"
#include "src/drive/common/write_cache.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_table.h"
#include "src/tasks/io_path.h"

uint8_t drive_temperatures_polled;

namespace {

uint32_t write_cache_poll_time;  // 0: never. Only the BKGND task touches it.

// For the management processor a reading is taken a little early, so that it finds a fresh one.
uint32_t temperature_period(uint32_t drive) {
  constexpr uint32_t head_start = 5 * ticks_per_second;
  const uint32_t wanted =
      pal_device(drive).External ? sample_external_drives : sample_internal_drives;
  const bool sampled =
      kivo_channel.kivo_command_fetch_interval != 0 && kivo_channel.bkgnd_sampling_control & wanted;
  return sampled ? bkgnd_drive_poll_interval() - head_start : usual_poll_interval;
}

void poll_temperatures() {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    stack_lock_guard lock;
    if (!drive_counts_as_present(drive)) continue;
    const drive_params_entry& entry = drive_params[drive];
    if (entry.drive_spin_state != drive_spinning || entry.last_overheated_check_time == 0 ||
        temperature_is_older_than(drive, temperature_period(drive))) {
      bkgnd_poll_temperature(drive);
    }
  }
}

void poll_write_caches(uint32_t now) {
  if (IoPathVars.connectors_all_raid) return;
  if (write_cache_poll_time != 0 && now - write_cache_poll_time < bkgnd_wce_poll_interval()) return;
  write_cache_poll_time = now;
  drive_set_write_cache_all();
}

}  // namespace

bool temperature_is_older_than(uint32_t drive, uint32_t ticks) {
  return OS_time_get() - drive_params[drive].last_overheated_check_time > ticks;
}

void bkgnd_poll_temperature(uint32_t drive) {
  constexpr uint8_t temperature_unknown = 255;
  stack_lock_guard lock;
  if (drive_params[drive].drive_spin_state != drive_spinning) {
    drive_params[drive].current_temp = temperature_unknown;
    return;
  }
  if (drive_runs_long_host_command(drive)) return;
  drive_check_temperature(drive);
  drive_temperatures_polled = 1;
}

void bkgnd_poll_drives(uint32_t now) {
  if (!IoPathVars.driver_disabled) ssd_wear_poll_when_due(now);
  bkgnd_poll_enclosure(now);
  poll_temperatures();
  drive_check_ata_security_all();
  poll_write_caches(now);
}
