#include "src/tasks/intake/parse_task.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/cache/cache.h"
#include "src/cache/host_requests.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/ris/load/late_disks.h"
#include "src/ris/state/spare_activation.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/put_off.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/stack_start.h"
#include "src/tasks/runtime/task_table.h"

const lreq_struct* quiesce_wait_logical;

void parse_task(uintptr_t) {
  wait_for_secondary_adapters();
  controller_stack_start();
  stack_ready = 1;

  uint32_t seen;
  OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait_main, &seen, no_time_limit);
  mem_show_pool_info();
  while (true) {
    process_deferred_work_between_commands();
    parse_host_commands();
    process_deferred_work_between_commands();
    if (task_should_exit()) return;  // with the drives gone, the rest would find no units
    if (cache_shutdown_occurred()) {
      process_cache_state_change(true);
      if (cache.enabled) wake_parse_task();
    }
    run_spare_activation();
    ris_load_late_disks();
    OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait_main, &seen,
                       has_put_off_commands() || some_wait_for_next_tick() ? 1 : no_time_limit);
  }
}

void wake_parse_task() {
  if (OS_atomic_exchange(&IoPathVars.parse_task_triggered, 1)) return;
  OS_event_flags_set(&IoPathVars.parse_events, event_parse, event_set);
}

bool host_io_rests(const lreq_struct* own) {
  if (has_second_tries()) return false;
  const uint32_t expected = own && counts_as_outstanding(*own) ? 1 : 0;
  // In this order: a flagged command that completes in between only makes us look again.
  const uint32_t outstanding = outstanding_logical_io();
  return outstanding <= expected || outstanding <= lreq_count_in_use_flagged() + expected;
}

uint8_t quiesce_logical_io(const lreq_struct* request, bool flush, const rest_limit& limit) {
  quiesce_wait_logical = request;
  uint8_t result = 1;
  bool flushed = false;
  const auto flush_cache = [&] {
    result = cease_cache_activity(1);
    flushed = true;
  };
  const bool rests = limit.wait_until([&] {
    dispatch_second_tries();  // an outstanding command may wait for one of them
    if (host_io_rests(request)) return true;
    if (flush) flush_cache();
    return false;
  });
  if (flush && !flushed) flush_cache();
  check_power_up_flush_complete();
  quiesce_wait_logical = nullptr;
  return rests && result;
}
