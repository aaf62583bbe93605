// The IDLE task. It has nothing to do in this system.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group idle_events;

void idle_task(uintptr_t);
void wake_idle_task();
