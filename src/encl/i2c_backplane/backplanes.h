// Backplanes that are reached over I2C, and the carriers of their drives: what other rooms ask for.
//
// A backplane has an EEPROM that describes its bays (backplane_records.h), and a microcontroller in
// every drive carrier or one for all bays. A carrier gets LEDs and a record of its drive only if it
// proves genuine. No task that must keep going waits for a backplane (see failure_notes.h).
#pragma once

#include <cstdint>

#include "src/encl/common/hot_plug.h"

// In this order, and before encl_init.
void i2c_backplane_api_init();
void discover_i2c_backplanes();
extern uint8_t i2c_backplane_api_initialized;

// Sets up the boxes of the backplanes that were found.
void init_i2c_enclosure();
// Looks at every bay: fails drives that sit there without a link, notices those that were pulled,
// and turns again to microcontrollers that didn't answer.
void i2c_check_drive_install_state(uint32_t box);
void i2c_set_drive_led_state(uint32_t drive);
// The drive's LEDs as a byte of backplane_led.
uint8_t backplane_leds_of(uint32_t drive);

void i2c_print_backplanes();
constexpr uint32_t every_backplane = 16;  // in place of a box
void display_bp_info(uint32_t box);
// Debug commands; the groups of carriers and of Tarvo backplanes share two.
void cli_show_bp_data(uint32_t argc, char** argv);
void yc_cli_register();
void tarvo_cli_register();
void cli_reset_backplane_bus(const char* group, uint32_t argc, char** argv);
void cli_display_bp_info(const char* group, uint32_t argc, char** argv);

// A drive came or went: in a box with a Tarvo microcontroller, and in any other.
void tarvo_update_enclosure_drive_info(uint32_t drive, hotplug_action action);
void yc_update_enclosure_drive_info(uint32_t drive, hotplug_action action);

// A SEP authenticates the carriers of its box itself, and tells the result as the status of the
// slot's element.
enum class carrier_report : uint8_t { nowhere, log, event };  // where failures are told
enum class carrier_check : uint8_t { every_time, until_genuine };
void update_yarrow_carrier_authentication_based_on_ses_status(
    uint32_t drive, uint8_t status, carrier_report report,
    carrier_check check = carrier_check::every_time);
void log_suspect_carrier(uint32_t drive);

// The `type` of a save of tray data: what it is for.
constexpr uint8_t tray_data_drive_failed = 1;
constexpr uint8_t tray_data_failure_predicted = 2;
constexpr uint8_t tray_data_drive_found = 4;
// Waits for the carrier: not for tasks that must keep going.
void save_yarrow_carrier_tray_data(uint32_t drive, uint8_t failure_reason, uint8_t type);
// For a bay of a SAS enclosure whose drive the stack has never seen.
void save_yc_tray_data_inst_not_found(uint32_t box, uint32_t bay);
