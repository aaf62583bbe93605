#include "src/bkgnd/ssd_wear.h"

#include <algorithm>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/ata_passthru.h"
#include "src/core/queues/issue.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/workload_page.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/resource/xrram.h"

interlocked<uint32_t> wear_poll_time;

namespace {

constexpr uint32_t usual_poll_minutes = 30;
interlocked<uint32_t> poll_interval{usual_poll_minutes * ticks_per_minute};

// Wear is counted in hundredths of a percent of the drive's life.
constexpr uint32_t one_percent = 100;
constexpr uint32_t whole_life = 100 * one_percent;
constexpr uint16_t wear_out_of_range = 0x8000;

bool is_sata(uint32_t drive) { return pal_device(drive).DeviceType == device_SATA; }

// Warnings.

enum class life_measure : uint32_t { days = 0, percent = 1 };

// `mark` remembers that the warning was given.
void warn_once(uint32_t drive, gas_gauge_flag mark, uint32_t life_left, life_measure measure) {
  uint8_t& gauge = drive_params[drive].ssd_gas_gauge_flags;
  if (gauge & mark) return;
  gauge |= mark;
  _log_event(event_drive_wear_threshold,
             {drive, life_left, static_cast<uint32_t>(measure), drive_location(drive)});
}

void warn_of_wear(uint32_t drive, uint32_t hours, uint32_t used) {
  if (used >= 98 * one_percent) {
    drive_params[drive].ssd_gas_gauge_flags |= gas_gauge_told_95_percent;
    warn_once(drive, gas_gauge_told_98_percent, 2, life_measure::percent);
  } else if (used >= 95 * one_percent) {
    warn_once(drive, gas_gauge_told_95_percent, 5, life_measure::percent);
  }
  constexpr uint32_t hours_per_day = 24, few_days = 56;
  if (used == 0 || hours < hours_per_day) return;
  const uint32_t lifetime_hours = hours * whole_life / used;
  if (lifetime_hours < hours + (few_days + 1) * hours_per_day) {
    warn_once(drive, gas_gauge_told_few_days, few_days, life_measure::days);
  }
}

// Readings.

struct ata_statistic {
  uint8_t value[7];
  uint8_t flags;

  bool is_valid() const {
    constexpr uint8_t supported_and_valid = 0xC0;
    return (flags & supported_and_valid) == supported_and_valid;
  }
};

// These clear `answered` if the drive fails a read that may succeed another time.

std::optional<ata_statistic> read_statistic(uint32_t drive, lreq_struct& request, uint8_t page,
                                            uint32_t offset, std::span<uint8_t> buffer,
                                            bool& answered) {
  if (!read_ata_log(drive, request, ata_statistics_log, buffer, page)) {
    answered = false;
    return {};
  }
  const auto statistic = page_in<ata_statistic>(buffer.subspan(offset));
  return statistic.is_valid() ? std::optional(statistic) : std::nullopt;
}

std::optional<uint32_t> read_ata_wear(uint32_t drive, lreq_struct& request,
                                      std::span<uint8_t> buffer, bool& answered) {
  enum : uint8_t { general_page = 0x01, solid_state_page = 0x07 };
  constexpr uint32_t utilisation_at = 0x48, endurance_at = 0x08;
  // The drives that have this one put its high byte first.
  if (const auto fine =
          read_statistic(drive, request, general_page, utilisation_at, buffer, answered)) {
    return from_bytes<be16>(fine->value);
  }
  const auto coarse =
      read_statistic(drive, request, solid_state_page, endurance_at, buffer, answered);
  return coarse ? std::optional(coarse->value[0] * one_percent) : std::nullopt;
}

// What the drive has sent of the page; nothing if it doesn't list the page.
std::span<const uint8_t> read_listed_page(uint32_t drive, lreq_struct& request,
                                          drive_log_page_flag flag, uint8_t code,
                                          std::span<uint8_t> buffer, bool* answered = nullptr) {
  if (!(drive_params[drive].supported_log_page_flags & flag)) return {};
  const uint32_t length = read_log_page(drive, request, code, buffer);
  if (length == 0 && answered) *answered = false;
  return buffer.first(length);
}

std::optional<uint32_t> read_scsi_wear(uint32_t drive, lreq_struct& request,
                                       std::span<uint8_t> buffer, bool& answered) {
  enum : uint8_t { utilisation_page = 0x0E, solid_state_page = 0x11 };
  constexpr uint16_t utilisation = 0x0000, endurance = 0x0001;
  buffer = buffer.first(ata_log_size);
  auto page = read_listed_page(drive, request, log_page_start_stop_cycles, utilisation_page, buffer,
                               &answered);
  if (const auto fine = log_parameter_value<be16>(page, utilisation_page, utilisation))
    return *fine;
  page = read_listed_page(drive, request, log_page_solid_state_media, solid_state_page, buffer,
                          &answered);
  const auto coarse = log_parameter_value<be32>(page, solid_state_page, endurance);
  return coarse ? std::optional(static_cast<uint8_t>(*coarse) * one_percent) : std::nullopt;
}

std::optional<uint32_t> read_scsi_power_on_minutes(uint32_t drive, lreq_struct& request,
                                                   std::span<uint8_t> buffer) {
  constexpr uint8_t exceptions_page = 0x2F, exceptions_length = 24;
  constexpr uint16_t power_on_time = 0x0003;
  const auto page = read_listed_page(drive, request, log_page_informational_exceptions,
                                     exceptions_page, buffer.first(exceptions_length));
  if (const auto minutes = log_parameter_value<be32>(page, exceptions_page, power_on_time)) {
    return *minutes;
  }
  return background_scan_power_on_minutes(read_listed_page(
      drive, request, log_page_background_scan, background_scan_page, buffer.first(ata_log_size)));
}

void ssd_wear_read_ata_logs(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint8_t power_on_hours = 9;
  if (!read_smart_table(drive, request, fill_smart_read_data_taskfile, buffer)) return;
  const smart_table::attribute* const hours = page_in<smart_table>(buffer).find(power_on_hours);
  if (hours) drive_params[drive].power_on_hours = from_bytes<le16>(hours->raw);
}

void poll_drive(uint32_t drive, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  if (!drive_counts_as_present(drive) || drive_runs_long_host_command(drive)) return;
  lreq_struct& request = *get_thread_logical();
  const uint8_t gauge = drive_params[drive].ssd_gas_gauge_flags;
  const uint8_t readings = gauge & gas_gauge_out_of_range ? 0 : gauge;
  if (readings & gas_gauge_workload_page) {
    ssd_wear_read_workload_page(drive, request, buffer);
  } else if (readings & gas_gauge_endurance) {
    ssd_wear_read_percent_used(drive, request, buffer);
  } else if (is_sata(drive)) {
    ssd_wear_read_ata_logs(drive, request, buffer);
  }
}

}  // namespace

void ssd_wear_update(uint32_t drive, uint16_t hours, uint16_t used) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  const bool beyond_warnings =
      entry.ssd_gas_gauge_flags & (gas_gauge_worn_out | gas_gauge_out_of_range);
  if (!beyond_warnings && startup_discovery_done) warn_of_wear(drive, hours, used);
  entry.power_on_hours = hours;
  entry.ssd_percentage_used = used;
}

void ssd_wear_read_workload_page(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  const drive_workload_page* const page = drive_read_workload_page(drive, request, buffer);
  if (!page) return ssd_wear_update(drive, 0, 0);
  uint16_t used = page->used;
  if (page->used_range == UINT16_MAX) {
    drive_params[drive].ssd_gas_gauge_flags |= gas_gauge_out_of_range;
    used |= wear_out_of_range;
  }
  ssd_wear_update(drive, page->power_on_hours, used);
}

void ssd_wear_read_percent_used(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  const auto read = is_sata(drive) ? read_ata_wear : read_scsi_wear;
  bool answered = true;
  std::optional<uint32_t> used = read(drive, request, buffer, answered);
  if (!used) {
    if (answered) entry.ssd_gas_gauge_flags &= ~gas_gauge_endurance;
    return;
  }
  entry.ssd_gas_gauge_flags |= gas_gauge_endurance;
  if (*used > whole_life) {
    entry.ssd_gas_gauge_flags |= gas_gauge_out_of_range;
    *used |= wear_out_of_range;
  }
  ssd_wear_read_power_on_hours(drive, request, buffer);
  ssd_wear_update(drive, entry.power_on_hours, static_cast<uint16_t>(*used));
}

void ssd_wear_read_power_on_hours(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  if (is_sata(drive)) return ssd_wear_read_ata_logs(drive, request, buffer);
  if (const std::optional<uint32_t> minutes = read_scsi_power_on_minutes(drive, request, buffer)) {
    drive_params[drive].power_on_hours =
        static_cast<uint16_t>(std::min<uint32_t>(*minutes / 60, UINT16_MAX));
  }
}

uint32_t ssd_usage_poll_interval() { return poll_interval; }

void ssd_wear_poll_when_due(uint32_t now) {
  const uint32_t last = wear_poll_time;
  if (last != 0 && now - last < ssd_usage_poll_interval()) return;
  xrram_node* node;
  auto* const sector = static_cast<uint8_t*>(XRRAM_Alloc_No_Wait(1, &node));
  if (!sector) return;
  wear_poll_time = now;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    poll_drive(drive, {sector, ata_log_size});
  }
  XRRAM_Free(node);
}

void cli_set_gas_gauge_timer(uint32_t argc, char** argv) {
  if (argc == 0 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage: set gas_gauge_timer <# minutes>\n");
    return;
  }
  auto minutes = static_cast<uint32_t>(
      std::min<uint64_t>(cli_parse_number(argv[0]), UINT32_MAX / ticks_per_minute));
  if (minutes == 0) {
    minutes = usual_poll_minutes;
    debug_printf(0, "Invalid time entered!  Using default value (%u minutes)\n", minutes);
  }
  poll_interval = minutes * ticks_per_minute;
  debug_printf(0, "SSD usage check time: %u minutes%s\n", minutes,
               minutes == usual_poll_minutes ? " (Default)" : "");
}
