// The operating-system services as the stack relies on them, on the simulated clock.
#include <gmock/gmock.h>

#include <cstring>

#include "host/kernel/memory.h"
#include "tests/support/machine_fixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

class ServicesTest : public MachineTest {
 protected:
  event_group group{};
  uint32_t seen = 99;
};

TEST_F(ServicesTest, AnEventIsKeptUntilOneWaitConsumesIt) {
  ASSERT_EQ(OS_event_flags_create(&group, "group"), 0u);
  for (uint32_t option : {event_wait, event_wait_main}) {
    OS_event_flags_set(&group, 17, event_set);
    // Setting an event twice counts once: the first wait takes it and the second runs into its
    // time-out.
    OS_event_flags_set(&group, 17, event_set);
    EXPECT_EQ(OS_event_flags_get(&group, 17, option, &seen, no_time_limit), 0u);
    EXPECT_EQ(seen, 17u);
    EXPECT_EQ(OS_event_flags_get(&group, 17, option, &seen, 100), host_timed_out);
  }
}

TEST_F(ServicesTest, AnEventWakesTheThreadThatWaitsForItsNumber) {
  OS_event_flags_create(&group, "group");
  std::string order;
  for (uint32_t event : {0, 3, 31}) {
    machine.spawn("waiter " + std::to_string(event), [&, event] {
      OS_event_flags_get(&group, event, event_wait, nullptr, no_time_limit);
      order += std::to_string(event) + " ";
    });
  }
  OS_thread_sleep(1);
  for (uint32_t event : {3, 31, 0}) {
    OS_event_flags_set(&group, event, event_set);
    OS_thread_sleep(1);
  }
  EXPECT_EQ(order, "3 31 0 ");
}

TEST_F(ServicesTest, ATimeOutTakesItsTicksAndNoRealTime) {
  OS_event_flags_create(&group, "group");
  const uint32_t start = OS_time_get();
  EXPECT_EQ(OS_event_flags_get(&group, 1, event_wait, &seen, 6000), host_timed_out);
  EXPECT_EQ(OS_time_get() - start, 6000u);
  EXPECT_EQ(seen, 99u);
}

TEST_F(ServicesTest, AQueueKeepsEveryMessage) {
  queue_object queue;
  ASSERT_EQ(OS_queue_create(&queue, "queue", 4, nullptr, 24), 0u);
  uint32_t message[6] = {};
  // All 1000 messages go in before the first is taken out, so the queue has to hold them all and
  // give them back in order.
  for (message[0] = 1; message[0] <= 1000; ++message[0])
    ASSERT_EQ(OS_queue_send(&queue, message, 0), 0u);
  for (uint32_t expected = 1; expected <= 1000; ++expected) {
    ASSERT_EQ(OS_queue_receive(&queue, message, no_time_limit), 0u);
    ASSERT_EQ(message[0], expected);
  }
  EXPECT_EQ(OS_queue_receive(&queue, message, 5), host_timed_out);
}

TEST_F(ServicesTest, TheStackLockCountsAndGoesToTheLongestWaiter) {
  void* lock = OS_stack_lock_handle();
  EXPECT_NE(OS_stack_lock_not_held(), 0u);
  // Taken three times by one thread, the lock is free only after three releases; the loop further
  // down checks before each of them that nobody else got it.
  for (int i = 0; i < 3; ++i) OS_stack_lock_control(0, lock);
  std::string order;
  for (const char* name : {"a", "b", "c"}) {
    machine.spawn(name, [&order, lock, name] {
      EXPECT_NE(OS_stack_lock_not_held(), 0u);
      OS_stack_lock_control(0, lock);
      order += name;
      OS_stack_lock_control(1, lock);
    });
    // Lets each thread reach the lock before the next one is spawned, which fixes the order of the
    // waiters as a, b, c. OS_thread_sleep() would bring a complaint here, because the stack lock
    // is held.
    host::sleep_for(std::chrono::milliseconds(10));
  }
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(OS_stack_lock_not_held(), 0u);
    EXPECT_EQ(order, "");
    OS_stack_lock_control(1, lock);
  }
  // This thread has just given the lock up and now waits behind a, b and c, so it gets on only
  // after all three have added their letter.
  OS_stack_lock_control(0, lock);
  EXPECT_EQ(order, "abc") << "the lock came back before those who had waited longer had it";
  OS_stack_lock_control(1, lock);
  EXPECT_NE(OS_stack_lock_not_held(), 0u);
}

TEST_F(ServicesTest, MutexesCountAndTimeOut) {
  mutex_object mutex;
  ASSERT_EQ(OS_mutex_create(&mutex, "mutex", 0), 0u);
  EXPECT_EQ(OS_mutex_get(&mutex, no_time_limit), 0u);
  // The owner gets its mutex again at once and then owes two puts; a third one is refused below.
  EXPECT_EQ(OS_mutex_get(&mutex, 0), 0u);
  machine.spawn("other", [&] {
    EXPECT_EQ(OS_mutex_get(&mutex, 0), host_timed_out);
    // Gives up at about tick 10, long before the owner's puts at tick 50; the last get has until
    // about tick 110 and so succeeds. In between, a put by a thread that isn't the owner is
    // refused.
    EXPECT_EQ(OS_mutex_get(&mutex, 10), host_timed_out);
    EXPECT_NE(OS_mutex_put(&mutex), 0u);
    EXPECT_EQ(OS_mutex_get(&mutex, 100), 0u);
  });
  OS_thread_sleep(50);
  EXPECT_EQ(OS_mutex_put(&mutex), 0u);
  EXPECT_EQ(OS_mutex_put(&mutex), 0u);
  EXPECT_NE(OS_mutex_put(&mutex), 0u);
  machine.join_spawned();
}

// A thread of the stack that tells who it is and runs until it is told to stop.
struct task {
  thread_block block;
  event_group events{};
  uint32_t stop = 0;
  uint32_t waits = 0;
  thread_block* identity = nullptr;
};
void run_task(uintptr_t argument) {
  task& self = *reinterpret_cast<task*>(argument);
  self.identity = OS_thread_identify();
  while (!self.stop) {
    // Nobody sets event 1 in these tests, so waits grows only when a stop ends the wait.
    OS_event_flags_get(&self.events, 1, event_wait_main, nullptr, no_time_limit);
    ++self.waits;
  }
  OS_thread_exit_notify();
}

TEST_F(ServicesTest, ThreadsRunOnceTheyAreResumedAndKnowTheirBlock) {
  task task;
  OS_event_flags_create(&task.events, "task");
  ASSERT_EQ(OS_thread_create(&task.block, "a name of 17 chars", run_task,
                             reinterpret_cast<uintptr_t>(&task), 0, 0, 0),
            0u);
  // The block keeps the first 15 characters of a name.
  EXPECT_STREQ(task.block.name, "a name of 17 ch");
  OS_thread_sleep(10);
  EXPECT_EQ(task.identity, nullptr);
  OS_thread_resume(&task.block);
  OS_thread_resume(&task.block);
  OS_thread_sleep(10);
  EXPECT_EQ(task.identity, &task.block);
  // The test's own thread wasn't made by OS_thread_create() and has no block.
  EXPECT_EQ(OS_thread_identify(), nullptr);
}

TEST_F(ServicesTest, AStopEndsEventWaitsUntilTheThreadsHaveLeft) {
  task tasks[3];
  for (task& each : tasks) {
    OS_event_flags_create(&each.events, "task");
    // The last argument is 0 for the third task, which therefore stays suspended. It still has to
    // count waits after the stop, so OS_stop_all_threads() must set it running too.
    OS_thread_create(&each.block, "task", run_task, reinterpret_cast<uintptr_t>(&each), 0, 0,
                     &each != &tasks[2]);
  }
  OS_thread_sleep(10);
  OS_stop_all_threads();
  OS_thread_sleep(10);
  for (const task& each : tasks) EXPECT_GT(each.waits, 1u);
  EXPECT_EQ(machine.threads(), "task, task, task");
  // The threads leave their loops only when they see this, so it has to come before
  // OS_free_resources(), after which none of them may be left.
  for (task& each : tasks) each.stop = 1;
  EXPECT_EQ(OS_free_resources(), 0u);
  EXPECT_EQ(machine.threads(), "");
}

TEST_F(ServicesTest, ThePoolKeepsTheSizeBelowEachBlock) {
  byte_pool pool;
  ASSERT_EQ(OS_byte_pool_create(&pool, "pool", nullptr, 0x3000000), 0u);
  void* blocks[3];
  for (size_t i = 0; i < 3; ++i) {
    ASSERT_EQ(OS_byte_allocate(&pool, &blocks[i], 1000 + i, 0), 0u);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(blocks[i]) % 16, 0u);
    uint64_t size;
    std::memcpy(&size, static_cast<char*>(blocks[i]) - 8, 8);
    EXPECT_EQ(size, 1000 + i);
  }
  OS_virt_to_phys(blocks[1]);
  EXPECT_NE(machine.complaints(), "") << "a device could be given the stack's private memory";
  machine.forget_complaints();
  // An address inside a block isn't one that was handed out, so it is refused, and so is a second
  // release of the same block further down.
  EXPECT_NE(OS_byte_release(static_cast<char*>(blocks[1]) + 16), 0u);
  for (void* block : blocks) EXPECT_EQ(OS_byte_release(block), 0u);
  EXPECT_NE(OS_byte_release(blocks[1]), 0u);

  void* most;
  // The whole pool less 16 bytes fits only if the three freed blocks have become one piece again.
  // After that not even one byte is left, and the failed call sets its result to null.
  EXPECT_EQ(OS_byte_allocate(&pool, &most, 0x3000000 - 16, 0), 0u) << "freed blocks didn't merge";
  EXPECT_NE(OS_byte_allocate(&pool, &blocks[0], 1, 0), 0u);
  EXPECT_EQ(blocks[0], nullptr);
}

struct expiries {
  std::vector<uint32_t> ticks;
  const uint32_t begin = OS_time_get();
  // Timers take a plain function, so the object comes in through the argument. Ticks count from
  // the moment the object was made.
  static void note(uintptr_t self) {
    auto& all = *reinterpret_cast<expiries*>(self);
    all.ticks.push_back(OS_time_get() - all.begin);
  }
};

TEST_F(ServicesTest, TimersRunByTheirInitialTimeOrWhenActivated) {
  expiries periodic, activated;
  timer_object timer, other;
  ASSERT_EQ(OS_timer_create(&timer, "TOTimer", expiries::note,
                            reinterpret_cast<uintptr_t>(&periodic), 100, 50, 0),
            0u);
  ASSERT_EQ(OS_timer_create(&other, "idle", expiries::note, reinterpret_cast<uintptr_t>(&activated),
                            0, 0, 0),
            0u);
  OS_thread_sleep(210);
  EXPECT_EQ(OS_timer_delete(&timer), 0u);
  EXPECT_NE(OS_timer_delete(&timer), 0u);
  // The first expiry comes after 100 ticks and the next ones every 50: 100, 150 and 200, with 250
  // still ahead when the sleep ends at 210.
  EXPECT_THAT(periodic.ticks, ElementsAre(100, 150, 200));
  EXPECT_THAT(activated.ticks, ElementsAre());

  OS_timer_activate(&other, 500000);
  OS_thread_sleep(40);
  // Activated at tick 210 and again at 250. The second call replaces the first, which would have
  // been due at 260: 500000 stands for 50 ticks, so the one expiry comes at 300.
  OS_timer_activate(&other, 500000);
  OS_thread_sleep(500);
  EXPECT_THAT(activated.ticks, ElementsAre(300));
  EXPECT_THAT(periodic.ticks, testing::SizeIs(3));
}

TEST_F(ServicesTest, DeferredCallsGetBothArgumentsAndMayTakeTheStackLock) {
  // Static, because the deferred call is a lambda without captures; cleared in case the test is
  // repeated in one process.
  static std::vector<uintptr_t> arguments;
  arguments.clear();
  dpc_object call;
  ASSERT_EQ(OS_dpc_create(
                &call,
                [](uintptr_t context, uintptr_t a, uintptr_t b) {
                  OS_deferred_enter();
                  OS_stack_lock_control(0, OS_stack_lock_handle());
                  arguments.insert(arguments.end(), {context, a, b});
                  OS_stack_lock_control(1, OS_stack_lock_handle());
                  OS_deferred_exit();
                },
                1, 0),
            0u);
  // While this thread holds the stack lock, the deferred calls can't get past it and nothing may
  // be noted.
  OS_stack_lock_control(0, OS_stack_lock_handle());
  OS_dpc_queue(&call, 2, 3);
  // The same object is queued again before its first call is done; both calls must run, in order
  // and with their own arguments. The leading 1 of each is the context from the creation.
  OS_dpc_queue(&call, 4, 5);
  host::sleep_for(std::chrono::milliseconds(10));
  EXPECT_THAT(arguments, ElementsAre());
  OS_stack_lock_control(1, OS_stack_lock_handle());
  OS_thread_sleep(1);
  EXPECT_THAT(arguments, ElementsAre(1, 2, 3, 1, 4, 5));
}

TEST_F(ServicesTest, ALoopThatOnlyReadsTheTimeGetsOn) {
  const uint32_t start = OS_timestamp();
  // Reading the time must move the simulated clock, or this loop would never end. The unsigned
  // difference stays right when the counter wraps.
  while (OS_timestamp() - start < 100) {
  }
  const uint32_t later = OS_timestamp();
  OS_stall_us(1'000'000);
  // A second is 100,000 steps of this counter, so one step is 10 microseconds.
  EXPECT_NEAR(OS_timestamp() - later, 100'000u, 10);
}

TEST_F(ServicesTest, TheDateGoesByTheSameClock) {
  machine.set_date({2024, 2, 28, 23, 59, 58});
  // Two seconds reach midnight and 86400 more pass the whole of 29 February, as 2024 is a leap
  // year, so 1 March has just begun.
  host::sleep_for(86402s);
  date_and_time date;
  EXPECT_EQ(OS_get_local_time(&date), 0u);
  EXPECT_EQ(std::tie(date.year, date.month, date.day, date.hour, date.minute, date.second),
            std::make_tuple(2024, 3, 1, 0, 0, 0));
}

TEST_F(ServicesTest, CreationsFailOnRequest) {
  machine.fail_creations("event", 1);
  EXPECT_NE(OS_event_flags_create(&group, "group"), 0u);
  EXPECT_EQ(OS_event_flags_create(&group, "group"), 0u);
}

TEST_F(ServicesTest, InterlockedWordsReturnWhatTheStackExpects) {
  uint32_t word = 5;
  EXPECT_EQ(OS_atomic_increment(&word), 6u);
  EXPECT_EQ(OS_atomic_decrement(&word), 5u);
  EXPECT_EQ(OS_atomic_exchange(&word, 7), 5u);
  // The new value comes before the expected one. The word is 7 and not 1, so it stays; the next
  // call expects 7 and stores 8. Both return what was there before.
  EXPECT_EQ(OS_atomic_compare_exchange(&word, 8, 1), 7u);
  EXPECT_EQ(OS_atomic_compare_exchange(&word, 8, 7), 7u);
  EXPECT_EQ(word, 8u);
}

TEST_F(ServicesTest, WrongTranslationsAndWaitsUnderASpinLockAreComplaints) {
  void* const block = host::hand_out_memory(16);
  spin_lock lock;
  OS_spin_lock_init(&lock);
  event_group events;
  OS_event_flags_create(&events, "events");
  uint32_t seen = 0;
  const std::pair<const char*, std::function<void()>> mistakes[] = {
      {"never handed out", [&] { OS_virt_to_phys(&lock); }},
      {"never handed out",
       [&] { OS_virt_to_phys(reinterpret_cast<void*>(OS_virt_to_phys(block))); }},
      {"takes a virtual address for a bus address",
       [&] { OS_phys_to_virt(reinterpret_cast<uintptr_t>(block)); }},
      {"sleeps while it holds a spin lock", [&] { OS_thread_sleep(1); }},
      {"waits for an event while", [&] { OS_event_flags_get(&events, 0, event_wait, &seen, 1); }},
      {"takes the stack lock while",
       [&] {
         OS_stack_lock_control(0, OS_stack_lock_handle());
         OS_stack_lock_control(1, OS_stack_lock_handle());
       }},
  };
  for (const auto& [complaint, make] : mistakes) {
    OS_spin_lock_acquire(&lock);
    make();
    OS_spin_lock_release(&lock);
    EXPECT_NE(machine.complaints().find(complaint), std::string::npos) << complaint;
    // Forgotten after each round, or an earlier complaint could pass for the next one: the first
    // two share their text.
    machine.forget_complaints();
  }
  OS_thread_sleep(1);
  host::take_back_memory(block);
}

// A processor does nothing else in a deferred call, in an interrupt or while it holds a lock.
TEST_F(ServicesTest, WaitsAndLongWorkWhereTheProcessorIsKeptAreComplaints) {
  static spin_lock lock;
  OS_spin_lock_init(&lock);
  const auto sleep = [] { OS_thread_sleep(1); };
  const auto work = [] {
    // Eleven stalls of 100 microseconds make 1.1 milliseconds, just over the limit of one.
    for (int i = 0; i < 11; i++) OS_stall_us(100);
  };
  const auto take_spin_lock = [] {
    OS_spin_lock_acquire(&lock);
    OS_spin_lock_release(&lock);
  };
  const auto under_stack_lock = [](void (*act)()) {
    OS_stack_lock_control(0, OS_stack_lock_handle());
    act();
    OS_stack_lock_control(1, OS_stack_lock_handle());
  };
  const auto in_deferred_call = [](void (*act)()) {
    dpc_object call;
    OS_dpc_create(
        &call, [](uintptr_t, uintptr_t a, uintptr_t) { reinterpret_cast<void (*)()>(a)(); }, 0, 0);
    // The function travels as the first argument of the deferred call. The sleep gives it time to
    // run before call goes out of scope.
    OS_dpc_queue(&call, reinterpret_cast<uintptr_t>(act), 0);
    OS_thread_sleep(5);
  };
  const auto in_interrupt = [this](void (*act)()) {
    // Calls into the stack from the hardware's side a microsecond later. The sleep waits for that,
    // since the complaints are read right afterwards.
    host::after(std::chrono::microseconds(1), [=, this] { machine.call_stack(act); });
    OS_thread_sleep(5);
  };
  // The complaints must match exactly, so an empty text means that the act is allowed there: a
  // spin lock under the stack lock or in a deferred call, but not in an interrupt, and long work
  // in a plain thread.
  const struct {
    std::function<void()> act;
    const char* complaint;
  } cases[] = {
      {[&] { under_stack_lock(sleep); }, "\"main\" sleeps while it holds the stack lock\n"},
      {[&] { under_stack_lock(work); },
       "\"main\" kept its processor for more than a millisecond while it holds the stack lock\n"},
      {[&] { under_stack_lock(take_spin_lock); }, ""},
      {[&] { in_deferred_call(sleep); }, "\"deferred calls\" sleeps in a deferred call\n"},
      {[&] { in_deferred_call(work); },
       "\"deferred calls\" kept its processor for more than a millisecond in a deferred call\n"},
      {[&] { in_deferred_call(take_spin_lock); }, ""},
      {[&] { in_interrupt(take_spin_lock); }, "\"hardware\" takes a spin lock in an interrupt\n"},
      {[&] { work(); }, ""},
  };
  for (const auto& each : cases) {
    each.act();
    EXPECT_EQ(machine.complaints(), each.complaint);
    machine.forget_complaints();
  }
}

#if !defined(__SANITIZE_ADDRESS__)
TEST_F(ServicesTest, AStackDeeperThanTheRealKernelAllowsIsAComplaint) {
  const auto call_below = [this](size_t depth) {
    machine.call_stack([depth] {
      *static_cast<volatile char*>(__builtin_alloca(depth)) = 0;
      // A service call has to come while the memory from alloca is still in use, so that the depth
      // is noticed. With 11 KiB there is less than 1 KiB left for all other frames; 13 KiB is over
      // the limit by itself.
      OS_timestamp();
    });
  };
  call_below(11 * 1024);
  EXPECT_EQ(machine.complaints(), "");
  call_below(13 * 1024);
  EXPECT_EQ(machine.complaints(), "\"main\" uses more than 12 KiB of stack\n");
  machine.forget_complaints();
}
#endif

TEST_F(ServicesTest, DevicesSeeOnlyMemoryThatWasHandedOut) {
  auto* block = static_cast<char*>(host::hand_out_memory(5000));
  const auto address = host::bus_address(block);
  EXPECT_EQ(host::device_memory(reinterpret_cast<uint64_t>(block), 1), nullptr);
  // 905 bytes from 4095 end exactly at 5000, the size of the block; one byte more would leave it.
  EXPECT_EQ(host::device_memory(address + 4095, 905), block + 4095);
  EXPECT_EQ(host::device_memory(address + 4095, 906), nullptr);
  EXPECT_EQ(host::device_memory(address - 1, 1), nullptr);
  EXPECT_EQ(host::device_memory(host::bus_address(&address), 1), nullptr);
  host::take_back_memory(block);
  EXPECT_EQ(host::device_memory(address, 1), nullptr);
}
