// Lock-ups: the stack's answer to a broken invariant. It reports, records the code in NVRAM, keeps
// the stack lock for good and serves only the debug command line.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/tasks/runtime/lockup_codes.h"

extern volatile uint32_t lockup_in_progress;
extern uint32_t lockup_code;  // 0 while no lock-up is recorded
extern uint32_t lockup_detail;
extern uint32_t lockup_time;  // OS_timestamp
// The latest code, also of a lock-up that comes during another one; dumps don't count.
extern std::atomic<uint32_t> lockup_raised;

// Returns only for LOCKUP_DROP_DEAD, which is a diagnostic dump. A text makes it an assertion. Some
// reports are known by their line: these give a fixed one, not this source's own.
void lockup_assert(uint32_t code, const char* text, const char* function, const char* file,
                   uint32_t line);
void lockup_report(uint32_t code, uint32_t detail);
[[noreturn]] void lockup_log_and_halt();
[[noreturn]] void lockup_wait_for_cli();
const char* lockup_code_name(uint32_t code);
void lockup_print_code(uint32_t code);
void lockup_history_record(uint32_t register_word);
