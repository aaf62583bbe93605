// The events that wait for the PAL_EVENT task, oldest first. Guarded by the stack lock.
#pragma once

#include "src/pal/event_task.h"

void create_event_ring();

// Before the first event is taken: from now on a removal holds host I/O until it is handled.
void event_task_starts();

// The event keeps its place until it is retired. Null: none waits.
PALMGR_EVT* oldest_event();
// Whether it was handled or not: also lets go of the host I/O that it held.
void retire_oldest_event();

// The device table is being emptied, and the scan that follows finds these devices by itself.
void discard_waiting_arrivals();
