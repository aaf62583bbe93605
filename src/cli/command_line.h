// The debug command line: the host's text comes in, one line at a time goes out to the commands.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/base/interlocked.h"

struct lreq_struct;  // src/resource/lreq.h

// Set to stop a long listing; every listing tests it after each element.
extern interlocked<uint8_t> cli_abort_output;
// A command is running: log lines carry no time prefix.
extern std::atomic<bool> cli_command_running;
// The running line was taken by the heartbeat or after a lock-up.
extern bool cli_heartbeat_line;

// For commands that must not run there: true, with a line that says so, after a lock-up and in the
// heartbeat.
bool cli_refused_in_forced_context();

// Serves the debug command line once. Called by the background task, the heartbeat and the halt
// loop after a lock-up.
void cli_poll();

// Input comes in chunks of at most 255 characters; a line ends with a carriage return or a line
// feed. A chunk that begins with two slashes is only shown. 0: taken; 2: earlier input still waits.
uint32_t cli_take_input(const char* text);
// The same with the request's data; 1: there is none.
uint32_t cli_pass_thru_input(lreq_struct* request);
