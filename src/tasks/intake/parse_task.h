// The PARSE task: finishes start-up, then takes in host commands and runs the work that others
// leave for it.
#pragma once

#include <cstdint>

#include "src/tasks/intake/rest_limit.h"

struct lreq_struct;

void parse_task(uintptr_t);

void wake_parse_task();

// Waits until no other host command is outstanding than `request`, which may be null. Commands to
// physical devices don't count. With `flush` the cache writes out what it holds. False: it
// couldn't, or the limit was over first.
uint8_t quiesce_logical_io(const lreq_struct* request, bool flush, const rest_limit& limit = {});
// No other host command than `own`, which may be null, is outstanding now. Commands to physical
// devices don't count, but while one of them ends, this may be false: only a wait can rely on it.
bool host_io_rests(const lreq_struct* own);
extern const lreq_struct* quiesce_wait_logical;  // the request that such a wait is for
