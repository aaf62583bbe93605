// Prints the record in a carrier. Declared in tray_data.h.
#include <span>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/encl/i2c_backplane/tray_data.h"

namespace {

enum class shown_as : uint8_t { number, hex, text, little_endian };

struct tray_field {
  const char* name;
  uint8_t offset;
  uint8_t size;
  shown_as how = shown_as::number;
};

// The fields' names, their offsets in the record and their sizes.
constexpr tray_field controller_fields[] = {
    {"record_version", 0, 1},
    {"yc_firmware_version", 1, 1},
    {"ctrl_info.info_type", 2, 1, shown_as::hex},
    {"ctrl_info.save_reason", 3, 1},
    {"ctrl_info.ctrl_id", 4, 4, shown_as::hex},
    {"ctrl_info.ctrl_firmware_version", 8, 4, shown_as::text},
    {"ctrl_info.server_serial_number", 12, 16, shown_as::text},
    {"ctrl_info.logical_drive_counter", 28, 1},
    {"ctrl_info.physical_drives_in_array", 29, 1},
    {"ctrl_info.ctrl_bit_field", 30, 1, shown_as::hex},
    {"ctrl_info.link_event_bit_field", 31, 1, shown_as::hex},
    {"ctrl_info.total_drives_present", 32, 2},
    {"ctrl_info.fault_tolerance", 34, 2, shown_as::text},
    {"ctrl_info.unit_number_of_largest_ld", 36, 2},
    {"ctrl_info.strip_size_of_largest_ld", 40, 4},
    {"ctrl_info.num_expanders", 44, 1},
    {"ctrl_info.drive_failure_reason_code", 45, 1, shown_as::hex},
    {"ctrl_info.connection_rate", 46, 1, shown_as::hex},
    {"ctrl_info.hot_plug_count", 47, 2},
    {"ctrl_info.mp_reference_time", 49, 4},
    {"ctrl_info.mp_sectors_read", 53, 8},
    {"ctrl_info.mp_recovered_read_errors", 61, 4},
    {"ctrl_info.mp_recovered_read_errors_with_ecc", 65, 8},
    {"ctrl_info.mp_hard_read_errors", 73, 4},
    {"ctrl_info.mp_number_of_writes", 77, 8},
    {"ctrl_info.mp_number_recoverd_writes", 85, 4},
    {"ctrl_info.mp_number_write_hard_errors", 89, 4},
    {"ctrl_info.mp_timeouts", 93, 2},
    {"ctrl_info.mp_recovers_failed_reads", 97, 2},
    {"ctrl_info.mp_recovers_failed_writes", 99, 2},
    {"ctrl_info.mp_not_ready_failures", 101, 4},
    {"ctrl_info.mp_hardware_errors", 105, 2},
    {"ctrl_info.mp_aborted_command_failures", 107, 2},
};
constexpr tray_field backplane_fields[] = {
    {"direct_encl_info.info_type", 121, 1},
    {"direct_encl_info.backplane_id", 122, 2, shown_as::hex}};
constexpr tray_field enclosure_fields[] = {
    {"exp_encl_info.info_type", 121, 1},
    {"exp_encl_info.pid", 122, 16, shown_as::text},
    {"exp_encl_info.sep_a_fw", 138, 4, shown_as::text},
    {"exp_encl_info.sep_b_fw", 142, 4, shown_as::text},
    {"exp_encl_info.valid_checks", 146, 1, shown_as::hex},
    {"exp_encl_info.highest_fan_speed", 147, 2},
    {"exp_encl_info.highest_temperature", 149, 1},
    {"exp_encl_info.temperature_status", 150, 1, shown_as::hex},
    {"exp_encl_info.power_status", 151, 1, shown_as::hex},
    {"exp_encl_info.segment_display", 152, 1, shown_as::hex}};
constexpr tray_field drive_fields[] = {
    {"target_info.info_type", 153, 1},
    {"target_info.drive_model_number", 154, 12, shown_as::text},
    {"target_info.firmware_version", 166, 4, shown_as::text},
    {"target_info.serial_number", 170, 20, shown_as::text},
    {"target_info.controller_port_number", 206, 2, shown_as::text},
    {"target_info.box_number", 208, 1},
    {"target_info.bay_number", 209, 1},
    {"target_info.num_hops_to_target", 211, 1},
    {"target_info.target_bit_field", 220, 1, shown_as::hex},
    {"target_info.power_on_minutes", 221, 4, shown_as::little_endian},
    {"target_info.time_of_failure.year", 225, 1},
    {"target_info.time_of_failure.month", 226, 1},
    {"target_info.time_of_failure.day", 227, 1},
    {"target_info.time_of_failure.hours", 228, 1},
    {"target_info.time_of_failure.minutes", 229, 1},
    {"target_info.last_temperature_read", 230, 1},
    {"target_info.smart_trip_ascq", 231, 1, shown_as::hex}};

void print_field(const uint8_t* record, const tray_field& field) {
  const std::span bytes(record + field.offset, field.size);
  if (field.how == shown_as::text) {
    char text[21] = {};
    for (size_t i = 0; i < bytes.size() && bytes[i]; i++)
      text[i] = bytes[i] >= ' ' && bytes[i] < 0x7F ? static_cast<char>(bytes[i]) : '.';
    debug_printf(0, "%s = %s\n", field.name, text);
    return;
  }
  uint64_t value = 0;
  for (size_t i = 0; i < bytes.size(); i++)
    value = value << 8 | bytes[field.how == shown_as::little_endian ? bytes.size() - 1 - i : i];
  debug_printf(0, field.how == shown_as::hex ? "%s = 0x%llX\n" : "%s = %llu\n", field.name, value);
}

void print_fields(const uint8_t* record, std::span<const tray_field> fields) {
  for (const tray_field& field : fields) {
    if (cli_abort_output) return;
    print_field(record, field);
  }
}

void print_enclosure(const YC_TRAY_DATA& record, const uint8_t* bytes) {
  switch (record.encl_info.info_type) {
    case tray_direct_enclosure:
      return print_fields(bytes, backplane_fields);
    case tray_enclosure_by_stack:
    case tray_enclosure_by_sep:
      return print_fields(bytes, enclosure_fields);
    default:
      debug_printf(0, "no enclosure data: encl_info info_type = %u\n", record.encl_info.info_type);
  }
}

}  // namespace

void display_tray_data(uint32_t drive) {
  YC_TRAY_DATA record;
  if (!get_yc_tray_data(carrier_of_drive(drive), &record, 0, sizeof record)) {
    log_error("display_tray_data: error getting tray data!\n");
    return;
  }
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&record);
  print_fields(bytes, controller_fields);
  print_enclosure(record, bytes);
  print_fields(bytes, drive_fields);
  debug_printf(0, "target_info.phy_link_rate = 0x%02X\n", record.target_info.phy_link_rate);
  debug_printf(0, "check_sum = 0x%02X\n", record.check_sum);
  debug_printf(0, "Size of YC_TRAY_DATA = %u\n", sizeof record);
  debug_printf(0, "Size of controller_info = %u and starts at %u\n", sizeof record.ctrl_info,
               offsetof(YC_TRAY_DATA, ctrl_info));
  debug_printf(0, "Size of encl_info = %u and starts at %u\n", sizeof record.encl_info,
               offsetof(YC_TRAY_DATA, encl_info));
  debug_printf(0, "Size of drive_info = %u and starts at %u\n", sizeof record.target_info,
               offsetof(YC_TRAY_DATA, target_info));
}
