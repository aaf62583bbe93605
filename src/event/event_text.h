// The texts of events, and the details that go with them.
#pragma once

#include <cstdint>

#include "src/event/event_log.h"

// A kept event is replayed without what only its own time could tell, such as serial numbers.
enum class event_mode : uint8_t { live, replay };

// Fills the text and the class detail of a record that has its class, subclass and detail.
void event_build_text(event_record& record, const event_data& data, event_mode mode);

// Logs one event of a fixed list with random data, for tests of what listens to events.
void event_inject_random();
