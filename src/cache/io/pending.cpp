// Answers for what isn't built yet.
#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/host_requests.h"
#include "src/cache/io/transfer.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/invalidation.h"
#include "src/cache/state/disable_code.h"

// Static storage is zeroed before other initialisation, and a zero sg_count is how take_save_slot
// in fill.cpp recognises a free save slot.
cache_control cache;
spin_lock cache_lock;

void restart_cache(bool) {}
void evaluate_cache_state() {}
uint8_t cache_state_changed;
bool cease_cache_activity(bool) { return true; }
void update_cache_unit_shares() {}

void invalidate_unit_cache(uint32_t) {}
bool configure_cache(uint32_t, uint32_t, const uint32_t (&)[8]) { return true; }
bool cache_set_unit_disable_map(const uint32_t (&)[8]) { return true; }
void release_cache_tables() {}
// stays_stuck calls this and then reads the line's Stuck_ bit again. The empty body leaves the bit
// set, so a stuck line goes on counting as an obstacle.
void release_stuck_cache_lines() {}
// False whatever the unit number, so a caller that asks first finds no unit served by the cache.
bool cache_serves(uint32_t) { return false; }
uint8_t cache_io_request(lreq_struct&, logical_cfg&) { return 0; }
void complete_cache_request(lreq_struct&) {}
void complete_cache_dma(lreq_struct&) {}
void drop_clean_cache_blocks(lreq_struct&) {}
bool cache_shutdown_occurred() { return false; }
void process_cache_state_change(bool) {}
bool cache_queue_flush_retry(lreq_struct&) { return false; }
void resubmit_cache_waiters() {}
void dispatch_cache_ready_retries() {}
bool cache_has_queued_requests() { return false; }

bool cache_integrity_check(bool) { return false; }
void cli_show_cache(uint32_t, char**) {}
bool cache_is_draining() { return false; }
uint32_t compute_cache_line_span(lreq_struct&) { return 0; }
bool prepare_cache_bypass(lreq_struct&, uint32_t) { return true; }
bool cache_has_unwritten_lines(uint32_t, uint64_t, uint32_t) { return false; }
// serve_hit calls this in the middle of its failure path and then still looks at the volume state
// and the request's lines, so it has to return.
void cache_catastrophic_failure() {}
// The state passed in makes no difference: flushing is allowed in all of them.
bool state_allows_flushing(uint8_t) { return true; }
void cache_wake_up::add_line(uint32_t) {}
void cache_wake_up::add_write_space() {}
void cache_wake_up::wake() {}
uint64_t cache_line_address(const lreq_struct&, uint32_t, uint32_t) { return 0; }
void cache_build_sg_list(lreq_struct&, const uint32_t*) {}
bool cache_write_through_forced() { return false; }
