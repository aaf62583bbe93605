// Writing the live image to the drives that carry it.
//
// Three rules make the image safe against power cuts:
//
// - A save writes a snapshot to one of a drive's two copies after the other, with flushes around
//   them where the drive's cache is on, and counts only passes that write. It begins with the copy
//   that the last save failed to write: the other may be the only good one.
// - Before the next save, spoilt and lagging copies are rewritten with the winner's bytes, the copy
//   in use last (repair.h). So no drive is ever more than one save behind, but for one that refuses
//   them and that a unit needs.
// - While a change that gives data its meaning is unsaved, the unit's write completions are held,
//   and the IDLE task saves for them (write_hold.h).
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

// The stack lock guards these.
extern uint8_t ris_is_valid_for_saving;        // set by the load and by SET_CONFIG
extern interlocked<uint8_t> ris_save_pending;  // the image has changed; the background will save it
extern interlocked<uint8_t> ris_save_in_progress;
extern uint8_t ris_save_redo;           // the running save has to write once more
extern uint32_t ris_lacks_second_copy;  // by drive; the load, the repair and the saves note it
extern interlocked<uint32_t> ris_last_save_time;  // in ticks: the latest call of save_ris; 0: none

// Takes the buffers and requests of the save; once, at the start.
void ris_save_init();

// Call it after changing the image, inside or outside the stack lock; it leaves the lock while it
// waits. When it returns the change is on the drives, with these exceptions. A task that must not
// block, and any task during a discovery or while a removal is being dealt with, only sets
// ris_save_pending. If a save is running, only PARSE, MANAGEMENT and BKGND wait for it: it may
// itself wait for any other task. Nothing is saved if no drive takes the image, or while
// ris_can_be_saved_later() is false. See src/ris/image/write_hold.h for what must not wait.
void save_ris();

// For the drive with this index in the image. A start knows by that which copies are earlier states
// of the latest one.
void ris_note_image_taken(uint32_t index, uint32_t crc);
void ris_note_image_refused(uint32_t index, uint32_t crc);

// Keeps every save away until ris_resume_saves. False when a running one doesn't end in time. What
// was to be saved meanwhile is saved later.
[[nodiscard]] bool ris_suspend_saves(uint32_t longest_wait);  // in ticks
void ris_resume_saves();

// True also if there has been no save.
bool ris_last_save_is_older_than(uint32_t ticks);

// False: there is no image, or the stack is in a state in which it saves none.
bool ris_can_be_saved();
// The same once the drives take requests again: they are held while a removal is handled.
bool ris_can_be_saved_later();
