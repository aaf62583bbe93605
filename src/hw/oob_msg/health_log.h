// The health log that the server's management processor keeps of the controller.
#pragma once

#include <cstdint>

struct event_data;  // src/event/event_text.h

void quorm_text_ring_init();
// Every event goes to the health log, too.
void quorm_log_event(uint16_t event_class, uint16_t subclass, uint16_t detail,
                     const event_data& data);
