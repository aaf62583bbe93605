// Waits of a context that has locked up. It keeps the stack lock for good, and nobody may sleep
// with that: it polls where others wait.
#pragma once

#include "project_ostrel/locks.h"

// Has the caller locked up?
bool is_halted();

void sleep_or_poll(uint32_t ticks);

// Serialises tasks over waits, like mutex_guard. False when the host refused the mutex.
class mutex_or_poll_guard {
 public:
  explicit mutex_or_poll_guard(mutex_object& mutex);
  ~mutex_or_poll_guard() {
    if (held_) OS_mutex_put(&mutex_);
  }
  mutex_or_poll_guard(const mutex_or_poll_guard&) = delete;
  mutex_or_poll_guard& operator=(const mutex_or_poll_guard&) = delete;
  explicit operator bool() const { return held_; }

 private:
  mutex_object& mutex_;
  bool held_;
};
