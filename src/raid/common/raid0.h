// RAID 0: striping without redundancy.
#pragma once

#include "src/raid/common/pieces.h"
#include "src/raid/common/raid_methods.h"

extern const raid_methods raid0_methods;

// Writes always hold their range, or the copy of a member to a spare could undo one that is under
// way. Reads mind the locks only while the background works on the unit.
stripe_order raid0_stripe_order(const lreq_struct& request);
