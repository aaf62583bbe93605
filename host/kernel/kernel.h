// What the machine's services share.
#pragma once

#include <map>
#include <random>
#include <vector>

#include "host/kernel/agenda.h"
#include "host/kernel/machine.h"
#include "host/kernel/thread.h"

namespace host {

// What the host keeps behind an object of the stack.
struct kernel_object {
  virtual ~kernel_object() = default;
};

// A thread that the stack made.
struct stack_thread : kernel_object {
  std::string name;
  thread_block* block;
  void (*entry)(uintptr_t argument);
  uintptr_t argument;
  enum { suspended, running, ended } state = suspended;
};

struct kernel {
  kernel(const machine_options& options, machine& owner);

  machine& owner;
  const machine_options options;
  const std::unique_ptr<scheduler> clock;

  std::atomic<nanoseconds> date_at_start;  // since 1970, local

  std::atomic<bool> powered = true;
  std::atomic<uint64_t> calls_until_cut = 0;
  std::atomic<uint32_t> inside = 0;   // threads inside the stack
  std::atomic<uint32_t> spawned = 0;  // threads of machine::spawn()
  std::atomic<uint32_t> outside = 0;  // those of them that are outside the stack
  std::atomic<bool> ending = false;
  signal left;  // `inside` fell without power, `outside` to 0 at the end, or a thread has ended

  // One life of the stack. The objects stay until the next one, for threads that come late.
  std::mutex guard;
  std::vector<std::unique_ptr<kernel_object>> objects;
  std::vector<stack_thread*> threads;
  std::atomic<bool> stopping = false;

  // By kind of object: how many more of them the host fails to create.
  std::map<std::string, uint32_t, std::less<>> failures;
  std::minstd_rand stall_dice{static_cast<uint32_t>(
      options.seed)};  // not the clock's, or seeds without stalls would change

  std::atomic<int64_t> held_up = 0;  // the sum for all threads, in nanoseconds

  std::mutex complaints_guard;
  std::string complaints;

  // Last: their threads use the rest.
  agenda hardware{"hardware"};
  agenda timers{"timers"};
  agenda deferred_calls{"deferred calls"};

  bool creation_fails(std::string_view kind);
  void start_thread(stack_thread& started);
  bool stack_threads_ended();

  // Makes the record behind an object of the stack, which keeps a pointer to it.
  template <class Record>
  Record& make(uint64_t* storage) {
    auto made = std::make_unique<Record>();
    Record& record = *made;
    storage[0] = reinterpret_cast<uintptr_t>(&record);
    storage[1] = ~storage[0];
    std::lock_guard hold(guard);
    objects.push_back(std::move(made));
    return record;
  }
};

kernel& the_kernel();

// The record behind an object; ends the test when the object was never created.
template <class Record>
Record& record_of(const uint64_t* storage, const char* kind) {
  if (!storage || storage[0] == 0 || storage[1] != ~storage[0])
    fail("The stack uses a %s that it never created.", kind);
  return *reinterpret_cast<Record*>(storage[0]);
}

// Notes a mistake of the calling thread, under its name.
void complain_of_thread(std::string_view what);
// The first act of a service that may wait, in place of enter_service(). Where nobody may wait it
// is a mistake whether or not the wait is needed this time.
thread& enter_waiting_service(const char* what);
// Bracket deferred calls, interrupts and stretches under a lock: the thread's processor does
// nothing else meanwhile, so nobody may wait there, nor stay for long. They nest.
void raise(thread& self);
void lower(thread& self);

constexpr nanoseconds tick = std::chrono::milliseconds(10);
// When a wait of so many ticks ends.
nanoseconds end_of_wait(int32_t ticks);
// When the kernel's clock has last ticked, and when it first ticks at `due` or later.
nanoseconds last_tick();
nanoseconds end_at_tick(nanoseconds due);

void fill_event_services(os_services& table);
void fill_lock_services(os_services& table);
void fill_memory_services(os_services& table);
void fill_thread_services(os_services& table);
void fill_time_services(os_services& table);
// At the end of a life.
void free_pools();
void reset_stack_lock();

}  // namespace host
