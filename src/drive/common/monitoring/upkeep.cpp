// What the monitoring pass does for each drive.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring/counter_layout.h"
#include "src/drive/common/monitoring/drive_log.h"
#include "src/pal/device_table.h"
#include "src/resource/shram.h"

namespace {

constexpr uint8_t defects_to_be_counted = 0x01;  // in mp_data_fixes_needed
constexpr uint8_t serial_number_page = 0x80;

struct defect_list_header {
  uint8_t flags[2];
  be16 length;  // 8 bytes for each block
};

struct serial_number_reply {
  uint8_t header[3];
  uint8_t length;
  char serial[40];
};

// All zero when the command fails.
template <class Reply>
Reply ask(uint32_t drive, uint8_t opcode, uint8_t options = 0) {
  void* buffer = std::memset(SHRAM_Alloc(sizeof(Reply)), 0, sizeof(Reply));
  const uint32_t status = run_internal_command({.opcode = opcode,
                                                .drive = drive,
                                                .options = options,
                                                .buffer = buffer,
                                                .length = sizeof(Reply)});
  Reply answer = {};
  if (!command_failed(status)) std::memcpy(static_cast<void*>(&answer), buffer, sizeof answer);
  SHRAM_Free(buffer);
  return answer;
}

void count_defects(uint32_t drive) {
  drive_params_entry& params = drive_params[drive];
  params.factory_monitor_data.reallocated_sectors =
      ask<defect_list_header>(drive, SCSI_RD_DEFECTS_10).length / 8u;
  params.power_monitor_data.reallocated_sectors = 0;

  constexpr uint16_t host_watches_counter = 0x2000;
  uint16_t word = mp_default_control_words[mp_predictive_failure_errors];
  if (!params.smart_supported) word = (word & ~host_watches_counter) | mp_control_not_maintained;
  params.mp_control_data[mp_predictive_failure_errors] = word;
  params.mp_data_fixes_needed &= ~defects_to_be_counted;
}

void read_model(uint32_t drive) {
  const auto inquiry = ask<drive_inquiry>(drive, SCSI_INQUIRY);
  drive_params_entry& params = drive_params[drive];
  monitoring_record& current = params.power_monitor_data;
  std::ranges::copy(inquiry.product_id,
                    std::ranges::copy(inquiry.vendor_id, current.drive_identification).out);
  std::ranges::fill(current.drive_firmware_revision, 0);
  if (pal_device(drive).DeviceType == device_SATA) {
    std::ranges::copy(params.firmware_version, current.drive_firmware_revision);
  } else {
    std::ranges::copy(inquiry.product_revision, current.drive_firmware_revision);
  }
}

void read_serial_number(uint32_t drive) {
  const auto page = ask<serial_number_reply>(drive, SCSI_INQUIRY, serial_number_page);
  // The drive finds its record in the logs by this number: an unanswered question must not erase
  // it.
  if (page.length == 0) return;
  auto& serial = drive_params[drive].power_monitor_data.drive_serial_number;
  std::ranges::fill(serial, 0);
  std::copy_n(page.serial, std::min<size_t>(page.length, sizeof serial), serial);
}

void save_all_logs() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const monitoring_record& current = drive_params[drive].power_monitor_data;
    const monitoring_record& lifetime = drive_params[drive].factory_monitor_data;
    if (current.spin_up_time ||
        !same_serial(current.drive_serial_number, lifetime.drive_serial_number)) {
      mp_copy_current_to_lifetime(drive);
    }
  }
  mp_write_drive_log(MAX_BMIC_DRIVES);
}

}  // namespace

void mp_refresh_drive_identity(uint32_t drive, identity_refresh what) {
  stack_lock_guard lock;
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return;
  if (what == identity_refresh::count_defects ||
      drive_params[drive].mp_data_fixes_needed & defects_to_be_counted) {
    count_defects(drive);
  }
  read_model(drive);
  read_serial_number(drive);
}

void mp_update_drive_stats(const mp_job& job) {
  stack_lock_guard lock;
  const mp_busy_guard busy(mp_log_busy);
  if (job.flags & mp_job_refresh_drive) {
    const bool all = job.flags & mp_job_count_defects;
    mp_refresh_drive_identity(job.drive,
                              all ? identity_refresh::count_defects : identity_refresh::names);
  }
  if (job.flags & mp_job_save_logs) save_all_logs();
}
