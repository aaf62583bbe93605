// Answers for what isn't built yet.
#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/hw/hal_interrupts.h"

uint32_t hal_msix_interrupt(void*, uint64_t, uint64_t, uint64_t) { return 0; }
uint32_t hal_line_interrupt(void*, uint64_t, uint64_t, uint64_t) { return 0; }
HAL_ADAPTER hal_adapter;
uint32_t hal_device_init() { return 1; }
