#include "src/encl/i2c_backplane/tray_data.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/ris/state/drive_failure.h"

namespace {

constexpr uint8_t record_version = 1;

// A carrier needn't keep the record of such a failure: whoever examines the drive learns nothing.
bool is_overwritable(uint8_t reason) {
  // The bare numbers have no name here. A new reason must not take one of them.
  constexpr uint8_t reasons[] = {failure_none,
                                 failure_replacement_too_small,
                                 failure_added_drive_too_small,
                                 failure_wrong_replacement,
                                 failure_added_drive_wrong_type,
                                 failure_replacement_wrong_type,
                                 39,
                                 failure_debug_command,
                                 failure_missing_phy_link,
                                 128,
                                 129,
                                 130,
                                 131};
  return std::ranges::count(reasons, reason) != 0;
}

bool saves_nothing() { return in_hd_cert_mode() || in_switch_mode(); }

// Bytes 7 and 8 of the backplane's record, not its identifier.
void take_backplane_id(uint32_t box, uint8_t (&id)[2]) {
  const bp_data* const backplane = backplane_of_box(box);
  if (!backplane || !backplane->eeprom_valid) return;
  id[0] = backplane->record.reserved_7;
  id[1] = static_cast<uint8_t>(backplane->record.name[0]);
}

void describe_by_inquiry(const SAS_ENCLOSURE_DATA& box, tray_enclosure_info& info) {
  info = {};
  info.info_type = tray_enclosure_by_stack;
  const auto inquiry_of = [](uint32_t sep) -> const drive_inquiry* {
    return sep < device_not_found ? &drive_params[sep].inquiry : nullptr;
  };
  if (const drive_inquiry* const active = inquiry_of(box.active_sep_index);
      active && box.active_io_module < io_modules_per_box)
    std::ranges::copy(active->product_id, info.exp.pid);
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    const drive_inquiry* const sep = inquiry_of(box.io_module[module].sep_index);
    if (sep && box.io_module_present_map >> module & 1)
      std::ranges::copy(sep->product_revision, info.exp.sep_fw[module]);
  }
}

// The enclosure as it is now.
tray_enclosure_info enclosure_of(uint32_t index, uint32_t bay) {
  tray_enclosure_info info = {};
  info.info_type = tray_no_enclosure;
  if (index >= box_count) return info;
  if (sas_enclosure[index].protocol == box_I2C) {
    info.info_type = tray_direct_enclosure;
    take_backplane_id(index, info.backplane_id);
  } else if (!yc_read_encl_info_through_sep(index, bay, &info)) {
    info = {};
    info.info_type = tray_no_enclosure;
  } else if (info.info_type < tray_enclosure_by_sep) {
    describe_by_inquiry(sas_enclosure[index], info);
  }
  return info;
}

bool yc_tray_encl_info_matches(const tray_enclosure_info& now, const tray_enclosure_info& stored) {
  return now.info_type != tray_no_enclosure && memcmp(&now, &stored, sizeof now) == 0;
}

// The carrier tells the same already.
bool is_up_to_date(const YC_TRAY_DATA& stored, const YC_TRAY_DATA& now) {
  return sum_bytes8(&stored, sizeof stored) == 0 && stored.record_version == record_version &&
         stored.yc_firmware_version == now.yc_firmware_version &&
         memcmp(&stored.ctrl_info, &now.ctrl_info,
                offsetof(tray_controller_info, logical_drive_counter)) == 0 &&
         yc_tray_encl_info_matches(now.encl_info, stored.encl_info);
}

void write_record(const some_carrier& carrier, YC_TRAY_DATA& record, const char* name) {
  record.check_sum = 0;
  record.check_sum = static_cast<uint8_t>(-sum_bytes8(&record, sizeof record));
  if (!put_yc_tray_data(carrier, &record, 0, sizeof record)) {
    log_alert("%s: could not save tray data\n", name);
  } else if (record.ctrl_info.save_reason != tray_data_drive_found &&
             !yc_write_protect(carrier, carrier_is_protected)) {
    log_alert("%s: could not write protect tray data\n", name);
  }
}

// Makes way for a record of a failure. Another failure's record usually stays: it came first.
bool clear_protection_for_failure(const some_carrier& carrier, const YC_TRAY_DATA& stored,
                                  uint8_t reason) {
  const uint8_t old_reason = stored.ctrl_info.drive_failure_reason_code;
  const bool keeps_failure = stored.ctrl_info.save_reason == tray_data_drive_failed &&
                             (!is_overwritable(old_reason) || old_reason == reason);
  return !keeps_failure && yc_write_protect(carrier, carrier_is_writable);
}

void fill_bay_record(tray_drive_info& info, uint32_t box, uint32_t bay) {
  info.info_type = tray_bay_only;
  info.box_number = box < box_count ? sas_enclosure[box].box_on_port : uint8_t{0};
  info.bay_number = static_cast<uint8_t>(bay);
  yc_tray_fill_time(info);
}

}  // namespace

void save_yarrow_carrier_tray_data(uint32_t drive, uint8_t reason, uint8_t type) {
  constexpr const char* name = "save_yarrow_carrier_tray_data";
  if (drive >= MAX_BMIC_DRIVES) {
    log_info("%s: Invalid D%03u\n", name, drive);
    return;
  }
  stack_lock_guard lock;
  const some_carrier carrier = carrier_of_drive(drive);
  if (saves_nothing() || !carrier) return;
  const backplane_sequence alone(carrier->box);
  carrier_registers registers;
  if (!get_yarrow_carrier_registers(carrier, registers)) {
    if (reason != failure_removed) {
      log_info("%s: could not get eeprom_wr_protect value for D%03u (FR=%u)\n", name, drive,
               reason);
    }
    return;
  }
  const bool is_protected = registers[carrier_write_protect];
  if (is_protected && (type == tray_data_failure_predicted || type == tray_data_drive_found))
    return;
  YC_TRAY_DATA stored;
  if (!get_yc_tray_data(carrier, &stored, 0, sizeof stored)) {
    if (reason != failure_removed) {
      log_alert("%s: Could not read tray data, D%03u\n", "check_get_tray_data_result", drive);
    }
    return;
  }
  if (is_protected && type == tray_data_drive_failed &&
      !clear_protection_for_failure(carrier, stored, reason))
    return;

  YC_TRAY_DATA record = {};
  record.record_version = record_version;
  record.yc_firmware_version = registers[carrier_application_version];
  record.encl_info = enclosure_of(carrier->box, carrier->bay);
  yc_tray_fill_ctrl_info(drive, reason, type, record.ctrl_info);
  if (type == tray_data_drive_found) {
    if (is_up_to_date(stored, record)) return;
  } else if (reason == failure_missing_phy_link) {
    fill_bay_record(record.target_info, carrier->box, carrier->bay);
  } else {
    yc_tray_fill_drive_info(drive, type, record.target_info);
  }
  write_record(carrier, record, name);
}

void save_yc_tray_data_inst_not_found(uint32_t box, uint32_t bay) {
  constexpr const char* name = "save_yc_tray_data_inst_not_found";
  if (box >= box_count || bay == no_bay || saves_nothing()) return;
  stack_lock_guard lock;
  const some_carrier carrier = carrier_of_bay(box, bay);
  carrier_registers registers;
  if (!get_yarrow_carrier_registers(carrier, registers)) {
    log_info("%s: could not get eeprom_wr_protect value for box_index = D%03u bay = D%03u\n", name,
             box, bay);
    return;
  }
  YC_TRAY_DATA stored;
  if (!get_yc_tray_data(carrier, &stored, 0, sizeof stored)) {
    log_alert("%s: Could not read tray data box_index = %d bay = %d\n",
              "check_get_tray_data_result", box, bay);
    return;
  }
  if (registers[carrier_write_protect]) {
    const bool keeps_failure = stored.ctrl_info.save_reason == tray_data_drive_failed &&
                               !is_overwritable(stored.ctrl_info.drive_failure_reason_code);
    if (keeps_failure || !yc_write_protect(carrier, carrier_is_writable)) return;
  }
  YC_TRAY_DATA record = {};
  record.record_version = record_version;
  record.yc_firmware_version = registers[carrier_application_version];
  record.encl_info = enclosure_of(box, bay);
  yc_tray_fill_ctrl_info(MAX_BMIC_DRIVES, failure_missing_phy_link, tray_data_drive_failed,
                         record.ctrl_info);
  fill_bay_record(record.target_info, box, bay);
  write_record(carrier, record, name);
}
