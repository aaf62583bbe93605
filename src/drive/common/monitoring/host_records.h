// A drive's monitoring data in the layouts that hosts know. All numbers are little-endian.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/drive/common/drive_params.h"

// The counters in another order, with gaps for those that the stack doesn't keep.
struct host_monitoring_record {
  uint8_t bytes[256];
};
host_monitoring_record to_host_record(monitoring_record record);
monitoring_record from_host_record(const host_monitoring_record& record);

struct host_control_words {
  le16 word[monitoring_counter_slots];
};
host_control_words control_words_of(uint32_t drive);
// Takes the bits that the host may set.
void set_control_words(uint32_t drive, const host_control_words& words);

struct [[gnu::packed]] host_error_log {
  uint8_t record_length;
  uint16_t record_count;
  uint8_t error_param_offset;
  uint32_t errors_logged;
  drive_error_record records[64];
  uint32_t service_time;
};
static_assert(sizeof(host_error_log) == 1292);
void describe_error_log(uint32_t drive, host_error_log& log);
