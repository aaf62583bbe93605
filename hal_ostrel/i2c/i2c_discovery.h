// Finds and prints the devices that belong on the server's I2C segments.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"

void hal_i2c_discover();
void hal_i2c_show_flags();

// A device of which only the address is known.
i2c_device_entry hal_i2c_scan_entry(uint8_t bus, uint8_t address);
// Reads, decodes and prints one device. The caller holds the DOZ_I2C mutex and has selected the
// path.
void hal_i2c_probe_print(i2c_device_entry& entry);
