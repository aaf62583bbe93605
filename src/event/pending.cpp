// Answers for what isn't built yet.
#include "src/event/event_log.h"

void _log_event(uint16_t, uint16_t, uint16_t, uint64_t, uint64_t, uint32_t, uint32_t, uint32_t) {}
