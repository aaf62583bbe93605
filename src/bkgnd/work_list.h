// Work that others leave for the background task.
#pragma once

#include <cstdint>

struct mem_pool;

using bkgnd_routine = void (*)();

extern mem_pool* bkgnd_task_pool;  // its elements in use are the list
void bkgnd_create_work_list();

// Does nothing while the routine is queued or running. Any task may call it, also before there is
// a list: then nothing is queued.
void bkgnd_queue_work(bkgnd_routine routine);
// Runs the queued routines, the latest first, until somebody asks the background to pause.
void bkgnd_run_work();

// The once-a-second job, queued by the heartbeat.
void bkgnd_periodic_job();
extern uint32_t bkgnd_periodic_job_seconds;  // the heartbeat second of its last run
extern uint8_t drive_temperatures_polled;    // it has read some; the background task clears this
