// The CMPLT task: completes the physical requests that can't complete where they ended.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

void cmplt_task(uintptr_t);

[[gnu::noinline]] void queue_for_cmplt_task(preq_struct& request);

// The TEST UNIT READY after a bus reset has ended, well or not: the drive takes requests again. A
// drive that is gone, or fails this too often in a row, is failed.
void count_consecutive_drive_errors(preq_struct& request);
