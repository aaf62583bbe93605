// I2C start.
#pragma once

#include <cstdint>

// Once per load. 0: I2C started, or there is no device; 1: the engine didn't start.
uint32_t HAL_API_I2C_Init();
// The part that follows every set-up of the device.
uint32_t hal_i2c_start();
// Sets the device up and starts I2C, whatever state a sleep without power has left the device in.
uint32_t hal_i2c_restart();
