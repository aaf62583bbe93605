#include "src/drive/common/display/drive_commands.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/drive_fields.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/temperature.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

bool has_one_argument(uint32_t argc, const char* usage) {
  if (argc != 1) debug_printf(0, "   Usage: drive %s\n", usage);
  return argc == 1;
}

bool is_all(const char* word) { return strcmp(word, "all") == 0; }

// A number that is too large stays so.
uint32_t parse_drive(const char* word) {
  return static_cast<uint32_t>(std::min<uint64_t>(cli_parse_number(word), UINT32_MAX));
}

bool is_attached_drive(uint32_t drive) {
  return drive < PALMGR.MaxDrivesOnCtlr && drive_or_non_disk_present(drive);
}

bool has_error_log(uint32_t drive) {
  return drive < MAX_BMIC_DRIVES &&
         (drive_params[drive].drive_present || ris_drive_is_configured(drive));
}

void for_each_selected(bool (*selected)(uint32_t), void (*show)(uint32_t)) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES && !cli_abort_output; drive++) {
    stack_lock_guard lock;
    if (selected(drive)) show(drive);
  }
}

void print_params(uint32_t drive) {
  stack_lock_guard lock;
  debug_printf(0, "D%03u:\n", drive);
  cli_print_record(drive_params[drive]);
}

void show_drive_params(uint32_t argc, char** argv) {
  if (!has_one_argument(argc, "show_drive_params <drive>")) return;
  const uint32_t drive = is_all(argv[0]) ? MAX_BMIC_DRIVES : parse_drive(argv[0]);
  if (drive == MAX_BMIC_DRIVES) return for_each_selected(drive_or_non_disk_present, print_params);
  if (drive < MAX_BMIC_DRIVES) return print_params(drive);
  debug_printf(0, "Invalid drive specified D%03u (MAX D%03u)\n", drive, MAX_BMIC_DRIVES);
}

void print_error_record(const drive_error_record& record, uint32_t now) {
  constexpr uint32_t recent_minutes = 60;
  const char mark = record.reference_time > now                    ? '>'
                    : now - record.reference_time < recent_minutes ? '*'
                                                                   : ' ';
  debug_printf(0, "%c %8u  %02X  %02X %02X %02X  %02X:%02X:%02X %02X %08X %04X\n", mark,
               record.reference_time, record.error_type, record.scsi_operation, record.scsi_status,
               record.cam_status, record.sense_key, record.sense_code, record.qualifier,
               record.block_valid, record.block, record.additional_info);
}

void print_one_error_log(uint32_t drive) {
  stack_lock_guard lock;
  const drive_error_log_record& errors = drive_params[drive].drive_error_log;
  const uint32_t logged = errors.header.errors_logged;
  const uint32_t now = drive_params[drive].factory_monitor_data.service_time;
  debug_printf(0, "Drive Error Log, D%03u\n", drive);
  debug_printf(0, "  Errors logged    = %u\n", logged);
  debug_printf(0, "  Current Ref Time = %u (minutes)\n\n", now);
  if (logged) debug_printf(0, "  Ref_Time Type Op SS CAM SK:SC:SQ IV Block    Addl\n");
  constexpr uint32_t room = std::extent_v<decltype(errors.log)>;
  for (uint32_t i = logged - std::min(logged, room); i != logged && !cli_abort_output; i++) {
    print_error_record(errors.log[i % room], now);
  }
  debug_printf(0, "\n");
}

void show_errlog(uint32_t argc, char** argv) {
  if (has_one_argument(argc, "show_errlog <drive#>")) drive_print_error_log(parse_drive(argv[0]));
}

void clear_errlog(uint32_t argc, char** argv) {
  if (!has_one_argument(argc, "clear_errlog <drive#>")) return;
  const std::optional<uint64_t> drive = cli_try_parse_number(argv[0]);
  stack_lock_guard lock;
  if (!drive || *drive >= MAX_BMIC_DRIVES || !has_error_log(static_cast<uint32_t>(*drive))) {
    log_error("Not a valid drive number\n");
    return;
  }
  drive_error_log_record& errors = drive_params[*drive].drive_error_log;
  errors.header.errors_logged = 0;
  errors.header.error_param_offset = 0;
  std::ranges::fill(errors.log, drive_error_record{});
  debug_printf(0, "Done\n");
}

const char* rate_name(uint8_t rate) { return phy_rate_name(&rate, sizeof rate); }

void print_phy_rates(uint32_t drive) {
  const uint8_t link = drive_get_link_rate(drive),
                upstream = drive_get_intermediate_phy_rate(drive);
  const bool known = link >= link_rate_1_5 && upstream >= link_rate_1_5;
  const bool fastest = link == hw_board.max_sas_link_rate ||
                       (link == link_rate_6 && pal_device(drive).DeviceType == device_SATA);
  const bool limited = !known || link > upstream || (link == upstream && !fastest);
  debug_printf(0, "D%03u, Phy Rate:%6s, Rate Limited:%3s", drive, rate_name(link),
               limited ? "yes" : "no");
  debug_printf(0, limited ? " by%6s, " : ",          ",
               rate_name(known ? std::min(link, upstream) : 0));
  debug_printf(0, "Type:%4s, Max Rate:%6s\n", device_type_name(drive), rate_name(upstream));
}

void show_phy_rates(uint32_t, char**) {
  for_each_selected(
      [](uint32_t drive) {
        return drive < PALMGR.MaxDrivesOnCtlr && drive_params[drive].drive_present;
      },
      print_phy_rates);
  debug_printf(0, "Done\n");
}

void print_type(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const char* const presence = entry.drive_present             ? "Drive,   "
                               : entry.non_disk_device_present ? "Non-Disk,"
                                                               : "Not,     ";
  const bool zoned = drive_is_held_zoned(drive);
  const bool is_4k =
      drive_is_held_4k(drive) || (zoned && entry.logical_block_size_shift_factor == block_shift_4k);
  debug_printf(0, "D%03u, Type:%4s, Present:%sBlock:%s, Min Man:%sZoned-B:%sConfig:%s\n", drive,
               device_type_name(drive), presence, is_4k ? "4kn" : "512",
               drive_is_held(drive) ? "yes," : "no, ", zoned ? "yes," : " no, ",
               ris_drive_is_configured(drive) ? "yes" : " no");
}

void show_type(uint32_t, char**) {
  for_each_selected(
      [](uint32_t drive) { return drive < PALMGR.MaxDrivesOnCtlr && device_is_listed(drive); },
      print_type);
  debug_printf(0, "Done\n");
}

void show_workload_page(uint32_t argc, char** argv) {
  if (!has_one_argument(argc, "show_workload_page <drive#>")) return;
  if (cli_refused_in_forced_context()) return;
  const uint32_t drive = parse_drive(argv[0]);
  if (drive < MAX_BMIC_DRIVES) {
    surface_drive_scan_period_hours(drive, workload_page::print);
  } else {
    debug_printf(0, "Invalid drive index: D%03u\n", drive);
  }
}

void print_ses_element(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (entry.box_index >= box_count) return;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
  if (const uint8_t* const element = encl_ses_get_drive_control_element(drive)) {
    ses_dump_slot_control(entry.ses_array_elem_index_1based, element);
  } else if (box.protocol == box_SES) {
    debug_printf(0, "  D%03u in box=%u with index=%u could not find SES element\n", drive,
                 entry.box_index, entry.ses_array_elem_index_1based);
  }
}

const char* explanation_of(predictive_led led) {
  switch (led) {
    case predictive_led::not_predicted:
      break;
    case predictive_led::lit_in_carrier:
      return "predictively failed and in a yarrow carrier, so light LED";
    case predictive_led::dark_unit_needs_it:
      return "predictively failed but removing will cause a volume to fail, so don't light LED";
    case predictive_led::dark_old_unit_needs_it:
      return "predictively failed but removing will cause a volume to fail, so don't light LED "
             "(drive in old unit)";
    case predictive_led::lit_redundant:
      return "predictively failed and removing won't cause a volume to fail, so light LED";
    case predictive_led::lit_unconfigured:
      return "predictively failed and un-configured, so light LED";
  }
  return "not predictively failed";
}

void print_leds(uint32_t drive) {
  stack_lock_guard lock;
  const bool overridden = drive_led_use_overrides(drive);
  debug_printf(0, "D%03u (Use LED overrides=%u):\n", drive, overridden);
  debug_printf(0, "drive_params:\n");
  cli_print_record(drive_params[drive].led);
  print_ses_element(drive);
  if (overridden) return;
  debug_printf(0, "Predictive fail state: ");
  if (IoPathVars.abnormal_volume_state) return;
  debug_printf(0, "D%03u is %s\n", drive, explanation_of(drive_predictive_led(drive)));
}

void drive_led_state_show(uint32_t argc, char** argv) {
  if (argc && cli_is_help_word(argv[0])) {
    debug_printf(0, "  Usage: drive led\n");
    debug_printf(0, "  Usage: drive led <drive>\n");
    return;
  }
  const uint32_t drive = argc && !is_all(argv[0]) ? parse_drive(argv[0]) : MAX_BMIC_DRIVES;
  if (drive < PALMGR.MaxDrivesOnCtlr) return print_leds(drive);
  for_each_selected(is_attached_drive, print_leds);
}

void print_temperature(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  debug_printf(0, "%sD%03u  %03u     %03u       %03u     %u  %s\n",
               entry.previously_overheated ? "*" : " ", drive, entry.current_temp,
               entry.threshold_temp, entry.max_temp,
               (OS_time_get() - entry.last_overheated_check_time) / ticks_per_second,
               drive_temp_state_name(entry.temp_status));
}

void check_temperature(uint32_t drive) {
  stack_lock_guard lock;
  debug_printf(0, "D%03u:\n", drive);
  drive_check_temperature(drive);
  print_temperature(drive);
}

void cli_drive_temp_check(uint32_t argc, char** argv) {
  if (!has_one_argument(argc, "temp_check <drive>")) return;
  if (cli_refused_in_forced_context()) return;
  if (is_all(argv[0])) {
    for_each_selected(is_attached_drive, check_temperature);
  } else if (const uint32_t drive = parse_drive(argv[0]); is_attached_drive(drive)) {
    check_temperature(drive);
  } else {
    debug_printf(0, "Invalid or not present drive specified D%03u (MAX %u) or use 'all'\n", drive,
                 PALMGR.MaxDrivesOnCtlr);
    return;
  }
  debug_printf(0, "Done\n");
}

void print_attachment(uint32_t drive) {
  debug_printf(0, "D%03u  | %3s\n", drive, drive_is_direct_attached(drive) ? "yes" : "no");
}

void is_attached(uint32_t argc, char** argv) {
  if (!has_one_argument(argc, "is_attached <drive>")) return;
  const bool all = is_all(argv[0]);
  const uint32_t drive = all ? 0 : parse_drive(argv[0]);
  stack_lock_guard lock;
  if (!all && !is_attached_drive(drive)) {
    debug_printf(0, "D%03u is not present\n", drive);
    return;
  }
  debug_printf(0, "Drive | Direct-Attached?\n");
  if (!all) return print_attachment(drive);
  for_each_selected(drive_or_non_disk_present, print_attachment);
}

constexpr cli_cmd_entry commands[] = {
    {"drive", nullptr, "show_drive_params", show_drive_params, "Show drive_params"},
    {"drive", nullptr, "show_temp", drive_show_temp, "Show drive temperature"},
    {"drive", nullptr, "temp_check", cli_drive_temp_check,
     "Run the check drive temperature with verbose output"},
    {"drive", nullptr, "show_errlog", show_errlog, "Show drive error log"},
    {"drive", nullptr, "show_errlog_all",
     [](uint32_t, char**) { drive_print_error_log(MAX_BMIC_DRIVES); },
     "Show drive error log for all of the drives"},
    {"drive", nullptr, "clear_errlog", clear_errlog, "Clear drive error log"},
    {"drive", nullptr, "show_phy_rates", show_phy_rates, "Show the phy rate for each drive"},
    {"drive", nullptr, "show_type", show_type, "Show drive type info"},
    {"drive", nullptr, "show_workload_page", show_workload_page,
     "Shows the workload page, or sata device capabilities page if workload page isn't supported "
     "(sata only)"},
    {"drive", nullptr, "led", drive_led_state_show, "Show drive led settings"},
    {"drive", nullptr, "is_attached", is_attached, "Is drive direct-attached?"},
    {"show", nullptr, "drive_params", show_drive_params,
     "Show drive_params (same as 'drive show_drive_params')"},
    {"show", nullptr, "devices", [](uint32_t, char**) { show_devices(); },
     "Show discovered device info"},
    {"show", nullptr, "dev_paths", [](uint32_t, char**) { show_dev_paths(); },
     "Show device path information"},
    {"show", nullptr, "dev_path_detail", show_dev_path_detail, "Show device path details"},
};

}  // namespace

void drive_cli_register() { cli_register_commands(commands); }

void drive_print_error_log(uint32_t drive) {
  if (drive < MAX_BMIC_DRIVES) return print_one_error_log(drive);
  for_each_selected(has_error_log, print_one_error_log);
}

void drive_show_temp(uint32_t, char**) {
  debug_printf(0, "\nDrive Current Threshold Maximum LastUpdate\n");
  debug_printf(0, "----- ------- --------- ------- ----------\n");
  for_each_selected(is_attached_drive, print_temperature);
  debug_printf(0, "* indicates drive is currently or has previously overheated\n");
  debug_printf(0, "All temperature values are in celsius.  LastUpdate reported in seconds\n");
}
