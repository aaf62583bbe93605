// Answers for what isn't built yet.
#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/flush_task.h"
#include "src/cache/host_requests.h"
#include "src/tasks/runtime/task_table.h"

cache_control cache;
spin_lock cache_lock;

uint32_t cache_preinit() { return 0; }
void cache_module_init() {}
void restart_cache(uint32_t) {}
void evaluate_cache_state() {}
bool cache_power_up_flush() { return false; }
uint8_t cache_board_latched;
uint8_t cache_state_changed;
uint8_t cease_cache_activity(uint32_t) { return 1; }
void update_cache_unit_shares() {}

void invalidate_unit_cache(uint32_t) {}
void configure_cache(uint32_t, uint32_t, const uint32_t (&)[8]) {}
void cache_set_unit_disable_map(const uint32_t (&)[8]) {}
void cache_store_config_signature() {}
void cache_last_unit_deleted() {}
void cache_check_preserved_data_age() {}
void cache_store_update_count(uint32_t) {}
void release_stuck_cache_lines() {}
bool cache_may_hold_expansion_data() { return false; }
bool cache_ready_for_transformation() { return false; }
uint32_t cache_expansion_buffer_blocks() { return 0; }
bool cache_serves(uint32_t) { return false; }
uint8_t cache_io_request(lreq_struct&, logical_cfg&) { return 0; }
void complete_cache_request(lreq_struct&) {}
void complete_cache_dma(lreq_struct&) {}
void drop_clean_cache_blocks(lreq_struct&) {}
bool cache_shutdown_occurred() { return false; }
void process_cache_state_change(bool) {}
void check_power_up_flush_complete() {}
bool cache_queue_flush_retry(lreq_struct&) { return false; }
void resubmit_cache_waiters() {}
void dispatch_cache_ready_retries() {}
bool cache_has_queued_requests() { return false; }

event_group Flush_Events;

void Flush_Task(uintptr_t) {
  uint32_t seen;
  while (!task_should_exit()) {
    OS_event_flags_get(&Flush_Events, event_flush, event_wait, &seen, 1000);
  }
}

bool cache_integrity_check(bool) { return false; }
uint32_t cache_nvram_status;
void cli_show_cache(uint32_t, char**) {}
void (*cache_module_start)();
bool cache_is_draining() { return false; }
bool cache_waits_for_flush(const lreq_struct&) { return false; }
uint32_t compute_cache_line_span(lreq_struct&) { return 0; }
bool prepare_cache_bypass(lreq_struct&, uint32_t) { return true; }
bool cache_has_unwritten_lines(uint32_t, uint64_t, uint32_t) { return false; }
