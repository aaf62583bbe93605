// I2C_NVRAM_PASSTHRU: raw bytes of the controller's NVRAMs, of a backplane's EEPROM or of a cable's
// memory, for service tools.
#pragma once

#include "src/parse/command_handler.h"

handler_result i2c_nvram_passthru(lreq_struct& request);
// For the debug command line.
void i2c_nvram_passthru_show(const lreq_struct& request, const void* data, uint32_t size);
