// The IDLE task. It saves the configuration for writes that wait for it.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group idle_events;

void idle_task(uintptr_t);
void wake_idle_task();
