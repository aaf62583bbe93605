// The PARSE task: finishes start-up, then takes in host commands and runs the work that others
// leave for it.
#pragma once

#include <cstdint>

struct lreq_struct;

void parse_task(uintptr_t);

void wake_parse_task();

// For the halt loop after a lock-up: takes host commands in and serves CLI_PASS_THRU, nothing else.
// The PARSE task may be the one that is halted, or wait for the stack lock for ever.
void parse_after_lockup();

// Has the PARSE task dispatch the request.
void queue_for_dispatch(lreq_struct* request);
// Has the PARSE task dispatch a failed request again.
void retry_logical_request(lreq_struct& request);
// Runs what is queued for the PARSE task. For the PARSE task itself, while it waits for something.
void process_deferred_work();

// Host commands handed on and not yet completed.
uint32_t outstanding_logical_io();
// Waits until no other host command is outstanding than `request`, which may be null. With `flush`
// the cache writes out what it holds, and the result says whether it could.
uint8_t quiesce_logical_io(const lreq_struct* request, bool flush);
