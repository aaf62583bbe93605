// The PAL_EVENT task: handles arrivals, removals and other events of devices.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group pal_events;

void PAL_MGR_EventTask(uintptr_t);
