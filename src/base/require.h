// What must hold: a broken invariant is a lock-up (src/tasks/runtime/lockup.h).
#pragma once

#include <cstdint>
#include <source_location>

#include "src/base/lockup_codes.h"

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
