// The queues in which physical requests wait for their drive.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/pal/device_info.h"
#include "src/resource/preq.h"

using preq_queue = intrusive_queue<preq_struct, &preq_struct::elevator_down>;

// Drives don't share cache lines.
struct alignas(64) drive_queue_struct {
  interlocked<uint32_t> outstanding;  // with the device layer
  interlocked<uint32_t> queued;       // in the queues below
  preq_queue int_q;                   // urgent
  preq_queue elev_q;                  // the current pass, then the next one, each in block order
  preq_queue lowP_q;
  preq_queue spil_q;      // what the next pass could not take
  preq_struct* requeued;  // goes first: the drive has refused it, or the ERROR task sends it
  uint32_t pass_count;
  uint32_t next_pass_count;
  preq_struct* pass_end;  // the last request of the current pass
  // Submitted requests whose age the latency cutoff watches, oldest first.
  intrusive_list<preq_struct, &preq_struct::timer_next, &preq_struct::timer_prev> timers;
  uint32_t watched_ends;       // how many of them have ended
  preq_struct* reserved_preq;  // for the TEST UNIT READY after a port reset
  interlocked<uint32_t> long_timeout_outstanding;
  interlocked<uint32_t> restarts;  // how often it was told that the drive takes requests again
  interlocked<uint8_t> tur_after_reset;  // waits for its TEST UNIT READY after a port reset
  interlocked<uint8_t> recheck_write_cache;
  interlocked<uint8_t> has_stale_block;  // lost in a flush, and the ERROR task has yet to see to it
  interlocked<uint8_t> is_examined;      // the ERROR task looks for a block that it can't read
};

extern drive_queue_struct drive_queues[MAX_BMIC_DRIVES];
extern spin_lock drive_queue_lock;  // guards the queues and timer lists of all drives

// The requests on their way to the drive or with it. Interlocked: after a state of the device that
// refuses requests has been set, whoever isn't counted here will see that state.
inline uint32_t drive_requests_counted(uint32_t drive) {
  return OS_atomic_add(&drive_queues[drive].outstanding, 0);
}

void drive_queues_init();

// A request that the drive had already, or refused, goes back near the front.
enum class queue_as : uint8_t { arrival, requeue };
// Hands the request to its `actual_drive`, at once or in its turn. It may be gone afterwards.
void queue_drive_request(preq_struct& request, queue_as how = queue_as::arrival);
// Issues for as long as the drive accepts. For a completion, once it has lowered `outstanding`;
// it needs no lock, and costs one read when nothing is queued.
void issue_queued_drive_requests(uint32_t drive);
// The drive takes commands again. Issues none while its port is frozen or commands are out: the end
// of either restarts it.
void restart_drive_queue(uint32_t drive);
// All reads of units but a recovery's.
bool reads_for_unit(const preq_struct& request);
// Units read nothing from a drive with a stale block: their reads wait, or are sent again, until
// the ERROR task has failed it. While that task examines the drive, their writes wait, too: one
// that ended just then would be taken for a block that can't be read. Requests of a recovery pass,
// because the task may have to end it first.
bool waits_for_error_task(const preq_struct& request);
// Finishes as failed what waits for a failed drive, but for urgent requests that a removal or the
// ERROR task holds up. Gets back what the drive has, and forgets its stale block.
void fail_outstanding_drive_requests(uint32_t drive);

// At the submit, and at every completion: a request that wasn't watched costs no lock.
void drive_latency_watch(preq_struct& request);
void drive_latency_unwatch(preq_struct& request);
constexpr uint32_t latency_not_watched = 0xFFFFFFFF;  // as `queue_pop_time`

// Settings 0 to 5, from throughput to low latency.
void update_elevator_settings(uint32_t setting);

// Both move low-priority requests into the elevators: those of a logical request that holds a lock
// which others wait for, or those of a unit's blocks [start, end).
void boost_queued_requests_of(const lreq_struct& owner);
void boost_queued_requests_in(uint32_t unit, uint64_t start, uint64_t end);
// How many each has moved, for the debug command line.
extern uint32_t priority_lpr_lock_wait;
extern uint32_t priority_lpr_ca_retry;
