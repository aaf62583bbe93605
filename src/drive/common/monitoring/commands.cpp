#include "src/drive/common/monitoring/commands.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/pause.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_fields.h"
#include "src/drive/common/monitoring/drive_log.h"
#include "src/drive/common/monitoring/host_records.h"
#include "src/drive/common/self_test.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

constexpr sense_code sense_drive_absent = {sense_illegal_request, 0x3A, 0x80};

// Bytes of the CDB.
constexpr uint32_t copy_byte = 3;
constexpr uint32_t action_byte = 4;
constexpr uint32_t direction_byte = 5;

enum mon_perf_action : uint8_t {
  action_refresh_identity = 0x01,
  action_send = 0x02,
  action_clear_counters = 0x04,
  action_write_log = 0x08,
  action_erase_log = 0x10,
  action_this_drive = 0x80,  // alone: starts its monitoring afresh
};

struct mp_status_reply {
  le16 status;  // no state of the background is reported
  le16 minutes_left;
  le16 delay;
  le16 event_flags;
};

// The command has been carried out all the same.
handler_result mp_check_drive_present(uint32_t drive, lreq_struct& request) {
  if (drive_params[drive].drive_present) return handler_result::done;
  return refuse(request, sense_drive_absent);
}

monitoring_record& chosen_copy(const management_cdb& cdb) {
  drive_params_entry& params = drive_params[cdb.drive()];
  return cdb[copy_byte] ? params.power_monitor_data : params.factory_monitor_data;
}

bool mon_perf_is_valid(const management_cdb& cdb) {
  const uint8_t actions = cdb[action_byte];
  if (cdb.drive() >= MAX_BMIC_DRIVES || cdb[copy_byte] > 1 || actions == 0) return false;
  if (actions == action_this_drive) return drive_params[cdb.drive()].drive_present;
  const bool clears_lifetime = cdb[copy_byte] == 0 && actions & action_clear_counters;
  return !clears_lifetime || actions & action_this_drive;
}

void start_afresh(uint32_t drive) {
  for (uint32_t each = 0; each < MAX_BMIC_DRIVES; each++) {
    const char* serial = drive_params[each].factory_monitor_data.drive_serial_number;
    if (each == drive || same_serial(serial, drive_params[drive].serial_number)) {
      mp_reset_drive(each, mp_reset::counters);
    }
  }
  if (mp_take_spin_up_time(drive)) mp_set_counter(drive, mp_spin_cycles, mp_copy::current, 1);
  mp_refresh_drive_identity(drive, identity_refresh::count_defects);
  mp_copy_current_to_lifetime(drive);
  mp_write_drive_log(drive);
}

void clear_counters(monitoring_record& record) {
  constexpr uint32_t first = offsetof(monitoring_record, service_time);
  std::memset(reinterpret_cast<uint8_t*>(&record) + first, 0, sizeof record - first);
}

void carry_out_actions(lreq_struct& request, const management_cdb& cdb) {
  const mp_busy_guard busy(mp_command_busy);
  const uint32_t drive = cdb.drive();
  const uint8_t actions = cdb[action_byte];
  if (actions == action_this_drive) return start_afresh(drive);

  if (actions & action_refresh_identity) mp_refresh_drive_identity(drive, identity_refresh::names);
  if (actions & action_send) reply(request, to_host_record(chosen_copy(cdb)));
  if (actions & action_clear_counters) {
    clear_counters(drive_params[drive].power_monitor_data);
    clear_counters(chosen_copy(cdb));
  }
  if (actions & action_erase_log) {
    mp_erase_drive_log(drive);
    mp_reset_drive(drive, mp_reset::full);
  }
  if (actions & action_write_log) {
    mp_write_drive_log(actions & action_this_drive ? drive : MAX_BMIC_DRIVES);
  }
}

NAMED_FIELD_TABLE(monitor_data_table, drive_params_entry, FIELD(drive_present),
                  FIELD(disk_has_RIS_present), FIELD(krv_vendor_id), FIELD(power_monitor_data),
                  FIELD(factory_monitor_data), FIELD(mp_control_data), FIELD(drive_error_log));

void show_monitor_data(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Usage: show monitor_data <drive or all>\n");
    return;
  }
  const uint64_t wanted =
      std::strcmp(argv[0], "all") == 0 ? MAX_BMIC_DRIVES : cli_parse_number(argv[0]);
  if (wanted > MAX_BMIC_DRIVES) {
    debug_printf(0, "Invalid drive specified D%03u (MAX D%03u)\n", wanted, MAX_BMIC_DRIVES);
    return;
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES && !cli_abort_output; drive++) {
    if (wanted == MAX_BMIC_DRIVES ? !drive_params[drive].drive_present : wanted != drive) continue;
    debug_printf(0, "D%03u:\n", drive);
    cli_print_record(&drive_params[drive], sizeof(drive_params_entry), monitor_data_table::rows, 0,
                     false);
  }
}

void set_dst_debugging(uint32_t argc, char** argv) {
  if (argc > 0 && cli_are_numbers(1, argv)) {
    dst_debug_verbose = cli_parse_number(argv[0]) == 1;
  } else {
    debug_printf(0, "  Usage: set dst_debugging <1|0>\n");
  }
  debug_printf(0, "  dst_debug_verbose=%u\n", dst_debug_verbose);
}

constexpr cli_cmd_entry debug_commands[] = {
    {"show", nullptr, "monitor_data", show_monitor_data, "Show the monitoring data"},
    {"set", nullptr, "dst_debugging", set_dst_debugging, "Enable drive self test debugging prints"},
};

}  // namespace

handler_result bmic_set_mp_delay(lreq_struct& request) {
  stack_lock_guard lock;
  if (!global_ris) return good(request);
  host_monitoring_delay wanted;
  if (!fetch(request, wanted)) return handler_result::done;
  if (global_ris) global_ris->ctlr.performance_time_delay = wanted.delay;
  return good_when_saved(request);
}

handler_result bmic_sense_mp_status(lreq_struct& request) {
  stack_lock_guard lock;
  const uint32_t delay = ris_performance_time_delay();
  const uint32_t passed = (OS_time_get() - last_monitor_pass_time) / ticks_per_minute;
  const mp_status_reply status = {
      .status = 0,
      .minutes_left = static_cast<uint16_t>(passed < delay ? delay - passed : 0),
      .delay = static_cast<uint16_t>(delay),
      .event_flags = mp_status};
  if (mp_status & mp_status_bae && in_hd_cert_mode()) debug_printf(0, "BAE cleared\n");
  mp_status &= ~mp_status_bae;
  return reply(request, status);
}

handler_result bmic_mon_perf(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  stack_lock_guard lock;
  if (!mon_perf_is_valid(cdb)) return refuse(request, sense_invalid_field, command_invalid);
  good(request);

  // The pause comes first: the background may be waiting for the logs itself.
  const bool asks_drive =
      cdb[action_byte] == action_this_drive || cdb[action_byte] & action_refresh_identity;
  if (asks_drive) bkgnd_pause_for_config();
  carry_out_actions(request, cdb);
  if (asks_drive) bkgnd_resume_after_config();
  return mp_check_drive_present(cdb.drive(), request);
}

handler_result bmic_mp_param_ctl(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  const uint32_t drive = cdb.drive();
  if (drive >= MAX_BMIC_DRIVES || cdb[direction_byte] > 1)
    return refuse(request, sense_invalid_field, command_invalid);

  stack_lock_guard lock;
  const mp_busy_guard busy(mp_command_busy);
  if (cdb[direction_byte] == 0) {
    reply(request, control_words_of(drive));
  } else if (host_control_words words; fetch(request, words)) {
    set_control_words(drive, words);
    mp_write_drive_log(drive);
    good(request);
  }
  return mp_check_drive_present(drive, request);
}

handler_result bmic_drv_errlog(lreq_struct& request) {
  constexpr uint8_t clear_log = 0x80;
  const management_cdb cdb = management_cdb_of(request);
  const uint32_t drive = cdb.drive();
  if (drive >= MAX_BMIC_DRIVES) return refuse(request, sense_no_such_unit, command_invalid);

  stack_lock_guard lock;
  const mp_busy_guard busy(mp_command_busy);
  if (cdb[action_byte] == clear_log) {
    drive_params[drive].drive_error_log = {};
    mp_write_drive_log(drive);
    good(request);
  } else {
    host_error_log log;
    describe_error_log(drive, log);
    reply(request, log);
  }
  return mp_check_drive_present(drive, request);
}

handler_result bmic_set_mp_values(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  if (cdb.drive() >= MAX_BMIC_DRIVES) return refuse(request, sense_invalid_field, command_invalid);
  host_monitoring_record record;
  if (!fetch(request, record)) return handler_result::done;

  stack_lock_guard lock;
  const mp_busy_guard busy(mp_command_busy);
  chosen_copy(cdb) = from_host_record(record);
  return good(request);
}

void monitoring_cli_init() { cli_register_commands(debug_commands); }
