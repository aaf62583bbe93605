// The stages of a rebuild, for the sources of this folder. All run in the BKGND task.
#pragma once

#include <cstdint>

#include "src/bkgnd/rebuild.h"
#include "src/tasks/io_path.h"

// A bit for each drive whose last rebuild ended at an unreadable source. Guarded by the
// stack lock.
extern uint32_t rebuild_failed_drives;
// The target has missed writes since the rebuild began. Guarded by the stack lock.
extern bool rebuild_target_lost;
// The drives have, or may soon have, an image from which the rebuild would go on after a power cut.
// Guarded by the stack lock.
extern bool rebuild_position_is_stored;

inline bool in_manual_mode() { return IoPathVars.more_cfg_flags & manual_rebuild_mode; }

// The layout that holds the unit's data now.
logical_cfg& rebuild_layout_of(uint32_t unit);
// The image's record from which an interrupted rebuild goes on.
rebuild_record& rebuild_checkpoint();

// A transfer of this many blocks is small on every kind of disk.
constexpr uint32_t small_rebuild_transfer = 256;
// As many whole strips as suit the disk that is being rebuilt, and the memory; a part of one if
// even that is too large.
uint32_t rebuild_transfer_blocks();

// Sets IoPathVars.rebuild_running if it finds a drive to rebuild.
void rebuild_pick_next();
// Prepares the drives of the rebuild that has just been picked or resumed. False: it cannot run.
bool rebuild_prepare_drives();

// The drives are no longer those, or in the states, that the rebuild began with.
bool rebuild_must_be_abandoned();
// One transfer. Returns 0, also without progress when the background is to pause or the transfer
// has to be repeated in small ones, or the one of the row_result_bits that ends the rebuild.
uint32_t rebuild_sub_step();
