#pragma once

#include "project_ostrel/locks.h"
#include "src/tasks/runtime/lockup.h"

// Displays of the debug command line must also work after a lock-up, when the holder of a spin lock
// may have stopped for good: they go without the lock then.
class display_guard : spin_guard {
 public:
  explicit display_guard(spin_lock& lock) : spin_guard(lockup_code ? nullptr : &lock) {}
};
