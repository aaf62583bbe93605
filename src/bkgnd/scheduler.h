// Which background operation goes on.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

// Runs a step of at most one operation. `idle_ticks` is the time since the host was last active;
// 0: it is. True when there is more to do at once.
bool bkgnd_schedule_step(uint32_t now, bool force_monitor, uint32_t idle_ticks);

// The longer ago the last complete scan, the less surface analysis waits for the host to be idle.
// `delay`, the configured wait, and `idle` are in tenths of a second.
bool surface_analysis_is_due(uint32_t now, uint32_t delay, uint32_t idle);
extern interlocked<uint8_t> sa_safe_to_run;           // surface analysis may go on
extern interlocked<uint32_t> surface_wait_remaining;  // until it may, in tenths of a second

// Whether a rebuild cuts its transfers into pieces, so that host requests can come in between.
extern uint8_t cascaded_rebuild_active;
enum cascaded_rebuild : uint32_t {
  cascaded_rebuild_on = 0,
  cascaded_rebuild_off = 1,
  cascaded_rebuild_when_idle = 2,
};
extern uint32_t cascaded_rebuild_state;
