// The IDLE task: raises the memory-error event when it is flagged.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group idle_events;

void idle_task(uintptr_t);
