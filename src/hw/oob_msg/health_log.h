// The health log that the server's management processor keeps of the controller.
#pragma once

#include <cstdint>
#include <span>

#include "src/cli/print/format.h"

struct event_data;  // src/event/event_codes.h

void quorm_text_ring_init();
// For every event. The health log takes those that have a message code.
void quorm_log_event(uint16_t event_class, uint16_t subclass, uint16_t detail,
                     const event_data& data);

// Puts the next portion of the log into the area. Returns the bytes used.
uint32_t quorm_collect_step(std::span<uint8_t> area);

enum text_event_code : uint16_t {
  text_event_unit_changed = 133,
  text_event_transformation = 134,
  text_event_cache_configured = 136,
  text_event_setting_changed = 139,
  text_event_connector_mode = 140,
};
enum text_event_severity : uint8_t {
  text_event_critical = 11,
  text_event_non_critical = 12,
  text_event_informational = 13,
};
// From any thread, but under no spin lock: it takes the stack lock.
void quorm_queue_text(text_event_code code, uint8_t severity, const char* text);
template <class... Arguments>
void quorm_queue_text_event(text_event_code code, uint8_t severity, const char* format,
                            const Arguments&... arguments) {
  char text[256];
  bounded_snprintf(text, sizeof text, format, arguments...);
  quorm_queue_text(code, severity, text);
}
