// Backplanes that are reached over I2C, and the carriers of their drives.
#pragma once

#include <cstdint>

#include "src/encl/common/hot_plug.h"

void i2c_backplane_api_init();
void discover_i2c_backplanes();
void init_i2c_enclosure();
// Notes which bays hold a drive.
void i2c_check_drive_install_state(uint32_t box);
void i2c_print_backplanes();
void i2c_set_drive_led_state(uint32_t drive);

// A drive came or went: in a box with a Tarvo microcontroller, and in any other.
void tarvo_update_enclosure_drive_info(uint32_t drive, hotplug_action action);
void yc_update_enclosure_drive_info(uint32_t drive, hotplug_action action);

// `status` is the status code of the drive's SES element.
void update_yarrow_carrier_authentication_based_on_ses_status(uint32_t drive, uint8_t status);
// Why tray data are saved.
constexpr uint32_t tray_data_drive_failed = 1;
constexpr uint32_t tray_data_failure_predicted = 2;
constexpr uint32_t tray_data_drive_found = 4;
void save_yarrow_carrier_tray_data(uint32_t drive, uint32_t failure_reason, uint32_t type);
