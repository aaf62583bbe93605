// The events that wait for the PAL_EVENT task, oldest first. Guarded by the stack lock. The callers
// of event_task_is_running, removals_hold_host_io, oldest_event, discard_waiting_plug_events and
// abandon_removal hold it; the other functions take it.
#pragma once

#include "src/pal/event_task.h"

// At the start, before any event can come. Takes no lock.
void create_event_ring();

// While the task doesn't run, at the start and in a rescan, events wait and hold no host I/O.
void set_event_task_running(bool running);
bool event_task_is_running();

bool removals_hold_host_io();
// The event keeps its place until it is retired. Null: none waits.
PALMGR_EVT* oldest_event();
// Whether it was handled or not: also lets go of the host I/O that it held.
void retire_oldest_event();

// The device table is being emptied, and the scan that follows sees by itself what has come or
// gone.
void discard_waiting_plug_events();
// The device keeps its entry and its handle until the table is emptied.
void abandon_removal(const PALMGR_EVT& removal);
