// The boxes of I2C backplanes, and the drives in their bays. Declared in backplanes.h.
#include <algorithm>
#include <utility>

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
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/encl/ses/ses_pages.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/ris/state/drive_failure.h"

namespace {

void initialize_late() {
  const uint32_t connected = get_backplane_presence_map();
  debug_printf(0, "isI2Cbackplane():%u\n", 1);
  debug_printf(0, "board_get_i2c_sideband_type():%u\n", board_get_i2c_sideband_type());
  debug_printf(0, "get_backplane_presence_map():0x%X (int=0x%X ext=0x%X)\n", connected, connected,
               hw_board.get_ext_backplane_map ? hw_board.get_ext_backplane_map() : 0);
  debug_printf(0, "i2c_backplane_api_initialized:%u\n", i2c_backplane_api_initialized);
  log_error("%s: I2C BP present but not intialized, trying it\n", "init_i2c_enclosure");
  i2c_backplane_api_init();
}

uint32_t i2c_get_valid_bay_count(const bp_data& backplane) {
  constexpr const char* name = "i2c_get_valid_bay_count";
  if (!backplane.has_valid_id()) {
    log_alert("%s: Invalid backplane ID. id=0x%04X\n", name, backplane.id());
    return bays_per_connector;
  }
  const uint32_t bays = described_bay_count(backplane);
  if (bays >= 1 && bays <= bays_per_connector) return bays;
  log_alert("%s: Bad bay count -- addr=%x bay_count=%u\n", name, backplane.eeprom_addr, bays);
  log_alert("%s: Adjusting bay count to %u\n", name, bays_per_connector);
  return bays_per_connector;
}

void place_drive(uint32_t drive, uint32_t box, uint32_t bay_index, const bp_data& backplane) {
  if (!backplane.eeprom_valid) {
    return encl_set_direct_attached_bay(drive, bay_occupancy::if_device_present);
  }
  fill_in_yc_enclosure_map(drive, box, bay_index, i2c_yc_addr_of_box_bay(box, bay_index));
  drive_params[drive].i2c_drive_bp_id[0] = backplane.record.backplane_id_MSB;
  drive_params[drive].i2c_drive_bp_id[1] = backplane.record.backplane_id_LSB;
}

// The first number that a genuine carrier tells, or else the one that the box had before.
uint8_t number_told_by_carriers(const SAS_ENCLOSURE_DATA& box) {
  for (uint32_t bay = 0; bay < box.bay_count; bay++) {
    const drive_params_entry& entry = drive_params[box.starting_drive_index + bay];
    if (entry.authentic_kr_yarrow_carrier == carrier_genuine && entry.i2c_box_number)
      return entry.i2c_box_number;
  }
  return box.box_on_port;
}

void init_box(uint32_t index, const bp_data& backplane) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  encl_init_i2c_box(index, i2c_get_valid_bay_count(backplane));
  box.present = 1;
  box.i2c_drive_bp_id[0] = static_cast<uint8_t>(backplane.id() >> 8);
  box.i2c_drive_bp_id[1] = static_cast<uint8_t>(backplane.id());
  if (backplane.has_type(backplane_with_tarvo)) {
    box.protocol = box_I2C_TARVO;
    return init_tarvo_bkpl_enclosure(index);
  }
  box.protocol = box_I2C;
  for (uint32_t bay = 0; bay < box.bay_count; bay++)
    place_drive(box.starting_drive_index + bay, index, bay, backplane);
  box.box_on_port = number_told_by_carriers(box);
}

// Finds a drive whose carrier or microcontroller sees it, while its link is silent.

bool i2c_sees_drive(uint32_t drive, uint32_t index, uint32_t bay_index, uint8_t address) {
  const bool by_tarvo = sas_enclosure[index].protocol == box_I2C_TARVO;
  const uint8_t number = by_tarvo ? uint8_t{tarvo_drive_install} : uint8_t{carrier_i2c_address};
  uint8_t value;
  if (!backplane_read_register(address, index, number, value)) return false;
  return !by_tarvo || (value >> bay_index & 1 && drive < MAX_BMIC_DRIVES);
}

uint8_t address_of_bay(uint32_t index, uint32_t drive) {
  const uint8_t bay = drive_params[drive].phys_bay_in_box;
  const uint32_t protocol = sas_enclosure[index].protocol;
  const uint8_t address =
      protocol == box_I2C_TARVO ? tarvo_address : i2c_get_yc_addr_from_bay(index, bay);
  if (address == no_i2c_address) {
    log_error("%s: bad yc addr. box_index=%d D%03u bay=%u protocol=%x\n",
              "i2c_get_yc_addr_from_box_drive", index, drive, bay, protocol);
  }
  return address;
}

void take_in_carrier(uint32_t drive, uint32_t index, uint8_t address) {
  drive_params_entry& entry = drive_params[drive];
  entry.authentic_kr_yarrow_carrier = carrier_unreachable;  // until it has answered
  const uint8_t result = authenticate_yarrow_carrier(address, index);
  entry.authentic_kr_yarrow_carrier = result;
  if (result != carrier_genuine) return;
  entry.i2c_device_id = address;
  entry.box_index = static_cast<uint8_t>(index);
  yc_read_carrier_info(drive, index);
}

void detect_drive(uint32_t drive, uint32_t index, uint32_t bay_index) {
  constexpr uint32_t time_for_a_link = 30 * ticks_per_second;
  drive_params_entry& entry = drive_params[drive];
  if (entry.drive_installed || entry.phys_bay_in_box == no_bay) {
    entry.bay_first_seen_time = 0;
    return;
  }
  const uint8_t address = address_of_bay(index, drive);
  if (address == no_i2c_address) return;
  const bool seen = i2c_sees_drive(drive, index, bay_index, address);
  if (entry.drive_installed) return;  // it came meanwhile
  if (!seen) {
    entry.bay_first_seen_time = 0;
    entry.drive_detected_via_sideband = 0;
    return;
  }
  const uint32_t now = OS_time_get();
  if (entry.bay_first_seen_time == 0) {
    entry.bay_first_seen_time = std::max(now, 1u);
  } else if (now - entry.bay_first_seen_time > time_for_a_link) {
    entry.bay_first_seen_time = 0;
    entry.drive_detected_via_sideband = 1;
    if (sas_enclosure[index].protocol == box_I2C) take_in_carrier(drive, index, address);
  }
}

void i2c_detect_yc_carriers(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t bay = 0; box.present && bay < box.bay_count; bay++)
    detect_drive(box.starting_drive_index + bay, index, bay);
}

// The bay showed a fault for the missing link, and still does unless its carrier was exchanged. The
// LEDs of a Tarvo backplane stay as they are when the drive goes. Somebody may be looking for the
// bay by its locate LED.
constexpr bool shows_fault_only(uint8_t leds) {
  return (leds & ~backplane_led_locate) == backplane_led_fault;
}
// Marks a carrier that doesn't answer as unreachable.
bool still_shows_fault(uint32_t drive, uint32_t index, uint32_t bay_index) {
  drive_params_entry& entry = drive_params[drive];
  uint8_t leds;
  if (sas_enclosure[index].protocol == box_I2C_TARVO) {
    const auto number = static_cast<uint8_t>(tarvo_first_bay_leds + bay_index);
    uint8_t drives;
    if (backplane_read_register(tarvo_address, index, tarvo_drive_install, drives) &&
        !(drives >> bay_index & 1))
      return false;
    return !backplane_read_register(tarvo_address, index, number, leds) || shows_fault_only(leds);
  }
  if (!backplane_read_register(entry.i2c_device_id, index, carrier_control_1, leds)) {
    entry.authentic_kr_yarrow_carrier = carrier_unreachable;
    return false;
  }
  return shows_fault_only(leds);
}

// For a connected drive whose carrier didn't answer when it was asked last.
void ask_carrier_again(uint32_t drive, uint32_t index) {
  const uint8_t address = i2c_get_yc_addr_from_bay(index, drive_params[drive].phys_bay_in_box);
  uint8_t reported;
  if (address == no_i2c_address ||
      !backplane_read_register(address, index, carrier_i2c_address, reported))
    return;
  drive_params[drive].drive_installed = 1;
  take_in_carrier(drive, index, address);
  if (drive_params[drive].authentic_kr_yarrow_carrier != carrier_genuine) return;
  save_yarrow_carrier_tray_data(drive, failure_none, tray_data_drive_found);
  drive_led_request_update(drive);
}

void check_bay(uint32_t drive, uint32_t index, uint32_t bay_index) {
  drive_params_entry& entry = drive_params[drive];
  if (entry.bay_missed_leds) drive_led_request_update(drive);
  if (sas_enclosure[index].protocol == box_I2C && pal_device(drive).DevPresStatus == 1 &&
      entry.authentic_kr_yarrow_carrier == carrier_unreachable)
    ask_carrier_again(drive, index);
  const bool with_carriers = sas_enclosure[index].protocol == box_I2C;
  if (pal_device(drive).DevPresStatus == 1) {
    entry.drive_detected_via_sideband = 0;
  } else if (entry.drive_detected_via_sideband && !entry.drive_installed) {
    encl_report_missing_phy_link(index, drive, entry.phys_bay_in_box);
    if (with_carriers) {
      save_yarrow_carrier_tray_data(drive, entry.init_failure_reason, tray_data_drive_failed);
    }
  } else if (entry.drive_installed &&
             (!with_carriers || entry.authentic_kr_yarrow_carrier == carrier_genuine) &&
             !still_shows_fault(drive, index, bay_index)) {
    entry.drive_installed = 0;
    entry.drive_detected_via_sideband = 0;
    drive_led_request_update(drive);
  }
}

}  // namespace

void init_i2c_enclosure() {
  stack_lock_guard lock;
  if (!i2c_backplane_api_initialized) initialize_late();
  const uint32_t connected = get_backplane_presence_map();
  for (uint32_t index = 0; index < hw_board.internal_signal_group_count; index++) {
    const bp_data* const backplane = backplane_of_box(index);
    const uint8_t known_number = sas_enclosure[index].box_on_port;
    if (encl_is_sideband_box(index)) encl_reset_box(index);
    if (!backplane || !(connected >> index & 1) || backplane->eeprom_addr == no_i2c_address)
      continue;
    // Hosts may ask for the number before a microcontroller tells it again.
    sas_enclosure[index].box_on_port = known_number;
    init_box(index, *backplane);
  }
  drive_params[sgpio_device].box_index = no_box;
  drive_params[sgpio_device].phys_bay_in_box = no_bay;
}

void i2c_check_drive_install_state(uint32_t index) {
  if (index >= backplane_limit) {
    log_alert("%s: invalid box_index = %d\n", "i2c_check_drive_install_state", index);
    return;
  }
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (backplanes_are_left_alone() || box.tarvo_pic_in_bootloader) return;
  if (box.protocol == box_I2C_TARVO) ask_silent_tarvo_again(index);
  i2c_detect_yc_carriers(index);
  for (uint32_t bay = 0; box.present && bay < box.bay_count; bay++)
    check_bay(box.starting_drive_index + bay, index, bay);
}

// LEDs

uint8_t backplane_leds_of(uint32_t drive) {
  const drive_led& led = drive_params[drive].led;
  const auto lit = [](uint32_t on, backplane_led bit) { return on ? uint8_t{bit} : uint8_t{0}; };
  const bool blinks = blink_request.duration && blink_request.drive[drive] & blink_led;
  if (!drive_led_use_overrides(drive)) {
    const uint8_t state = led.DriveControlLed;
    return lit(state & drive_led_fault, backplane_led_fault) |
           lit(state & drive_led_predictive, backplane_led_predictive) |
           lit(blinks, backplane_led_locate) |
           lit(state & drive_led_configured, backplane_led_online) |
           lit(state & drive_led_do_not_remove, backplane_led_do_not_remove) |
           lit(state & drive_led_rebuild, backplane_led_rebuild);
  }
  const auto& element = led.overrides;
  return lit(element.byte2 & slot_fault.mask, backplane_led_fault) |
         lit(element.header & slot_predicted_failure.mask, backplane_led_predictive) |
         lit(blinks || element.byte1 & led_override_identify, backplane_led_locate) |
         lit(element.byte0 & slot_ok.mask, backplane_led_online) |
         lit(element.byte1 & slot_do_not_remove.mask, backplane_led_do_not_remove) |
         lit(element.byte0 & slot_rebuilding.mask, backplane_led_rebuild);
}

void note_led_write(uint32_t drive, uint8_t leds, bool done) {
  const bool had_missed = std::exchange(drive_params[drive].bay_missed_leds, !done);
  if (!done && !had_missed)
    log_alert("attempt to set led state (0x%X) for D%03u failed\n", leds, drive);
}

void i2c_set_drive_led_state(uint32_t drive) {
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[drive];
  if (entry.box_index < box_count && sas_enclosure[entry.box_index].protocol == box_I2C_TARVO)
    return tarvo_set_drive_led_state(drive, backplane_leds_of(drive));

  const uint8_t carrier = entry.authentic_kr_yarrow_carrier;
  if (!drive_is_direct_attached(drive)) return;
  if (carrier != carrier_genuine && carrier != carrier_not_genuine) return;
  const uint8_t address = entry.i2c_device_id;
  const uint8_t leds = carrier == carrier_genuine ? backplane_leds_of(drive) : 0;
  if (!i2c_is_valid_backplane_subsystem_addr(address)) {
    debug_printf(0, "Invalid I2C backplane subsystem address for D%03u\n", drive);
  } else {
    const bool done = backplane_write_register(address, entry.box_index, carrier_control_1, leds) ||
                      entry.init_failure_reason == failure_removed || backplanes_are_left_alone();
    note_led_write(drive, leds, done);
  }
}
