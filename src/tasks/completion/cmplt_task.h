// The CMPLT task: completes the physical requests that can't complete where they ended.
#pragma once

#include <cstdint>

void cmplt_task(uintptr_t);
