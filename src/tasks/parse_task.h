// The PARSE task: finishes start-up, then takes in host commands and runs the work that others
// leave for it.
#pragma once

#include <cstdint>

struct lreq_struct;

void parse_task(uintptr_t);
extern uint8_t intake_started;  // the task is in its loop

// Takes in host commands until none is left.
void parse_host_commands();

// For the halt loop after a lock-up: takes host commands in and serves CLI_PASS_THRU, nothing else.
// The PARSE task may be the one that is halted, or wait for the stack lock for ever.
void parse_after_lockup();

void wake_parse_task();
// Wakes the task for work that waits in a queue it serves. Queue the work first.
void request_deferred_work();

// For the halt loop after a lock-up: takes host commands in and serves CLI_PASS_THRU, nothing else.
// The PARSE task may be the one that is halted, or wait for the stack lock for ever.
void parse_after_lockup();

// Has the PARSE task dispatch the request.
void queue_for_dispatch(lreq_struct* request);
// Has the PARSE task dispatch a failed request again.
void retry_logical_request(lreq_struct& request);
// Runs what is queued for the PARSE task. For the PARSE task itself, while it waits for something.
void process_deferred_work();

// The debug command line's request, one at a time: the PARSE task dispatches it like a host
// command. Clear the flag when the request has completed.
void queue_debug_request(lreq_struct& request);
extern uint8_t debug_request_in_progress;

// Host commands handed on and not yet completed.
uint32_t outstanding_logical_io();
// For a host command that may stay open for long: it counts as outstanding no more.
void exclude_from_outstanding(lreq_struct& request);
// Waits until no other host command is outstanding than `request`, which may be null. With `flush`
// the cache writes out what it holds, and the result says whether it could.
uint8_t quiesce_logical_io(const lreq_struct* request, bool flush);
extern const lreq_struct* quiesce_wait_logical;  // on whose behalf somebody waits
