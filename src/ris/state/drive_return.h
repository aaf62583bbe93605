// Bringing a failed drive back into service.
#pragma once

#include <cstdint>

// Blocks. True: the drive came up. If its units refused it then, `drive_present` is 0 again.
bool unfail_device(uint32_t drive);
// Has a present drive rebuilt as if it were new. False: one of its units is in no state for that.
bool force_rebuild_of_drive(uint32_t drive);
