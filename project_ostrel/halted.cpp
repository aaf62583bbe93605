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

mutex_guard::mutex_guard(mutex_object& mutex) : mutex_(mutex) {
  const bool polls = is_halted();
  uint32_t result;
  while ((result = OS_mutex_get(&mutex, polls ? 0 : no_time_limit)) == host_timed_out) {
    OS_stall_us(poll_microseconds);
  }
  held_ = result == 0;
}
