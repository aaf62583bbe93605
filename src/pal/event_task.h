// The PAL_EVENT task: handles arrivals, removals and other events of devices.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct lreq_struct;  // src/resource/lreq.h

extern event_group pal_events;
extern lreq_struct* pal_event_lreq;  // reserved for the task's commands

void PAL_MGR_EventTask(uintptr_t);
