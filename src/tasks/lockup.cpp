#include "src/tasks/lockup.h"

#include "project_ostrel/locks.h"
#include "src/cli/debug_print.h"
#include "src/tasks/task_table.h"

volatile uint32_t lockup_in_progress;
uint32_t lockup_code;
uint32_t lockup_detail;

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

void lockup_assert(uint32_t code, const char* text, const char* function, const char* file,
                   uint32_t line) {
  const bool recursive = OS_atomic_increment(&lockup_in_progress) != 1;
  if (recursive) debug_printf(0, "Recursive ");
  if (text) {
    debug_printf(0, "ASSERT: %s,", text);
  } else {
    debug_printf(0, "LOCKUP:");
  }
  debug_printf(0, " function=%s, file=%s, line=%u\n", function, file, line);
  if (recursive) lockup_wait_for_cli();
  lockup_report(code, 0);
  lockup_log_and_halt();
}

void lockup_report(uint32_t code, uint32_t detail) {
  const uint32_t outside = OS_stack_lock_not_held();
  if (outside) OS_stack_lock_control(0, OS_stack_lock_handle());
  stack_lock_enabled = 0;
  debug_printf(0, "LOCKUP: code=0x%X, detail=0x%08X, address=0x%08X, ie=%u\n", code, detail, 0,
               outside);
  debug_printf(0, "  task=%u\n", current_task());
  lockup_print_code(code);
  lockup_code = code;
  lockup_detail = detail;
}

void lockup_log_and_halt() { lockup_wait_for_cli(); }

void lockup_wait_for_cli() {
  debug_printf(0, "Waiting for CLI input...\n");
  while (true) OS_thread_sleep(1);
}

void lockup_history_record(uint32_t) {}
