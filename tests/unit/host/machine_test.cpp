// Order of events, deadlocks and power cuts.
#include <gmock/gmock.h>

#include "project_ostrel/locks.h"
#include "tests/support/machine_fixture.h"

using namespace std::chrono_literals;

namespace {

// The stack lock guards sum; the spin lock guards ticks and spun. Event 1 tells the sender that
// its message was taken, event 2 tells the counter that the timer ran.
struct workshop {
  event_group events;
  queue_object queue;
  timer_object timer;
  spin_lock spin;
  uint32_t ticks = 0;
  uint64_t sum = 0;
  uint32_t spun = 0;
};

// Three threads that meet over events, a queue, a timer, the stack lock and a spin lock.
void work(host::machine& machine, uint32_t rounds) {
  workshop shop;
  OS_event_flags_create(&shop.events, "events");
  OS_queue_create(&shop.queue, "queue", 4, nullptr, 24);
  OS_spin_lock_init(&shop.spin);
  OS_timer_create(
      &shop.timer, "timer",
      [](uintptr_t argument) {
        auto& all = *reinterpret_cast<workshop*>(argument);
        spin_guard hold(all.spin);
        ++all.ticks;
        OS_event_flags_set(&all.events, 2, event_set);
      },
      reinterpret_cast<uintptr_t>(&shop), 1, 1, 0);

  machine.spawn("sender", [&] {
    for (uint32_t i = 1; i <= rounds; ++i) {
      OS_queue_send(&shop.queue, &i, 0);
      // Waiting here for the receiver keeps at most one message in the queue.
      OS_event_flags_get(&shop.events, 1, event_wait, nullptr, no_time_limit);
    }
  });
  machine.spawn("receiver", [&] {
    for (uint32_t i = 1; i <= rounds; ++i) {
      uint32_t number;
      OS_queue_receive(&shop.queue, &number, no_time_limit);
      {
        stack_lock_guard hold;
        shop.sum += number;
      }
      OS_event_flags_set(&shop.events, 1, event_set);
    }
  });
  machine.spawn("counter", [&] {
    for (uint32_t i = 0; i < 3; ++i)
      OS_event_flags_get(&shop.events, 2, event_wait_main, nullptr, no_time_limit);
    for (uint32_t i = 0; i < rounds; ++i) {
      stack_lock_guard hold;
      // May take the unsigned sum below zero for a while; it wraps, and comes back once the
      // receiver has added its numbers.
      shop.sum -= 1;
      spin_guard hold_spin(shop.spin);
      ++shop.spun;
    }
  });
  machine.join_spawned();
  // The callback writes to shop, which dies with this function, so the timer has to go first.
  OS_timer_delete(&shop.timer);
  stack_lock_guard hold;
  spin_guard hold_spin(shop.spin);
  // With 50 rounds the receiver adds 1275 and the counter takes 50 away, which leaves 1225 in
  // whatever order they ran.
  EXPECT_EQ(shop.sum, rounds * (rounds + 1) / 2 - rounds);
  EXPECT_EQ(shop.spun, rounds);
  // Events don't add up: several expiries before the counter waits again wake it once, so there
  // may be more than three.
  EXPECT_GE(shop.ticks, 3u);
}

uint64_t trace_of_work(uint64_t seed) {
  host::machine machine({.seed = seed});
  machine.fill(os_service_table);
  work(machine, 50);
  return machine.trace_hash();
}

}  // namespace

TEST(SimulatedClock, TheSeedDecidesTheOrderOfEvents) {
  const uint64_t trace = trace_of_work(1);
  // A hundred runs with one seed must give one hash; below, a hundred seeds must give a hundred
  // different ones.
  for (int i = 0; i < 100; ++i) ASSERT_EQ(trace_of_work(1), trace);
  std::set<uint64_t> traces;
  for (uint64_t seed = 0; seed < 100; ++seed) traces.insert(trace_of_work(seed));
  EXPECT_EQ(traces.size(), 100u);
}

class WallClockTest : public MachineTest {
 protected:
  WallClockTest() : MachineTest(on_wall_clock()) {}
};

TEST_F(WallClockTest, ThreadsWorkSideBySide) { work(machine, 2000); }

TEST(SimulatedClock, ADeadlockIsReportedWithEveryThread) {
  EXPECT_DEATH(
      {
        host::machine machine({});
        machine.fill(os_service_table);
        event_group group;
        OS_event_flags_create(&group, "PARSE");
        machine.spawn("lazy", [] {
          // Keeps the stack lock while it waits for an event that nobody sets. The main thread's
          // sleep of one tick lets it get this far; then main blocks on the lock and nothing can
          // go on.
          stack_lock_guard hold;
          event_group other;
          OS_event_flags_create(&other, "nobody");
          OS_event_flags_get(&other, 7, event_wait, nullptr, no_time_limit);
        });
        OS_thread_sleep(1);
        stack_lock_guard hold;
      },
      "\"main\" waits for the stack lock, held by \"lazy\"\n *\"lazy\" waits for event 7 of "
      "nobody");
}

// A stack that is always busy: two threads of its own, a timer, a deferred call, and the test's
// thread. Nothing of it needs a destructor.
namespace busy_stack {

event_group events;
queue_object queue;
timer_object timer;
dpc_object deferred;
thread_block threads[2];
byte_pool pool;

// Runs as a call into the stack and never returns by itself. The timer queues the deferred call,
// which sets event 1; that wakes the producer, whose message wakes the consumer. The objects are
// created anew on every run, since live() starts this again after each power cut.
void start() {
  OS_byte_pool_create(&pool, "pool", nullptr, 0x3000000);
  OS_event_flags_create(&events, "events");
  OS_queue_create(&queue, "queue", 4, nullptr, 24);
  OS_dpc_create(
      &deferred,
      [](uintptr_t, uintptr_t, uintptr_t) {
        stack_lock_guard hold;
        OS_event_flags_set(&events, 1, event_set);
      },
      0, 0);
  OS_timer_create(
      &timer, "timer", [](uintptr_t) { OS_dpc_queue(&deferred, 0, 0); }, 0, 1, 1, 0);
  OS_thread_create(
      &threads[0], "producer",
      [](uintptr_t) {
        for (uint32_t i = 0;; ++i) {
          OS_event_flags_get(&events, 1, event_wait_main, nullptr, no_time_limit);
          stack_lock_guard hold;
          OS_stall_us(20);
          OS_queue_send(&queue, &i, 0);
        }
      },
      0, 0, 0, 1);
  OS_thread_create(
      &threads[1], "consumer",
      [](uintptr_t) {
        while (true) {
          uint32_t message;
          OS_queue_receive(&queue, &message, no_time_limit);
          void* block;
          EXPECT_EQ(OS_byte_allocate(&pool, &block, 100'000, 0), 0u);
          stack_lock_guard hold;
          OS_byte_release(block);
        }
      },
      0, 0, 0, 1);
  while (true) OS_thread_sleep(1);
}

}  // namespace busy_stack

// Cuts the power at the given service call and checks that the stack is left. call_stack() returns
// false when the power went, and also when it is already off, without running the function. Power
// is back at the end, so the caller can go on with another count.
void live(host::machine& machine, uint64_t calls) {
  machine.cut_power_at_call(calls);
  ASSERT_FALSE(machine.call_stack(busy_stack::start));
  machine.cut_power();
  ASSERT_FALSE(machine.powered());
  ASSERT_EQ(machine.threads(), "");
  ASSERT_FALSE(machine.call_stack([] { FAIL() << "ran without power"; }));
  machine.power_on();
}

TEST(SimulatedClock, AThreadThatNeverYieldsIsReported) {
  EXPECT_DEATH(
      {
        host::machine machine({.patience = 1});
        machine.fill(os_service_table);
        machine.spawn("busy", [&] {
          machine.call_stack([] {
            // volatile keeps the compiler from dropping the loop, which makes no service call at
            // all.
            for (volatile bool ever = true; ever;) {
            }
          });
        });
        machine.join_spawned();
      },
      "\"busy\" has made no service call");
}

class PowerTest : public MachineTest {};

TEST_F(PowerTest, EveryThreadLeavesTheStackWhereverItIs) {
  for (uint64_t calls = 1; calls <= 1000; ++calls) live(machine, calls);
}

TEST_F(PowerTest, AThreadOfTheTestSeesTheCutWhileItWaits) {
  // Nothing signals this, so only the power cut can end the wait.
  host::signal never;
  machine.cut_power_at_call(10);
  machine.spawn("in the stack", [&] {
    EXPECT_FALSE(machine.call_stack([] {
      while (true) OS_thread_sleep(100);
    }));
  });
  EXPECT_TRUE(host::wait_until(never, [&] { return !machine.powered(); }));
}

TEST_F(WallClockTest, ThePowerMayGoAtAnyCall) {
  // Steps of four make 25 cuts, at calls 1, 5 and so on up to 97.
  for (uint64_t calls = 1; calls <= 100; calls += 4) live(machine, calls);
}
