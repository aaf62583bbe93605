// The road of every I2C access: one request at a time selects the path to its device, moves the
// data and restores the path.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/misc/nvram/nvram.h"

enum i2c_request_type : uint32_t { i2c_read = 1, i2c_write = 2 };

struct i2c_request {
  i2c_request* next;
  i2c_device_entry* entry;
  uint8_t* buffer;
  uint32_t offset;  // in the device
  uint32_t length;
  uint32_t type;  // i2c_request_type
};

// Bytes moved; short on any failure. Callers must not hold the stack lock, except the halted caller
// after a lock-up.
uint32_t HAL_API_I2C_Read(const nvram_device_descriptor& device, uint32_t offset, uint32_t length,
                          void* buffer);
uint32_t HAL_API_I2C_Write(const nvram_device_descriptor& device, uint32_t offset, uint32_t length,
                           const void* data);
// One bus, or i2c_all_buses.
void HAL_API_I2C_ResetBus(uint32_t bus, uint32_t ms);
// Looks again how the platform switches its I2C segments.
void HAL_API_I2C_UpdateTopology();

uint32_t i2c_submit(i2c_request* request);

// Notes among the controller's features whether I2C works.
void i2c_report_working(bool working);

// The rest is for callers that hold the DOZ_I2C mutex: discovery, scans, and navigation.

uint32_t i2c_transfer(const i2c_request& request);
bool i2c_select_path(const i2c_device_entry& entry);
void i2c_deselect_path(const i2c_device_entry& entry);
bool hal_i2c_mux_select(const i2c_device_entry& mux, uint8_t channel_mask);

// The known device, or null when there is none or more than one.
i2c_device_entry* i2c_find_device(uint8_t bus, uint8_t address);
// How a bus is reached when its devices aren't known. Needs no mutex, like the next.
i2c_bus_type i2c_bus_type_of(uint8_t bus);
// On some boards the controller's own EEPROMs answer on every bus.
bool i2c_hidden_by_local_eeprom(uint8_t bus, uint8_t address);
