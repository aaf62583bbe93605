// Lock-ups: the stack's answer to a broken invariant. It reports, records the code in NVRAM, keeps
// the stack lock for good and serves only the debug command line.
#pragma once

#include <atomic>
#include <cstdint>
#include <source_location>

#include "src/base/interlocked.h"
#include "src/tasks/runtime/lockup_codes.h"

extern interlocked<uint32_t> lockup_in_progress;
extern interlocked<uint32_t> lockup_code;  // 0 while no lock-up is recorded
extern uint32_t lockup_detail;
extern uint32_t lockup_time;  // OS_timestamp
// The latest code, also of a lock-up that comes during another one; dumps don't count.
extern std::atomic<uint32_t> lockup_raised;

// The place that a report names: the caller's own, unless tools know the report by a fixed one.
//   constexpr lockup_place queue_full = {"wake_suspended_task", "task", 1098};
struct lockup_place {
  constexpr lockup_place(const char* function_name, const char* file_name, uint32_t line_number)
      : function(function_name), file(file_name), line(line_number) {}
  constexpr lockup_place(std::source_location here)
      : lockup_place(here.function_name(), here.file_name(), here.line()) {}
  const char* function;
  const char* file;
  uint32_t line;
};

// With `assertion`, the condition that failed, the report begins "ASSERT:".
[[noreturn]] void lock_up(uint32_t code, lockup_place place = std::source_location::current(),
                          const char* assertion = nullptr);
inline void require(bool condition, uint32_t code,
                    lockup_place place = std::source_location::current()) {
  if (!condition) [[unlikely]] {
    lock_up(code, place);
  }
}
// For the road of a command, which can't afford a check: only the builds for tests make it.
#ifdef BUILT_FOR_TESTS
#define REQUIRE_IN_TESTS(condition, code) require(condition, code)
#else
#define REQUIRE_IN_TESTS(condition, code) ((void)sizeof(bool(condition)))
#endif
// For a code that somebody chose: LOCKUP_DROP_DEAD only prints a diagnostic dump, and returns.
void lock_up_or_dump(uint32_t code, lockup_place place = std::source_location::current());

void lockup_report(uint32_t code, uint32_t detail);
[[noreturn]] void lockup_log_and_halt();
[[noreturn]] void lockup_wait_for_cli();
const char* lockup_code_name(uint32_t code);
void lockup_print_code(uint32_t code);
void lockup_history_record(uint32_t register_word);
