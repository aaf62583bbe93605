// The server's logic device, generations QVD4 and QVD5.
#pragma once

#include "hal_ostrel/hw/hal_adapter.h"

// Derives the register pointers from the adapter's kind and reg_base and installs the operations.
void qvd_adapter_init(HAL_ADAPTER& adapter);
