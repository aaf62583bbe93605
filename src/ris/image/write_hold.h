// Some changes of the image decide what a unit's data means after a power cut: a member has failed,
// a zone is written for the first time, a block repair is over. Until such a change is on the
// drives, no write to the unit may be acknowledged. The writes themselves go ahead; only their
// completions are held.
#pragma once

#include <cstdint>

struct lreq_struct;

// Call it with the change, under the same stack lock; any task, any unit or any_unit. It never
// blocks, and sees to the save itself, even while the background is paused.
void ris_hold_writes_until_saved(uint32_t unit);

// Needs no lock. A path that completes writes without a logical request must not take one while
// this is so.
bool ris_writes_are_held(uint32_t unit);

// For the completion of logical requests. True: the request is kept, and will be completed again
// after the save.
bool ris_keep_write_until_saved(lreq_struct& request);
