// Stacks to switch between on one operating-system thread.
#pragma once

#include <cstddef>

namespace host {

struct fiber {
  void* saved_pointer = nullptr;
  const void* bottom = nullptr;
  size_t size = 0;
  void* sanitizer_frames = nullptr;
};

// Gives the fiber a stack on which `entry` runs at the first switch to it. `entry` must not return.
void make_fiber(fiber& made, void (*entry)());
// The stack goes back to the pool; nobody may be on it.
void free_fiber(fiber& ended);
void switch_fiber(fiber& from, fiber& to);
// The same, from a fiber that will never run again.
void leave_fiber(fiber& from, fiber& to);
// The first act of an `entry`.
void arrive_in_fiber();

}  // namespace host
