// What a drive carrier's EEPROM says of the drive in it, readable without the server: who wrote it,
// where the drive sat, and why it failed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/encl/i2c_backplane/carrier.h"

enum tray_info_type : uint8_t {
  tray_info_carrier_found = 0xEB,
  tray_info_drive_failed = 0xEC,
  tray_info_drive_failed_hba = 0xED,  // the host's own drive: nothing about units and counters
};

struct tray_controller_info {
  uint8_t info_type;  // tray_info_type
  uint8_t save_reason;
  be32 ctrl_id;
  char ctrl_firmware_version[4];
  char server_serial_number[16];
  uint8_t logical_drive_counter;
  uint8_t physical_drives_in_array;
  uint8_t ctrl_bit_field;
  uint8_t link_event_bit_field;
  be16 total_drives_present;
  char fault_tolerance[2];
  be16 unit_number_of_largest_ld;
  uint8_t reserved_38[2];
  be32 strip_size_of_largest_ld;  // bytes
  uint8_t num_expanders;
  uint8_t drive_failure_reason_code;
  uint8_t connection_rate;
  be16 hot_plug_count;
  be32 mp_reference_time;
  be64 mp_sectors_read;
  be32 mp_recovered_read_errors;
  be64 mp_recovered_read_errors_with_ecc;
  be32 mp_hard_read_errors;
  be64 mp_number_of_writes;
  be32 mp_number_recoverd_writes;
  be32 mp_number_write_hard_errors;
  be16 mp_timeouts;
  uint8_t reserved_95[2];
  be16 mp_recovers_failed_reads;
  be16 mp_recovers_failed_writes;
  be32 mp_not_ready_failures;
  be16 mp_hardware_errors;
  be16 mp_aborted_command_failures;
  uint8_t reserved_109[12];
};
static_assert(sizeof(tray_controller_info) == 119);

enum tray_enclosure_type : uint8_t {
  tray_enclosure_by_stack = 1,  // a SAS enclosure whose SEP has no description of its own
  tray_direct_enclosure = 2,    // an I2C backplane
  tray_enclosure_by_sep = 3,    // this and higher types are as the SEP gave them
  tray_no_enclosure = 255,
};
struct tray_enclosure_info {
  uint8_t info_type;  // tray_enclosure_type
  union {
    uint8_t backplane_id[2];
    struct {
      char pid[16];
      char sep_fw[2][4];
    } exp;
    uint8_t bytes[encl_info_size - 1];
  };
};
static_assert(sizeof(tray_enclosure_info) == encl_info_size);

enum tray_drive_type : uint8_t { tray_bay_only = 3, tray_drive = 4 };
struct tray_drive_info {
  uint8_t info_type;  // tray_drive_type; 0: nothing
  char drive_model_number[12];
  char firmware_version[4];
  char serial_number[20];
  uint8_t reserved_190[16];
  char controller_port_number[2];
  uint8_t box_number;
  uint8_t bay_number;
  uint8_t reserved_210;
  uint8_t num_hops_to_target;
  uint8_t reserved_212[8];
  uint8_t target_bit_field;
  le32 power_on_minutes;
  uint8_t time_of_failure[5];  // years since 2000, month, day, hour, minute
  uint8_t last_temperature_read;
  uint8_t smart_trip_ascq;
  uint8_t reserved_232[3];
  uint8_t phy_link_rate;
  uint8_t reserved_236[13];
};
static_assert(sizeof(tray_drive_info) == 96);

struct YC_TRAY_DATA {
  uint8_t record_version;
  uint8_t yc_firmware_version;
  tray_controller_info ctrl_info;
  tray_enclosure_info encl_info;
  tray_drive_info target_info;
  uint8_t check_sum;
};
static_assert(offsetof(YC_TRAY_DATA, encl_info) == 121);
static_assert(offsetof(YC_TRAY_DATA, target_info) == 153);
static_assert(sizeof(YC_TRAY_DATA) == 250);

// Fills the parts of a record; the rest of them is 0 already.
void yc_tray_fill_ctrl_info(uint32_t drive, uint8_t reason, uint8_t type,
                            tray_controller_info& info);
void yc_tray_fill_drive_info(uint32_t drive, uint8_t type, tray_drive_info& info);
void yc_tray_fill_time(tray_drive_info& info);

void display_tray_data(uint32_t drive);
