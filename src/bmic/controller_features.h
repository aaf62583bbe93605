// The controller features that identify commands report to management tools.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

enum ctlr_feature : uint32_t {
  feature_cache_memory = 3 << 1,
  feature_i2c_working = 1 << 6,
  feature_host_option = 1 << 9,  // the host's start options ask for it
};

extern interlocked<uint32_t> ctlr_feature_flags;

// No command of this controller sets them.
struct controller_options {
  uint8_t set_ready_led;  // on SAS drives
  uint8_t ready_led_inverted;
  uint8_t fault_led_of_missing_member;
};
extern controller_options ctlr_feature_record;
