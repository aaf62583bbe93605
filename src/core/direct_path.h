// The host's direct path to drives, past the controller.
#pragma once

#include <cstdint>

// Decides again which units and drives the host may reach directly.
void aio_reevaluate_paths();

extern uint8_t monitor_aio_qdepth;
extern uint32_t aio_qdepth_monitor_interval;  // in seconds
// Shares the drive's queue anew between the direct path and the stack. True: its share changed.
bool aio_adjust_drive_qdepth(uint32_t drive);
