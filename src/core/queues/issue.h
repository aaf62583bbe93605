// The one gate through which a physical request leaves for the device layer.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/core/queues/time_limits.h"
#include "src/resource/preq.h"

// reject_none: the request is sent or finished, and may be gone. Else it is still the caller's.
// Any lock state but a spin lock.
preq_reject submit_drive_request(preq_struct& request);

// While IoPathVars.driver_disabled is set, the units, a bit for each, whose host I/O waits.
extern interlocked<uint64_t> units_held_by_removals;
// The new drive whose commands end unsent meanwhile, as it is added after the removal; or
// MAX_BMIC_DRIVES.
extern interlocked<uint32_t> drive_left_for_later;
bool waits_for_removal(const preq_struct& request);

// The rebuild keeps the drive to itself for now: host requests wait although it may be idle.
bool rebuild_window_holds(uint32_t drive);

// The first request that the drive has, or null.
preq_struct* find_outstanding_drive_request(uint32_t drive);

// Writes to SATA drives go out as WRITE AND VERIFY. Set at start, from the local NVRAM.
extern uint8_t write_verify_enabled;
// For the completion: gives such a request its own opcode again.
void undo_write_verify(preq_struct& request);
