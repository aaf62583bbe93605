// The surface analysis of drives in the background.
#pragma once

#include <cstdint>

// Seconds of an hour that the next scan may take.
void surface_set_scan_period(uint32_t seconds);
