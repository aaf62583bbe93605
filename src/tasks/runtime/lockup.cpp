#include "src/tasks/runtime/lockup.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <string_view>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/halted.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/poison.h"
#include "project_ostrel/start.h"
#include "src/cache/cli_cache.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/encl/common/ctlr_led.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint32_t> lockup_in_progress;
interlocked<uint32_t> lockup_code;
uint32_t lockup_detail;
uint32_t lockup_time;
std::atomic<uint32_t> lockup_raised;

namespace {

// The compiler gives a whole signature and a path.
std::string_view bare_function(std::string_view name) {
  name.remove_suffix(name.size() - std::min(name.find('('), name.size()));
  name.remove_prefix(name.find_last_of(" :*&") + 1);
  return name;
}

std::string_view bare_file(std::string_view name) {
  name.remove_prefix(name.find_last_of('/') + 1);
  name.remove_suffix(name.size() - std::min(name.find('.'), name.size()));
  return name;
}

void print_place(const lockup_place& place, const char* assertion) {
  if (assertion) {
    debug_printf(0, "ASSERT: %s,", assertion);
  } else {
    debug_printf(0, "LOCKUP:");
  }
  const std::string_view function = bare_function(place.function);
  const std::string_view file = bare_file(place.file);
  debug_printf(0, " function=%.*s, file=%.*s, line=%u\n", static_cast<int>(function.size()),
               function.data(), static_cast<int>(file.size()), file.data(), place.line);
}

// From here on no other task gets through. Returns whether the caller was outside the lock.
bool seize_stack_lock() {
  const bool outside = OS_stack_lock_not_held();
  if (outside) OS_stack_lock_control(0, OS_stack_lock_handle());
  stack_lock_enabled = 0;
  return outside;
}

// The request logs then keep what led to the lock-up. Returns whether one was running.
bool stop_request_logs() {
  const uint8_t logical = IoPathVars.lrequest_log_enabled.exchange(0);
  const uint8_t physical = IoPathVars.prequest_log_enabled.exchange(0);
  return logical || physical;
}

void show_everything(bool logs_stopped) {
  const torn_reads dump;
  debug_printf(0, "\n\nImplementing SW RAID logic for DROP_DEAD call...\n");
  if (logs_stopped) debug_printf(0, "Request logging automatically stopped\n");
  constexpr const char* displays[] = {"version",   "globals",     "queues",   "devices",
                                      "dev_paths", "bkgnd",       "mem_info", "lreq_pool",
                                      "preq_pool", "stripe_locks"};
  for (const char* display : displays) {
    debug_printf(0, "\n### 'show %s' ###\n", display);
    cli_run_group_command("show", display);
    if (strcmp(display, "mem_info") == 0) cli_show_cache(0, nullptr);
  }
}

void record(uint32_t code, uint32_t detail) {
  lockup_code = code;
  lockup_detail = detail;
  local_nvram_image.last_lockup_context.code = code;
  ctlr_led_set(led_lockup, led_on);
}

void resume_after_dump(bool was_outside);

void report(uint32_t code, uint32_t detail) {
  const bool was_outside = seize_stack_lock();
  const bool logs_stopped = stop_request_logs();
  lockup_time = OS_timestamp();
  debug_printf(0, "LOCKUP: code=0x%X, detail=0x%08X, address=0x%08X, ie=%u\n", code, detail, 0,
               was_outside);
  debug_printf(0, "  task=%u\n", current_task());
  lockup_print_code(code);
  if (code == LOCKUP_DROP_DEAD) {
    show_everything(logs_stopped);
    return resume_after_dump(was_outside);
  }
  if (lockup_code != 0) {
    debug_printf(0, "RECURSIVE LOCKUP\n");
    lockup_log_and_halt();
  }
  record(code, detail);
}

// The stack goes on, unless somebody else failed during the dump: that context halts without a
// report of its own.
void resume_after_dump(bool was_outside) {
  OS_atomic_exchange(&lockup_in_progress, 0);
  const uint32_t missed = lockup_raised;
  if (missed != 0 && OS_atomic_increment(&lockup_in_progress) == 1) {
    report(missed, 0);
    lockup_log_and_halt();
  }
  stack_lock_enabled = 1;
  if (was_outside) OS_stack_lock_control(1, OS_stack_lock_handle());
}

[[noreturn]] void halt_without_report(uint32_t code) {
  const bool has_lock = !OS_stack_lock_not_held();
  if (has_lock && stack_lock_enabled) {
    // The context that reports waits for the lock.
    OS_stack_lock_control(1, OS_stack_lock_handle());
  } else if (has_lock && lockup_code == 0) {
    lockup_code = code;  // the report itself failed
  }
  lockup_wait_for_cli();
}

// False: another context is already reporting.
bool announce(uint32_t code, const lockup_place& place, const char* assertion) {
  const bool first = OS_atomic_increment(&lockup_in_progress) == 1;
  if (!first) {
    if (code != LOCKUP_DROP_DEAD) debug_print_force(true);
    debug_printf(0, "Recursive ");
  }
  print_place(place, assertion);
  if (first) report(code, 0);
  return first;
}

}  // namespace

void lock_up(uint32_t code, lockup_place place, const char* assertion) {
  lockup_raised = code;
  if (announce(code, place, assertion)) lockup_log_and_halt();
  halt_without_report(code);
}

void lock_up_or_dump(uint32_t code, lockup_place place) {
  // A recorded code of 0 would mean that there is no lock-up.
  if (code != LOCKUP_DROP_DEAD) lock_up(code ? code : LOCKUP_CLI_FORCED_LOCKUP, place);
  announce(code, place, nullptr);
}

void lockup_report(uint32_t code, uint32_t detail) {
  if (lockup_in_progress == 0) OS_atomic_increment(&lockup_in_progress);
  report(code, detail);
}

void lockup_log_and_halt() {
  seize_stack_lock();
  debug_printf(0, "Logging lockup to local and cache NVRAM\n");
  // The NVRAM is reached over I2C.
  if (lockup_code != HAL_I2C_ERROR) {
    lockup_history_record(local_nvram_image.last_lockup_context.registers[0]);
  }
  lockup_wait_for_cli();
}

void lockup_wait_for_cli() {
  debug_printf(0, "Waiting for CLI input...\n");
  while (true) {
    cli_poll();
    parse_after_lockup();
    sleep_or_poll(1);
  }
}

const char* lockup_code_name(uint32_t code) {
  switch (code) {
#define LOCKUP_CODE_NAME(name, value) \
  case value: \
    return #name;
    LOCKUP_CODES(LOCKUP_CODE_NAME)
#undef LOCKUP_CODE_NAME
    default:
      return "Other";
  }
}

void lockup_print_code(uint32_t code) {
  debug_printf(0, "  code=0x%05X", code);
  debug_printf(0, "=%s\n", lockup_code_name(code));
}

// The history is a ring: the newest entry is followed by an empty one.
void lockup_history_record(uint32_t register_word) {
  if (!local_nvram_loaded) return;
  constexpr uint32_t length = std::size(local_nvram{}.error_log);
  lockup_history_entry* log = local_nvram_image.error_log;
  uint32_t newest = length;
  for (uint32_t i = length; i-- > 0;) {
    if (log[i].code == 0) newest = i;
    // Memory errors come in numbers, and one entry tells it all.
    if (log[i].code == DLOCKUP_MEMORY_CORR_ERR && lockup_code == DLOCKUP_MEMORY_CORR_ERR) return;
  }
  newest %= length;
  log[(newest + 1) % length].code = 0;
  const uint32_t word = startup_complete ? register_word : 0;
  log[newest] = {
      .register_high = static_cast<uint16_t>(word >> 16),
      .code = lockup_code,
      .updates_since_set_config = startup_complete ? ris_updates_since_set_config() : 0,
      .firmware_version =
          static_cast<uint16_t>(ctlr_identity.major_version * 100 + ctlr_identity.minor_version),
      .register_low = static_cast<uint16_t>(word),
  };
  save_local_nvram(local_nvram_image);
}
