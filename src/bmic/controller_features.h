// The controller features that identify commands report to management tools.
#pragma once

#include <cstdint>

enum ctlr_feature : uint32_t {
  feature_cache_memory = 3 << 1,
  feature_i2c_working = 1 << 6,
  feature_host_option = 1 << 9,  // the host's start options ask for it
};

extern uint32_t ctlr_feature_flags;
