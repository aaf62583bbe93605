// The small duties of the background task, each of which finds out for itself whether it is due.
#pragma once

#include <cstdint>

struct background_demand {
  uint32_t idle_ticks;  // since the host was last active; 0: it is
  bool force_monitor;   // a monitoring pass has waited too long for the host to be idle
};

// `now` in ticks.
background_demand bkgnd_housekeeping(uint32_t now);
