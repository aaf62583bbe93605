// What goes into a carrier's record. Declared in tray_data.h.
#include <algorithm>
#include <cstring>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "src/base/set_bits.h"
#include "src/cli/print/host_time.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/tray_data.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/pal/pal_root.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t drive_of_boot_unit = 0x01, failure_is_described = 0x04;

void copy_text(std::span<char> to, std::span<const char> from) {
  std::copy_n(from.begin(), std::min(to.size(), from.size()), to.begin());
}

void yc_tray_fill_ctrl_header(uint8_t type, tray_controller_info& info) {
  info.info_type = type == tray_data_drive_found ? tray_info_carrier_found : tray_info_drive_failed;
  info.save_reason = type;
  info.ctrl_id = hal_get_board_id();
  copy_text(info.ctrl_firmware_version, ctlr_identity.firmware_revision);
  copy_text(info.server_serial_number, local_nvram_image.host_serial_number);
}

// With the one that has just failed.
uint16_t yc_tray_count_drives(uint32_t failed) {
  uint16_t count = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++)
    count += drive_params[drive].drive_present || drive == failed;
  return count;
}

uint8_t yc_tray_count_expanders() {
  uint32_t count = 0;
  for (uint32_t device = 0; device < device_count; device++)
    count += is_expander(device) && pal_device(device).DevPresStatus == 1;
  return static_cast<uint8_t>(count);
}

const char* protection_of(const logical_cfg& unit) {
  struct text_of_mode {
    uint8_t distribution, fault_tolerance;
    const char* text;
  };
  constexpr text_of_mode texts[] = {
      {distribution_direct, raid_0, "0D"},        {distribution_direct, raid_mirror, "1D"},
      {distribution_striped, raid_0, "00"},       {distribution_striped, raid_4, "04"},
      {distribution_striped, raid_mirror, "01"},  {distribution_striped, raid_5, "05"},
      {distribution_striped, raid_5_1, "51"},     {distribution_striped, raid_6, "06"},
      {distribution_parity_groups, raid_4, "40"}, {distribution_parity_groups, raid_5, "50"},
      {distribution_parity_groups, raid_6, "60"},
  };
  for (const text_of_mode& each : texts) {
    if (each.distribution == unit.data_distribution_mode &&
        each.fault_tolerance == unit.fault_tolerance_mode)
      return each.text;
  }
  return "??";
}

bool is_boot_unit(uint32_t number) {
  uint16_t primary, secondary;
  const bool chosen = boot_vol_find_drives(&primary, &secondary);
  boot_vol_find_units(&primary, &secondary);
  if (chosen) return number == primary || number == secondary;
  uint32_t first = 0;
  while (first < unit_count && ris_unit(first).volume_state == volume_UNUSED) first++;
  return number == first;
}

void describe_units(uint32_t drive, tray_controller_info& info) {
  uint32_t largest = unit_count;
  for (uint32_t number = 0; global_ris && number < unit_count; number++) {
    if (!ris_drive_is_member(drive, number)) continue;
    info.logical_drive_counter++;
    if (is_boot_unit(number)) info.ctrl_bit_field |= drive_of_boot_unit;
    if (largest == unit_count ||
        ris_unit(number).blocks_on_volume > ris_unit(largest).blocks_on_volume)
      largest = number;
  }
  if (largest == unit_count) return;
  const logical_cfg& unit = ris_unit(largest);
  info.physical_drives_in_array = unit.physical_drive_count;
  info.unit_number_of_largest_ld = static_cast<uint16_t>(largest);
  info.strip_size_of_largest_ld = uint32_t{unit.strip_size} * 512;
  memcpy(info.fault_tolerance, protection_of(unit), sizeof info.fault_tolerance);
}

void describe_counters(const monitoring_record& counters, tray_controller_info& info) {
  info.hot_plug_count = static_cast<uint16_t>(counters.hot_plug_count >> 16);
  info.mp_reference_time = counters.service_time;
  info.mp_sectors_read = counters.sectors_read;
  info.mp_recovered_read_errors = counters.read_errors_retry;
  info.mp_recovered_read_errors_with_ecc = counters.read_errors_ecc;
  info.mp_hard_read_errors = counters.read_errors_hard;
  info.mp_number_of_writes = counters.sectors_written;
  info.mp_number_recoverd_writes = counters.write_errors_retry;
  info.mp_number_write_hard_errors = counters.write_errors_hard;
  info.mp_timeouts = counters.timeouts;
  info.mp_recovers_failed_reads = counters.recovers_read_failed;
  info.mp_recovers_failed_writes = counters.recovers_write_failed;
  info.mp_not_ready_failures = counters.not_ready_failures;
  info.mp_hardware_errors = counters.hardware_errors;
  info.mp_aborted_command_failures = counters.aborted_command_failures;
}

bool is_drive_under_reset(uint32_t device) {
  return device < device_not_found && pal_device(device).DevState & DevState::UNDER_RESET;
}

bool expander_has_link_errors(uint32_t expander, uint8_t reason) {
  const PAL_EXP_INFO& info = expander_info(expander);
  const PAL_DEVICE_INFO& device = pal_device(expander);
  for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
    if (!has_phy(info.ErrorEventGeneratedMap, phy)) continue;
    if (reason == failure_missing_phy_link) return true;
    if ((device.NegLinkRate[phy] & link_rate_mask) != link_rate_disabled &&
        info.PhyRouteAttr[phy] != route_vacant && !is_drive_under_reset(device.PhytoIndex[phy]))
      return true;
  }
  return false;
}

bool links_have_errors(uint8_t reason) {
  if (pal_roots[0].ErrorEventGeneratedMap) return true;
  for (uint32_t device = 0; device < device_count; device++) {
    if (is_expander(device) && pal_device(device).DevPresStatus == 1 &&
        device_path(device).CtlrPhyMap & PALMGR.CtlrPhyActiveMap &&
        expander_has_link_errors(device, reason))
      return true;
  }
  return false;
}

// One half of the byte for each phy, phy 1 of the drive in the upper one.
uint8_t rates_at_drive(uint32_t drive) {
  const auto& rates = pal_device(drive).NegLinkRate;
  return static_cast<uint8_t>((rates[1] & link_rate_mask) << 4 | (rates[0] & link_rate_mask));
}

uint8_t rates_at_controller(uint32_t drive) {
  uint32_t rates = 0;
  for (const uint32_t path : present_paths(pal_device(drive))) {
    const uint32_t phys = pal_device(drive).Path[path].CtlrPhyMap;
    const std::span list(hw_board.phy_map, hw_board.number_of_phys);
    const auto phy = std::ranges::find_if(
        list, [&](uint8_t each) { return each < controller_phy_limit && phys >> each & 1; });
    if (phy != list.end()) rates = rates << 4 | (PALMGR.PhyNegLinkRate[*phy] & link_rate_mask);
  }
  return static_cast<uint8_t>(rates);
}

uint8_t connection_rate_of(uint32_t drive) {
  if (drive >= device_not_found) return 0;
  return drive_is_direct_attached(drive) ? rates_at_drive(drive) : rates_at_controller(drive);
}

// The reason of the oldest predicted failure that the error log still holds.
uint8_t smart_trip_of(const drive_error_log_record& errors) {
  constexpr uint8_t failure_predicted = 0x5D;
  constexpr uint32_t entries = std::size(drive_error_log_record{}.log);
  const uint32_t logged = errors.header.errors_logged;
  const uint32_t held = std::min(logged, entries);
  for (uint32_t i = 0; i < held; i++) {
    const drive_error_record& error = errors.log[(logged - held + i) % entries];
    if (error.sense_code == failure_predicted) return error.qualifier;
  }
  return 0;
}

}  // namespace

void yc_tray_fill_ctrl_info(uint32_t drive, uint8_t reason, uint8_t type,
                            tray_controller_info& info) {
  yc_tray_fill_ctrl_header(type, info);
  if (type == tray_data_drive_found) return;
  info.num_expanders = yc_tray_count_expanders();
  const bool had_a_link = reason != failure_missing_phy_link;
  info.total_drives_present = yc_tray_count_drives(had_a_link ? drive : MAX_BMIC_DRIVES);
  info.drive_failure_reason_code = reason;
  info.link_event_bit_field = links_have_errors(reason);
  if (!had_a_link) return;
  if (IoPathVars.connectors_all_hba) {
    info.info_type = tray_info_drive_failed_hba;
  } else {
    describe_units(drive, info);
    describe_counters(drive_params[drive].factory_monitor_data, info);
  }
  info.connection_rate = connection_rate_of(drive);
  info.ctrl_bit_field |= failure_is_described;
}

void yc_tray_fill_time(tray_drive_info& info) {
  const firmware_clock now = host_time_read();
  const uint32_t minutes = now.seconds / 60;
  const uint8_t time[] = {static_cast<uint8_t>(now.date ? (now.date >> 16) - 2000 : 0),
                          static_cast<uint8_t>(now.date >> 8), static_cast<uint8_t>(now.date),
                          static_cast<uint8_t>(minutes / 60), static_cast<uint8_t>(minutes % 60)};
  std::ranges::copy(time, info.time_of_failure);
}

void yc_tray_fill_drive_info(uint32_t drive, uint8_t type, tray_drive_info& info) {
  const drive_params_entry& entry = drive_params[drive];
  info.info_type = tray_drive;
  copy_text(info.drive_model_number, entry.inquiry.product_id);
  copy_text(info.firmware_version, entry.inquiry.product_revision);
  copy_text(info.serial_number, entry.serial_number);
  if (entry.box_index < box_count) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
    board_connector connector = {};
    memcpy(connector.name, box.connector_name, sizeof connector.name);
    board_get_connector_name(info.controller_port_number, &connector);
    info.box_number = box.box_on_port;
  }
  info.bay_number = entry.phys_bay_in_box;
  if (const uint32_t hops = device_path(drive).NumHops)
    info.num_hops_to_target = static_cast<uint8_t>(hops - 1);
  info.target_bit_field = drive_cache_is_on(drive);
  info.power_on_minutes = entry.power_on_hours * 60u;
  yc_tray_fill_time(info);
  info.last_temperature_read = entry.current_temp;
  if (type == tray_data_failure_predicted)
    info.smart_trip_ascq = smart_trip_of(entry.drive_error_log);
  if (drive < device_not_found) info.phy_link_rate = rates_at_drive(drive);
}
