// The one-second clock of the stack.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern volatile uint32_t heartbeat_seconds;  // since start
extern event_group heartbeat_events;

void heartbeat_task(uintptr_t);
