// SYNCHRONIZE CACHE to a unit: waits for the unit's reads and writes that came before it, then for
// its members' caches. Commands on the bypass aren't counted: only writes that were answered
// matter, and those are in the caches. A member that fails its flush is failed, and the unit's
// flush is good, if the unit can do without it. No task waits with it. One flush runs for each
// unit; what comes meanwhile shares the next one, so a steady load can't put it off.
#pragma once

#include "src/base/interlocked.h"

struct lreq_struct;

// All of this is for the PARSE task. Completes the request.
void flush_unit(lreq_struct& request);
// The same for all units, and the drives that belong to none. It is refused if data may be lost.
void flush_everything(lreq_struct& request);
// Waits, and leaves the request to the caller.
void flush_everything_and_wait(lreq_struct& request);
// For flushes whose turn has come.
void continue_flushes();
bool has_flush_to_continue();

// For a read or write of the host, before anything can hold it up: later flushes of the unit wait
// until the request is freed.
void have_flushes_wait_for(lreq_struct& request);
// Any task: the last request or member that a flush waits for is done, or a removal is.
void wake_flushes();
