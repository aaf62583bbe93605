// Requests that others leave for the PARSE task to dispatch.
#pragma once

#include <cstdint>

struct lreq_struct;

void queue_for_dispatch(lreq_struct* request);
// For a failed request that is to be tried again.
void retry_logical_request(lreq_struct& request);
extern uint32_t total_logical_retries;     // without those of cache flushes
extern uint32_t total_flush_lgcl_retries;  // of cache flushes
// For the debug command line, one at a time: dispatched like a host command. Clear the flag when
// the request has completed. False when the tasks are to stop: nobody would dispatch it.
[[nodiscard]] bool queue_debug_request(lreq_struct& request);
extern uint8_t debug_request_in_progress;
// For work in a queue of another room that the PARSE task serves. Queue the work first.
void request_deferred_work();

// Dispatches all of it. For the PARSE task, also while it waits for something.
void process_deferred_work();
