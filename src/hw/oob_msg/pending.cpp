// Answers for what isn't built yet.
#include "src/hw/oob_msg/health_log.h"

void quorm_text_ring_init() {}
void quorm_log_event(uint16_t, uint16_t, uint16_t, const event_data&) {}
void quorm_queue_text(text_event_code, uint8_t, const char*) {}
uint32_t quorm_collect_step(std::span<uint8_t>) { return 0; }
