// Prints of the I2C engines' registers.
#pragma once

void i2c_dump_registers();
void i2c_dump_bte();
