// The server's time. On the wall clock threads run side by side in real time. On the simulated
// clock one thread runs at a time; at every service call a seeded choice picks who goes on, and
// when nobody can, time jumps to the next event.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>

#include "host/kernel/wait_list.h"

namespace host {

using std::chrono::nanoseconds;

enum class clock_kind : uint8_t { wall, simulated };

// Time since the server was made.
nanoseconds now();

using event_id = uint64_t;

// Runs `action` on the hardware thread once `delay` has passed. Actions run one after the other and
// may call into the stack (an interrupt), but must not wait for anything that takes simulated time.
event_id after(nanoseconds delay, std::function<void()> action);
// True when the action will not run any more; false when it has run or is running.
bool cancel(event_id event);

// A place where threads wait for a change of something that its user guards. Usable by tests,
// device models and services on both clocks.
class signal {
 public:
  // Everybody waiting now goes on.
  void notify_all();
  // The count of notifications so far: read it before you test your condition, pass it to wait().
  uint64_t count() const;
  // Returns at once when there was a notification since `seen`; false when the time ran out. A
  // power cut ends every wait early, so that a condition may ask for it.
  bool wait(uint64_t seen, nanoseconds limit = nanoseconds::max());

 private:
  std::mutex guard_;
  wait_list waiting_;
  std::atomic<uint64_t> count_ = 0;
};

// Waits until `condition` holds; false when the time ran out.
template <class Condition>
bool wait_until(signal& changed, Condition condition, nanoseconds limit = nanoseconds::max()) {
  const nanoseconds end = limit == nanoseconds::max() ? limit : now() + limit;
  while (true) {
    const uint64_t seen = changed.count();
    if (condition()) return true;
    if (end != nanoseconds::max() && now() >= end) return false;
    changed.wait(seen, end == nanoseconds::max() ? end : end - now());
  }
}

void sleep_for(nanoseconds time);

}  // namespace host
