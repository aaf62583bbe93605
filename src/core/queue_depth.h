// How many commands each drive gets at a time: `qdepth_limit` and `bmic_qdepth_limit`.
#pragma once

#include <cstdint>

// The override in the local NVRAM image; this value and 0 leave each drive its own depth.
constexpr uint16_t no_queue_depth_override = 65535;

// From the drive's own depths, its write cache setting and the override.
void update_drive_queue_depth(uint32_t drive);
void update_all_drive_queue_depths();
// Has the background task do it.
void request_queue_depth_update(uint32_t drive);
void update_flagged_drive_queue_depths();
