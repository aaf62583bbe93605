// Flushes of a unit. Only writes that were answered matter to a SYNCHRONIZE CACHE, and those are in
// its members' caches. FLUSH_CACHE first waits for the unit's open writes that came before it, and
// so does a SYNCHRONIZE CACHE where the controller's cache answers writes early. Commands on the
// bypass aren't counted. A member that fails its flush is failed, and the unit's flush is good, if
// the unit can do without it. No task waits with it. One flush runs for each unit; what comes
// meanwhile shares the next one, so a steady load can't put it off.
#pragma once

#include "src/base/interlocked.h"

struct lreq_struct;

enum class open_writes : uint8_t { pass, wait_for };

// All of this is for the PARSE task. Completes the request.
void flush_unit(lreq_struct& request, open_writes unanswered);
// The same for all units, and the drives that belong to none. It is refused if data may be lost.
void flush_everything(lreq_struct& request);
// Waits, and leaves the request to the caller.
void flush_everything_and_wait(lreq_struct& request);
// For flushes whose turn has come.
void continue_flushes();
bool has_flush_to_continue();

// For a read or write of the host, before anything can hold it up: later flushes of the unit that
// wait for open writes do so until the request is freed. Reads hold up none.
void have_flushes_wait_for(lreq_struct& request);
// Any task: data that was answered is gone with a member's cache, also outside of a flush. The next
// flush of the unit fails, once.
void set_unit_has_lost_data(uint32_t unit, bool lost);
// Any task, inside the stack lock: the drive has failed in its units. Whatever takes its index
// before a flush ends has nothing to do with it.
void have_flushes_do_without(uint32_t drive);
// Any task: the last request or member that a flush waits for is done, or a removal is.
void wake_flushes();
