// What the commands of the performance statistics share with those who count.
#pragma once

#include <cstdint>

#include "src/bmic/performance_record.h"

void pms_clear();
void pms_copy_counts(pms_counts& copy);
// Subtracts what `reported` has: what was counted since stays. All maxima, also its own, become 0.
void pms_forget(pms_counts& reported);
// Ends the interval that the statistics cover; the heartbeat does so every second.
void pms_advance_interval();

// Adds to the record what is sampled once a second, as it is now.
void pms_take_sample(pms_record& record);
// The host's requests to a unit that the drives or the cache have.
uint32_t pms_active_requests(uint32_t unit);
// As `vol_flags`.
uint32_t pms_volume_flags(uint32_t unit);
