// The controller's phys: whether they are on, and their link rates.
#pragma once

#include <cstdint>

// Turns on those of the board's SAS phys that the map has; none is ever turned off.
// Returns 0: failures are only logged.
uint32_t phy_enable_sas_phys(uint32_t map);

// Tells whether the limit in the local NVRAM image changed; saving it is the caller's part.
bool phy_set_connector_rate_limit(uint32_t connector, uint8_t rate);

// What the links to the drives can carry, in MB/s.
uint32_t phy_useful_bandwidth();

void phy_cli_init();
