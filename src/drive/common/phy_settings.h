// Link rates of the controller's phys.
#pragma once

#include <cstdint>

// Tells whether the limit in the local NVRAM image changed; saving it is the caller's part.
bool phy_set_connector_rate_limit(uint32_t connector, uint8_t rate);
