// The ERROR task: decides what becomes of failed physical requests, one at a time in their order.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/intrusive.h"
#include "src/resource/preq.h"

extern event_group error_events;
extern lreq_struct* error_task_lreq;  // reserved for the task's commands

void error_task(uintptr_t);

// Hands a failed request to the task, which ends it with physical_post_process. The task's own
// requests go there at once.
void recover_queue_physical(preq_struct& request);

// Its drive has dealt with a request that the task had sent again (sent_by_error_task).
void end_second_try(const preq_struct& request);

// For failed commands that don't come here.
void note_failed_command(const preq_struct& failed);
// No drive has left a command without an answer for so long, and no such command waits for the
// task.
bool drives_have_answered_for(uint32_t ticks);

// Guarded by the stack lock.
using recover_queue = intrusive_queue<preq_struct, &preq_struct::next_recover>;
extern recover_queue recover_q;
extern preq_struct* active_recover_request;  // null between requests
extern uint32_t recover_requests_total;      // failed physical requests taken up since start
