// The controller's events.
#pragma once

#include <cstdint>

void _log_event(uint16_t event_class, uint16_t subclass, uint16_t detail, uint64_t data1,
                uint64_t data2, uint32_t data3, uint32_t data4, uint32_t data5);
