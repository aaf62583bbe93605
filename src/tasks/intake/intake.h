// How host commands are taken in, and the count of those that are outstanding.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct lreq_struct;

// Takes in host commands until none is left, or no request for one. For the PARSE task.
void parse_host_commands();
// The next logical request that is released has to wake the PARSE task.
extern interlocked<uint8_t> intake_awaits_request;
// The command that the management processor's channel has fetched, if any. Also for the PARSE task.
void take_mailbox_command();
// The host's commands that were put off and whose time has come. Also for the PARSE task.
void begin_put_off_commands();
// Answers them with an error instead.
void abort_put_off_commands();
extern uint32_t alloc_logical_stall_c2;  // looks that left a command queued for lack of a request
// Takes in only what the bypass has handed back, for a handler that waits for earlier commands, as
// long as there is a request for each.
void dispatch_second_tries();
bool has_second_tries();
// For the halt loop after a lock-up: serves a CLI_PASS_THRU, and leaves all other host commands in
// the queue. The PARSE task may be the one that is halted, or wait for the stack lock for ever.
void parse_after_lockup();

// Host commands handed on and not yet completed.
uint32_t outstanding_logical_io();
// Whether the request is one of the outstanding ones. One from the debug command line isn't.
bool counts_as_outstanding(const lreq_struct& request);
// For a host command that may stay open for long: takes it off the outstanding count.
void exclude_from_outstanding(lreq_struct& request);
