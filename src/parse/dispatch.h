// Hands each logical request to its handler.
#pragma once

#include "src/parse/command_handler.h"

// The request may be gone afterwards.
void dispatch_logical_request(lreq_struct& request);

// For requests that other tasks than PARSE dispatch. It leaves the stack lock meanwhile.
void dispatch_beside_parse_task(lreq_struct& request);
// The PARSE task calls it, under the stack lock, before it exchanges a failed member. Until the
// lock is left, nobody is looking up a request's drives, but requests may be under way to them.
void await_dispatches_beside_parse_task();

// Reads and writes of units.
handler_result dispatch_read_write(lreq_struct& request);
