// What is due for a unit whose drive failed or was exchanged.
#pragma once

#include <cstdint>

#include "src/tasks/io_path.h"

struct unit_pending {
  uint8_t media_exchanged;
  uint8_t spare_activation;            // its spares turn: the PARSE task may put one in
  uint8_t spare_activation_requested;  // the background spins its spares up first
};
extern unit_pending unit_pending_flags[unit_count];

// IoPathVars.spare_activation_state.
enum spare_activation : uint8_t {
  spare_activation_idle = 0,
  spare_activation_wanted = 1,
  spare_activation_ready = 2,
};
