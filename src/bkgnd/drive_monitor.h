// When the background looks through the drives' monitoring data.
#pragma once

#include <cstdint>

extern uint8_t drive_monitor_holdoff;    // seconds to wait after a drive arrived
extern uint8_t drive_monitor_requested;  // the next background pass runs it
