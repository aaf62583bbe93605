// Requests that others leave for the PARSE task to dispatch.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct lreq_struct;

void queue_for_dispatch(lreq_struct* request);
// Only what queue_for_dispatch has queued. For the PARSE task.
void dispatch_queued_requests();
// For handlers on the PARSE task alone, if a pool is empty or older commands have to end first. The
// task must not wait for a request: the others may all be those of commands that wait for it.
void dispatch_a_tick_later(lreq_struct& request);
bool some_wait_for_next_tick();
// For a failed request that is to be tried again.
void retry_logical_request(lreq_struct& request);
extern uint32_t total_logical_retries;     // without those of cache flushes
extern uint32_t total_flush_lgcl_retries;  // of cache flushes
// For the debug command line, one at a time: dispatched like a host command, once no other command
// is being handled. Clear the flag when the request has completed. False when the tasks are to
// stop: nobody would dispatch it.
[[nodiscard]] bool queue_debug_request(lreq_struct& request);
extern interlocked<uint8_t> debug_request_in_progress;
// For work in a queue of another room that the PARSE task serves. Queue the work first.
void request_deferred_work();

// For the PARSE task, also while a command's handler waits for something.
void process_deferred_work();
// Also begins the commands of the debug command line and of the management processor, and those
// that were put off. Such a command may change units, or wait for all others to end: it must not
// begin within another one.
void process_deferred_work_between_commands();

// The sleep of every task that polls for requests to end: those may need the PARSE task first.
// PARSE serves its deferred work meanwhile, any other task wakes it.
void sleep_serving_deferred_work(uint32_t ticks = 1);
template <class Condition>
void wait_serving_deferred_work(Condition reached) {
  while (!reached()) sleep_serving_deferred_work();
}
