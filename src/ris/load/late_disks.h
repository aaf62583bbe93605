// A shelf may get its power after the controller. Then no disk has the configuration at the start,
// and all of them come later. Once no further one has come for a while, they are loaded as a start
// would, and until then no unit can be made, since that might take their blocks.
#pragma once

#include <cstdint>

// For a disk that has arrived.
void ris_note_late_disk(uint32_t drive);
bool ris_awaits_late_disks();
// For the background, which wakes the PARSE task for it.
bool ris_late_disks_are_complete();
// For the PARSE task, between commands.
void ris_load_late_disks();
