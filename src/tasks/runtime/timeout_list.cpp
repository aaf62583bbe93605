#include "src/tasks/runtime/timeout_list.h"

#include "project_ostrel/locks.h"
#include "src/core/queues/schedule.h"
#include "src/core/queues/time_limits.h"
#include "src/resource/preq.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/heartbeat.h"

spin_lock outstanding_physicals_lock;

namespace {

// Seconds; a difference, so that it holds when the clock wraps.
int32_t time_left(const preq_struct& request, uint32_t now) {
  return static_cast<int32_t>(request.timeout_value - now);
}

bool listed(const preq_struct& request) {
  return IoPathVars.outstanding_physicals.contains(request);
}

bool due(const preq_struct& request) {
  return listed(request) && time_left(request, heartbeat_seconds) <= 0;
}

inline void link(preq_struct& request, uint32_t seconds, timeout_stage stage) {
  const uint32_t now = heartbeat_seconds;
  request.timeout_value = now + seconds;
  request.timeout_handler = stage;

  // Most requests have the same time-out, so the place is nearly always at the tail.
  preq_struct* before = IoPathVars.outstanding_physicals.tail;
  while (before && time_left(*before, now) > time_left(request, now)) before = before->prev_outst;
  IoPathVars.outstanding_physicals.insert_after(before, request);
}

}  // namespace

void timeout_list_insert(preq_struct* request, uint32_t seconds, timeout_stage stage) {
  spin_guard lock(outstanding_physicals_lock);
  request->sent_at = heartbeat_seconds;
  link(*request, seconds, stage);
}

bool timeout_list_remove(preq_struct* request) {
  spin_guard lock(outstanding_physicals_lock);
  if (!listed(*request)) return false;
  IoPathVars.outstanding_physicals.remove(*request);
  return true;
}

bool timeout_list_any_before(const preq_struct& request, timeout_stage stage,
                             bool (*wanted)(const preq_struct&)) {
  spin_guard lock(outstanding_physicals_lock);
  const uint32_t now = heartbeat_seconds;
  for (const preq_struct& other : IoPathVars.outstanding_physicals) {
    if (&other != &request && other.actual_drive == request.actual_drive &&
        other.timeout_handler == stage && time_left(other, now) > 0 &&
        static_cast<int32_t>(request.sent_at - other.sent_at) >= -1 && wanted(other)) {
      return true;
    }
  }
  return false;
}

preq_struct* timeout_list_due() {
  spin_guard lock(outstanding_physicals_lock);
  preq_struct* first = IoPathVars.outstanding_physicals.head;
  return first && due(*first) ? first : nullptr;
}

bool timeout_list_still_due(preq_struct* request) {
  spin_guard lock(outstanding_physicals_lock);
  return due(*request);
}

bool timeout_list_rearm(preq_struct* request, uint32_t seconds, timeout_stage stage,
                        uint8_t marks) {
  spin_guard lock(outstanding_physicals_lock);
  if (!due(*request)) return false;
  IoPathVars.outstanding_physicals.remove(*request);
  link(*request, seconds, stage);
  request->abort_on_timeout |= marks;
  return true;
}

void timeout_list_mark(uint32_t drive, uint8_t marks) {
  spin_guard lock(outstanding_physicals_lock);
  for (preq_struct& request : IoPathVars.outstanding_physicals) {
    if (request.actual_drive == drive) request.abort_on_timeout |= marks;
  }
}

void timeout_list_mark_beside_reads(uint32_t drive) {
  spin_guard lock(outstanding_physicals_lock);
  uint32_t reads = 0;
  for (const preq_struct& request : IoPathVars.outstanding_physicals) {
    reads += request.actual_drive == drive && reads_blocks(request);
  }
  for (preq_struct& request : IoPathVars.outstanding_physicals) {
    const uint32_t own = reads_blocks(request);
    if (request.actual_drive == drive && reads > own) request.abort_on_timeout |= preq_beside_read;
  }
}

void timeout_list_extend(uint32_t drive, uint32_t seconds, timeout_stage stage) {
  spin_guard lock(outstanding_physicals_lock);
  const uint32_t now = heartbeat_seconds;
  preq_struct* request = IoPathVars.outstanding_physicals.head;
  while (request && time_left(*request, now) < static_cast<int32_t>(seconds)) {
    preq_struct* const next = request->next_outst;
    if (request->actual_drive == drive && request->timeout_handler == stage &&
        !is_read_of_scan(*request)) {
      IoPathVars.outstanding_physicals.remove(*request);
      link(*request, seconds, stage);
    }
    request = next;
  }
}

bool timeout_list_want_abort(preq_struct* request, timeout_stage stage) {
  spin_guard lock(outstanding_physicals_lock);
  if (!listed(*request) || request->timeout_handler != stage) return false;
  request->abort_on_timeout |= preq_abort_wanted;
  return true;
}

preq_struct* timeout_list_take_wanted_abort() {
  spin_guard lock(outstanding_physicals_lock);
  preq_struct* request = IoPathVars.outstanding_physicals.head;
  while (request && !(request->abort_on_timeout & preq_abort_wanted)) request = request->next_outst;
  if (request) request->abort_on_timeout &= ~preq_abort_wanted;
  return request;
}
