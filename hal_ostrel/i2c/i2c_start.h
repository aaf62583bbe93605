// I2C start, and the discovery and scans that tell what is on the server's I2C segments.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"

// 0: I2C started, or there is no device; 1: the engine didn't start.
uint32_t HAL_API_I2C_Init();
// The part of the start that follows every set-up of the device.
uint32_t hal_i2c_start();

void hal_i2c_discover();
// Bus -2 (also 254): every setting of the bus-select register. 0, or 1 without a device.
uint32_t hal_i2c_scan(int8_t bus);
void hal_i2c_show_flags();

// For callers that hold the DOZ_I2C mutex; they return the devices found.
uint32_t hal_i2c_scan_bus(uint8_t bus, uint8_t skip1, uint8_t skip2);
uint32_t hal_i2c_scan_mux_for(uint8_t mux_address, uint8_t address, i2c_device_entry& entry);
// Reads, decodes and prints one device.
void hal_i2c_probe_print(i2c_device_entry& entry);
