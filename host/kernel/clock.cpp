#include "host/kernel/clock.h"

#include "host/kernel/kernel.h"

namespace host {

nanoseconds now() { return the_scheduler().now(); }

event_id after(nanoseconds delay, std::function<void()> action) {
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
  return wait_in(waiting_, guard_, end, {.what = "a signal"}) || now() < end;
}

void sleep_for(nanoseconds time) { sleep_until(now() + time, {.what = "time to pass"}); }

}  // namespace host
