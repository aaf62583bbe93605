// The state of the host I/O path.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"
#include "src/base/intrusive.h"
#include "src/base/unit_number.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/host_transport.h"

struct palrequest_pool;

// Bits of diags_options.
enum diags_option : uint32_t {
  diags_no_block_repair = 1u << 0,
  diags_no_surface_analysis = 1u << 4,
  diags_never_fail_drives = 1u << 8,  // so a write fails even if the other members have taken it
  diags_cache_without_backup_power = 1u << 10 | 1u << 14,  // either will do
  diags_inject_events = 1u << 16,                          // random ones, in the background
  diags_no_direct_path = 1u << 18,
  diags_refresh_write_caches = 1u << 21,
  diags_read_first_copy = 1u << 23,  // of a mirror
  diags_read_second_copy = 1u << 24,
  diags_override_queue_depth = 1u << 26,  // the limit may exceed what a drive supports
  diags_complete_everything = 1u << 28,   // host commands are completed without being looked at
  diags_use_unusable_members = 1u << 29,  // the levels plan as if every member were good
  diags_complete_reads = 1u << 30,        // READ(10) is answered good without being done
};

constexpr uint32_t max_parse_suspend_reqs = 20;

struct unit_io {
  interlocked<uint32_t> active_host_request_count;
};

// In the order in which the debug command line shows it. Every thread reads and changes the
// `interlocked` words. What names no lock is set at start, or by the debug command line alone.
struct io_path_vars {
  interlocked<uint8_t> driver_disabled;  // a removal is dealt with: some units wait
  interlocked<uint8_t> rebuild_running;
  interlocked<uint8_t> pms_running;  // performance statistics are being gathered
  interlocked<uint8_t> bus_reset_occurred;
  interlocked<uint8_t> prequest_log_enabled;
  interlocked<uint8_t> abnormal_volume_state;
  interlocked<uint8_t> stop_background_bs;  // the host has sent something since the latest look
  interlocked<uint8_t> expand_needed;
  interlocked<uint8_t> connectors_all_hba;  // the host has all drives to itself: no units
  interlocked<uint8_t> connectors_all_raid;
  interlocked<uint8_t> ua_support;
  interlocked<uint32_t> PendingUA_Actions;
  interlocked<uint32_t> error_types;  // faults that are injected: src/bmic/fault_injection.h
  interlocked<uint32_t> more_cfg_flags;
  interlocked<uint32_t>
      logical_list_index;  // free logical requests; lreq_free_count() has them all
  event_group parse_events;
  event_group dqsort_events;
  interlocked<uint32_t> validate_command_list;
  interlocked<uint32_t> cmds;  // host commands accepted and not yet completed
  host_transport_row transport;
  interlocked<uint32_t> accumulated_cmds;      // a moving average of cmds, times 1024
  interlocked<uint32_t> max_lreqs_to_submit;   // 0: no limit
  interlocked<uint32_t> parse_suspend_reqs;    // completions the intake waits for before it goes on
  interlocked<uint32_t> logical_io_submitted;  // host commands handed on by the intake
  interlocked<uint32_t> logical_io_completed;
  interlocked<uint32_t> active_host_read_count;
  preq_struct* physical_pool;  // free physical requests; guarded by physical_req_lock
  preq_struct* physicalsforbypass;
  // The time-out list; guarded by outstanding_physicals_lock.
  intrusive_list<preq_struct, &preq_struct::next_outst, &preq_struct::prev_outst>
      outstanding_physicals;
  spin_lock physical_req_lock;
  interlocked<uint32_t> physicals_outstanding;
  interlocked<uint32_t> physicals_completed;
  interlocked<uint32_t> physicals_for_alloc_remaining;  // in physical_pool; see preq_free_count()
  event_group cmplt_events;
  event_group dma_events;
  event_group grio_c0v0_events;
  interlocked<uint8_t> misc_cfg_flags;
  interlocked<uint8_t> artificial_failure_mode;
  interlocked<uint8_t> lrequest_log_enabled;
  interlocked<uint8_t> dma_log_enabled;
  interlocked<uint8_t> dispatch_ready_logical_needed;
  interlocked<uint8_t> expand_running;
  interlocked<uint8_t> spare_activation_state;
  interlocked<int32_t> background_stripe_lock_unit;  // -1: the background holds no stripe
  uint32_t wcxc_xor_address;
  unit_io io_vars[unit_count];
  interlocked<uint32_t> parse_task_triggered;  // PARSE event 0 is set and not yet consumed
  intrusive_queue<ciss_cmd, &ciss_cmd::next> cmd_request_q;        // guarded by cmd_list_spin_lock
  intrusive_queue<lreq_struct, &lreq_struct::next_retry> retry_q;  // guarded by the stack lock
  intrusive_queue<lreq_struct, &lreq_struct::next_for_parse> queued_for_dispatch;  // the same
  spin_lock cmd_list_spin_lock;         // guards the free ciss_cmd records and both queues of them
  interlocked<uint32_t> diags_options;  // diags_option bits
  interlocked<uint32_t> last_host_read_completion_time;
  interlocked<uint32_t> first_write_occurred;
  interlocked<uint32_t> active_write_thru_cache_vol;
  interlocked<uint32_t> active_large_block_write_thru_raid1_vol;
  uint32_t physicals_outstanding_adapter;
  struct palrequest_pool* palrequest_pool;
  // The stack lock guards these three.
  uint32_t complete_task_triggered;  // CMPLT event 4 is set and not yet consumed
  intrusive_queue<preq_struct, &preq_struct::next_complete> phys_completeq;
  void* deferred_free_lpram;  // blocks that CMPLT frees
  interlocked<uint32_t> max_elevator_trend_count;
  interlocked<uint8_t> disable_elevator;
  interlocked<uint8_t> sas_io_is_halted;  // by a sleep: requests wait, and no clock runs for them
  uint64_t lba_dbg_target_lba;
  uint32_t lba_dbg_range;
  uint32_t lba_dbg_bytes_to_print;
  uint32_t lba_dbg_flags;
  uint64_t trace_mask;
  interlocked<uint8_t> controller_io;
  interlocked<uint32_t> oob_cmds;
  // Not part of the display.
  // What the bypass couldn't serve. It goes before cmd_request_q, whose commands came later.
  intrusive_queue<ciss_cmd, &ciss_cmd::next> second_tries;
  interlocked<uint8_t> fua_write_through;  // the host's FUA bit is honoured
  uint32_t raid_feature_flags;
  uint32_t max_parity_row_blocks;
};

extern io_path_vars IoPathVars;
