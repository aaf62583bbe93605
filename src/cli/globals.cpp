#include "src/cli/globals.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/event/event_notifier.h"
#include "src/parse/error_task.h"
#include "src/raid/common/raid5.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

cli_numbers cli_scratch;

FIELD_TABLE(unit_io, FIELD(active_host_request_count));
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

namespace {

struct global_row {
  const char* name;
  volatile void* address;
  uint32_t width;

  template <class T>
  constexpr global_row(const char* text, T& variable)
      : name(text), address(&variable), width(sizeof variable) {}
};

constexpr global_row cli_globals_table[] = {
    {"performant_mode", performant_mode},
    {"lockup_code", lockup_code},
    {"lockup_detail", lockup_detail},
    {"event_notify_request0", event_notifiers[0].request},
    {"event_notify_request1", event_notifiers[1].request},
    {"locked_stripes", locked_stripes},
    {"locked_stripe_waiting", locked_stripe_waiting},
    {"stripe_lock_fairness_c1", stripe_lock_fairness_c1},
    {"stripe_lock_fairness_c2", stripe_lock_fairness_c2},
    {"stripe_lock_structures", stripe_lock_structures},
    {"recover_requests_total", recover_requests_total},
    {"total_logical_retries", total_logical_retries},
    {"parity_mapper_requests", parity_mapper_requests},
    {"par-degrad-rd-opt-hits", parity_degraded_row_reads},
    {"priority_lpr_lock_wait", priority_lpr_lock_wait},
    {"priority_lpr_ca_retry", priority_lpr_ca_retry},
    {"total_flush_lgcl_retries", total_flush_lgcl_retries},
    {"alloc_xrram_stall_cnt", alloc_xrram_stall_cnt},
    {"alloc_physical_stall_cnt", alloc_physical_stall_cnt},
    {"alloc_logical_stall_cnt", alloc_logical_stall_cnt},
    {"alloc_logical_stall_c2", alloc_logical_stall_c2},
    {"lreq_sg_free_count", lreq_sg_free_count},
    {"preq_sg_free_count", preq_sg_free_count},
    {"result", cli_scratch.result},
    {"scratch0", cli_scratch.scratch0},
    {"scratch1", cli_scratch.scratch1},
};

void print_variable(const char* name, volatile void* address, uint32_t width) {
  cli_print_field_label(0, name, 1, 0);
  cli_print_number(const_cast<const void*>(address), width, false, false, nullptr, false);
}

}  // namespace

void cli_show_globals(uint32_t, char**) {
  const bool outside = OS_stack_lock_not_held() != 0;
  stack_lock_guard guard;
  debug_printf(0, "  Power-on minutes          = %u\n", OS_time_get() / ticks_per_minute);
  debug_printf(0, "  interrupts                = %s\n", outside ? "Enabled" : "Disabled");
  debug_printf(0, "  logical_io_count          = %u\n", outstanding_logical_io());
  for (const global_row& row : cli_globals_table) print_variable(row.name, row.address, row.width);
  // These bring the counts in IoPathVars up to date.
  lreq_free_count();
  preq_free_count();
  cli_print_record(IoPathVars);
}

void cli_set_global(uint32_t argc, char** argv) {
  if (argc != 2 || !cli_are_numbers(1, argv + 1)) {
    debug_printf(0, "   Usage: set global <variable_name> <#>\n");
    debug_printf(0, "   Use 'show globals' for list\n");
    return;
  }
  const uint64_t value = cli_parse_number(argv[1]);
  volatile void* address = nullptr;
  uint32_t width = 0;
  for (const global_row& row : cli_globals_table) {
    if (strcmp(row.name, argv[0]) != 0) continue;
    address = row.address;
    width = row.width;
  }
  for (const field_desc* row = field_table<io_path_vars>::rows; !address && row->name; ++row) {
    if (strcmp(row->name, argv[0]) != 0) continue;
    address = reinterpret_cast<uint8_t*>(&IoPathVars) + row->offset;
    width = row->size;
  }
  if (!address) {
    debug_printf(0, "  Unrecognized global variable '%s', use 'show globals' for list\n", argv[0]);
    return;
  }
  if (width != 1 && width != 2 && width != 4 && width != 8) {
    log_alert("Unsupported field length %u\n", width);
    return;
  }
  memcpy(const_cast<void*>(address), &value, width);
  print_variable(argv[0], address, width);
}
