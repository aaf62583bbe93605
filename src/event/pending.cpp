// Answers for what isn't built yet.
#include "src/event/event_log.h"
#include "src/event/event_notifier.h"

void _log_event(uint16_t, uint16_t, uint16_t, uint64_t, uint64_t, uint32_t, uint32_t, uint32_t) {}

lreq_struct* event_notify_request0;
lreq_struct* event_notify_request1;
void init_event_notifier() {}
