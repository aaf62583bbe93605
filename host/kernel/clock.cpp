#include "host/kernel/clock.h"

#include "host/kernel/kernel.h"

namespace host {
namespace {

// Host code may wait on a thread that is inside the stack.
void leave_stack_with_the_power() {
  thread& self = the_scheduler().current();
  if (self.way_out) leave_if_power_is_cut(self);
}

}  // namespace

nanoseconds now() { return the_scheduler().now(); }

event_id after(nanoseconds delay, std::function<void()> action) {
#ifdef WATCH_RACES
  // A device that was given a request hands it back through here.
  races::publish(&the_kernel().hardware);
  action = [action] {
    races::observe(&the_kernel().hardware);
    action();
  };
#endif
  return the_kernel().hardware.add(now() + delay, std::move(action));
}

bool cancel(event_id event) { return the_kernel().hardware.cancel(event); }

void signal::notify_all() {
  std::lock_guard hold(guard_);
  ++count_;
  while (thread* waiting = waiting_.take()) let_go(*waiting);
}

uint64_t signal::count() const { return count_; }

bool signal::wait(uint64_t seen, nanoseconds limit) {
  const nanoseconds end = limit == for_ever ? for_ever : now() + limit;
  guard_.lock();
  if (count_ != seen) {
    guard_.unlock();
    return true;
  }
  const bool notified = wait_in(waiting_, guard_, end, {.what = "a signal"});
  leave_stack_with_the_power();
  return notified || now() < end;
}

void sleep_for(nanoseconds time) {
  thread& self = the_scheduler().current();
  const nanoseconds end = now() + time;
  self.reason = {.what = "time to pass"};
  do {
    the_scheduler().park(self, end);
    leave_stack_with_the_power();
  } while (now() < end);
  self.reason = {};
}

}  // namespace host
