// Some changes of the image decide what a unit's data means after a power cut: a member has failed,
// a zone is written for the first time, a block repair is over. Until such a change is on the
// drives, no write to the unit may be acknowledged. The writes themselves go ahead; only their
// completions are held.
//
// Such a change is saved by the background like any other. Once a completion waits for it, the IDLE
// task saves it instead: that task is never paused, and nobody waits for it.
#pragma once

#include <cstdint>

struct lreq_struct;

// Call it with the change, under the same stack lock; any task, any unit or any_unit. It never
// blocks.
void ris_hold_writes_until_saved(uint32_t unit);

// The same for what the unit can do without: if no drive takes the next save, the writes go on.
void ris_hold_writes_for_one_save(uint32_t unit);

// Needs no lock. A path that completes writes without a logical request must not take one while
// this is so.
bool ris_writes_are_held(uint32_t unit);

// For the completion of logical requests. True: the request is kept, and will be completed again
// after the save; as failed if the unit has failed by then, or if the image can't be saved.
bool ris_keep_write_until_saved(lreq_struct& request);

// For commands that have changed the image: the host may be told only when a power cut can't undo
// the change. So this waits up to a minute for a removal that is being dealt with, where save_ris()
// leaves the change to the background. Returns whether it is saved; if not, it stays in the image,
// to be saved later. Leaves the stack lock.
[[nodiscard]] bool ris_save_change_for_host();

// For the IDLE task: saves for the kept writes and completes them. True: some are still waiting.
bool ris_serve_kept_writes();

// Under the stack lock: the number of the snapshot that will have a change which is made now, and
// whether the drives have got that one or a later one.
uint32_t ris_next_snapshot();
bool ris_snapshot_is_saved(uint32_t number);

// For the save, under the stack lock: it has copied the image, and that copy is on the drives.
void ris_note_snapshot_taken();
void ris_note_snapshot_saved();
// No drive took the copy: the writes that wait for it fail.
void ris_note_snapshot_refused();
