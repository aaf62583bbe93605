// Surface analysis of units.
#pragma once

#include <cstdint>

// Stops the unit's scan and forgets its state.
void surface_reset_unit(uint32_t unit);
