// The CMPLT task: completes the physical requests that can't complete where they ended.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

void cmplt_task(uintptr_t);

[[gnu::noinline]] void queue_for_cmplt_task(preq_struct& request);

// A drive has answered the TEST UNIT READY after a bus reset, or failed to: it takes requests
// again, unless that happens too often in a row.
void count_consecutive_drive_errors(preq_struct& request);
