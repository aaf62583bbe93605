// The controller's events, as texts in the health log.
#include <algorithm>
#include <iterator>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/event/event_text.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/hw/oob_msg/health_producers.h"
#include "src/hw/oob_msg/health_records.h"

namespace {

// How the log knows an event.
struct event_message {
  uint8_t event_class;
  uint8_t subclass;
  uint8_t detail;
  uint8_t code;
  uint8_t severity;  // text_event_severity
};
constexpr event_message quorm_event_map[] = {
    {0, 1, 0, 1, 11},    {1, 0, 0, 2, 11},     {1, 0, 1, 3, 12},     {1, 1, 0, 4, 11},
    {1, 1, 1, 5, 12},    {1, 2, 0, 6, 11},     {1, 2, 1, 7, 12},     {1, 5, 0, 8, 11},
    {1, 5, 1, 9, 12},    {1, 6, 0, 10, 11},    {1, 6, 1, 11, 12},    {1, 6, 2, 12, 11},
    {1, 6, 3, 13, 12},   {1, 6, 4, 14, 13},    {1, 6, 5, 15, 12},    {1, 6, 8, 16, 11},
    {1, 6, 9, 17, 12},   {1, 7, 0, 18, 11},    {2, 2, 0, 19, 11},    {2, 2, 1, 20, 12},
    {2, 2, 2, 21, 13},   {2, 4, 0, 22, 12},    {2, 4, 1, 23, 12},    {2, 6, 0, 24, 12},
    {2, 6, 8, 25, 12},   {2, 6, 10, 26, 12},   {2, 6, 11, 27, 12},   {2, 7, 0, 28, 11},
    {2, 8, 0, 29, 11},   {2, 9, 0, 30, 13},    {2, 9, 1, 31, 11},    {2, 9, 2, 32, 11},
    {3, 0, 0, 33, 11},   {3, 0, 1, 34, 12},    {3, 0, 2, 35, 13},    {3, 1, 0, 36, 11},
    {3, 1, 2, 37, 13},   {4, 0, 0, 38, 11},    {4, 0, 1, 39, 11},    {4, 0, 2, 40, 12},
    {4, 0, 3, 41, 12},   {4, 1, 0, 42, 13},    {4, 1, 1, 43, 13},    {5, 0, 0, 44, 12},
    {5, 0, 1, 45, 12},   {5, 0, 2, 46, 11},    {5, 0, 3, 47, 11},    {5, 1, 0, 48, 11},
    {5, 1, 1, 49, 12},   {5, 2, 0, 50, 12},    {5, 2, 1, 51, 12},    {5, 2, 2, 52, 13},
    {5, 2, 3, 53, 12},   {5, 2, 4, 54, 13},    {5, 2, 5, 55, 13},    {10, 1, 0, 56, 12},
    {10, 2, 0, 57, 12},  {2, 1, 0, 58, 11},    {5, 2, 6, 59, 12},    {5, 2, 7, 60, 13},
    {3, 4, 0, 61, 11},   {3, 4, 1, 62, 12},    {3, 4, 2, 63, 13},    {2, 6, 12, 64, 11},
    {4, 0, 4, 65, 11},   {4, 1, 3, 66, 12},    {4, 2, 0, 67, 12},    {2, 4, 2, 68, 12},
    {2, 4, 4, 69, 11},   {2, 4, 5, 70, 11},    {2, 4, 6, 71, 11},    {2, 0, 0, 72, 13},
    {2, 0, 1, 73, 11},   {2, 0, 2, 74, 11},    {2, 0, 3, 75, 11},    {2, 10, 0, 76, 11},
    {13, 0, 1, 77, 13},  {13, 0, 2, 78, 13},   {14, 0, 0, 79, 13},   {14, 0, 1, 80, 13},
    {14, 0, 2, 81, 13},  {14, 0, 3, 82, 13},   {14, 0, 4, 83, 13},   {14, 0, 5, 84, 13},
    {14, 0, 6, 85, 13},  {14, 1, 0, 86, 13},   {14, 1, 1, 87, 12},   {14, 1, 2, 88, 13},
    {14, 1, 3, 89, 13},  {14, 1, 4, 90, 13},   {14, 1, 5, 91, 12},   {14, 1, 6, 92, 13},
    {14, 1, 7, 93, 12},  {14, 1, 8, 94, 12},   {14, 1, 9, 95, 13},   {14, 2, 0, 96, 12},
    {14, 2, 1, 97, 11},  {14, 2, 2, 98, 13},   {14, 2, 3, 99, 12},   {14, 2, 4, 100, 11},
    {14, 2, 5, 101, 12}, {14, 2, 6, 102, 11},  {14, 2, 7, 103, 13},  {14, 2, 8, 104, 12},
    {14, 2, 9, 105, 11}, {14, 2, 10, 106, 13}, {14, 3, 0, 107, 12},  {14, 3, 1, 108, 11},
    {14, 5, 0, 109, 11}, {14, 5, 1, 110, 11},  {14, 5, 2, 111, 11},  {14, 5, 3, 112, 11},
    {14, 7, 0, 113, 13}, {14, 7, 1, 114, 13},  {14, 7, 2, 115, 12},  {14, 7, 3, 116, 13},
    {14, 4, 0, 117, 11}, {14, 4, 1, 118, 11},  {14, 4, 2, 119, 12},  {14, 6, 0, 120, 12},
    {14, 6, 1, 121, 12}, {14, 6, 2, 122, 12},  {14, 6, 3, 123, 12},  {14, 8, 0, 125, 13},
    {14, 0, 7, 126, 13}, {14, 1, 10, 127, 13}, {14, 1, 11, 128, 13}, {3, 5, 1, 129, 11},
    {3, 5, 2, 130, 13},  {5, 5, 0, 131, 11},   {3, 5, 0, 132, 13},   {2, 12, 0, 143, 12},
    {2, 12, 1, 144, 13}, {16, 0, 0, 145, 13},  {16, 0, 1, 146, 13},  {16, 0, 2, 147, 13},
    {16, 1, 0, 148, 12}, {16, 1, 1, 149, 12},  {16, 1, 2, 150, 12},
};
static_assert(std::size(quorm_event_map) == 139);
constexpr event_code event_queue_overflow = {0, 1, 0};
constexpr uint16_t overflow_code = 1;

constexpr uint32_t ring_length = 300;
constexpr uint32_t last_ordinary_entry = ring_length - 1;
constexpr uint32_t text_size = 256;

struct text_entry {
  uint16_t code;
  uint8_t severity;
  uint16_t length;
  char time[23];
  char text[text_size];
};

// Guarded by the stack lock.
constinit text_entry quorm_text_ring[ring_length] = {};
uint32_t first_entry;
uint32_t entry_count;
bool overflowed;  // the overflow itself is queued

const event_message* message_of(uint16_t event_class, uint16_t subclass, uint16_t detail) {
  const auto found = std::ranges::find_if(quorm_event_map, [&](const event_message& row) {
    return row.event_class == event_class && row.subclass == subclass && row.detail == detail;
  });
  return found == std::end(quorm_event_map) ? nullptr : found;
}

// The last place is kept for the news that texts are missing, which the first refusal queues.
bool has_place_for(uint16_t code) {
  if (entry_count < last_ordinary_entry) {
    if (code != overflow_code) overflowed = false;
    return true;
  }
  if (entry_count == ring_length) return false;
  if (code == overflow_code) return true;
  if (!overflowed) {
    overflowed = true;
    quorm_log_event(event_queue_overflow.event_class, event_queue_overflow.subclass,
                    event_queue_overflow.detail, {});
  }
  return false;
}

uint32_t record_type_of(const text_entry& entry) {
  if (entry.severity >= text_event_critical && entry.severity <= text_event_informational) {
    return entry.severity;
  }
  log_error("Invalid Quorm Event Severity (%u). Defaulting to Informational\n", entry.severity);
  return text_event_informational;
}

bool append_event(health_area& area, const text_entry& entry) {
  // With the terminator.
  uint8_t payload[sizeof(health_event_record) + sizeof entry.time + text_size + 1] = {};
  const health_event_record record = {.event_code = 0xFF, .message_code = entry.code};
  uint32_t length = sizeof record;
  memcpy(payload, &record, length);
  const auto add = [&](const char* text, size_t size) {
    memcpy(payload + length, text, size);
    length += static_cast<uint32_t>(size);
  };
  add(entry.time, strnlen(entry.time, sizeof entry.time));
  add(entry.text, entry.length);
  return quorm_append_record(area, {health_kind::once, record_type_of(entry), health_while_running},
                             payload, length + 1);
}

}  // namespace

void quorm_text_ring_init() {
  stack_lock_guard lock;
  first_entry = entry_count = 0;
  overflowed = false;
}

void quorm_log_event(uint16_t event_class, uint16_t subclass, uint16_t detail,
                     const event_data& data) {
  if (event_class == 0 && subclass == 0) return;
  const event_message* const message = message_of(event_class, subclass, detail);
  if (!message) return;
  event_record record = {.event_class = event_class, .subclass = subclass, .detail = detail};
  event_build_text(record, data, event_mode::live);
  quorm_queue_text(static_cast<text_event_code>(message->code), message->severity, record.text);
}

void quorm_queue_text(text_event_code code, uint8_t severity, const char* text) {
  const auto length = static_cast<uint16_t>(strnlen(text, text_size));
  if (!length) return;
  stack_lock_guard lock;
  if (!has_place_for(code)) return;
  text_entry& entry = quorm_text_ring[(first_entry + entry_count) % ring_length];
  entry = {.code = code, .severity = severity, .length = length};
  debug_print_timestamp(entry.time, sizeof entry.time);
  memcpy(entry.text, text, length);
  entry_count++;
}

void quorm_drain_text_events(health_area& area) {
  constexpr uint32_t most_for_an_event = 347 + sizeof(health_event_record);
  while (entry_count && area.room() > most_for_an_event) {
    if (!append_event(area, quorm_text_ring[first_entry])) return;
    first_entry = (first_entry + 1) % ring_length;
    entry_count--;
  }
}
