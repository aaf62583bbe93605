// Work that others leave for the BKGND task.
#pragma once

#include <cstdint>

struct mem_pool;

using bkgnd_routine = void (*)();

extern mem_pool* bkgnd_task_pool;  // the list's records

// Does nothing while the routine is already queued. Any task may call it, also before the BKGND
// task runs.
void bkgnd_queue_work(bkgnd_routine routine);

// The once-a-second job, queued by the heartbeat.
void bkgnd_periodic_job();
extern uint32_t bkgnd_periodic_job_seconds;  // the heartbeat second of its last run
