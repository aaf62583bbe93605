// The physical requests that are with a drive, in the order in which their time runs out.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct preq_struct;

// What happens to a request whose time is up. It is moved on with timeout_list_rearm.
using timeout_stage = void (*)(preq_struct* request);

// Guards the list of IoPathVars, which the issue and completion paths change on any thread.
extern spin_lock outstanding_physicals_lock;

// Requests due in the same second keep the order in which they were armed.
void timeout_list_insert(preq_struct* request, uint32_t seconds, timeout_stage stage);
// False, and nothing happens, for a request that isn't on the list.
bool timeout_list_remove(preq_struct* request);

// The request's drive may have got another one before it that is `wanted`, in the given stage, and
// not due. Requests of units wait for the adapter's worker, and may be overtaken by one that was
// sent a second later.
bool timeout_list_any_before(const preq_struct& request, timeout_stage stage,
                             bool (*wanted)(const preq_struct&));

// The first request whose time is up, or null.
preq_struct* timeout_list_due();
// A request may complete at any moment, and even be sent anew for somebody else, while its stage
// runs. Both return false when that happened.
bool timeout_list_still_due(preq_struct* request);
// The `marks` are added to the request's abort_on_timeout.
bool timeout_list_rearm(preq_struct* request, uint32_t seconds, timeout_stage stage,
                        uint8_t marks = 0);

// Adds to the abort_on_timeout of each request that is with the drive.
void timeout_list_mark(uint32_t drive, uint8_t marks);
// The same with preq_beside_read, for those that have another read beside them.
void timeout_list_mark_beside_reads(uint32_t drive);

// The drive's requests in this stage have at least so many seconds from now on. Not the reads of a
// scan: it holds many rows meanwhile, and comes back for them.
void timeout_list_extend(uint32_t drive, uint32_t seconds, timeout_stage stage);

// Asks for an ABORT COMMAND of a request that is still in the given stage.
bool timeout_list_want_abort(preq_struct* request, timeout_stage stage);
// Returns the first request that waits for its ABORT COMMAND and clears its mark; or null.
preq_struct* timeout_list_take_wanted_abort();
