// The two notifiers through which the host learns of events: each reads them in order, at its own
// pace, and may keep one host command open until there is one to tell.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

struct event_record;  // src/event/event_log.h

// Guarded by the stack lock, which each answer to a waiting command leaves.
struct event_notifier {
  uint8_t enabled;  // since the first command that named it
  event_record* unread_head;
  uint32_t wait_start;  // of the waiting command
  uint32_t wait_ticks;  // its limit; 0: none
  uint32_t unread_count;
  lreq_struct* request;     // the command that waits for an event
  uint16_t log_read_index;  // in the event log of the configuration image
  uint8_t overflowed;       // it has lost events, at this time
  uint32_t overflow_date;
  uint32_t overflow_time;
};
constexpr uint32_t event_notifier_count = 2;
extern event_notifier event_notifiers[event_notifier_count];

// Before this nobody may log an event.
void init_event_notifier();

// A notifier begins where the other one is, or with the first event since start.
void event_notifier_enable(uint32_t notifier);
// Reads the oldest event that the notifier has not read yet; null when there is none.
const event_record* event_notifier_next(uint32_t notifier);
// Back to the oldest event of the configuration image; event_notifier_count: both notifiers.
void event_notifier_sync_log_index(uint32_t notifier);

// Answers the waiting command with the next event. False when nobody waits, there is none, another
// answer is on its way, or the caller isn't one of the stack's tasks: then the background does it.
bool event_notifier_complete_pending(uint32_t notifier);
void event_notifiers_complete_pending();
// Answers the waiting commands that were sent to this unit's device, or with any_unit all, if need
// be with the event that the notifier is disabled.
void event_notifiers_release(uint32_t unit);
// Ends the waits whose time is over, with an event that says so.
void event_notifiers_end_waits();

handler_result bmic_notify_on_event(lreq_struct& request);
handler_result bmic_async_event_notify(lreq_struct& request);
