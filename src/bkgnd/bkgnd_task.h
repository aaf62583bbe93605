// The BKGND task: rebuild, expansion, surface analysis and periodic jobs.
#pragma once

#include <cstdint>

void bkgnd_task(uintptr_t);
