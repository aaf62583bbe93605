// The cache's control block, and the cache as the rest of the stack sees it. The stack lock guards
// all of it and all lines; only the `interlocked` words are also read without it.
#pragma once

#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/base/unit_number.h"
#include "src/cache/lines/line.h"
#include "src/resource/lreq.h"

enum cache_flag : uint32_t {
  cache_valid = 0x001,              // some line holds data
  cache_memory_configured = 0x002,  // the tables exist
  cache_read_configured = 0x004,
  cache_write_configured = 0x008,
  cache_fastboot_logging = 0x010,
  cache_flushing_after_power_up = 0x020,
  cache_suspended = 0x040,  // a transformation has the memory
  cache_line_needs_removal = 0x080,
  cache_failed_catastrophically = 0x100,
  cache_waiting_for_buffers = 0x200,
  cache_fatal_dma = 0x400,
  cache_made_read_only = 0x800,
};

// Any of them makes every write go through.
enum dont_post_bit : uint8_t {
  dont_post_large_request = 0x01,
  dont_post_unable_to_flush = 0x02,  // more than half of the write lines are stuck
  dont_post_non_blocking_flush = 0x04,
  dont_post_write_cache_off = 0x08,
  dont_post_backup_power_offline = 0x10,  // also while the cache drains after a disable
  dont_post_while_written_out = 0x20,
};

// Bits of task_wait_status.
constexpr uint32_t task_waits_for(wait_reason reason) { return 1u << reason; }
constexpr uint32_t requests_wait_for(wait_reason reason) { return 0x100u << reason; }

constexpr uint32_t clean_line_list_size = 2730;
constexpr uint32_t priority_flush_ring_size = 512;
constexpr uint32_t max_flush_lines = 992;
constexpr uint32_t flush_threshold_levels = 16;
constexpr uint32_t sg_save_slots = 32;

using cache_request_queue = intrusive_queue<lreq_struct, &lreq_struct::next_retry>;

// Flushes that a unit may have in flight.
struct flush_limit {
  uint16_t without_reads;
  uint16_t with_reads;  // while host reads are active
};

struct cache_unit {
  interlocked<uint8_t> cache_off;
  uint8_t solid_state;
  uint8_t parity_unit;
  uint8_t member_count;
  uint32_t dq_head;  // the simple dirty list
  uint32_t dq_tail;
  uint32_t simple_dq_len;
  uint32_t sorted_dq_len;
  uint8_t active;  // has written since the shares were last computed
  uint32_t last_dirty_time;
  interlocked<uint16_t> retry_q_len;  // its requests that are parked, for any reason
  cache_request_queue write_retry_q;  // those that wait for write lines
  uint32_t flush_span;                // lines that one flush may gather
  uint16_t strip_line_mask;
  uint16_t flush_reqs;     // in flight
  uint32_t acc_flush_lat;  // 32 times the smoothed latency per line, in units of OS_timestamp
  uint32_t flush_done_count;
  flush_limit flush_threshold[flush_threshold_levels];  // by the write lines that are available
  uint32_t disable_DPW;  // penalty for writes that met a line under flush
  uint32_t dpw_step;
  uint32_t seq_w_trend;  // 0 to 1024: all writes are sequential
  uint32_t last_write_line;
  uint8_t seq_bypass_ok;  // large sequential writes may go through
  uint16_t drive_class;   // of the first member: the lower, the faster
  uint64_t next_write_lba;

  uint32_t dirty_lines() const { return simple_dq_len + sorted_dq_len; }
};

// In the order in which the debug command line shows it.
struct cache_control {
  interlocked<uint8_t> enabled;
  interlocked<uint8_t> shutdown_occurred;  // it was disabled, and PARSE has yet to empty it
  uint16_t flush_requests_pending;
  uint32_t max_flushes_to_send;
  uint32_t flush_lines_outstanding;
  uint32_t num_reqs_to_wake_flush;
  interlocked<uint32_t> task_wait_status;
  uint32_t fastboot_lines_to_read;
  interlocked<uint32_t> cache_flags;  // cache_flag; through set_cache_flags and clear_cache_flags
  uint8_t dont_post_bits;             // dont_post_bit
  uint32_t dma_requests_pending;

  // Tables from mem_alloc_aligned.
  cache_line_entry* line_table;
  uint8_t* line_usage;  // line_usage_bit
  uint32_t* first_set_entry[hash_table_count];
  dirtyq_node* dirty_q_alloc_aligned;

  uint32_t total_cache_lines;
  uint32_t num_real_cache_lines;
  // Every `end` is the last line of its kind.
  uint32_t num_write_cache_lines;
  uint32_t write_cache_begin;
  uint32_t write_cache_end;
  uint32_t available_write_lines;  // neither dirty nor stuck
  uint32_t simple_dirty_list_length;
  uint32_t vol_max_write_cache_lines;  // a unit's share of the write lines
  uint8_t* usage_write_begin_ptr;
  uint8_t* usage_write_end_ptr;  // behind the last
  uint8_t* write_cache_search_ptr;
  uint32_t clean_line_list_index;
  uint32_t* clean_line_list;  // a stack of write lines that were flushed lately
  uint32_t num_read_cache_lines;
  uint32_t available_read_lines;
  uint32_t read_cache_begin;
  uint32_t read_cache_end;
  uint32_t read_cache_mru;
  uint32_t read_cache_lru;
  uint32_t num_virtual_cache_lines;
  uint32_t virtual_cache_begin;
  uint32_t virtual_cache_end;
  uint32_t virtual_cache_mru;
  uint32_t virtual_cache_lru;
  // These hold the preserved header and the status records, and stay Locked.
  uint32_t num_status_lines;
  uint32_t first_status_line;
  uint32_t last_status_line;
  uint32_t battery_backed_cache_begin;

  cache_unit unit[unit_count];
  uint32_t cache_active_volumes;

  cache_request_queue flush_retry_q;  // flushes to be dispatched again
  uint32_t flush_volume;              // the unit that the flush selection looks at next
  uint32_t last_pwrite_configured_unit;
  uint8_t disable_flush_task;          // the FLUSH task must not start flushes
  uint8_t cache_has_been_invalidated;  // only shown
  uint8_t flush_using_dirty_q;         // always 0: the task chooses a line under the stack lock
  uint8_t priority_flush;
  uint8_t flush_sleeping;       // it waits for event_flush_parked
  uint8_t flush_wait_for_post;  // it waits for event_flush
  uint8_t flush_threshold_shift_factor;
  uint16_t flush_read_requests_pending;
  uint32_t lines_perm_locked;  // lines that are Stuck_
  uint32_t abandoned_flush_count_total;
  uint32_t flush_sleep_count_total;
  uint32_t flush_fatal_error_count;
  uint32_t flash_flush_total;
  uint32_t priority_flush_line_busy_total;
  uint32_t pfl_in;
  uint32_t pfl_out;
  uint32_t priority_flush_line[priority_flush_ring_size];
  uint32_t allocated_line_list[line_list_size];
  uint32_t flush_line_list[max_flush_lines];

  uint8_t retries_ready;  // a bit for each wait_reason whose requests may go on
  uint8_t retry_write_volume;
  cache_request_queue retry_q[wait_reason_count];  // those that wait for space are with their unit
  interlocked<uint16_t> retries_queued[wait_reason_count];
  uint32_t retry_wait_total[wait_reason_count];
  cache_request_queue cache_ready_q;  // woken, for PARSE to dispatch
  uint32_t ready_queue_depth;
  uint32_t ready_queued_total;
  uint32_t ready_retries_executed_total;
  uint32_t inline_req_line_waiting;
  uint32_t inline_wait_total[wait_reason_count];
  uint32_t line_wake_up_list[max_flush_lines + 1];  // ends with no_line

  uint32_t read_ahead_requests_pending;  // fills, too
  uint32_t deep_read_ahead_total;
  uint32_t read_ahead_fatal_error_count;
  uint8_t waiting_for_sg_structure;
  logical_transfer saved_transfer[sg_save_slots];  // of host reads turned into fills; free: count 0
  void* fastboot_ris_logical;
  uint32_t fastboot_log_host_req_limit;
  uint32_t fastboot_prevent_addl_ra_threshold;
  uint32_t fastboot_read_ahead_index;
  uint32_t fastboot_read_ahead_offset;
  uint32_t lines_ecc_locked;

  // What decides whether the cache may be enabled, and what it reports.
  uint16_t disable_code;
  uint8_t cache_failed_lite;
  uint8_t flush_disable;
  uint8_t initialized;
  uint8_t dual_parity_error;
  uint8_t parity_write_error;
  uint8_t valid_data_found_at_reset;
  uint8_t ecc_error_limit_reached;
  uint8_t possible_obsolete_cache_data;
  uint8_t obsolete_data_discarded;
  uint8_t data_loss_not_batteries;
  uint8_t data_loss_dead_batteries;
  uint8_t wrong_configuration_signature;
  uint8_t trying_to_config;
  uint8_t unknown_disable;
  uint8_t not_enough_memory;
  uint8_t cache_size_changed;
  uint8_t set_config_was_issued;
  uint8_t valid_data_from_red_ctlr;
  uint8_t cache_test_in_pogress;
  // The image's first snapshot with the present sizes. Until it is saved, a power loss would leave
  // posted data that the next start doesn't find.
  uint32_t first_snapshot_with_sizes;

  uint8_t Qboundry_override;  // the units that write have more than 20 members together
  uint32_t dirtyq_unsorted;
  uint32_t dirtyq_sorted;
  uint32_t big_block_bypass_limit;          // lines
  interlocked<uint8_t> non_blocking_flush;  // one is under way; nothing here starts one
};
extern cache_control cache;
extern spin_lock cache_lock;  // around changes of cache_flags

// True when any of them is set; needs no lock.
inline bool cache_has(uint32_t flags) { return cache.cache_flags & flags; }
inline void set_cache_flags(uint32_t flags) {
  if ((cache.cache_flags & flags) == flags) return;
  spin_guard lock(cache_lock);
  cache.cache_flags |= flags;
}
inline void clear_cache_flags(uint32_t flags) {
  spin_guard lock(cache_lock);
  cache.cache_flags &= ~flags;
}

// There are tables, and the memory is the cache's.
inline bool cache_lines_exist() {
  return cache_has(cache_memory_configured) && !cache_has(cache_suspended);
}

// None of them holds for no_line.
inline bool is_write_line(uint32_t line) { return line < cache.num_write_cache_lines; }
inline bool is_real_line(uint32_t line) { return line < cache.num_real_cache_lines; }
inline bool is_read_line(uint32_t line) { return is_real_line(line) && !is_write_line(line); }
// The count of available lines of the region that a real line lies in.
inline uint32_t& available_lines_beside(uint32_t line) {
  return is_write_line(line) ? cache.available_write_lines : cache.available_read_lines;
}

constexpr uint32_t cache_startup_disabled = 0x1E80;  // by a diagnostics string in its memory

// Maps the cache's memory, after XOR_Init. 0, cache_startup_disabled, or another failure.
uint32_t cache_preinit();
void cache_module_init();
extern void (*cache_module_start)();  // null until the module registers it
// Decides on preserved data and configures the cache as the image says.
void restart_cache(bool memory_test);
// After a power loss the cache first writes what it had kept.
inline bool cache_power_up_flush() { return cache_has(cache_flushing_after_power_up); }
extern uint8_t cache_board_latched;               // a latch of the board; nothing here sets it
extern interlocked<uint8_t> cache_state_changed;  // in the image, which is to be saved
// Enables or disables the cache. May leave the stack lock.
void evaluate_cache_state();
// Waits until nothing is in flight and nothing is dirty; with `retry_activity` also until no
// request is parked. PARSE dispatches its queued requests meanwhile. False when data stays in the
// cache, other than that of failed units: they may come back with their drives, and get it then.
// False also when it gives up: at the rest_limit, or at once while abnormal_volume_state is set.
bool cease_cache_activity(bool retry_activity);
// The same under load. What it has written out stays the last posted data until the caller leaves
// the stack lock.
bool write_out_posted_data();
// As cease_cache_activity, for those who need the memory: false also while data waits for the
// return of a failed unit.
bool vacate_cache(bool retry_activity);
// The caller holds the stack lock.
bool cache_holds_posted_data();
// Once a second: how many lines of the write cache each unit may hold.
void update_cache_unit_shares();
// The memory has failed: disables the cache, and fails every unit that had dirty data in it.
void cache_catastrophic_failure();

constexpr uint32_t cache_nvram_bad_checksum = 0x40;
extern uint32_t cache_nvram_status;  // what went wrong with the settings in the cache module
