// How many commands each drive gets at a time: `qdepth_limit` and `bmic_qdepth_limit`.
#pragma once

#include <cstdint>

// The override in the local NVRAM image; this value and 0 leave each drive its own depth.
constexpr uint16_t no_queue_depth_override = 65535;

// What the firmware keeps of a drive whose queue it shares with the host's direct path.
constexpr uint16_t least_firmware_depth = 8;

// `wanted`, where 0 is no limit, or what all adapters take at a time if that is less. An adapter
// refuses any more, and would at once get the same request again.
uint16_t depth_that_adapters_take(uint16_t wanted);
// What the drive takes with its write cache as it is set.
uint16_t drive_own_queue_depth(uint32_t drive);

// Sets both limits by the drive's own depths, its write cache setting and the override.
void update_drive_queue_depth(uint32_t drive);
void update_all_drive_queue_depths();
// Has the background task do it.
void request_queue_depth_update(uint32_t drive);
void update_flagged_drive_queue_depths();
