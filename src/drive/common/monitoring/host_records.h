// A drive's monitoring data in the layouts that hosts know. All numbers are little-endian.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/drive/common/drive_fields.h"

// The counters in another order, with gaps for those that the stack doesn't keep.
struct host_monitoring_record {
  uint8_t bytes[256];
};
FIELD_TABLE(host_monitoring_record, describe_element<char[20]>("serial_number", 0, 1),
            describe_element<char[8]>("firmware_revision", 20, 1),
            describe_element<char[40]>("identification", 28, 1),
            describe_element<uint32_t>("service_time", 68, 1),
            describe_element<uint64_t>("sectors_read", 72, 1),
            describe_element<uint32_t>("read_errors_hard", 80, 1),
            describe_element<uint32_t>("read_errors_retry", 84, 1),
            describe_element<uint64_t>("read_errors_ecc", 88, 1),
            describe_element<uint64_t>("sectors_written", 96, 1),
            describe_element<uint32_t>("write_errors_hard", 104, 1),
            describe_element<uint32_t>("write_errors_retry", 108, 1),
            describe_element<uint32_t>("spin_cycles", 128, 1),
            describe_element<uint16_t>("spin_up_time", 132, 1),
            describe_element<uint32_t>("reallocation_sectors", 142, 1),
            describe_element<uint32_t>("reallocated_sectors", 146, 1),
            describe_element<uint16_t>("timeouts", 152, 1),
            describe_element<uint16_t>("rebuilds", 154, 1),
            describe_element<uint16_t>("spin_up_retries", 156, 1),
            describe_element<uint16_t>("recovers_read_failed", 158, 1),
            describe_element<uint16_t>("recovers_write_failed", 160, 1),
            describe_element<uint16_t>("format_errors", 162, 1),
            describe_element<uint32_t>("not_ready_failures", 166, 1),
            describe_element<uint32_t>("bus_faults", 178, 1),
            describe_element<uint32_t>("hot_plug_count", 182, 1),
            describe_element<uint16_t>("track_rewrite_errors", 186, 1),
            describe_element<uint16_t>("remap_write_errors", 188, 1),
            describe_element<uint16_t>("media_failures", 198, 1),
            describe_element<uint16_t>("hardware_errors", 200, 1),
            describe_element<uint16_t>("aborted_command_failures", 202, 1),
            describe_element<uint16_t>("spin_up_failures", 204, 1),
            describe_element<uint16_t>("bad_target_count", 206, 1),
            describe_element<uint32_t>("predictive_failure_errors", 208, 1),
            describe_element<uint32_t>("marked_bad_blocks", 212, 1));
host_monitoring_record to_host_record(monitoring_record record);
monitoring_record from_host_record(const host_monitoring_record& record);

struct host_control_words {
  le16 word[monitoring_counter_slots];
};
host_control_words control_words_of(uint32_t drive);
// Takes the bits that the host may set.
void set_control_words(uint32_t drive, const host_control_words& words);

struct host_error_log {
  struct {
    uint8_t record_length;
    le16 record_count;
    uint8_t error_param_offset;
    le32 errors_logged;
  } header;
  drive_error_record records[64];
  le32 service_time;
};
static_assert(sizeof(host_error_log) == 1292);
FIELD_TABLE(decltype(host_error_log::header), FIELD(record_length), FIELD(record_count),
            FIELD(error_param_offset), FIELD(errors_logged));
FIELD_TABLE(host_error_log, FIELD(header), FIELD(records), FIELD(service_time));

struct host_monitoring_delay {
  le16 delay;  // minutes between passes
};
FIELD_TABLE(host_monitoring_delay, FIELD(delay));
void describe_error_log(uint32_t drive, host_error_log& log);
