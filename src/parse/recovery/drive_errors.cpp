#include "src/parse/recovery/drive_errors.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <span>

#include "project_ostrel/locks.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/runtime/heartbeat.h"

namespace {

constexpr uint32_t log_entries = std::extent_v<decltype(drive_error_log_record::log)>;
constexpr uint8_t error_with_sense = 1;
constexpr uint8_t error_without_sense = 2;
constexpr uint8_t asc_failure_predicted = 0x5D;
constexpr uint8_t ascq_worn_out = 0x73;

// Errors from before the drives' logs were read; `reference_time` holds the drive. Guarded by the
// stack lock, as the logs are.
drive_error_record early_errors[log_entries];
uint32_t early_error_count;
bool drive_logs_ready;

// Pass-through commands may ask for more than there is; reads and writes may not.
bool is_harmless_underflow(const preq_struct& request) {
  return request.iop_error == SMGR_ERR_UNDERFLOW &&
         request.code.originator_code == ORIG_PASS_THROUGH && !is_drive_read(request) &&
         !is_drive_write(request);
}

bool is_long_transfer(const preq_struct& request, uint8_t service_action_opcode) {
  constexpr uint8_t read_or_write_long = 0x11;
  return request.scsi_cdb[0] == service_action_opcode &&
         (request.scsi_cdb[1] & read_or_write_long) == read_or_write_long;
}

bool reads_medium(const preq_struct& request) {
  const uint8_t opcode = request.scsi_cdb[0];
  return is_drive_read(request) || opcode == SCSI_READ_6 || opcode == SCSI_RD_LONG_10 ||
         is_long_transfer(request, SCSI_SRV_ACTION_IN);
}

bool writes_medium(const preq_struct& request) {
  const uint8_t opcode = request.scsi_cdb[0];
  return is_drive_write(request) || opcode == SCSI_WRITE_6 || opcode == SCSI_WR_LONG_10 ||
         is_long_transfer(request, SCSI_SRV_ACTION_OUT);
}

using counter = std::optional<monitoring_counter>;

counter by_direction(const preq_struct& request, monitoring_counter read,
                     monitoring_counter write) {
  if (reads_medium(request)) return read;
  if (writes_medium(request)) return write;
  return {};
}

counter counter_of(const preq_struct& request, const decoded_sense& sense) {
  switch (sense.key) {
    case sense_recovered_error:
      if (sense.asc == 0x17) return mp_read_errors_retry;
      if (sense.asc == 0x18) return mp_read_errors_ecc;
      if (sense.asc == asc_failure_predicted) return {};
      return by_direction(request, mp_read_errors_retry, mp_write_errors_retry);
    case sense_not_ready:
      if (request.scsi_cdb[0] == SCSI_TEST_UNIT_READY) return {};
      return mp_not_ready_failures;
    case sense_medium_error:
    case sense_data_protect:
      if (asc_blames_positioning(sense.asc) || asc_blames_medium(sense.asc)) {
        return mp_media_failures;
      }
      if (!asc_blames_block(sense.asc)) return {};
      return by_direction(request, mp_read_errors_hard, mp_write_errors_hard);
    case sense_hardware_error:
      if (sense.asc == 0x15) return {};
      return mp_hardware_errors;
    case sense_aborted_command:
      if (!asc_blames_link(sense.asc)) return {};
      return mp_bus_faults;
    default:
      return {};
  }
}

bool reports_reallocation(const decoded_sense& sense) {
  constexpr uint16_t codes[] = {0x0C01, 0x1406, 0x1706, 0x1603, 0x1802};
  return std::ranges::count(codes, sense.asc << 8 | sense.ascq);
}

void count_sense(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  const decoded_sense sense = preq_decode_sense(request);
  if (reports_reallocation(sense)) count_reallocation(request);
  if (sense.key == sense_recovered_error && sense.asc == asc_failure_predicted) {
    drive_predictive_failure_sense(drive, sense.ascq);
  }
  if (const counter which = counter_of(request, sense)) mp_increment_counter(drive, *which);
}

// A tool asks for pages and logs that the drive may not have. An ATA command ends as aborted then.
bool is_refusal_of_tool(const preq_struct& request, const decoded_sense& sense) {
  if (request.code.originator_code != ORIG_PASS_THROUGH) return false;
  const uint8_t opcode = request.scsi_cdb[0];
  const bool ata = opcode == SCSI_ATA_PASSTHRU_12 || opcode == SCSI_ATA_PASSTHRU_16;
  return sense.key == sense_illegal_request ||
         (ata && sense.key == sense_aborted_command && sense.asc == 0);
}

// Answers that a healthy drive gives to questions which are asked on the off chance.
bool is_expected_answer(const preq_struct& request, const decoded_sense& sense) {
  constexpr uint8_t exceptions_control_page = 0x1C;
  constexpr uint8_t asc_power_on_or_reset = 0x29;
  if (request.iop_scsi_status == scsi_task_set_full || is_refusal_of_tool(request, sense))
    return true;
  if (sense.key == sense_unit_attention && sense.asc == asc_power_on_or_reset) {
    return !startup_discovery_done || discovery_in_progress;
  }
  switch (request.scsi_cdb[0]) {
    case SCSI_TEST_UNIT_READY:
      return sense.key == sense_not_ready;
    case SCSI_MODE_SENSE_6:
      return sense.key == sense_illegal_request &&
             (request.scsi_cdb[2] & 0x3F) == exceptions_control_page;
    case SCSI_ATA_PASSTHRU_12:
    case SCSI_ATA_PASSTHRU_16:
      return sense.key == sense_recovered_error;
    case SCSI_RD_BUFFER:
      return sense.key == sense_illegal_request;
    default:
      return false;
  }
}

uint64_t block_of_command(const uint8_t* cdb) {
  switch (cdb[0]) {
    case SCSI_READ_6:
    case SCSI_WRITE_6:
    case SCSI_VERIFY_6:
      return from_bytes<be16>(&cdb[2]);
    case SCSI_READ_10:
    case SCSI_WRITE_10:
    case SCSI_VERIFY_10:
    case SCSI_READ_12:
    case SCSI_WRITE_12:
    case SCSI_VERIFY_12:
      return from_bytes<be32>(&cdb[2]);
    case SCSI_READ_16:
    case SCSI_WRITE_16:
    case SCSI_WR_VERIFY_16:
    case SCSI_VERIFY_16:
    case SCSI_SYNC_CACHE_16:
      return from_bytes<be64>(&cdb[2]);
    default:
      return 0;
  }
}

drive_error_record entry_for(const preq_struct& request, const decoded_sense& sense) {
  const uint64_t block = sense.valid ? sense.information : block_of_command(request.scsi_cdb);
  drive_error_record entry = {};
  entry.error_type = error_without_sense;
  entry.scsi_operation = request.scsi_cdb[0];
  entry.scsi_status = request.iop_scsi_status;
  entry.cam_status = request.iop_error;
  entry.block = static_cast<uint32_t>(block);
  entry.additional_info = static_cast<uint16_t>(block >> 32);
  if (request.iop_error != SMGR_ERR_COMPLETION) return entry;

  entry.error_type = error_with_sense;
  entry.sense_key = sense.key;
  entry.sense_code = sense.asc;
  entry.qualifier = sense.ascq;
  const uint8_t response = request.iop_sense_byte_0 & 0x7F;
  const bool current_error = response == 0x70 || response == 0x72;
  entry.block_valid = static_cast<uint8_t>((current_error ? 0 : response << 1) | sense.valid);
  return entry;
}

bool same(const drive_error_record& one, const drive_error_record& other) {
  return memcmp(&one, &other, sizeof one) == 0;
}

void keep_early_locked(uint32_t drive, drive_error_record entry) {
  REQUIRE_STACK_LOCK();
  entry.reference_time = drive;
  if (early_error_count == log_entries) return;
  if (early_error_count && same(early_errors[early_error_count - 1], entry)) return;
  early_errors[early_error_count++] = entry;
}

void append_locked(uint32_t drive, drive_error_record entry) {
  REQUIRE_STACK_LOCK();
  constexpr uint8_t errors_worth_saving = 20;
  constexpr uint32_t hourly_monitoring = 60;
  drive_params_entry& params = drive_params[drive];
  auto& [header, log] = params.drive_error_log;
  entry.reference_time = params.factory_monitor_data.service_time;
  const uint32_t position = header.errors_logged % log_entries;
  header.error_param_offset = static_cast<uint8_t>(position);
  if (header.errors_logged && same(log[(header.errors_logged - 1) % log_entries], entry)) return;

  log[position] = entry;
  if (header.errors_logged != UINT32_MAX) header.errors_logged++;
  header.error_param_offset = header.errors_logged % log_entries;
  if (params.errors_logged_since_last_mp_save != UINT8_MAX) {
    params.errors_logged_since_last_mp_save++;
  }
  if (params.errors_logged_since_last_mp_save > errors_worth_saving &&
      ris_performance_time_delay() == hourly_monitoring) {
    mp_drive_error_recorded = 1;
  }
}

struct sense_pattern {
  uint8_t key;
  uint8_t asc;
  uint16_t ascq;
};
constexpr uint16_t any_ascq = 0xFFFF;
constexpr sense_pattern head_errors[] = {{3, 0x09, 0x00},     {3, 0x15, 0x01}, {3, 0x15, 0x03},
                                         {4, 0x01, 0x00},     {4, 0x03, 0x00}, {4, 0x15, 0x01},
                                         {4, 0x09, any_ascq}, {4, 0x16, 0x00}};
constexpr sense_pattern earlier_head_errors[] = {
    {1, 0x1C, 0x00}, {1, 0x44, 0x00}, {2, 0x04, 0xF2},    {3, 0x09, 0x00},
    {3, 0x15, 0x01}, {3, 0x15, 0x03}, {4, 0x01, 0x00},    {4, 0x03, 0x03},
    {4, 0x15, 0x01}, {4, 0x16, 0x16}, {4, 0x09, any_ascq}};

bool matches(std::span<const sense_pattern> table, uint8_t key, uint8_t asc, uint8_t ascq) {
  return std::ranges::any_of(table, [=](const sense_pattern& row) {
    return row.key == key && row.asc == asc && (row.ascq == any_ascq || row.ascq == ascq);
  });
}

}  // namespace

void count_drive_error(preq_struct& request) {
  if (request.actual_drive >= MAX_BMIC_DRIVES || is_harmless_underflow(request)) return;
  stack_lock_guard lock;
  switch (request.iop_error) {
    case SMGR_ERR_UNDERFLOW:
    case SMGR_ERR_PARITY:
    case SMGR_ERR_OVER_RUN:
    case SMGR_ERR_BUS_FREE:
    case SMGR_ERR_SEQUENCE:
      mp_increment_counter(request.actual_drive, mp_bus_faults);
      break;
    case SMGR_ERR_ABORTED:
    case SMGR_ERR_BUS_RESET:
    case SMGR_ERR_BDR_SENT:
    case SMGR_ERR_UNSOL_RST:
      if (request.abort_on_timeout & preq_timed_out) request.iop_error = SMGR_ERR_CMD_TMO;
      break;
    case SMGR_ERR_COMPLETION:
      if (has_sense_data(request)) count_sense(request);
      break;
    default:
      break;
  }
}

void count_reallocation(const preq_struct& request) {
  stack_lock_guard lock;
  mp_increment_counter(request.actual_drive, mp_reallocated_sectors);
  if (is_bypass(request) || !request.logical) return;
  const lreq_struct& parent = *request.logical;
  if (parent.request_type == req_surface_analysis && parent.volume_data) {
    parent.volume_data->surface.blocks_reassigned++;
  }
}

void drive_predictive_failure_sense(uint32_t drive, uint8_t ascq) {
  stack_lock_guard lock;
  drive_params_entry& params = drive_params[drive];
  mp_increment_counter(drive, mp_predictive_failure_errors);
  drive_attention_flag = 1;
  params.predictive_failure_logged = params.predictive_failure_detected = 1;
  params.predictive_failure_ascq = ascq;
  const uint8_t gauge = params.ssd_gas_gauge_flags & (gas_gauge_workload_page | gas_gauge_worn_out);
  if (ascq == ascq_worn_out && gauge == gas_gauge_workload_page) {
    params.ssd_gas_gauge_flags |= gas_gauge_worn_out;
    params.ssd_wearout_service_needed = 1;
  }
}

void record_drive_error(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  if (request.iop_error == SMGR_OK || is_harmless_underflow(request)) return;
  const decoded_sense sense = preq_decode_sense(request);
  if (request.iop_error == SMGR_ERR_COMPLETION && is_expected_answer(request, sense)) return;

  stack_lock_guard lock;
  if (drive >= MAX_BMIC_DRIVES || !drive_params[drive].drive_present) return;
  if (drive_logs_ready) {
    append_locked(drive, entry_for(request, sense));
  } else {
    keep_early_locked(drive, entry_for(request, sense));
  }
}

void open_drive_error_logs() {
  stack_lock_guard lock;
  drive_logs_ready = true;
  for (const drive_error_record& entry : std::span(early_errors, early_error_count)) {
    append_locked(entry.reference_time, entry);
  }
  early_error_count = 0;
}

bool drive_error_in_table(uint32_t drive, uint8_t key, uint8_t asc, uint8_t ascq) {
  constexpr uint8_t vendor_with_such_errors = 1;
  if (drive >= MAX_BMIC_DRIVES || !matches(head_errors, key, asc, ascq)) return false;
  const drive_params_entry& params = drive_params[drive];
  if (params.rpm == rpm_solid_state || params.device_vendor != vendor_with_such_errors)
    return false;

  stack_lock_guard lock;
  const auto& [header, log] = params.drive_error_log;
  const std::span entries(log, std::min(header.errors_logged, log_entries));
  return std::ranges::any_of(entries, [](const drive_error_record& entry) {
    return matches(earlier_head_errors, entry.sense_key, entry.sense_code, entry.qualifier);
  });
}

void note_refused_write(const preq_struct& request) {
  const decoded_sense sense = preq_decode_sense(request);
  if (!is_drive_write(request) || asc_blames_link(sense.asc)) return;
  stack_lock_guard lock;
  auto& last = drive_params[request.actual_drive].last_refusal;
  last = {heartbeat_seconds, sense.key, sense.asc};
}

bool is_refused_as_before(const preq_struct& request) {
  constexpr uint32_t minute = 60;
  if (!is_drive_write(request) || !has_sense_data(request)) return false;
  const decoded_sense sense = preq_decode_sense(request);
  stack_lock_guard lock;
  const auto& last = drive_params[request.actual_drive].last_refusal;
  return last.sense_key != sense_none && last.sense_key == sense.key && last.asc == sense.asc &&
         heartbeat_seconds - last.time < minute;
}

void set_block_sense(preq_struct& request, sense_code sense, uint64_t block) {
  constexpr uint8_t valid = 0x80;
  request.iop_error = SMGR_ERR_COMPLETION;
  request.iop_scsi_status = scsi_check_condition;
  uint8_t* const bytes = sense_bytes(request);
  memset(bytes, 0, sense_length);
  if (block <= UINT32_MAX) {
    request.iop_sense_byte_0 = 0x70 | valid;
    request.iop_sense_key = sense.key;
    to_bytes<be32>(request.iop_info_dword, static_cast<uint32_t>(block));
    request.iop_sense_addl_length = 10;
    request.iop_sense_code = sense.asc;
    request.iop_sense_qual = sense.ascq;
    return;
  }
  // Only the descriptor format has room for the block, in an information descriptor.
  const uint8_t head[] = {0x72, sense.key, sense.asc, sense.ascq, 0, 0, 0, 12, 0x00, 10, valid, 0};
  memcpy(bytes, head, sizeof head);
  to_bytes<be64>(bytes + sizeof head, block);
}
