// Brings the I2C engines into a usable state, at start and after a fault.
#pragma once

#include <cstdint>

// 0, or 1 when the engine can't be used.
uint32_t i2c_engine_init();
// Resets the engine out of any state, dumps its registers and sets it up again.
void i2c_engine_restart();

// Tries ever stronger means until the engine and the bus are healthy. The bus-select code stays,
// but multiplexers may lose their channels. The device with this address (0: none) is addressed for
// writing. 1 when the engine reports an error or the device doesn't answer; 0 else, even if a line
// is still held: look at the lines.
uint32_t i2c_reset_engine(uint8_t address);

// After repeated time-outs: is it the engine, or only the device? Recovers the engine if it fails
// to read the controller's own EEPROM. False when that was in vain.
bool i2c_check_engine(uint8_t address);

// A recovery in vain takes minutes. For a minute after i2c_check_engine has tried one, whatever
// came of it, this asks at the price of one time-out whether the engine completes anything again;
// callers with more than one device or attempt to go stop when it doesn't.
bool i2c_engine_responds();
// As after a recovery in vain: for callers that nobody can wait for that long.
void i2c_doubt_engine();
