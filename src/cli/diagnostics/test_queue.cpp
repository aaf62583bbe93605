#include "src/cli/diagnostics/test_queue.h"

#include <cstring>
#include <span>

#include "project_ostrel/halted.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/intrusive.h"
#include "src/bkgnd/pause.h"
#include "src/cli/diagnostics/cache_tests.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/led_tests.h"
#include "src/cli/diagnostics/link_tests.h"
#include "src/cli/diagnostics/memory_tests.h"
#include "src/cli/diagnostics/results.h"
#include "src/cli/print/debug_print.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/discovery.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The entries follow.
struct test_list {
  test_list* next;
  lreq_struct* request;
  uint32_t count;

  diag_test_entry* entries() { return reinterpret_cast<diag_test_entry*>(this + 1); }
};

intrusive_queue<test_list, &test_list::next> diag_queue;  // guarded by the stack lock

bool must_end() { return stopped; }

// Something needs the drives or the configuration at rest; its pause is acknowledged here. The
// host's own holds nothing up: it may be there so that the tests have the drives for themselves.
bool must_wait() {
  bkgnd_acknowledge_pause();
  return background_paused_by_kx || rescan_under_way;
}

void run_memory_test(const diag_test_entry& test) {
  debug_printf(0, "MEMORY TEST <TestID=0x%02X SubTestID=0x%04X Iter=%u>\n", test.test_id,
               uint32_t{test.sub_test_id}, uint32_t{test.iteration});
  diags_memory_test(test.sub_test_id, test.iteration);
}

bool run_retention_test(const diag_test_entry& test) {
  constexpr uint16_t fill = 1;
  if (!cache_memory_is_backed() || test.sub_test_id == fill) {
    debug_printf(0, "The requirements for the Data Retention Test are not met\n");
    debug_printf(0, "Please ensure a fully charged super-cap is attached\n");
    debug_printf(0, "  and flash memory is present\n");
    return false;
  }
  debug_printf(0, "DATA RETENTION TEST <TestID=0x%02X SubTestID=0x%04X\n", test.test_id,
               uint32_t{test.sub_test_id});
  diags_add_result(diags_cache_test(test.sub_test_id));
  return true;
}

void run_controller_led_test(const diag_test_entry& test) {
  constexpr uint16_t controller = 1;
  if (test.sub_test_id == controller) {
    return diags_add_result(diags_controller_led_test(test.sub_test_id, test.iteration));
  }
  debug_printf(0,
               "%s: I2C tests have not been created yet.  Look at yarrow carrier or tarvo tests.\n",
               "diag_execute_LED_test");
  debug_printf(0, "LED TEST <TestID=0x%02X SubTestID=0x%04X Iter=%u>\n", test.test_id,
               uint32_t{test.sub_test_id}, uint32_t{test.iteration});
  diags_add_result({test.test_id, diag_invalid_test, test.sub_test_id});
}

void run_link_test(const diag_test_entry& test) {
  const char* const format = test.test_id == diag_links
                                 ? "SAS TEST <TestID= 0x%02X SubTestID=0x%04X Iter=%u>\n"
                                 : "SAS PATTERN TEST <TestID= 0x%02X SubTestID=0x%04X Iter=%u>\n";
  debug_printf(0, format, test.test_id, uint32_t{test.sub_test_id}, uint32_t{test.iteration});
  diags_add_result(test.test_id == diag_links
                       ? diags_sas_test(test.sub_test_id)
                       : diags_link_pattern_test(test.sub_test_id, test.iteration));
}

// False: the list can't go on.
bool run_test(const diag_test_entry& test) {
  diags_hex_dump("Diagnostic Test Command", &test, sizeof test);
  switch (test.test_id) {
    case diag_memory:
      run_memory_test(test);
      return true;
    case diag_cache:
      diags_add_result(diags_run_cache_test(test.sub_test_id, test.iteration));
      return true;
    case diag_data_retention:
      return run_retention_test(test);
    case diag_controller_led:
      run_controller_led_test(test);
      return true;
    case diag_links:
    case diag_link_patterns:
      run_link_test(test);
      return true;
    case diag_enclosure_led:
      debug_printf(0, "ENCLOSURE LED TEST <TestID=0x%02X SubTestID=0x%04X>\n", test.test_id,
                   uint32_t{test.sub_test_id});
      diags_add_result(diags_enclosure_led_test(test.sub_test_id));
      return true;
    default:
      debug_printf(0, "Invalid TestID given by application\n");
      diags_add_result({test.test_id, diag_invalid_test, test.test_id});
      return false;
  }
}

void diags_execute_tests(lreq_struct& request, std::span<const diag_test_entry> tests) {
  for (const diag_test_entry& test : tests) {
    if (diags_may_go_on() && !run_test(test)) {
      refuse(request, sense_invalid_parameter, command_invalid);
      return;
    }
    if (must_end()) {
      refuse(request, sense_medium_failed);
      return;
    }
  }
}

test_list* take_first_list() {
  stack_lock_guard lock;
  return diag_queue.pop_front();
}

}  // namespace

handler_result diags_queue_execute(lreq_struct& request) {
  constexpr uint32_t count_at = 9;
  const uint32_t count = request.CmdCdb[count_at];
  good(request);
  if (count == 0) return handler_result::done;
  const auto size = static_cast<uint32_t>(count * sizeof(diag_test_entry));
  if (sg_data_length(request) < size) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  auto* const list = static_cast<test_list*>(__mem_alloc(LPRAM, true, sizeof(test_list) + size));
  *list = {.request = &request, .count = count};
  if (!fetch(request, list->entries(), size)) {
    __mem_free(LPRAM, list);
    return handler_result::done;
  }
  {
    stack_lock_guard lock;
    if (!must_end()) {
      // Others wait for the host's commands to end, and a test may take for ever.
      exclude_from_outstanding(request);
      diag_queue.push_back(*list);
      return handler_result::kept;
    }
  }
  // The background task may have looked for the last time.
  __mem_free(LPRAM, list);
  return refuse(request, sense_medium_failed);
}

void diags_run_queue() {
  // Who pauses the background for a configuration change may be the one who waits for us.
  if (must_wait() && !must_end()) return;
  while (test_list* const list = take_first_list()) {
    lreq_struct& request = *list->request;
    if (must_end()) {
      refuse(request, sense_medium_failed);
    } else {
      diags_execute_tests(request, {list->entries(), list->count});
    }
    __mem_free(LPRAM, list);
    logical_request_complete(&request);
  }
}

bool diags_may_go_on() {
  constexpr uint32_t passes_between_rests = 4;
  static interlocked<uint32_t> passes;
  if (is_halted()) return true;  // nobody waits for it any more, and it mustn't sleep
  if (++passes % passes_between_rests == 0) sleep_ticks(1);
  // No pause waits for a debug line that is forced to run in the heartbeat.
  while (current_task() == task_BKGND && !must_end() && must_wait()) sleep_ticks(2);
  return !must_end();
}

bool diags_may_go_on(diag_result& result) {
  if (diags_may_go_on()) return true;
  result.error = diag_cut_short;
  return false;
}
