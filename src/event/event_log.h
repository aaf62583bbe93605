// The controller's events: what is told of one to the host, and what is kept with the
// configuration.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/event/event_codes.h"

// Any task may log an event, inside or outside the stack lock; but the lock may be left meanwhile.
void _log_event(event_code event, const event_data& data = {});

// An event as the host receives it.
struct event_record {
  le32 time;  // seconds since the stack started
  le16 event_class;
  le16 subclass;
  le16 detail;
  uint8_t class_detail[64];
  char text[80];
  le32 sequence;  // from 1
  le32 date;      // as in firmware_clock, like the next
  le32 time_of_day;
  uint8_t reserved[22];
};
static_assert(offsetof(event_record, text) == 0x4A);
static_assert(offsetof(event_record, sequence) == 0x9A);
static_assert(sizeof(event_record) == 188);

// An event as the configuration image keeps it.
struct event_log_entry {
  le16 event_class;
  le16 subclass;
  le16 detail;
  le16 reserved;
  le32 data[5];
  le32 date;
  le32 time_of_day;
  le32 time;
  le32 sequence;
};
static_assert(offsetof(event_log_entry, date) == 28);
static_assert(sizeof(event_log_entry) == 44);

constexpr uint32_t event_log_length = 128;

// The image's section.
struct event_log_section {
  uint8_t header[32];
  le16 count;
  le16 write_index;
  event_log_entry entries[event_log_length];
};
static_assert(offsetof(event_log_section, entries) == 36);
