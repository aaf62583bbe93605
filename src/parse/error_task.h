// The ERROR task: decides what becomes of failed physical requests.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct lreq_struct;  // src/resource/lreq.h

extern event_group error_events;
extern lreq_struct* error_task_lreq;  // reserved for the task's commands

void error_task(uintptr_t);

extern uint32_t recover_requests_total;  // failed physical requests taken up since start
