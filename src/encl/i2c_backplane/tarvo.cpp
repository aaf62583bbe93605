#include "src/encl/i2c_backplane/tarvo.h"

#include <cstring>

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
#include "src/pal/device_table.h"
#include "src/resource/preq.h"
#include "src/ris/state/drive_failure.h"

namespace {

uint8_t i2c_bay_number_of(uint32_t box, uint32_t bay_index) {
  const bp_data* const backplane = backplane_of_box(box);
  return backplane && backplane->has_type(backplane_with_tarvo) ? i2c_get_bay_number(box, bay_index)
                                                                : no_bay;
}

void place_in_bay(uint32_t drive, uint32_t box, uint32_t bay_index) {
  drive_params_entry& entry = drive_params[drive];
  forget_carrier(drive);
  entry.box_index = static_cast<uint8_t>(box);
  entry.phys_bay_in_box = i2c_bay_number_of(box, bay_index);
}

bool has_drive(uint32_t drive) {
  const uint8_t reason = drive_params[drive].init_failure_reason;
  return drive < device_not_found &&
         (drive_or_non_disk_present(drive) || (reason && reason != failure_removed));
}

// Returns the box number, or 0 when it isn't known.
uint8_t take_over_registers(uint32_t index, const tarvo_registers& registers) {
  constexpr uint8_t most_boxes = 8;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.tarvo_pic_in_bootloader = registers[tarvo_status] & tarvo_in_boot_loader;
  if (box.tarvo_pic_in_bootloader)
    log_alert("%s: PIC in Bootloader for box_index=%d\n", "init_tarvo_bkpl_enclosure", index);
  box.tarvo_pic_application_firmware_version = registers[tarvo_application_version];
  box.tarvo_pic_bootloader_firmware_version = registers[tarvo_boot_loader_version];
  box.tarvo_pic_type = registers[tarvo_type];
  memcpy(box.tarvo_pic_product_string, &registers[tarvo_id_string],
         sizeof box.tarvo_pic_product_string);
  const uint8_t number = registers[tarvo_box_number];
  if (number >= 1 && number <= most_boxes) return number;
  if (!box.tarvo_pic_in_bootloader) {
    log_alert("Backplane PIC for box index %d reports an invalid box number of %d\n", index,
              number);
  }
  return 0;
}

// False when the microcontroller is silent.
bool take_in_tarvo(uint32_t index) {
  tarvo_registers registers;
  if (!get_tarvo_pic_registers(index, registers)) return false;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.box_on_port = take_over_registers(index, registers);
  for (uint32_t bay = 0; bay < box.bay_count; bay++) {
    drive_params_entry& entry = drive_params[box.starting_drive_index + bay];
    entry.i2c_box_number = box.box_on_port;
    if (entry.phys_bay_in_box != no_bay) entry.i2c_device_id = tarvo_address;
  }
  return true;
}

void hot_add(uint32_t drive) {
  const uint32_t box = encl_box_of_direct_drive(drive);
  const uint32_t bay_index = encl_bay_index_of_direct_drive(drive);
  if (box >= backplane_limit || bay_index >= bays_per_connector) {
    log_alert("%s: unexpected box_index:%u and D%03u\n", "tarvo_update_enclosure_drive_info", box,
              drive);
    return;
  }
  place_in_bay(drive, box, bay_index);
  drive_params[drive].i2c_device_id = tarvo_address;
  drive_params[drive].drive_installed = 1;
  drive_led_request_update(every_drive);
}

uint32_t sep_of(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (drive_is_direct_attached(drive) || !drive_or_non_disk_present(drive) ||
      entry.phys_bay_in_box == no_bay || entry.box_index >= box_count ||
      sas_enclosure[entry.box_index].protocol != box_SES) {
    return device_not_found;
  }
  return encl_sep_offering(entry.box_index, sep_has_tarvo);
}

// Returns whether it worked, or whether there was nothing to do.
bool set_leds_over_i2c(uint32_t drive, uint8_t leds) {
  const drive_params_entry& entry = drive_params[drive];
  if (sas_enclosure[entry.box_index].tarvo_pic_in_bootloader || !drive_is_direct_attached(drive) ||
      entry.i2c_device_id == no_i2c_address || backplanes_are_left_alone()) {
    return true;
  }
  const uint32_t bay_index = encl_bay_index_of_direct_drive(drive);
  if (bay_index >= bays_per_connector) return true;
  return backplane_write_register(tarvo_address, entry.box_index,
                                  static_cast<uint8_t>(tarvo_first_bay_leds + bay_index), leds);
}

}  // namespace

bool get_tarvo_pic_registers(uint32_t box, tarvo_registers& registers) {
  if (box >= backplane_limit) {
    log_error("%s: bad box index.. index=%u\n", "get_tarvo_pic_registers", box);
    return false;
  }
  return i2c_backplane_read(tarvo_address, box, 0, sizeof registers, &registers) ==
         sizeof registers;
}

void init_tarvo_bkpl_enclosure(uint32_t index) {
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t bay = 0; bay < box.bay_count; bay++) {
    const uint32_t drive = box.starting_drive_index + bay;
    drive_params_entry& entry = drive_params[drive];
    place_in_bay(drive, index, bay);
    memcpy(entry.i2c_drive_bp_id, box.i2c_drive_bp_id, sizeof entry.i2c_drive_bp_id);
    entry.i2c_box_number = 0;
    if (has_drive(drive)) entry.drive_installed = 1;
  }
  if (!take_in_tarvo(index))
    log_alert("%s: PIC not responding for box_index=%d\n", "init_tarvo_bkpl_enclosure", index);
}

void ask_silent_tarvo_again(uint32_t index) {
  const bool has_told_its_name = sas_enclosure[index].tarvo_pic_product_string[0];
  if (!has_told_its_name && take_in_tarvo(index)) drive_led_request_update(every_drive);
}

void tarvo_update_enclosure_drive_info(uint32_t drive, hotplug_action action) {
  constexpr const char* name = "tarvo_update_enclosure_drive_info";
  stack_lock_guard lock;
  if (!drive_is_direct_attached(drive)) {
    log_error("%s: %3u >= %3u\n", name, drive, PALMGR.MaxDirectAttachDevices);
  } else if (action == hotplug_removal) {
    drive_params[drive].drive_installed = 0;
    drive_params[drive].drive_detected_via_sideband = 0;
  } else if (action == hotplug_arrival) {
    hot_add(drive);
  } else {
    log_error("%s: unknown drive_hotplug_state %u for D%03u\n", name, uint32_t{action}, drive);
  }
}

void tarvo_set_drive_led_state(uint32_t drive, uint8_t leds) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[drive];
  if (entry.box_index >= box_count) return;
  bool done = true;
  if (sas_enclosure[entry.box_index].protocol == box_I2C_TARVO) {
    done = set_leds_over_i2c(drive, leds);
  } else if (const uint32_t sep = sep_of(drive); sep != device_not_found) {
    done = !command_failed(send_to_carrier_sep(
        sep, {.command = sep_write_bay_leds, .bay = entry.phys_bay_in_box, .value = leds}));
  }
  note_led_write(drive, leds, done);
}

bool tarvo_read_activity_oneshot(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return false;
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[drive];
  if (drive_is_direct_attached(drive)) {
    uint8_t seen;
    return entry.i2c_device_id == tarvo_address &&
           backplane_read_register(tarvo_address, entry.box_index, tarvo_activity_oneshot, seen) &&
           seen >> drive % bays_per_connector & 1;
  }
  uint8_t reply[4];
  return !command_failed(send_to_carrier_sep(sep_of(drive), {.command = sep_read_activity,
                                                             .bay = entry.phys_bay_in_box,
                                                             .data = reply,
                                                             .length = sizeof reply})) &&
         reply[0] != 0;
}

void tarvo_print_registers(const tarvo_registers& registers) {
  static constexpr const char* lines[] = {
      "Application Version ...... 0x%X\n", "Boot Loader Version ...... 0x%X\n",
      "Type ..................... 0x%X\n", "Status ................... 0x%X\n",
      "Control 1 ................ 0x%X\n", "Control 2 ................ 0x%X\n",
      "Box Number ............... 0x%X\n", "Box Strap ................ 0x%X\n",
      "Drive Install Bits ....... 0x%X\n", "Activity One Shot Bits ... 0x%X\n"};
  static constexpr struct {
    const char* line;
    backplane_led led;
  } leds[] = {{"      Locate ............. %s\n", backplane_led_locate},
              {"      Fault .............. %s\n", backplane_led_fault},
              {"      Predictive Fault ... %s\n", backplane_led_predictive},
              {"      Online ............. %s\n", backplane_led_online},
              {"      Rebuilding ......... %s\n", backplane_led_rebuild}};
  for (uint32_t i = 0; i < std::size(lines); i++) debug_printf(0, lines[i], registers[i]);
  for (uint32_t bay = 0; bay < bays_per_connector; bay++) {
    debug_printf(0, "Bay %d LED\n", bay);
    for (const auto& each : leds) {
      const bool on = registers[tarvo_first_bay_leds + bay] & each.led;
      debug_printf(0, each.line, on ? "On" : "Off");
    }
  }
  char id[17] = {};
  memcpy(id, &registers[tarvo_id_string], 16);
  debug_printf(0, "ID String: %s\n", id);
}
