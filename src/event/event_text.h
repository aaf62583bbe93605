// The texts of events, and the details that go with them.
#pragma once

#include <cstdint>

#include "src/event/event_log.h"

// What the numbers mean depends on the event; one that it doesn't use is 0.
struct event_data {
  uint64_t data1 = 0;
  uint64_t data2 = 0;
  uint32_t data3 = 0;
  uint32_t data4 = 0;
  uint32_t data5 = 0;
};

// A kept event is replayed without what only its own time could tell, such as serial numbers.
enum class event_mode : uint8_t { live, replay };

// Fills the text and the class detail of a record that has its class, subclass and detail.
void event_build_text(event_record& record, const event_data& data, event_mode mode);

// Of drives, units, boxes and the controller.
void event_build_device_text(event_record& record, const event_data& data, event_mode mode);

// Logs one event of a fixed list with random data, for tests of what listens to events.
void event_inject_random();
