// Surface analysis of units.
#pragma once

#include <cstdint>

// Stops the unit's scan and forgets its state.
void surface_reset_unit(uint32_t unit);
// Seconds of an hour that the next scan may take.
void surface_set_scan_period(uint32_t seconds);
