// The PARSE task: finishes start-up, then takes in host commands and runs the work that others
// leave for it.
#pragma once

#include <cstdint>

struct lreq_struct;

void parse_task(uintptr_t);

void wake_parse_task();

// Waits until no other host command is outstanding than `request`, which may be null. With `flush`
// the cache writes out what it holds, and the result says whether it could.
uint8_t quiesce_logical_io(const lreq_struct* request, bool flush);
extern const lreq_struct* quiesce_wait_logical;  // the request that such a wait is for
