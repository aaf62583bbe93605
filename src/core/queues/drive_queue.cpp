#include "src/core/queues/drive_queue.h"

#include <array>

#include "project_ostrel/locks.h"
#include "src/cache/host_requests.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/issue.h"
#include "src/core/queues/port_reset.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/ris/ris.h"
#include "src/task_management/task_management.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

drive_queue_struct drive_queues[MAX_BMIC_DRIVES] = {};
spin_lock drive_queue_lock;
uint32_t priority_lpr_lock_wait;
uint32_t priority_lpr_ca_retry;

namespace {

constexpr uint32_t elevator_step_size = 50;
constexpr uint8_t urgent_rebuild_priority = 64;  // from here on

constexpr uint32_t no_latency_cutoff = 0xFFFFFFFF;
interlocked<uint32_t> latency_cutoff{
    no_latency_cutoff};  // in timestamps; written under the stack lock

// The elevator: two passes over the drive, each in the order of its blocks.

bool pass_has_room(uint32_t insertions) {
  return insertions <= IoPathVars.max_elevator_trend_count;
}

// Behind `from`, and at most behind `last`; equal blocks keep the order of their arrival.
preq_struct* place_in_pass(preq_struct* from, const preq_struct* last, uint64_t block) {
  while (from != last && from->elevator_down->block <= block) from = from->elevator_down;
  return from;
}

[[gnu::noinline]] void sort_into_pass(const spin_guard&, drive_queue_struct& queue,
                                      preq_struct& request) {
  preq_queue& elevator = queue.elev_q;
  if (request.block >= elevator.head->block && pass_has_room(queue.pass_count)) {
    queue.pass_count++;
    preq_struct* const before = place_in_pass(elevator.head, queue.pass_end, request.block);
    elevator.insert_after(before, request);
    if (before == queue.pass_end) queue.pass_end = &request;
  } else if (pass_has_room(queue.next_pass_count)) {
    queue.next_pass_count++;
    elevator.insert_after(place_in_pass(queue.pass_end, elevator.tail, request.block), request);
  } else {
    queue.spil_q.push_back(request);
  }
}

inline void elevator_insert(const spin_guard& guard, drive_queue_struct& queue,
                            preq_struct& request) {
  if (queue.elev_q.empty()) {
    queue.pass_count = queue.next_pass_count = 0;
  } else if (!drive_is_ssd(request.actual_drive) && !IoPathVars.disable_elevator &&
             !(request_type_of(request) & req_physical_device)) {
    return sort_into_pass(guard, queue, request);
  }
  queue.elev_q.push_back(request);
  queue.pass_end = &request;
}

[[gnu::noinline]] void begin_next_pass(const spin_guard& guard, drive_queue_struct& queue) {
  queue.pass_count = std::exchange(queue.next_pass_count, 0);
  queue.pass_end = queue.elev_q.tail;
  while (!queue.spil_q.empty() && pass_has_room(queue.next_pass_count)) {
    elevator_insert(guard, queue, *queue.spil_q.pop_front());
  }
}

inline preq_struct* elevator_take(const spin_guard& guard, drive_queue_struct& queue) {
  preq_struct* const request = queue.elev_q.pop_front();
  if (!request) return nullptr;
  if (request == queue.pass_end) begin_next_pass(guard, queue);
  if (!queue.lowP_q.empty() && cache_is_draining()) {
    elevator_insert(guard, queue, *queue.lowP_q.pop_front());
  }
  return request;
}

// Into the queues and out of them.

inline bool is_urgent(const preq_struct& request) {
  const uint32_t type = request_type_of(request);
  return is_firmware_request(request) || type & req_physical_device ||
         (type & req_rebuild && ris_rebuild_priority() >= urgent_rebuild_priority);
}

// Commands of the PAL_EVENT task pass all others: no device comes or goes until they are done.
bool belongs_to_event_task(const preq_struct* request) {
  return request && request->logical && request->logical->wake_id == task_PAL_EVENT;
}

void insert(preq_queue& queue, preq_struct& request, queue_as how) {
  queue.insert_after(how == queue_as::requeue ? nullptr : queue.tail, request);
}

// An interlocked step: either we see that a completion has lowered `outstanding`, or the completion
// sees this request queued.
void count_queued(const spin_guard&, drive_queue_struct& queue) {
  OS_atomic_increment(&queue.queued);
}

[[gnu::noinline]] void enqueue_urgent(drive_queue_struct& queue, preq_struct& request,
                                      queue_as how) {
  REQUIRE_IN_TESTS(!request.elevator_down, LOCKUP_REQ_ALREADY_OUTSTANDING);
  const bool passes_all = belongs_to_event_task(&request);
  if (passes_all && submit_drive_request(request) == reject_none) return;
  spin_guard guard(drive_queue_lock);
  if (passes_all) {
    queue.int_q.push_front(request);
  } else {
    insert(queue.int_q, request, belongs_to_event_task(queue.int_q.head) ? queue_as::arrival : how);
  }
  count_queued(guard, queue);
}

[[gnu::always_inline]] inline void enqueue_drive_request(drive_queue_struct& queue,
                                                         preq_struct& request, queue_as how) {
  if (is_urgent(request)) return enqueue_urgent(queue, request, how);
  REQUIRE_IN_TESTS(!request.elevator_down, LOCKUP_REQ_ALREADY_OUTSTANDING);
  spin_guard guard(drive_queue_lock);
  if (request.retry_count == sent_by_error_task) {
    // The drive's other failed requests wait until the ERROR task has dealt with this one.
    preq_struct* const other = std::exchange(queue.requeued, &request);
    if (other) elevator_insert(guard, queue, *other);
  } else if (request.logical && is_boostable(*request.logical)) {
    insert(queue.lowP_q, request, how);
  } else if (how == queue_as::requeue && !queue.requeued) {
    queue.requeued = &request;
  } else {
    elevator_insert(guard, queue, request);
  }
  count_queued(guard, queue);
}

enum class served_queues : uint8_t { urgent_only, all };

// What waits for the end of a removal, or for the ERROR task, must hold up nothing that doesn't.
[[gnu::noinline]] preq_struct* take_urgent(const spin_guard&, drive_queue_struct& queue) {
  preq_struct* before = nullptr;
  for (preq_struct& request : queue.int_q) {
    if (!waits_for_removal(request) && !waits_for_error_task(request))
      return queue.int_q.remove_after(before);
    before = &request;
  }
  return nullptr;
}

inline preq_struct* take(const spin_guard& guard, drive_queue_struct& queue, served_queues served) {
  preq_struct* const urgent = queue.int_q.empty() ? nullptr : take_urgent(guard, queue);
  if (urgent || served == served_queues::urgent_only) return urgent;
  if (queue.requeued) return std::exchange(queue.requeued, nullptr);
  if (preq_struct* request = elevator_take(guard, queue)) return request;
  return queue.lowP_q.pop_front();
}

inline preq_struct* dequeue_drive_request(drive_queue_struct& queue, served_queues served) {
  spin_guard guard(drive_queue_lock);
  preq_struct* const request = take(guard, queue, served);
  REQUIRE_IN_TESTS(!request || queue.queued != 0, LOCKUP_REQ_NEGATIVE_CURRENT_COUNT);
  if (request) OS_atomic_decrement(&queue.queued);
  return request;
}

// To the drive.

// A full queue of random accesses is slow as well, and pauses would only slow it down. So a command
// on the bypass is overdue only if sequential ones, which take less than a millisecond, keep
// overtaking it.
bool is_starved(const preq_struct& oldest, const drive_queue_struct& queue) {
  constexpr uint32_t millisecond = 100;  // timestamps
  const uint32_t overtakers = queue.watched_ends - oldest.watched_ends_before;
  return !is_bypass(oldest) || overtakers > latency_cutoff / millisecond;
}

// The oldest watched request that the drive has is younger than the latency cutoff, or not starved.
[[gnu::noinline]] bool drive_latency_ok(uint32_t drive) {
  spin_guard guard(drive_queue_lock);
  const drive_queue_struct& queue = drive_queues[drive];
  const preq_struct* oldest = queue.timers.head;
  return !oldest || OS_timestamp() - oldest->queue_pop_time + 1 <= latency_cutoff ||
         !is_starved(*oldest, queue) || pal_device(drive).DeviceType == device_CNTRL;
}

inline bool has_room(const drive_queue_struct& queue, uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  const uint32_t limit = params.qdepth_limit;
  if (limit == 0) return true;
  return queue.outstanding < limit && (params.rpm == rpm_solid_state || drive_latency_ok(drive));
}

bool may_go_at_once(const drive_queue_struct& queue, const preq_struct& request, uint32_t drive) {
  const bool its_turn = queue.queued == 0 || drive_params[drive].qdepth_limit == 0;
  // During a discovery nobody knows which drive an index stands for.
  return its_turn && (!discovery_in_progress || is_urgent(request)) && has_room(queue, drive);
}

// True: it is worth trying again.
[[gnu::noinline]] bool take_back(preq_struct& request, preq_reject reason,
                                 uint32_t restarts_before) {
  const uint32_t drive = request.actual_drive;
  drive_queue_struct& queue = drive_queues[drive];
  enqueue_drive_request(queue, request, queue_as::requeue);
  // A restart that came while the request was in our hands has missed it.
  if (queue.restarts != restarts_before) return true;
  // The drive was full, and has finished everything since: no completion will try again.
  return reason == reject_queue_full && queue.outstanding == 0 && !rebuild_window_holds(drive);
}

// False: nothing more can go now.
bool issue_next_drive_request(drive_queue_struct& queue) {
  const uint32_t restarts = queue.restarts;
  const bool discovering = discovery_in_progress;
  preq_struct* const request =
      dequeue_drive_request(queue, discovering ? served_queues::urgent_only : served_queues::all);
  if (!request) return false;
  const preq_reject reason = submit_drive_request(*request);
  return reason == reject_none || take_back(*request, reason, restarts);
}

[[gnu::noinline]] void issue_while_accepted(drive_queue_struct& queue, uint32_t drive) {
  while (has_room(queue, drive) && issue_next_drive_request(queue)) {
    if (queue.queued == 0) return;
  }
}

[[gnu::noinline]] void wait_for_turn(drive_queue_struct& queue, preq_struct& request,
                                     uint32_t drive, queue_as how) {
  enqueue_drive_request(queue, request, how);
  // The completion that made room may have looked before the request was there.
  if (has_room(queue, drive)) issue_queued_drive_requests(drive);
}

template <class Wanted>
uint32_t boost_low_priority_requests(const spin_guard& guard, Wanted wanted) {
  uint32_t moved = 0;
  for (drive_queue_struct& queue : drive_queues) {
    for (preq_struct& request : queue.lowP_q.take_all()) {
      if (wanted(*request.logical)) {
        mark_boosted(*request.logical);
        elevator_insert(guard, queue, request);
        moved++;
      } else {
        queue.lowP_q.push_back(request);
      }
    }
  }
  return moved;
}

bool serves_unit(const preq_struct& request) {
  if (is_bypass(request)) return true;
  return request.logical && unit_record_of(request) && !is_request_of_recovery(request);
}

}  // namespace

void drive_queues_init() {
  OS_spin_lock_init(&drive_queue_lock);
  IoPathVars.max_elevator_trend_count = elevator_step_size;
  for (drive_queue_struct& queue : drive_queues) queue.reserved_preq = alloc_physical_startup();
}

void queue_drive_request(preq_struct& request, queue_as how) {
  const uint32_t drive = request.actual_drive;
  drive_queue_struct& queue = drive_queues[drive];
  if (may_go_at_once(queue, request, drive) && submit_drive_request(request) == reject_none) return;
  wait_for_turn(queue, request, drive, how);
}

void issue_queued_drive_requests(uint32_t drive) {
  drive_queue_struct& queue = drive_queues[drive];
  if (queue.queued != 0) issue_while_accepted(queue, drive);
}

void restart_drive_queue(uint32_t drive) {
  drive_queue_struct& queue = drive_queues[drive];
  OS_atomic_increment(&queue.restarts);
  if (device_port_frozen(drive) || queue.outstanding != 0) return;
  issue_queued_drive_requests(drive);
}

bool reads_for_unit(const preq_struct& request) {
  return is_drive_read(request) && serves_unit(request);
}

bool waits_for_error_task(const preq_struct& request) {
  const drive_queue_struct& queue = drive_queues[request.actual_drive];
  if (queue.is_examined) return serves_unit(request);
  return queue.has_stale_block && reads_for_unit(request);
}

void fail_outstanding_drive_requests(uint32_t drive) {
  drive_queue_struct& queue = drive_queues[drive];
  queue.has_stale_block = 0;
  OS_atomic_increment(&queue.restarts);
  while (preq_struct* request = dequeue_drive_request(queue, served_queues::all)) {
    mark_not_sent(*request);
    physical_request_complete(*request);
  }
  if (queue.outstanding != 0) send_initiator_target_reset(drive);
}

void drive_latency_watch(preq_struct& request) {
  spin_guard guard(drive_queue_lock);
  const uint32_t now = OS_timestamp();
  drive_queue_struct& queue = drive_queues[request.actual_drive];
  request.queue_pop_time = now == latency_not_watched ? 0 : now;
  request.watched_ends_before = queue.watched_ends;
  queue.timers.push_back(request);
}

void drive_latency_unwatch(preq_struct& request) {
  if (request.queue_pop_time == latency_not_watched) return;
  spin_guard guard(drive_queue_lock);
  drive_queue_struct& queue = drive_queues[request.actual_drive];
  queue.timers.remove(request);
  queue.watched_ends++;
  request.queue_pop_time = latency_not_watched;
}

void update_elevator_settings(uint32_t setting) {
  struct elevator_setting {
    uint32_t cutoff;
    const char* description;
  };
  static constexpr std::array<elevator_setting, 6> settings = {{
      {200000, "2s cutoff (Throughput)"},
      {25000, "250ms cutoff (Throughput)"},
      {10000, "100ms cutoff (Middle)"},
      {5000, "50ms cutoff (Middle)"},
      {3000, "30ms cutoff (Latency preference)"},
      {1000, "10ms cutoff (Latency preference)"},
  }};
  debug_printf(0, "Updating elevator settings:\n");
  if (setting >= settings.size()) {
    debug_printf(0, "  Invalid Elevator setting = %u\n", setting);
    return;
  }
  debug_printf(0, "  Setting %u: %s\n", setting, settings[setting].description);
  debug_printf(0, "  Step elevator size = %u\n", elevator_step_size);
  debug_printf(0, "  Latency Cutoff = %u\n", settings[setting].cutoff);
  stack_lock_guard lock;
  IoPathVars.max_elevator_trend_count = elevator_step_size;
  latency_cutoff = settings[setting].cutoff;
}

void boost_queued_requests_of(const lreq_struct& owner) {
  spin_guard guard(drive_queue_lock);
  priority_lpr_lock_wait += boost_low_priority_requests(
      guard, [&](const lreq_struct& queued) { return &queued == &owner; });
}

void boost_queued_requests_in(uint32_t unit, uint64_t start, uint64_t end) {
  spin_guard guard(drive_queue_lock);
  priority_lpr_ca_retry += boost_low_priority_requests(guard, [&](const lreq_struct& queued) {
    return queued.unit == unit && queued.block < end && start < queued.block + queued.block_count;
  });
}
