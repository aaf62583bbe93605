// The manager of the devices that the platform layer found.
#pragma once

#include <cstdint>

// Drive indexes in use: every loop over drives ends here.
uint32_t max_drives_on_controller();
