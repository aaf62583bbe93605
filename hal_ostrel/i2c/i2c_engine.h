// Driver of the logic device's I2C master engine. Callers hold the DOZ_I2C mutex and are outside
// the stack lock: everything here may sleep.
#pragma once

#include <cstdint>

#include "hal_ostrel/i2c/i2c_device.h"

// The device has two engines on one bus: one moves single bytes, the other blocks of them.
enum class i2c_engine : uint8_t { master, block };

enum i2c_completion : uint32_t {
  i2c_acknowledged = 0,
  i2c_not_acknowledged = 1,
  i2c_timed_out = 0x10,
};

// The engine hangs, and somebody waits for the background to pause. Then no wait is worth its time
// and no recovery is begun, whichever task is at it: the background may be next in line.
bool i2c_has_to_make_way();

uint32_t i2c_wait_complete(i2c_engine engine);
// Microseconds waited: 20 ms at most.
uint32_t i2c_wait_while_busy(i2c_engine engine);
// The same; an engine that takes too long is recovered.
uint32_t i2c_wait_bus_not_busy(i2c_engine engine);

bool i2c_detect_device(uint8_t address);
// Waits for the end of a device's write cycle.
void i2c_ack_poll(i2c_engine engine, uint8_t address);

// Bytes moved.
uint32_t i2c_byte_write(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                        const uint8_t* data);
uint32_t i2c_byte_read(const i2c_device_entry& entry, uint32_t offset, uint32_t count,
                       uint8_t* buffer);
