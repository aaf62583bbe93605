// What the host path and the cache ask of each other.
#pragma once

#include <cstdint>

struct logical_cfg;
struct lreq_struct;

// Bits of cache_io_request's result.
enum cache_result : uint8_t {
  cache_passes = 0x00,  // the request goes on to the drives, perhaps turned into a fill
  cache_failed = 0x01,
  cache_finished = 0x02,
  cache_keeps_request = 0x04,
  cache_issues_fill = 0x08,  // not in use: the request's cache_fill_req would go to the drives
};

// The cache has to see the unit's requests, if only to let them pass.
bool cache_watches(uint32_t unit);
uint8_t cache_io_request(lreq_struct& request, logical_cfg& unit);

// The cache lines that the request's blocks lie in; notes the first of them in the request.
uint32_t compute_cache_line_span(lreq_struct& request);
// For a request that goes past the cache: waits until these lines are written, and drops them for a
// write. False when one of them is stuck.
bool prepare_cache_bypass(lreq_struct& request, uint32_t line_count);
// At the end of a fill: a host's read that became one gets its data.
void complete_cache_request(lreq_struct& request);
// When the data has moved between the host and the request's cache lines: releases the lines.
void complete_cache_dma(lreq_struct& request);
// A write reached the drives past the cache: what the cache holds of the range is old.
void drop_clean_cache_blocks(lreq_struct& request);

// A line of the range is dirty or busy: the drives may be about to change there.
bool cache_has_unwritten_lines(uint32_t unit, uint64_t block, uint32_t count);

// The cache had to shut down, and the PARSE task hasn't emptied it yet.
bool cache_shutdown_occurred();
// For the PARSE task: empties the cache then, once nothing in it is under way. With
// `retry_activity` the task also dispatches the requests that are parked in the cache, and waits
// for them.
void process_cache_state_change(bool retry_activity);
// Once nothing is left to preserve: ends the power-up flush, and disarms data preservation.
void check_power_up_flush_complete();
// Data of the previous life is still on its way to the drives. Lines that can't be written, because
// their unit has failed, don't count. Needs the stack lock.
bool cache_writes_preserved_data();

// A flush to be dispatched again. True when the queue was empty. Needs the stack lock.
bool cache_queue_flush_retry(lreq_struct& request);
// Dispatch what the cache has queued for the PARSE task.
void resubmit_cache_waiters();
void dispatch_cache_ready_retries();
bool cache_has_queued_requests();

// For the drives' queues; neither takes the stack lock unless it has to walk cache lines.
// The cache is being emptied, so its low-priority writes must not starve.
bool cache_is_draining();
// Requests wait in the cache for a line that this flush holds.
bool cache_waits_for_flush(const lreq_struct& flush);
