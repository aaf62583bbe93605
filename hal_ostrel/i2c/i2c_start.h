// I2C start.
#pragma once

#include <cstdint>

// Once per load. 0: I2C started, or there is no device; 1: the engine didn't start.
uint32_t HAL_API_I2C_Init();
// The part that follows every set-up of the device.
uint32_t hal_i2c_start();
// Both, for a device in any state: after a sleep it may have been without power.
uint32_t hal_i2c_restart();
