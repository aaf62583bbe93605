#include "src/drive/common/temperature.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/ata_passthru.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"

namespace {

constexpr uint8_t highest_temperature = 127;

struct exceptions_page {
  static constexpr uint8_t code = 0x2F;
  log_page_header header;
  log_parameter_header first;
  uint8_t asc;
  uint8_t ascq;
  uint8_t current;
  uint8_t trip_point;
  uint8_t maximum;
  uint8_t threshold;  // where the parameter is long enough, in place of `trip_point`
  uint8_t reserved[2];
  log_parameter_header second;
  be32 power_on_minutes;
};
static_assert(offsetof(exceptions_page, second) == 16 && sizeof(exceptions_page) == 24);

struct temperature_page {
  static constexpr uint8_t code = 0x0D;
  log_page_header header;
  struct parameter {
    log_parameter_header header;
    uint8_t reserved;
    uint8_t degrees;

    bool is_there() const { return header.length >= 2; }
  } current, reference;
};
static_assert(sizeof(temperature_page) == 16);

struct sct_status {
  static constexpr uint8_t address = 0xE0;
  uint8_t other_fields[200];
  uint8_t current;
  uint8_t since_power_on[2];
  uint8_t lifetime_minimum;
  uint8_t lifetime_maximum;
  uint8_t threshold;
};
static_assert(offsetof(sct_status, threshold) == 205);

const smart_table::attribute* read_wear_attribute(uint32_t drive, lreq_struct& request,
                                                  taskfile_routine table,
                                                  std::span<uint8_t> buffer) {
  constexpr uint8_t wear_leveling = 0xAD;
  if (!read_smart_table(drive, request, table, buffer)) return nullptr;
  return page_in<smart_table>(buffer).find(wear_leveling);
}

bool smart_says_worn_out(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  if (!drive_params[drive].drive_present || pal_device(drive).DeviceType != device_SATA)
    return false;
  const auto* attribute =
      read_wear_attribute(drive, request, fill_smart_read_thresholds_taskfile, buffer);
  if (!attribute) return false;
  const uint8_t threshold = attribute->threshold;
  attribute = read_wear_attribute(drive, request, fill_smart_read_data_taskfile, buffer);
  return attribute && attribute->value <= threshold;
}

void count_prediction(uint32_t drive, uint8_t ascq, lreq_struct& request,
                      std::span<uint8_t> buffer) {
  constexpr uint8_t endurance_limit_met = 0x73;
  mp_increment_counter(drive, mp_predictive_failure_errors);
  uint8_t& gauge = drive_params[drive].ssd_gas_gauge_flags;
  if (!(gauge & gas_gauge_workload_page) || gauge & gas_gauge_worn_out) return;
  if (ascq != endurance_limit_met && !smart_says_worn_out(drive, request, buffer)) return;
  gauge |= gas_gauge_worn_out;
  drive_log_worn_out(drive);
}

void read_temperature_page(uint32_t drive, std::span<uint8_t> buffer, lreq_struct& request,
                           temperature_reading& reading) {
  const auto& page = page_in<temperature_page>(buffer);
  const uint32_t received = read_log_page(drive, request, page.code, buffer.first(sizeof page));
  if (received < offsetof(temperature_page, reference) || !page.header.is(page.code) ||
      page.current.header.code != 0) {
    return;
  }
  if (received > offsetof(temperature_page, reference) && page.current.is_there()) {
    reading.current = page.current.degrees;
  }
  if (received == sizeof page && page.reference.is_there())
    reading.threshold = page.reference.degrees;
  if (reading.current > drive_params[drive].max_temp) reading.maximum = reading.current;
}

temperature_reading read_log_pages(uint32_t drive, std::span<uint8_t> buffer,
                                   lreq_struct& request) {
  temperature_reading reading = {};
  drive_read_ie_log_page(drive, buffer, request, reading);
  if (!reading.threshold && drive_params[drive].supported_log_page_flags & log_page_temperature) {
    read_temperature_page(drive, buffer, request, reading);
  }
  if (reading.current && (!reading.threshold || reading.threshold > highest_temperature)) {
    reading.threshold = default_temperature_limit;
  }
  return reading;
}

temperature_reading read_sct_status(uint32_t drive, std::span<uint8_t> buffer,
                                    lreq_struct& request) {
  constexpr uint8_t limit_of_m2 = 70;
  const drive_params_entry& entry = drive_params[drive];
  if (pal_device(drive).DeviceType != device_SATA || !(entry.support_flags & support_sct) ||
      !read_smart_log(drive, request, sct_status::address, buffer)) {
    return {};
  }
  // The drive's numbers are signed.
  const auto plausible = [](uint8_t degrees) {
    return degrees <= highest_temperature ? degrees : uint8_t{0};
  };
  const auto& status = page_in<sct_status>(buffer);
  const uint8_t threshold =
      entry.form_factor == form_factor_m2 ? limit_of_m2 : plausible(status.threshold);
  return {.current = plausible(status.current),
          .threshold = threshold ? threshold : default_temperature_limit,
          .maximum = plausible(status.lifetime_maximum)};
}

temperature_state state_of(const temperature_reading& reading) {
  if (reading.drive_warns) return temperature_over_reported;
  if (reading.current == 0 || reading.current == UINT8_MAX) return temperature_invalid;
  if (reading.threshold == 0) return temperature_invalid_threshold;
  if (reading.current > reading.threshold) return temperature_over;
  return reading.maximum > reading.threshold ? temperature_previously_over : temperature_normal;
}

bool is_over(uint32_t state) {
  return state == temperature_over || state == temperature_over_reported;
}

// A valid reading goes before an invalid one, an alarming one before a calm one.
bool log_pages_prevail(temperature_state logged, temperature_state sct) {
  if (logged == sct) return false;
  if (sct == temperature_invalid) return true;
  if (logged == temperature_invalid || logged == temperature_invalid_threshold) return false;
  if (sct == temperature_invalid_threshold || is_over(logged)) return true;
  return !is_over(sct) && logged == temperature_previously_over;
}

void drive_temp_combine(uint32_t drive, const temperature_reading& logged,
                        const temperature_reading& sct) {
  const temperature_reading& chosen =
      log_pages_prevail(state_of(logged), state_of(sct)) ? logged : sct;
  drive_temp_update(drive, state_of(chosen), &chosen);
}

template <class... Arguments>
void tell(uint32_t drive, const char* format, const Arguments&... arguments) {
  drive_temp_message_prefix(drive);
  debug_printf(0, format, arguments...);
}

}  // namespace

const char* drive_temp_state_name(uint32_t state) {
  static constexpr const char* names[] = {"",
                                          "Over",
                                          "Over - SCSI Error",
                                          "Previously Over",
                                          "Invalid",
                                          "Invalid Threshold",
                                          "Invalid Inputs"};
  return state < std::size(names) ? names[state] : "Undefined";
}

void drive_check_temperature(uint32_t drive, lreq_struct* request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_counts_as_present(drive)) return;
  drive_params_entry& entry = drive_params[drive];
  if (pal_device(drive).DeviceType == device_SAS &&
      !(entry.supported_log_page_flags &
        (log_page_temperature | log_page_informational_exceptions))) {
    return;
  }
  const transfer_buffer memory(buffer, drive_round_up_to_block(drive, ata_log_size));
  lreq_struct* const own_request = request ? nullptr : lreq_alloc();
  if (own_request) request = own_request;

  entry.last_overheated_check_time = OS_time_get();
  const temperature_reading logged = read_log_pages(drive, memory.bytes(), *request);
  const temperature_reading sct = read_sct_status(drive, memory.bytes(), *request);
  drive_temp_combine(drive, logged, sct);
  lreq_free(own_request);
}

void drive_read_ie_log_page(uint32_t drive, std::span<uint8_t> buffer, lreq_struct& request,
                            temperature_reading& reading) {
  constexpr uint8_t failure_predicted = 0x5D, warning = 0x0B, temperature_exceeded = 0x01;
  constexpr uint16_t power_on_time = 0x0003;
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  if (!(entry.supported_log_page_flags & log_page_informational_exceptions)) return;
  const uint32_t received =
      read_log_page(drive, request, exceptions_page::code, buffer.first(sizeof(exceptions_page)));
  // A copy: the buffer serves further commands. What was not received is 0.
  const auto page = page_in<exceptions_page>(buffer);
  if (received <= offsetof(exceptions_page, asc) || !page.header.is(page.code) ||
      page.first.code != 0) {
    return;
  }
  const uint32_t end =
      std::min<uint32_t>(received, offsetof(exceptions_page, asc) + page.first.length);
  if (end > offsetof(exceptions_page, current)) reading.current = page.current;
  if (end > offsetof(exceptions_page, maximum)) {
    reading.maximum = page.maximum;
    reading.threshold =
        end > offsetof(exceptions_page, threshold) ? page.threshold : page.trip_point;
  }
  if (page.asc == warning && page.ascq == temperature_exceeded) reading.drive_warns = 1;
  if (received == sizeof page && page.second.code == power_on_time) {
    entry.power_on_hours =
        static_cast<uint16_t>(std::min<uint32_t>(page.power_on_minutes / 60, UINT16_MAX));
  }

  if (page.asc == failure_predicted) count_prediction(drive, page.ascq, request, buffer);
  if (drive_has_predicted_failure(drive) && !monitor_insert_countdown) {
    entry.predictive_failure_detected = entry.predictive_failure_save_tray_data = 1;
    entry.predictive_failure_ascq = page.asc == failure_predicted ? page.ascq : 0;
    drive_attention_flag = 1;
  }
}

void drive_temp_update(uint32_t drive, uint32_t state, const temperature_reading* reading) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  if (reading) {
    entry.current_temp = reading->current;
    entry.threshold_temp = reading->threshold;
    if (state != temperature_invalid && reading->maximum) entry.max_temp = reading->maximum;
  } else if (state != temperature_over_reported) {
    entry.temp_status = temperature_invalid_inputs;
    return;
  }

  const uint32_t before = std::exchange(entry.temp_status, state);
  if (state > temperature_invalid_threshold) {
    tell(drive, "%u is not a valid drive temperature state\n", state);
  } else if (state == temperature_previously_over) {
    if (is_over(before)) {
      tell(drive, "No longer over heated\n");
    } else if (!entry.previously_overheated) {
      tell(drive, "Temperature once reached %02uC\n", entry.max_temp);
    }
    entry.previously_overheated = 1;
  } else if (state == temperature_invalid && before != temperature_invalid) {
    tell(drive, "Failed to read temperature\n");
    _log_event(event_drive_temperature_unreadable,
               {drive, entry.current_temp, entry.threshold_temp, entry.max_temp});
  } else if (is_over(state)) {
    if (!is_over(before)) {
      tell(drive,
           state == temperature_over ? "Over heated\n" : "Over heated (Due to SCSI error)\n");
    }
    entry.previously_overheated = 1;
  }
}

void drive_temp_message_prefix(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  debug_printf(0, "D%03u (SN=%20s) (temp=%02uC, limit=%02uC, max=%02uC): ", drive,
               entry.serial_number, entry.current_temp, entry.threshold_temp, entry.max_temp);
}

void drive_log_worn_out(uint32_t drive) {
  _log_event(event_drive_wearing_out, {drive, failure_predictive, ris_drive_is_configured(drive),
                                       ris_drive_is_spare(drive, any_unit), drive_location(drive)});
}
