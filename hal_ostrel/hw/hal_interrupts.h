// Interrupts of the server's logic device, as the host delivers them.
#pragma once

#include <cstdint>

uint32_t hal_msix_interrupt(void* host_context, uint64_t a, uint64_t b, uint64_t c);
uint32_t hal_line_interrupt(void* host_context, uint64_t a, uint64_t b, uint64_t c);

// Tells the log of interrupts that came without a device. For the heartbeat.
void hal_report_stray_interrupts();
