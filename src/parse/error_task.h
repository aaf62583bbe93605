// Two ERROR tasks decide what becomes of failed physical requests. That can take as long as a sick
// drive tries to read a bad sector, or longer. So each task takes the oldest request whose unit has
// no drive in common with what the other one works on: one sick drive holds up its own units alone.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"
#include "src/base/intrusive.h"
#include "src/resource/preq.h"
#include "src/tasks/runtime/task_table.h"

extern event_group error_events;

void error_task(uintptr_t);

// Hands a failed request to the tasks, which end it with physical_post_process. Requests of their
// own end so at once. Leaves the stack lock for a moment, to wake the tasks.
void recover_queue_physical(preq_struct& request);

// Its drive has dealt with a request that a task had sent again (sent_by_error_task).
void end_second_try(const preq_struct& request);

// For failed commands that don't come here.
void note_failed_command(const preq_struct& failed);
// No drive has left a command without an answer for so long, and no such command waits for the
// tasks.
bool drives_have_answered_for(uint32_t ticks);

// Guarded by the stack lock.
using recover_queue = intrusive_queue<preq_struct, &preq_struct::next_recover>;
extern recover_queue recover_q;
extern preq_struct* active_recover_request[error_task_count];  // null between requests
bool error_tasks_are_busy();
// The second one rests while the host writes a crash dump, since the pools are small then.
uint32_t error_tasks_at_work();
extern uint32_t recover_requests_total;  // failed physical requests taken up since start
