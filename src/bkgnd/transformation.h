// Units whose data moves to a new layout.
#pragma once

#include <cstdint>

struct logical_cfg;
struct lreq_struct;

// The unit waits for a transformation or goes through one.
bool expand_unit_is_queued(uint32_t unit);
// The layout that holds the request's blocks now. Waits while they are being moved.
logical_cfg* logical_request_to_logical_data(lreq_struct& request);
// Goes on with a transformation that the last power loss interrupted.
void expand_resume();
// Takes a completed request off the list of those that use the old layout.
void expand_request_done(lreq_struct& request);

extern lreq_struct* expand_lreq;  // reserved for the transformation
