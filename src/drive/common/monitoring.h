// What the stack counts about each drive, in a copy for the drive's life and one since it arrived.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/interlocked.h"
#include "src/cli/print/field_desc.h"

struct lreq_struct;  // src/resource/lreq.h

// All bits of a number set: not available. Counters stop one below.
struct [[gnu::packed, gnu::aligned(4)]] monitoring_record {
  char drive_serial_number[20];
  char drive_firmware_revision[8];
  char drive_identification[40];
  uint32_t service_time;  // minutes
  uint64_t sectors_read;
  uint64_t sectors_written;
  uint32_t read_errors_hard;
  uint32_t read_errors_retry;
  uint64_t read_errors_ecc;
  uint32_t write_errors_hard;
  uint32_t write_errors_retry;
  uint32_t spin_cycles;
  uint32_t reallocation_sectors;
  uint32_t reallocated_sectors;
  uint16_t timeouts;
  uint16_t rebuilds;
  uint16_t recovers_read_failed;
  uint16_t recovers_write_failed;
  uint16_t format_errors;
  uint16_t media_failures;
  uint32_t not_ready_failures;
  uint32_t bus_faults;
  uint32_t hot_plug_count;
  uint16_t track_rewrite_errors;
  uint16_t remap_write_errors;
  uint16_t hardware_errors;
  uint16_t bad_target_count;
  uint16_t aborted_command_failures;
  uint16_t spin_up_failures;
  uint16_t spin_up_time;
  uint16_t spin_up_retries;
  uint32_t predictive_failure_errors;
  uint32_t marked_bad_blocks;
};
static_assert(offsetof(monitoring_record, sectors_read) == 72);
static_assert(offsetof(monitoring_record, hot_plug_count) == 144);
static_assert(sizeof(monitoring_record) == 172);
FIELD_TABLE(monitoring_record, FIELD(drive_serial_number), FIELD(drive_firmware_revision),
            FIELD(drive_identification), FIELD(service_time), FIELD(sectors_read),
            FIELD(sectors_written), FIELD(read_errors_hard), FIELD(read_errors_retry),
            FIELD(read_errors_ecc), FIELD(write_errors_hard), FIELD(write_errors_retry),
            FIELD(spin_cycles), FIELD(reallocation_sectors), FIELD(reallocated_sectors),
            FIELD(timeouts), FIELD(rebuilds), FIELD(recovers_read_failed),
            FIELD(recovers_write_failed), FIELD(format_errors), FIELD(media_failures),
            FIELD(not_ready_failures), FIELD(bus_faults), FIELD(hot_plug_count),
            FIELD(track_rewrite_errors), FIELD(remap_write_errors), FIELD(hardware_errors),
            FIELD(bad_target_count), FIELD(aborted_command_failures), FIELD(spin_up_failures),
            FIELD(spin_up_time), FIELD(spin_up_retries), FIELD(predictive_failure_errors),
            FIELD(marked_bad_blocks));

enum monitoring_counter : uint32_t {
  mp_drive_serial_number = 0,
  mp_drive_firmware_revision = 1,
  mp_drive_identification = 2,
  mp_service_time = 3,
  mp_sectors_read = 4,
  mp_sectors_written = 5,
  mp_read_errors_hard = 6,
  mp_read_errors_retry = 7,
  mp_read_errors_ecc = 8,
  mp_write_errors_hard = 9,
  mp_write_errors_retry = 10,
  mp_spin_cycles = 11,
  mp_reallocation_sectors = 12,
  mp_reallocated_sectors = 13,
  mp_timeouts = 14,
  mp_rebuilds = 15,
  mp_recovers_read_failed = 16,
  mp_recovers_write_failed = 17,
  mp_format_errors = 18,
  mp_media_failures = 19,
  mp_not_ready_failures = 20,
  mp_bus_faults = 21,
  mp_hot_plug_count = 22,
  mp_track_rewrite_errors = 23,
  mp_remap_write_errors = 24,
  mp_hardware_errors = 25,
  mp_bad_target_count = 26,
  mp_aborted_command_failures = 27,
  mp_spin_up_failures = 28,
  mp_spin_up_time = 29,
  mp_spin_up_retries = 30,
  mp_predictive_failure_errors = 31,
  mp_marked_bad_blocks = 32,
};
constexpr uint32_t monitoring_counter_slots = 64;

// Bits of a counter's control word, in `mp_control_data`.
enum monitoring_control : uint16_t {
  mp_control_size = 0x003F,  // in bytes
  mp_control_string = 0x0040,
  mp_control_cumulative = 0x0100,
  mp_control_kept_apart = 0x0400,      // like a cumulative one, never copied to the lifetime copy
  mp_control_not_maintained = 0x0800,  // held at "not available"
};

enum class mp_copy : uint8_t { lifetime = 0, current = 1 };
enum class mp_reset : uint8_t { counters, full };  // full: the error log, too

void mp_init_counter_layout();
// Counts in both copies.
void mp_increment_counter(uint32_t drive, uint32_t counter);
// Numbers of two and four bytes. Setting the lifetime copy sets the current one, too.
void mp_set_counter(uint32_t drive, uint32_t counter, mp_copy copy, uint32_t value);
uint32_t mp_get_counter(uint32_t drive, uint32_t counter, mp_copy copy);
void mp_reset_drive(uint32_t drive, mp_reset what);
void mp_reset_control_words(uint32_t drive);
void mp_copy_current_to_lifetime(uint32_t drive);
// Times the motor's start: sets `last_time_value`, not `last_access_time`.
void drive_update_access_time(uint32_t drive);

// The monitoring log in the drives' reserved areas. As `drive`, MAX_BMIC_DRIVES means every member
// and spare that spins.

void mp_write_drive_log(uint32_t drive);
// The same, after waiting until nobody else is at the logs.
void mp_save_drive_log(uint32_t drive);
void mp_read_raid_drive_logs();
// Takes over the counters that a drive brings with it.
void mp_drive_inserted(uint32_t drive, lreq_struct* request);

enum mp_job_flag : uint8_t {
  mp_job_refresh_drive = 0x01,
  mp_job_save_logs = 0x08,
  mp_job_count_defects = 0x80
};
struct mp_job {
  uint8_t action;
  uint8_t flags;  // mp_job_flag
  uint32_t drive;
};
void mp_update_drive_stats(const mp_job& job);

// The status word of the monitoring, until the host has read it. Guarded by the stack lock.
extern uint16_t mp_status;
constexpr uint16_t mp_status_bae = 0x1;  // a device broadcast an asynchronous event

extern interlocked<uint8_t> mp_log_busy;      // the stack's own upkeep is at the logs
extern interlocked<uint8_t> mp_command_busy;  // a command is at the logs: no new write starts
// Waits until neither of the two is set, then sets one for its scope.
class mp_busy_guard {
 public:
  explicit mp_busy_guard(interlocked<uint8_t>& flag);
  ~mp_busy_guard();
  mp_busy_guard(const mp_busy_guard&) = delete;

 private:
  interlocked<uint8_t>& flag_;
};

extern interlocked<uint8_t> mp_drive_error_recorded;  // since the logs were written last

extern interlocked<uint8_t> drive_attention_flag;  // a drive will fail soon, or is worn out
