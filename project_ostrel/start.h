// The host's entry points for start, stop and what lies between.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

// The first half of the second start stage is done. In crash mode this is set before that begins.
extern interlocked<uint8_t> startup_complete;
extern interlocked<uint8_t> stack_ready;  // the controller is ready for commands
// How far the stack has stopped. A resume ends a sleep, but nothing ends a shutdown: first the
// tasks come to rest. Then the drives are gone: what the stack begins with them fails at once,
// since a disabled adapter never answers. At last the tasks leave. Only the PARSE task changes it,
// and takes the drives away under the stack lock.
enum stop_stage : uint8_t { not_stopped, asleep, shutting_down, without_drives };
extern interlocked<uint8_t> stopped;  // a stop_stage
extern interlocked<uint32_t> threads_stop_requested;

void ts_start();
// Steps of the start that the background repeats when the host knows its platform.
void show_uefi_version();
void update_kivo_shared_memory();
// The first half of the second start stage, on the PARSE task.
void wait_for_secondary_adapters();
// The host's waits for stack_ready and for startup_complete.
void wait_for_ts_start();
void wait_for_ts_init();
uint8_t ts_is_started();
uint8_t ts_is_init_done();
void init_cache_controller(uint8_t rac);
uint64_t free_os_resources(uint64_t, uint64_t, uint64_t, uint64_t);
void ts_resume_after_flush();
extern interlocked<uint32_t> host_resumes;  // its calls so far
void ts_get_cfg_table(void* buffer, uint32_t length);
