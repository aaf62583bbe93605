// The road of every I2C access: one request at a time selects the path to its device, moves the
// data and restores the path.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/misc/nvram.h"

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
// Bus 254: all buses.
void HAL_API_I2C_ResetBus(uint32_t bus, uint32_t ms);
// Looks again how the platform switches its I2C segments.
void HAL_API_I2C_UpdateTopology();

uint32_t i2c_submit(i2c_request* request);

// For callers that hold the DOZ_I2C mutex: discovery, scans, and navigation.
uint32_t i2c_transfer(i2c_request& request);
bool i2c_select_path(i2c_device_entry& entry);
void i2c_deselect_path(i2c_device_entry& entry);
bool hal_i2c_mux_select(i2c_device_entry& mux, uint8_t channel_mask);
// Architectures whose local EEPROMs sit on every bus don't reach devices of the same address.
bool i2c_address_is_hidden(uint8_t bus, uint8_t address);
