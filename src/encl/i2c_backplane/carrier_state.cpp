// Which drive sits in which carrier, and whether the carrier is genuine. Declared in carrier.h and
// backplanes.h.
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/encl/ses/ses_pages.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/ris/ris.h"

namespace {

constexpr uint32_t tray_data_size = 250;

bool counts_as_present(uint32_t drive) {
  return drive < PALMGR.MaxDrivesOnCtlr && drive_counts_as_present(drive);
}

// True also for a failed drive: somebody will look for it in its bay.
bool is_linked_disk(uint32_t drive) {
  return pal_device(drive).DevPresStatus == 1 && !drive_params[drive].non_disk_device_present;
}

// Resets the I2C bus if the carrier of a drive that is there stays silent.
bool is_yarrow_carrier_present(uint32_t drive, uint32_t box, uint8_t address) {
  constexpr uint32_t reads_before_reset = 3, reset_ms = 500;
  uint8_t reported;
  if (backplane_read_register(address, box, carrier_i2c_address, reported)) return true;
  if (!drive_or_non_disk_present(drive) && !drive_counts_as_present(drive)) return false;
  for (uint32_t retry = 1; retry <= reads_before_reset; retry++) {
    if (retry == reads_before_reset) {
      log_info("%s: Resetting I2C bus %u (index=%u)\n", "is_yarrow_carrier_present",
               bp_i2c_bus_numbers[box], box);
      backplane_reset_bus(box, reset_ms);
    }
    if (backplane_read_register(address, box, carrier_i2c_address, reported)) return true;
    debug_printf(0, "iuedp: retry read. count=%u  yc_carrier_addr=%x\n", retry, address);
  }
  if (counts_as_present(drive))
    log_alert("%s: error reading YC_I2C_ADDRESS_REG, D%03u\n", "fill_in_yc_enclosure_map", drive);
  return false;
}

// The carrier's own register tells the number, or else how its bay is strapped.
uint8_t box_number_of(const carrier_registers& registers, uint8_t bay) {
  constexpr uint8_t most_boxes = 4, straps_invalid = 0x80, strap_limit = 8;
  const uint8_t reported = registers[carrier_box_number];
  if (reported >= 1 && reported <= most_boxes) return reported;
  const uint8_t straps = registers[carrier_straps];
  if (!(straps & straps_invalid)) return static_cast<uint8_t>(strap_limit - (straps >> 4 & 7));
  log_alert("Yarrow Carrier in bay %u reports invalid box number [tap=0x%X, box=%u]\n", bay, straps,
            reported);
  return 0;
}

void take_box_number(uint32_t drive, uint32_t index, const carrier_registers& registers) {
  drive_params_entry& entry = drive_params[drive];
  const uint8_t number = box_number_of(registers, entry.phys_bay_in_box);
  entry.i2c_box_number = number;
  if (index >= box_count) return;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.box_on_port == 0) {
    box.box_on_port = number;
  } else if (box.box_on_port != number) {
    log_alert("Box[%u] box_on_port mismatch: Enclosure=%u. YC=%u (bay=%u)\n", index,
              box.box_on_port, number, entry.phys_bay_in_box);
  }
}

void hot_add(uint32_t drive) {
  constexpr const char* name = "yc_update_enclosure_drive_info_hot_add";
  forget_carrier(drive);
  const uint32_t box = encl_box_of_direct_drive(drive);
  if (box == box_count && drive_is_direct_attached(drive)) return;  // there is no backplane
  const bp_data* const backplane = backplane_of_box(box);
  if (!backplane) {
    log_alert("%s: unexpected box_index:%u and D%03u\n", name, box, drive);
    return;
  }
  if (!backplane->eeprom_valid) {
    log_alert("No Backplane NVRAM found on I2C for signal group %u\n", box);
    return;
  }
  const uint32_t bay_index = drive - sas_enclosure[box].starting_drive_index;
  if (bay_index >= bays_per_connector) {
    log_error("%s: invalid bay_index=%u for D%03u\n", name, bay_index, drive);
    return;
  }
  fill_in_yc_enclosure_map(drive, box, bay_index, i2c_yc_addr_of_box_bay(box, bay_index));
  const uint8_t carrier = drive_params[drive].authentic_kr_yarrow_carrier;
  if (carrier == carrier_genuine || carrier == carrier_not_genuine)
    drive_params[drive].drive_installed = 1;
  drive_led_request_update(every_drive);
}

// The SEP has found the carrier good.
void take_over_genuine(uint32_t drive, carrier_check check) {
  const drive_params_entry& entry = drive_params[drive];
  const bool was_genuine = entry.authentic_kr_yarrow_carrier == carrier_genuine;
  if (check == carrier_check::every_time || !was_genuine)
    yc_read_carrier_info(drive, entry.box_index);
  const bool became_genuine = !was_genuine && entry.authentic_kr_yarrow_carrier == carrier_genuine;
  if (check == carrier_check::until_genuine && became_genuine) {
    log_pass_fail(0, "D%03u yarrow carrier authentication\n", drive);
    drive_led_request_update(drive);
  }
  save_yarrow_carrier_tray_data(drive, 0, tray_data_drive_found);
}

void log_failed_authentication(uint32_t drive, uint8_t status) {
  constexpr const char* name = "update_yarrow_carrier_authentication_based_on_ses_status";
  if (status == ses_status_critical) {
    log_alert("%s: Yarrow Carrier Authentication status = Comm Error, D%03u\n", name, drive);
  } else if (status == ses_status_non_critical) {
    log_alert("%s: Yarrow Carrier Authentication status = %s, D%03u\n", name,
              ses_element_status_name(status), drive);
  } else if (status != ses_status_not_installed) {
    log_alert(
        "%s: Yarrow Carrier Authentication status = 0x%02X (%s), D%03u, ses_elem_index = %u\n",
        name, status, ses_element_status_name(status), drive,
        drive_params[drive].ses_array_elem_index_1based);
  }
}

}  // namespace

void update_yarrow_carrier_authentication_based_on_ses_status(uint32_t drive, uint8_t status,
                                                              carrier_report report,
                                                              carrier_check check) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  if (entry.phys_bay_in_box == no_bay ||
      encl_sep_offering(entry.box_index, sep_has_carriers) == device_not_found) {
    entry.authentic_kr_yarrow_carrier = carrier_untested;
    return;
  }
  if (status == ses_status_ok) return take_over_genuine(drive, check);
  entry.authentic_kr_yarrow_carrier =
      status == ses_status_critical ? carrier_unreachable : carrier_not_genuine;
  if (report == carrier_report::log) log_failed_authentication(drive, status);
  if (report == carrier_report::event) log_suspect_carrier(drive);
}

void log_suspect_carrier(uint32_t drive) {
  _log_event(
      event_carrier_not_authentic,
      {drive, drive_params[drive].authentic_kr_yarrow_carrier, ris_drive_is_configured(drive),
       ris_drive_is_spare(drive, any_unit), drive_location(drive)});
}

void forget_carrier(uint32_t drive) {
  drive_params_entry& entry = drive_params[drive];
  entry.i2c_device_id = no_i2c_address;
  entry.authentic_kr_yarrow_carrier = carrier_untested;
  entry.yc_fw_version = 0;
  entry.yc_bootloader_fw_version = 0;
  entry.yc_type = 0;
  entry.drive_detected_via_sideband = 0;
}

void fill_in_yc_enclosure_map(uint32_t drive, uint32_t box, uint32_t bay_index, uint8_t address) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  forget_carrier(drive);
  entry.box_index = static_cast<uint8_t>(box);
  entry.phys_bay_in_box = i2c_get_bay_number(box, bay_index);
  entry.i2c_box_number = sas_enclosure[box].box_on_port;
  if (address == no_i2c_address) {
    log_alert("%s: bad drive to i2c map, D%03u\n", "fill_in_yc_enclosure_map", drive);
    return;
  }
  entry.authentic_kr_yarrow_carrier = carrier_unreachable;
  if (!is_yarrow_carrier_present(drive, box, address)) return;
  if (counts_as_present(drive) || is_linked_disk(drive)) entry.drive_installed = 1;
  const uint8_t result = authenticate_yarrow_carrier(address, box);
  if (result == carrier_genuine) {
    entry.i2c_device_id = address;
    yc_read_carrier_info(drive, box);
  } else {
    entry.authentic_kr_yarrow_carrier = result;
  }
}

void yc_read_carrier_info(uint32_t drive, uint32_t box) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  entry.authentic_kr_yarrow_carrier = carrier_genuine;
  carrier_registers registers;
  if (!get_yarrow_carrier_registers(carrier_of_drive(drive), registers)) return;
  entry.yc_fw_version = registers[carrier_application_version];
  entry.yc_bootloader_fw_version = registers[carrier_boot_loader_version];
  entry.yc_type = registers[carrier_type];
  if (drive_is_direct_attached(drive)) take_box_number(drive, box, registers);

  uint8_t behind_record;
  const bool unprogrammed =
      get_yc_tray_data(carrier_of_drive(drive), &behind_record, tray_data_size, 1) &&
      (behind_record == 0 || behind_record == 0xFF);
  if (unprogrammed) entry.authentic_kr_yarrow_carrier = carrier_not_genuine;
}

void yc_update_enclosure_drive_info(uint32_t drive, hotplug_action action) {
  stack_lock_guard lock;
  if (action == hotplug_arrival) {
    hot_add(drive);
  } else if (action == hotplug_removal) {
    drive_params[drive].drive_installed = 0;
    drive_params[drive].drive_detected_via_sideband = 0;
  } else {
    log_error("%s: unknown drive_hotplug_state %u for D%03u\n", "yc_update_enclosure_drive_info",
              uint32_t{action}, drive);
  }
}
