// Lock-ups: the stack's answer to a broken invariant. It reports, records the code in NVRAM, keeps
// the stack lock for good and serves only the debug command line.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/base/interlocked.h"
#include "src/base/require.h"

extern interlocked<uint32_t> lockup_in_progress;
extern interlocked<uint32_t> lockup_code;  // 0 while no lock-up is recorded
extern uint32_t lockup_detail;
extern uint32_t lockup_time;  // OS_timestamp
// The latest code, also of a lock-up that comes during another one; dumps don't count.
extern std::atomic<uint32_t> lockup_raised;

// For a code that somebody chose: LOCKUP_DROP_DEAD only prints a diagnostic dump, and returns.
void lock_up_or_dump(uint32_t code, lockup_place place = std::source_location::current());

void lockup_report(uint32_t code, uint32_t detail);
[[noreturn]] void lockup_log_and_halt();
[[noreturn]] void lockup_wait_for_cli();
const char* lockup_code_name(uint32_t code);
void lockup_print_code(uint32_t code);
void lockup_history_record(uint32_t register_word);
