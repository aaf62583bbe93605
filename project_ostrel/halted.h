// Waits of a context that has locked up. It keeps the stack lock for good, and nobody may sleep
// with that: it polls where others wait.
#pragma once

#include "project_ostrel/locks.h"

// Has the caller locked up?
bool is_halted();

void sleep_or_poll(uint32_t ticks);
