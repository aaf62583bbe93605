#include "src/event/event_notifier.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/text_ring.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/connector_mode.h"
#include "src/event/event_log.h"
#include "src/event/event_text.h"
#include "src/resource/lreq.h"
#include "src/ris/ris.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr sense_code sense_notifier_busy = {sense_medium_error, 0x11};  // or not waiting

struct event_reply {
  event_record event;
  uint8_t reserved[324];
};
static_assert(sizeof(event_reply) == 512);

// One answer is on its way at a time, whichever notifier's.
event_reply event_host_reply_buffer;
interlocked<uint32_t> event_reply_in_progress;

// How the host asks, in the command's 32-bit block value.
struct notify_options {
  uint32_t bits;
  bool answer_at_once() const { return bits & 0x01; }
  bool read_log() const { return bits & 0x06; }
  bool rewind_log() const { return bits & 0x04; }
  bool discard_unread() const { return bits & 0x08; }
  uint32_t notifier() const { return bits >> 4 & 3; }
  bool wants_log_lines() const { return bits & 0x8000; }
  uint32_t seconds() const { return bits >> 16; }
};

notify_options options_of(const lreq_struct& request) {
  return {static_cast<uint32_t>(request.block)};
}

// With the stack lock held, which it leaves meanwhile. The request is gone afterwards.
void event_reply_to_host(const event_record& record, lreq_struct& request) {
  event_reply_in_progress = 1;
  event_host_reply_buffer.event = record;
  stack_lock_pause outside;
  reply(request, event_host_reply_buffer);
  event_reply_in_progress = 0;
  logical_request_complete(&request);
}

event_record without_time(uint16_t event_class, const event_data& data = {}) {
  event_record record = {};
  record.event_class = event_class;
  event_build_text(record, data, event_mode::live);
  return record;
}

// The next line of the debug log; the log has a reader for each notifier.
bool reply_with_log_line(uint32_t number, lreq_struct& request) {
  char line[sizeof event_record::text - 1];
  const uint32_t length = text_ring_read(sob_ring, number, line, sizeof line);
  if (!length) return false;
  event_reply_to_host(without_time(11, {reinterpret_cast<uint64_t>(line), length}), request);
  return true;
}

event_record replay(const event_log_entry& entry) {
  event_record record = {};
  record.time = entry.time;
  record.event_class = entry.event_class;
  record.subclass = entry.subclass;
  record.detail = entry.detail;
  record.sequence = entry.sequence;
  record.date = entry.date;
  record.time_of_day = entry.time_of_day;
  event_build_text(record,
                   {entry.data[0], entry.data[1], entry.data[2], entry.data[3], entry.data[4]},
                   event_mode::replay);
  return record;
}

// "No events to report." behind the latest.
event_record next_kept_event(event_notifier& notifier) {
  const event_log_section* log = ris_event_log();
  if (!log || notifier.log_read_index == log->write_index) return without_time(0);
  const event_log_entry& entry = log->entries[notifier.log_read_index];
  notifier.log_read_index = static_cast<uint16_t>((notifier.log_read_index + 1) % event_log_length);
  return replay(entry);
}

handler_result event_reply_from_log(lreq_struct& request, uint32_t number) {
  event_reply answer = {};
  {
    stack_lock_guard lock;
    if (options_of(request).rewind_log()) event_notifier_sync_log_index(number);
    answer.event = next_kept_event(event_notifiers[number]);
  }
  return reply(request, answer);
}

// False: none waits.
bool release_waiting_command(uint32_t number) {
  stack_lock_guard lock;
  if (!event_notifiers[number].request) return false;
  if (!event_notifier_complete_pending(number)) _log_event(event_notifier_disabled);
  return true;
}

// In its short form the command goes to the controller, and may name any unit.
bool was_sent_to(uint32_t unit, const lreq_struct& request) {
  return unit == any_unit || (request.unit == unit && request.CmdCdb[0] != SCSI_BMIC_DATA_IN);
}

uint32_t ticks_left(const event_notifier& notifier) {
  const uint32_t passed = OS_time_get() - notifier.wait_start;
  return passed < notifier.wait_ticks ? notifier.wait_ticks - passed : 0;
}

struct wait_state {
  le32 waiting;
  le32 seconds_left;
};

}  // namespace

bool event_notifier_complete_pending(uint32_t number) {
  if (number >= event_notifier_count || current_task() == task_external) return false;
  stack_lock_guard lock;
  event_notifier& notifier = event_notifiers[number];
  if (!notifier.request || event_reply_in_progress) return false;
  const event_record* record = event_notifier_next(number);
  if (!record) return false;
  notifier.wait_ticks = 0;
  event_reply_to_host(*record, *std::exchange(notifier.request, nullptr));
  return true;
}

void event_notifiers_complete_pending() {
  for (uint32_t i = 0; i < event_notifier_count; i++) event_notifier_complete_pending(i);
}

void event_notifiers_release(uint32_t unit) {
  stack_lock_guard lock;
  for (uint32_t i = 0; i < event_notifier_count; i++) {
    const lreq_struct* const request = event_notifiers[i].request;
    if (request && was_sent_to(unit, *request)) release_waiting_command(i);
  }
}

void event_notifiers_end_waits() {
  stack_lock_guard lock;
  for (event_notifier& notifier : event_notifiers) {
    if (!notifier.wait_ticks || ticks_left(notifier)) continue;
    notifier.wait_ticks = 0;
    _log_event(event_wait_timed_out);
  }
}

handler_result bmic_notify_on_event(lreq_struct& request) {
  const notify_options options = options_of(request);
  const uint32_t number = options.notifier();
  if (number >= event_notifier_count) return refuse(request, sense_invalid_field, command_invalid);
  // The host gets what it has room for. An event that it gets nothing of would be lost.
  if (request.request_type & req_host && sg_data_length(request) == 0) {
    return refuse(request, sense_transfer_failed);
  }

  event_notifier_enable(number);
  if (options.read_log()) return event_reply_from_log(request, number);

  stack_lock_guard lock;
  event_notifier& notifier = event_notifiers[number];
  if (notifier.request || event_reply_in_progress) {
    return refuse(request, sense_notifier_busy);
  }
  exclude_from_outstanding(request);
  const bool idle = !notifier.unread_count && !notifier.overflowed;
  if (idle && options.wants_log_lines() && !in_switch_mode() &&
      reply_with_log_line(number, request)) {
    return handler_result::kept;
  }
  if (options.discard_unread()) {
    while (event_notifier_next(number)) {
    }
  }
  // From here on whoever has an event may answer it.
  notifier.request = &request;
  notifier.wait_ticks = 0;
  if (event_notifier_complete_pending(number)) return handler_result::kept;
  if (options.answer_at_once()) {
    notifier.request = nullptr;
    event_reply_to_host(without_time(0), request);
  } else {
    notifier.wait_start = OS_time_get();
    notifier.wait_ticks = options.seconds() * ticks_per_second;
  }
  return handler_result::kept;
}

handler_result bmic_async_event_notify(lreq_struct& request) {
  const uint32_t number = options_of(request).notifier();
  if (number >= event_notifier_count) return refuse(request, sense_invalid_field, command_invalid);
  const uint8_t opcode = request.CmdCdb[0];
  const bool reads = opcode == SCSI_BMIC_DATA_IN || opcode == SCSI_CISS_DATA_IN;
  if (!reads) {
    return release_waiting_command(number) ? good(request) : refuse(request, sense_notifier_busy);
  }
  wait_state state;
  {
    stack_lock_guard lock;
    state.waiting = event_notifiers[number].wait_ticks != 0;
    state.seconds_left = ticks_left(event_notifiers[number]) / ticks_per_second;
  }
  return reply(request, state);
}
