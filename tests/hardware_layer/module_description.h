// The hardware layer of a board with a cache module, for tests alone. The module's memory is the
// host's extra region; the region's two free words describe it.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/adapter_table.h"

enum module_trait : uint32_t {
  module_power_source = 0x01,  // the board has one of its own, which transformations ask for
  module_charging = 0x02,      // the backend can't protect new data yet
  module_power_restored = 0x04,
};

inline uint32_t module_mib() { return hal_host_adapter_table.extra_region_a; }
inline bool module_has(module_trait trait) { return hal_host_adapter_table.extra_region_b & trait; }
