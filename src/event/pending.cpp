// Answers for what isn't built yet.
#include "src/event/event_notifier.h"

lreq_struct* event_notify_request0;
lreq_struct* event_notify_request1;
