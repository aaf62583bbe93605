// The two readers of the event log through which the host learns of events.
#pragma once

struct lreq_struct;  // src/resource/lreq.h

// Host commands that wait for an event.
extern lreq_struct* event_notify_request0;
extern lreq_struct* event_notify_request1;

void init_event_notifier();
