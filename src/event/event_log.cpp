#include "src/event/event_log.h"

#include <algorithm>
#include <iterator>

#include "project_ostrel/locks.h"
#include "src/cli/print/host_time.h"
#include "src/drive/common/connector_mode.h"
#include "src/event/event_notifier.h"
#include "src/event/event_text.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

event_notifier event_notifiers[event_notifier_count];

namespace {

constexpr uint32_t ring_length = 300;
constexpr uint32_t most_unread = ring_length - 1;
constexpr uint16_t any_detail = 0xFFFF;

// Guarded by the stack lock.
constinit event_record event_ring[ring_length] = {};
event_record* event_write_position;
uint32_t event_sequence;                      // of the latest event in the ring
bool event_ring_suspended;                    // it is full, and there is no notifier to read it
constinit event_record overflow_record = {};  // tells a notifier that it has lost events
bool init_event_notifier_done;

event_record* after(event_record* record) {
  return record == &event_ring[most_unread] ? event_ring : record + 1;
}

uint16_t after(uint16_t log_index) {
  return static_cast<uint16_t>((log_index + 1) % event_log_length);
}

// Told only while they are news: of equal ones the ring holds one, the configuration none.
bool is_transient(const event_code& code) {
  switch (code.event_class) {
    case 0:  // the notifiers
      return true;
    case 2:  // the controller's cache and bus speed
      return code.subclass == 4 || code.subclass == 5;
    case 4:  // the drives' error logs, firmware and wear
      return code.subclass == 1;
    default:
      return false;
  }
}

bool is_told_in_switch_mode(uint16_t event_class, uint16_t subclass) {
  switch (event_class) {
    case 0:   // the notifiers
    case 15:  // what a root broadcasts
      return true;
    case 1:  // hot plug of drives, other devices and boxes
      return subclass == 0 || subclass == 5 || subclass == 6;
    case 2:  // the controller's memory
      return subclass == 1;
    default:
      return false;
  }
}

uint16_t first_detail_word(const event_record& record) {
  return from_bytes<le16>(record.class_detail);
}

// Among `count` records from `first` on.
bool is_queued(event_record* first, uint32_t count, const event_code& code, uint64_t data1) {
  for (event_record* record = first; count > 0; record = after(record), count--) {
    if (record->event_class == code.event_class && record->subclass == code.subclass &&
        record->detail == code.detail &&
        first_detail_word(*record) == static_cast<uint16_t>(data1)) {
      return true;
    }
  }
  return false;
}

bool any_notifier_enabled() {
  return std::any_of(std::begin(event_notifiers), std::end(event_notifiers),
                     [](const event_notifier& notifier) { return notifier.enabled; });
}

// Every notifier still has such an event to read.
bool is_old_news(const event_code& code, uint64_t data1) {
  if (!any_notifier_enabled()) return is_queued(event_ring, event_sequence, code, data1);
  return std::all_of(std::begin(event_notifiers), std::end(event_notifiers),
                     [&](const event_notifier& notifier) {
                       return !notifier.enabled ||
                              is_queued(notifier.unread_head, notifier.unread_count, code, data1);
                     });
}

void mark_overflowed(event_notifier& notifier) {
  const firmware_clock now = host_time_read();
  notifier.overflowed = 1;
  notifier.overflow_date = now.date;
  notifier.overflow_time = now.seconds;
}

void drop_oldest(event_notifier& notifier) {
  notifier.unread_head = after(notifier.unread_head);
  notifier.unread_count--;
}

// Makes room for the record that is about to be written, and counts it unless events are missing
// before it.
void count_new_record(event_notifier& notifier) {
  if (notifier.overflowed) {
    if (notifier.unread_count) drop_oldest(notifier);
    return;
  }
  if (++notifier.unread_count <= most_unread) return;
  mark_overflowed(notifier);
  drop_oldest(notifier);
}

// Without a notifier the ring keeps the first events since start, and notes that others are lost.
bool ring_takes_events() {
  const bool takes = any_notifier_enabled() || event_sequence < most_unread;
  if (!takes && !event_ring_suspended) {
    for (event_notifier& notifier : event_notifiers) mark_overflowed(notifier);
  }
  event_ring_suspended = !takes;
  return takes;
}

void queue_event(const event_code& code, const event_data& data, uint32_t time) {
  if (!ring_takes_events()) return;
  if (is_transient(code) && is_old_news(code, data.data1)) return;
  for (event_notifier& notifier : event_notifiers) {
    if (notifier.enabled) count_new_record(notifier);
  }
  const firmware_clock now = host_time_read();
  event_record& record = *event_write_position;
  record = {};
  record.time = time;
  record.event_class = code.event_class;
  record.subclass = code.subclass;
  record.detail = code.detail;
  record.sequence = ++event_sequence;
  record.date = now.date;
  record.time_of_day = now.seconds;
  event_build_text(record, data, event_mode::live);
  event_write_position = after(event_write_position);
}

// The entry reaches the drives with the next save. Asks for one when the last is an hour old.
void keep_event(const event_code& code, const event_data& data, uint32_t time) {
  event_log_section* log = ris_event_log();
  if (!log) return;
  const firmware_clock now = host_time_read();
  const auto index = static_cast<uint16_t>(log->write_index % event_log_length);
  event_log_entry& entry = log->entries[index];
  entry.event_class = code.event_class;
  entry.subclass = code.subclass;
  entry.detail = code.detail;
  entry.data[0] = static_cast<uint32_t>(data.data1);
  entry.data[1] = static_cast<uint32_t>(data.data2);
  entry.data[2] = data.data3;
  entry.data[3] = data.data4;
  entry.data[4] = data.data5;
  entry.date = now.date;
  entry.time_of_day = now.seconds;
  entry.time = time;
  entry.sequence = event_sequence;

  const uint16_t next = after(index);
  log->write_index = next;
  log->count = static_cast<uint16_t>(std::min<uint32_t>(log->count + 1u, event_log_length));
  for (event_notifier& notifier : event_notifiers) {
    if (notifier.log_read_index == next) notifier.log_read_index = after(next);
  }
  if (ris_last_save_time == 0 || OS_time_get() - ris_last_save_time > ticks_per_hour) {
    ris_save_pending = 1;
  }
}

struct alert_row {
  event_code event;  // the detail may be any
  uint32_t alert;
  bool in_switch_mode;
};
constexpr alert_row event_host_alert_table[] = {
    {{1, 0, any_detail}, 2, true},   {{1, 4, any_detail}, 2, true},  {{1, 5, any_detail}, 2, true},
    {{1, 6, any_detail}, 2, true},   {{1, 7, any_detail}, 2, false}, {{2, 9, any_detail}, 3, false},
    {{15, 0, any_detail}, 3, false}, {{4, 0, 0}, 4, false},          {{4, 0, 2}, 4, false},
    {{4, 0, 3}, 4, false},           {{5, 0, any_detail}, 5, false},
};

void alert_host(const event_code& code) {
  const host_transport_row& transport = IoPathVars.transport;
  if (!transport.notify || !transport.supports_direct_path || !transport.supports_direct_path()) {
    return;
  }
  for (const alert_row& row : event_host_alert_table) {
    const event_code& event = row.event;
    const bool meant = event.event_class == code.event_class && event.subclass == code.subclass &&
                       (event.detail == any_detail || event.detail == code.detail);
    if (meant && (row.in_switch_mode || !in_switch_mode())) transport.notify(row.alert);
  }
}

}  // namespace

void init_event_notifier() {
  event_write_position = event_ring;
  event_sequence = 0;
  event_ring_suspended = false;
  for (event_notifier& notifier : event_notifiers) notifier = {};
  quorm_text_ring_init();
  event_notifier_sync_log_index(event_notifier_count);
  init_event_notifier_done = true;
  overflow_record.subclass = 1;
  event_build_text(overflow_record, {}, event_mode::live);
}

void _log_event(event_code event, const event_data& data) {
  const auto [event_class, subclass, detail] = event;
  if (in_switch_mode() && !is_told_in_switch_mode(event_class, subclass)) return;
  stack_lock_guard lock;
  if (!init_event_notifier_done) {
    lock_up(LOCKUP_EVENT_NOTIFY_NOT_INITIALIZED, std::source_location::current(),
            "init_event_notifier_done");
  }
  const event_code code = {static_cast<uint16_t>(event_class & ~event_not_kept), subclass, detail};
  const uint32_t time = OS_time_get() / ticks_per_second;
  quorm_log_event(code.event_class, subclass, detail, data);
  queue_event(code, data, time);
  if (!(event_class & event_not_kept) && !is_transient(code)) keep_event(code, data, time);
  alert_host(code);
  event_notifiers_complete_pending();
}

void event_notifier_enable(uint32_t number) {
  stack_lock_guard lock;
  event_notifier& notifier = event_notifiers[number];
  const event_notifier& other = event_notifiers[1 - number];
  if (notifier.enabled) return;
  notifier.enabled = 1;
  if (!other.enabled) {
    notifier.unread_head = event_ring;
    notifier.unread_count = event_sequence;
    return;
  }
  notifier.unread_head = other.unread_head;
  notifier.unread_count = other.unread_count;
  notifier.overflowed = other.overflowed;
  notifier.overflow_date = other.overflow_date;
  notifier.overflow_time = other.overflow_time;
}

const event_record* event_notifier_next(uint32_t number) {
  if (number >= event_notifier_count) return nullptr;
  event_notifier& notifier = event_notifiers[number];
  if (notifier.unread_count) {
    const event_record* record = notifier.unread_head;
    drop_oldest(notifier);
    return record;
  }
  if (!notifier.overflowed) return nullptr;
  overflow_record.date = notifier.overflow_date;
  overflow_record.time_of_day = notifier.overflow_time;
  notifier.overflowed = 0;
  notifier.unread_head = event_write_position;
  return &overflow_record;
}

void event_notifier_sync_log_index(uint32_t number) {
  if (number > event_notifier_count) return;
  const event_log_section* log = ris_event_log();
  const bool full = log && log->count == event_log_length;
  const uint16_t oldest = full ? after(static_cast<uint16_t>(log->write_index)) : uint16_t{0};
  for (uint32_t i = 0; i < event_notifier_count; i++) {
    if (number == i || number == event_notifier_count) event_notifiers[i].log_read_index = oldest;
  }
}
