#include "project_ostrel/halted.h"

namespace {
constexpr uint32_t poll_microseconds = 50;
constexpr uint32_t microseconds_per_tick = 1'000'000 / ticks_per_second;
}  // namespace

bool is_halted() { return !stack_lock_enabled && !OS_stack_lock_not_held(); }

void sleep_or_poll(uint32_t ticks) {
  if (!is_halted()) return OS_thread_sleep(ticks);
  for (uint32_t i = 0; i < ticks * (microseconds_per_tick / poll_microseconds); i++) {
    OS_stall_us(poll_microseconds);
  }
}

mutex_or_poll_guard::mutex_or_poll_guard(mutex_object& mutex) : mutex_(mutex) {
  if (!is_halted()) {
    held_ = OS_mutex_get(&mutex, no_time_limit) == 0;
    return;
  }
  while (OS_mutex_get(&mutex, 0) != 0) OS_stall_us(poll_microseconds);
  held_ = true;
}
