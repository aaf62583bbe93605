// How often a unit is scanned: its period in hours, and the length of such an hour.
#include <algorithm>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/surface/steps.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/workload_page.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

constexpr uint32_t hours_per_day = 24;
constexpr uint32_t shortest_period_days = 14;

interlocked<uint32_t> scan_hour_seconds{longest_scan_hour};

interlocked<uint32_t> last_hour_counted;  // in ticks; 0: none yet

// The scans may use up half of what the drive is rated for, in terabytes a year.
uint32_t period_days(const drive_params_entry& drive, uint32_t rating) {
  constexpr uint32_t implausible_rating = 550, days_of_two_years = 730;
  const uint8_t shift = drive.logical_block_size_shift_factor;
  if (rating == 0 || rating >= implausible_rating || shift == 0) return shortest_period_days;
  const uint64_t gigabytes = (drive.blocks << shift) / 1'000'000'000;
  return static_cast<uint32_t>(std::clamp<uint64_t>(gigabytes * days_of_two_years / (rating * 1000),
                                                    shortest_period_days,
                                                    (never_scanned - 1) / hours_per_day));
}

// 0: the drive has none.
uint32_t read_workload_rating(uint32_t drive, workload_page mode) {
  const uint8_t type = pal_device(drive).DeviceType;
  if (type != device_SATA && type != device_SAS) return 0;
  stack_lock_pause outside;
  const transfer_buffer buffer(workload_buffer_size);
  lreq_struct& request = *get_thread_logical();
  // Asking a drive for a log that it lacks would stand in its error log, once for every pass.
  if (type == device_SATA && !drive_has_ata_log(drive, request, ata_workload_log, buffer.bytes())) {
    return 0;
  }
  const drive_workload_page* const page = drive_read_workload_page(drive, request, buffer.bytes());
  if (!page) return 0;
  if (mode == workload_page::print) drive_print_workload_page(*page);
  return drive_is_ssd(drive) ? 0 : uint32_t{page->workload_rating};
}

}  // namespace

uint32_t surface_drive_scan_period_hours(uint32_t drive, workload_page page) {
  if (!drive_params[drive].drive_present) return 0;
  return period_days(drive_params[drive], read_workload_rating(drive, page)) * hours_per_day;
}

int32_t surface_unit_scan_period_hours(uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris || ris_unit(unit).volume_state == volume_UNUSED) return never_scanned;
  uint32_t hours = shortest_period_days * hours_per_day;
  // The lock is left for every drive.
  for (uint32_t i = 0; global_ris && i < ris_unit(unit).physical_drive_count; i++) {
    const uint32_t drive = ris_unit(unit).drive_map[i];
    if (drive >= MAX_BMIC_DRIVES) continue;
    hours = std::max(hours, surface_drive_scan_period_hours(drive, workload_page::quiet));
  }
  return static_cast<int32_t>(hours);
}

void surface_update_unit_scan_period(uint32_t unit) {
  stack_lock_guard lock;
  const int32_t hours = surface_unit_scan_period_hours(unit);
  if (global_ris) ris_unit(unit).surface.scan_interval = hours;
}

void surface_timer_tick() {
  stack_lock_guard lock;
  last_hour_counted = OS_time_get();
  for (uint32_t number = 0; global_ris && number < unit_count; number++) {
    logical_cfg& unit = ris_unit(number);
    surface_record& surface = unit.surface;
    if (unit.volume_state == volume_UNUSED || surface.scan_interval == never_scanned) continue;
    if (surface.status & surface_initialised && surface.scan_interval_countdown > INT32_MIN) {
      surface.scan_interval_countdown--;
    }
  }
}

bool surface_hours_are_unsaved() {
  const uint32_t last = last_hour_counted;
  return last != 0 && ris_last_save_is_older_than(OS_time_get() - last);
}

uint32_t surface_scan_hour_seconds() { return scan_hour_seconds; }

void surface_set_scan_period(uint32_t seconds) {
  if (seconds == 0 || seconds == surface_scan_hour_seconds()) return;
  if (seconds > longest_scan_hour) {
    debug_printf(0, " Surface Scan Period of %u is too large, defaulting to %u\n", seconds,
                 longest_scan_hour);
  } else {
    debug_printf(0, " Setting Surface Scan Period to %u\n", seconds);
  }
  scan_hour_seconds = std::min<uint32_t>(seconds, longest_scan_hour);
}

bool surface_keep_scan_period(uint64_t seconds) {
  surface_set_scan_period(static_cast<uint32_t>(std::min<uint64_t>(seconds, UINT32_MAX)));
  // The next start caps it again.
  const auto kept = static_cast<uint16_t>(std::min<uint64_t>(seconds, UINT16_MAX));
  if (kept == 0) return true;
  const bool has_changed = kept != local_nvram_image.surface_scan_period_seconds;
  local_nvram_image.surface_scan_period_seconds = kept;
  static bool is_saved = true;
  return save_setting(has_changed, is_saved);
}
