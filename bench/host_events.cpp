// What a wake-up costs on the wall clock: two threads wake each other in turn, over an event group
// and over a plain condition variable.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "host/kernel/machine.h"

namespace {

// Both benchmarks time a round trip: the measured thread signals a partner and waits for its
// answer. The first uses flags of one event group, the second a turn variable under a mutex. The
// partner loops until it sees an end signal, raised after the timed loop.
void EventRoundTrip(benchmark::State& state) {
  host::machine machine({.clock = host::clock_kind::wall});
  machine.fill(os_service_table);
  event_group group;
  OS_event_flags_create(&group, "group");
  constexpr uint32_t ping = 1, pong = 2, end = 3;
  machine.spawn("partner", [&] {
    uint32_t rounds = 0;
    do {
      OS_event_flags_get(&group, ping, event_wait, nullptr, no_time_limit);
      OS_event_flags_set(&group, pong, event_set);
      ++rounds;
    } while (OS_event_flags_get(&group, end, event_wait, nullptr, 0) == host_timed_out);
  });
  for (auto round : state) {
    OS_event_flags_set(&group, ping, event_set);
    OS_event_flags_get(&group, pong, event_wait, nullptr, no_time_limit);
  }
  // Set before the last ping: the partner looks for it only after it has answered one, with a
  // limit of 0, and could otherwise go back to wait for a ping that never comes.
  OS_event_flags_set(&group, end, event_set);
  OS_event_flags_set(&group, ping, event_set);
}
BENCHMARK(EventRoundTrip)->UseRealTime();

void ConditionVariableRoundTrip(benchmark::State& state) {
  std::mutex guard;
  std::condition_variable changed;
  enum { idle, ping, pong, end } turn = idle;
  const auto wait_for = [&](std::unique_lock<std::mutex>& hold, auto wanted) {
    changed.wait(hold, [&] { return turn == wanted || turn == end; });
  };
  std::thread partner([&] {
    std::unique_lock hold(guard);
    while (true) {
      wait_for(hold, ping);
      if (turn == end) return;
      turn = pong;
      changed.notify_one();
    }
  });
  for (auto round : state) {
    std::unique_lock hold(guard);
    turn = ping;
    changed.notify_one();
    wait_for(hold, pong);
  }
  {
    std::lock_guard hold(guard);
    // Changed under the mutex, so that the partner can't test the old turn and then fall asleep
    // past the notification.
    turn = end;
  }
  changed.notify_one();
  partner.join();
}
BENCHMARK(ConditionVariableRoundTrip)->UseRealTime();

}  // namespace
