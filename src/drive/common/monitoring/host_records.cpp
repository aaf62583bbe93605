#include "src/drive/common/monitoring/host_records.h"

#include <algorithm>
#include <cstring>

#include "src/drive/common/monitoring/counter_layout.h"

namespace {

struct host_place {
  uint8_t offset;
  monitoring_counter counter;
  bool reported = true;  // else the host is told "not available"
};
constexpr host_place host_places[] = {{0, mp_drive_serial_number},
                                      {20, mp_drive_firmware_revision},
                                      {28, mp_drive_identification},
                                      {68, mp_service_time},
                                      {72, mp_sectors_read},
                                      {80, mp_read_errors_hard},
                                      {84, mp_read_errors_retry},
                                      {88, mp_read_errors_ecc},
                                      {96, mp_sectors_written},
                                      {104, mp_write_errors_hard},
                                      {108, mp_write_errors_retry},
                                      {128, mp_spin_cycles},
                                      {132, mp_spin_up_time},
                                      {142, mp_reallocation_sectors},
                                      {146, mp_reallocated_sectors, false},
                                      {152, mp_timeouts},
                                      {154, mp_rebuilds},
                                      {156, mp_spin_up_retries, false},
                                      {158, mp_recovers_read_failed},
                                      {160, mp_recovers_write_failed},
                                      {162, mp_format_errors},
                                      {166, mp_not_ready_failures},
                                      {178, mp_bus_faults},
                                      {182, mp_hot_plug_count},
                                      {186, mp_track_rewrite_errors, false},
                                      {188, mp_remap_write_errors},
                                      {198, mp_media_failures},
                                      {200, mp_hardware_errors},
                                      {202, mp_aborted_command_failures},
                                      {204, mp_spin_up_failures},
                                      {206, mp_bad_target_count},
                                      {208, mp_predictive_failure_errors},
                                      {212, mp_marked_bad_blocks}};
static_assert(std::ranges::equal(
    host_places, std::span(field_table<host_monitoring_record>::rows).first(std::size(host_places)),
    {}, &host_place::offset, &field_desc::offset));

// The bytes between the counters say "not available", but for these.
constexpr struct {
  uint8_t offset;
  uint8_t length;
} zero_gaps[] = {{134, 2}, {190, 8}, {216, 40}};

// By number, since those from 33 on have no names.
constexpr uint8_t counter_of_host_word[counters_with_control_word] = {
    0,  1,  2,  3,  4,  6,  7,  8,  5,  9,  10, 33, 34, 11, 29, 35, 36, 37, 38, 12, 13, 39,
    14, 15, 30, 16, 17, 18, 40, 20, 41, 42, 21, 22, 23, 24, 43, 19, 25, 27, 28, 26, 31, 32};

}  // namespace

host_monitoring_record to_host_record(monitoring_record record) {
  host_monitoring_record result;
  std::ranges::fill(result.bytes, 0xFF);
  for (const auto& gap : zero_gaps) std::fill_n(&result.bytes[gap.offset], gap.length, 0);
  for (const host_place& place : host_places) {
    if (!place.reported) continue;
    std::ranges::copy(counter_bytes(record, place.counter), &result.bytes[place.offset]);
  }
  return result;
}

monitoring_record from_host_record(const host_monitoring_record& record) {
  monitoring_record result = {};
  for (const host_place& place : host_places) {
    const std::span<uint8_t> counter = counter_bytes(result, place.counter);
    std::copy_n(&record.bytes[place.offset], counter.size(), counter.begin());
  }
  return result;
}

host_control_words control_words_of(uint32_t drive) {
  host_control_words words = {};
  for (uint32_t i = 0; i < counters_with_control_word; i++) {
    words.word[i] = drive_params[drive].mp_control_data[counter_of_host_word[i]];
  }
  return words;
}

void set_control_words(uint32_t drive, const host_control_words& words) {
  for (uint32_t i = 0; i < counters_with_control_word; i++) {
    const uint32_t counter = counter_of_host_word[i];
    uint16_t& word = drive_params[drive].mp_control_data[counter];
    word = (word & ~mp_control_host_bits) | (words.word[i] & mp_control_host_bits) |
           (mp_default_control_words[counter] & mp_control_not_maintained);
  }
}

void describe_error_log(uint32_t drive, host_error_log& log) {
  const drive_params_entry& params = drive_params[drive];
  log.header = {.record_length = sizeof(drive_error_record),
                .record_count = std::size(log.records),
                .error_param_offset = params.drive_error_log.header.error_param_offset,
                .errors_logged = params.drive_error_log.header.errors_logged};
  std::ranges::copy(params.drive_error_log.log, log.records);
  log.service_time = params.factory_monitor_data.service_time;
}
