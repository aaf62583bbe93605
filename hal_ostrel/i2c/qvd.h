// The server's logic device, generations QVD4 and QVD5.
#pragma once

#include "hal_ostrel/hw/hal_adapter.h"

// Derives the register pointers from the adapter's kind and reg_base, makes the deferred
// procedures, installs the operations and unmasks the interrupt of a QVD5.
void qvd_adapter_init(HAL_ADAPTER& adapter);

// Writes the bus-select register and gives the lines a tick to settle. Callers hold the DOZ_I2C
// mutex.
void qvd_select(HAL_ADAPTER& adapter, uint32_t code);

// From now on completions are polled and the device's interrupt stays masked.
void qvd_switch_to_polling(HAL_ADAPTER& adapter);
