// Takes lines back from units that are gone or can't keep their data.
#pragma once

#include <cstdint>

#include "src/cache/config_changes.h"

// A flush of everything succeeds without what the cache holds for a unit in this state.
bool state_is_out_of_service(uint8_t volume_state);
// False also while the unit waits for a cable or the right drive; its data makes that flush fail.
bool state_allows_flushing(uint8_t volume_state);

// Forgets the line's data, dirty or not, and wakes those who wait for its flush. The caller holds
// the stack lock. True when requests wait for write lines and this is one.
bool free_cache_line(uint32_t line);
// As invalidate_unit_cache, for all units out of service; their withheld data stays.
void invalidate_failed_units_cache();
// Waits until no flush of the unit (or of any_unit) is in flight, no fill and no transfer. Leaves
// the stack lock meanwhile; PARSE dispatches its queued requests.
void wait_cache_activity(uint32_t unit);
