// What the health log tells again and again.
#include <algorithm>

#include "src/core/device_port.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/encl/common/locations.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_producers.h"
#include "src/hw/oob_msg/health_records.h"
#include "src/pal/device_table.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

constexpr health_record_id periodic(uint32_t type) {
  return {health_kind::periodic, type, health_while_running};
}

health_drive_counters counters_of(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const monitoring_record& counted = entry.factory_monitor_data;
  char port[2];
  board_get_connector_name(port, get_device_connector(drive, the_active_path, false));
  return {.drive = static_cast<uint16_t>(drive),
          .sectors_read = counted.sectors_read,
          .sectors_written = counted.sectors_written,
          .service_time = counted.service_time,
          .hot_plugs = counted.hot_plug_count,
          .errors_logged = entry.drive_error_log.header.errors_logged,
          .temperature = entry.current_temp,
          .read_errors = counted.read_errors_hard,
          .write_errors = counted.write_errors_hard,
          .media_errors = counted.media_failures,
          .port = {.second = port[1], .first = port[0]},
          .box = static_cast<uint8_t>(get_box_on_port(drive, the_active_path)),
          .bay = entry.phys_bay_in_box,
          .power_on_hours = entry.power_on_hours,
          .endurance_used = entry.ssd_percentage_used};
}

// How far the errors of a drive have been told.
struct drive_tracker {
  uint64_t address;  // of the drive that is meant
  uint32_t errors;
};
drive_tracker trackers[MAX_BMIC_DRIVES];  // only the PARSE task touches them

health_drive_error_record error_record_of(uint32_t drive, const drive_error_record& error) {
  const drive_params_entry& entry = drive_params[drive];
  return {.controller = 0,
          .error_type = error.error_type,
          .scsi_operation = error.scsi_operation,
          .scsi_status = error.scsi_status,
          .cam_status = error.cam_status,
          .sense_key = error.sense_key,
          .qualifier = error.qualifier,
          .sense_code = error.sense_code,
          .block_valid = error.block_valid,
          .block = error.block,
          .time = error.reference_time,
          .additional_info = error.additional_info,
          .reference_time = entry.factory_monitor_data.service_time,
          .errors_logged = entry.drive_error_log.header.errors_logged,
          .wwid = device_path(drive).WWN};
}

// The oldest error that the log still has comes first. False: the area is full.
bool append_errors_of(health_area& area, uint32_t drive) {
  constexpr health_record_id id = {health_kind::once, health_drive_errors, health_while_running};
  constexpr uint32_t log_length = std::extent_v<decltype(drive_error_log_record::log)>;
  const drive_error_log_record& log = drive_params[drive].drive_error_log;
  const uint32_t logged = log.header.errors_logged;
  drive_tracker& tracker = trackers[drive];
  const uint64_t address = device_path(drive).WWN;
  // Another drive, or one whose log has begun anew.
  if (tracker.address != address || tracker.errors > logged) tracker = {address, 0};
  if (!logged) return quorm_append_record(area, id, error_record_of(drive, {}));
  if (logged - tracker.errors > log_length) tracker.errors = logged - log_length;
  for (; tracker.errors < logged; tracker.errors++) {
    const drive_error_record& error = log.log[tracker.errors % log_length];
    if (!quorm_append_record(area, id, error_record_of(drive, error))) return false;
  }
  return true;
}

}  // namespace

bool fill_drive_error_log_info(health_area& area, uint32_t& drive) {
  for (; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!drive_counts_as_present(drive) || !ris_drive_is_configured(drive)) continue;
    if (!append_errors_of(area, drive)) return false;
  }
  return true;
}

bool quorm_periodic_drive_records(health_area& area, uint32_t& drive) {
  for (; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (!drive_counts_as_present(drive)) continue;
    if (!quorm_append_record(area, periodic(1), counters_of(drive))) return false;
  }
  return true;
}

bool quorm_periodic_unit_records(health_area& area, uint32_t& unit) {
  for (; global_ris && unit < unit_count; unit++) {
    const logical_cfg& cfg = ris_unit(unit);
    if (cfg.volume_state == volume_UNUSED) continue;
    const health_unit_counters record = {
        .unit = static_cast<uint8_t>(unit),
        .scan_passes = cfg.surface.passes,
        .pass_time = cfg.surface.pass_time,
        .blocks_reassigned = cfg.surface.blocks_reassigned,
        .inconsistencies_repaired = cfg.surface.volume_inconsistencies_repaired};
    if (!quorm_append_record(area, periodic(2), record)) return false;
  }
  return true;
}

// Nothing here measures the next four.

bool quorm_periodic_cache_record(health_area& area, uint32_t&) {
  return quorm_append_record(area, periodic(4), health_cache_temperatures{});
}

bool quorm_periodic_temperature_record(health_area& area, uint32_t&) {
  return quorm_append_record(area, periodic(6), health_controller_temperature{});
}

bool quorm_periodic_ecc_record(health_area& area, uint32_t&) {
  return quorm_append_record(area, periodic(5), health_memory_errors{});
}

bool quorm_periodic_cpu_record(health_area& area, uint32_t&) {
  return quorm_append_record(area, periodic(3),
                             health_processor_load{.processor = 0, .percent_utilized = 0xFF});
}
