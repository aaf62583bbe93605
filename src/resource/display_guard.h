// Displays of the debug command line must also work after a lock-up, when the holder of a spin lock
// may have stopped for good: they go without the lock then.
#pragma once

#include "project_ostrel/services.h"
#include "src/tasks/lockup.h"

class display_guard {
 public:
  explicit display_guard(spin_lock& lock) : lock_(lockup_code ? nullptr : &lock) {
    if (lock_) OS_spin_lock_acquire(lock_);
  }
  ~display_guard() {
    if (lock_) OS_spin_lock_release(lock_);
  }
  display_guard(const display_guard&) = delete;
  display_guard& operator=(const display_guard&) = delete;

 private:
  spin_lock* lock_;
};
