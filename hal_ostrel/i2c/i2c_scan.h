// Looks for devices at every address of a bus.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"

// Bus -2 (also 254): every setting of the bus-select register. 0, or 1 when it couldn't be done; if
// the host refuses the mutex, -2 gives 0, too.
uint32_t hal_i2c_scan(int8_t bus);

// The rest is for callers that hold the DOZ_I2C mutex and have selected the path.

bool hal_i2c_answers(uint8_t address);
// Both return the devices found. Addresses to skip may be 0.
uint32_t hal_i2c_scan_bus(uint8_t bus, uint8_t skip1, uint8_t skip2);
// Looks for the entry's address on every channel of a multiplexer.
uint32_t hal_i2c_scan_mux_for(uint8_t mux_address, i2c_device_entry& entry);
