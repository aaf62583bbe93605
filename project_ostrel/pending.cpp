// Answers for what isn't built yet.
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"

uint8_t stack_lock_enabled = 1;
uint32_t threads_stop_requested;

uint8_t stack_ready;
void ts_start() {}
void wait_for_secondary_adapters() {}
void wait_for_ts_start() {}
void wait_for_ts_init() {}
uint8_t ts_is_started() { return 0; }
uint8_t ts_is_init_done() { return 0; }
void init_cache_controller(uint8_t) {}
uint64_t free_os_resources(uint64_t, uint64_t, uint64_t, uint64_t) { return OS_free_resources(); }
void ts_resume_after_flush() {}
void ts_get_cfg_table(void*, uint32_t) {}
