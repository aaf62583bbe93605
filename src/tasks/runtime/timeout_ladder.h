// What happens to a request that its drive doesn't finish in time: an abort, a reset, a stronger
// one, and in the end a lock-up. The stages ask for actions on the device; the heartbeat starts
// them.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct preq_struct;

void timeout_handler_stage1_abort(preq_struct* request);
void timeout_handler_stage2_reset(preq_struct* request);
void timeout_handler_stage3_nexus_reset(preq_struct* request);
void timeout_handler_stage4_handle_swap(preq_struct* request);
void timeout_handler_stage5_lockup(preq_struct* request);

// The drive has a block that it can't read, as has just been found out. It may have tried for
// seconds, and its other commands have waited for that: their time begins anew. If one times out
// after all, it counts as the drive's first.
void note_unreadable_block(uint32_t drive);

// The drive was reset for a time-out within the last minute. Resets that a long command of the host
// or a bad block explains don't count.
bool has_timed_out_lately(uint32_t drive);
// The same, so lately that it may not have had a command since its reset.
bool has_just_timed_out(uint32_t drive);
// For a drive that has just timed out: it was reset for that twice within a minute, and no other
// drive even once. Else the host, a cable or the power may hold all of them up.
bool keeps_timing_out_alone(uint32_t drive);
// Resets for time-outs, each within a minute of the one before; the last may be long ago.
uint32_t time_outs_in_a_row(uint32_t drive);
// The drive's latest time-out, if any, is put down to a long command of the host or to a bad block.
// Whatever else timed out then has only waited behind that.
bool time_out_is_excused(uint32_t drive);
// The drive's time-outs so far were all for one block that it can't read: they count no more, and
// note_unreadable_block is called.
void excuse_time_outs(uint32_t drive);

enum class device_action : uint8_t { abort_task_set, it_nexus_reset, reset, handle_swap };
// Marks the device for the action; the next tick of the heartbeat starts it.
void request_device_action(uint32_t device, uint32_t path, device_action action);

// The heartbeat's part, once a second under the stack lock: the stages of the requests whose time
// is up, then the actions they asked for.
void timeout_expire_tick();
void device_action_tick();

// A root's ports are frozen for a bus reset while its countdown runs.
struct bus_reset_state {
  interlocked<uint8_t> countdown;  // seconds
  uint8_t retries;
};
extern bus_reset_state bus_reset[];  // of each root
void bus_reset_tick();
