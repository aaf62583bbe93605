// Driver of the block transfer engine: bursts of up to 128 bytes through a window of 16.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"

// Bytes moved.
uint32_t i2c_bte_read(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                      uint8_t* buffer);
uint32_t i2c_bte_write(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                       const uint8_t* data);
// Addresses a device and reads one byte: an i2c_completion.
uint32_t i2c_bte_probe(uint8_t address);
