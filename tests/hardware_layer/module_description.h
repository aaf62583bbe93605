// The hardware layer of a board with a cache module, for tests alone. The module's memory is the
// host's extra region; the region's two free words describe it.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/adapter_table.h"

inline uint32_t module_mib() { return hal_host_adapter_table.extra_region_a; }
// The board has a backup power source of its own, which transformations ask for.
inline bool module_has_power_source() { return hal_host_adapter_table.extra_region_b; }
