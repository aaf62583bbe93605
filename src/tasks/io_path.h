// The state of the host I/O path.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"
#include "src/base/intrusive.h"
#include "src/cli/print/field_desc.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/tasks/intake/host_transport.h"

struct palrequest_pool;

constexpr uint32_t unit_count = 64;  // logical drives 0 to 63
constexpr uint32_t controller_unit = 64;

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
FIELD_TABLE(unit_io, FIELD(active_host_request_count));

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
FIELD_TABLE(decltype(io_path_vars::queued_for_dispatch), FIELD(head), FIELD(tail));
FIELD_TABLE(
    io_path_vars, FIELD(driver_disabled), FIELD(rebuild_running), FIELD(pms_running),
    FIELD(bus_reset_occurred), FIELD(prequest_log_enabled), FIELD(abnormal_volume_state),
    FIELD(stop_background_bs), FIELD(expand_needed), FIELD(connectors_all_hba),
    FIELD(connectors_all_raid), FIELD(ua_support), FIELD(PendingUA_Actions), FIELD(error_types),
    FIELD(more_cfg_flags), FIELD(logical_list_index), FIELD(validate_command_list), FIELD(cmds),
    FIELD(accumulated_cmds), FIELD(max_lreqs_to_submit), FIELD(parse_suspend_reqs),
    FIELD(logical_io_submitted), FIELD(logical_io_completed), FIELD(active_host_read_count),
    FIELD(physical_pool), FIELD(physicalsforbypass),
    FIELD_AS(outstanding_physicals.head, "outstanding_physicals_head"),
    FIELD_AS(outstanding_physicals.tail, "outstanding_physicals_tail"), FIELD(physical_req_lock),
    FIELD(physicals_outstanding), FIELD(physicals_completed), FIELD(physicals_for_alloc_remaining),
    FIELD(misc_cfg_flags), FIELD(artificial_failure_mode), FIELD(lrequest_log_enabled),
    FIELD(dma_log_enabled), FIELD(dispatch_ready_logical_needed), FIELD(expand_running),
    FIELD(spare_activation_state), FIELD(background_stripe_lock_unit), FIELD(wcxc_xor_address),
    FIELD(io_vars), FIELD(parse_task_triggered), FIELD_AS(cmd_request_q.head, "cmd_request_q_head"),
    FIELD_AS(cmd_request_q.tail, "cmd_request_q_tail"), FIELD_AS(retry_q.head, "retry_qhead"),
    FIELD_AS(retry_q.tail, "retry_qtail"), FIELD(queued_for_dispatch), FIELD(cmd_list_spin_lock),
    FIELD(diags_options), FIELD(last_host_read_completion_time), FIELD(first_write_occurred),
    FIELD(active_write_thru_cache_vol), FIELD(active_large_block_write_thru_raid1_vol),
    FIELD(physicals_outstanding_adapter), FIELD(palrequest_pool), FIELD(complete_task_triggered),
    FIELD_AS(phys_completeq.head, "phys_completeqhead"),
    FIELD_AS(phys_completeq.tail, "phys_completeqtail"), FIELD(deferred_free_lpram),
    FIELD(max_elevator_trend_count), FIELD(disable_elevator), FIELD(sas_io_is_halted),
    FIELD(lba_dbg_target_lba), FIELD(lba_dbg_range), FIELD(lba_dbg_bytes_to_print),
    FIELD(lba_dbg_flags), FIELD(trace_mask), FIELD(controller_io), FIELD(oob_cmds));

extern io_path_vars IoPathVars;
