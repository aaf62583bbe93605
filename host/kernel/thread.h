// The kernel's inside: threads on either clock, how they wait for each other, and how they leave
// the stack when the power is cut.
#pragma once

#include <atomic>
#include <csetjmp>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "host/kernel/clock.h"
#include "host/kernel/fiber.h"
#include "host/kernel/race_watch.h"
#include "host/kernel/wait_list.h"

struct thread_block;

namespace host {

constexpr nanoseconds for_ever = nanoseconds::max();

struct machine_options;
struct thread;

// What a thread waits for, as a report of stuck threads tells it: "event 4 of PARSE".
struct wait_reason {
  const char* what = nullptr;
  const char* name = "";
  int number = -1;
  const thread* holder = nullptr;
};

// Where code of the stack runs.
enum class context : uint8_t { thread, deferred, interrupt };

// Records are never given back, only used again, so a late wake-up can't hit freed memory.
struct thread {
  std::string name;
  uint32_t number = 0;  // by age; seeds must not depend on addresses
  std::function<void()> body;
  thread_block* block = nullptr;  // of the stack's own threads

  std::jmp_buf* way_out = nullptr;  // set while the thread is inside the stack
  bool spawned = false;             // by machine::spawn()
  uint32_t deferred_sections = 0;
  uint32_t spin_locks = 0;  // that it holds
  bool in_stack_lock = false;

  context runs_in = context::thread;
  nanoseconds device_time{};  // that its stalls and accesses to registers have taken so far
  // How many reasons its processor has to do nothing else: a deferred call, an interrupt, locks.
  uint32_t raised = 0;
  nanoseconds raised_since{};  // of `device_time`

  std::atomic<bool> waiting = false;    // in a list, or taken out but not yet let go
  std::atomic<bool> disturbed = false;  // look again at what you wait for
  thread* next_in_list = nullptr;
  wait_reason reason;
  nanoseconds waits_since{};  // for a lock

  nanoseconds next_stall{};  // see machine_options::longest_stall; 0: not chosen yet

  std::atomic<uint32_t> woken = 0;  // a wake-up that park() hasn't consumed yet

  std::thread running;  // wall clock, with the next
  std::atomic<bool> ended = false;

  fiber stack;  // simulated clock, with the rest
  bool parked = false;
  nanoseconds parked_at{};
  nanoseconds parked_until{};
};

thread& take_thread(const std::string& name, uint32_t number, thread_block* block);
void release_thread(thread& ended);
std::string describe(const std::vector<thread*>& threads);

// What the two clocks do differently.
class scheduler {
 public:
  virtual ~scheduler() = default;
  virtual nanoseconds now() = 0;
  virtual thread& current() = 0;
  // Runs `body` on a new thread.
  virtual thread& start(const std::string& name, std::function<void()> body,
                        thread_block* block) = 0;
  // Every call of a service comes by here, and every access to a register.
  virtual void service_call(thread& self) = 0;
  virtual void yield(thread& self) = 0;
  // A short busy wait; may return early.
  virtual void stall(thread& self, nanoseconds end) = 0;
  // Sleeps until somebody calls wake(), which may have been before; false when the time ran out.
  // May also return early: test what you wait for.
  virtual bool park(thread& self, nanoseconds end) = 0;
  virtual void wake(thread& sleeper) = 0;
  // Spin locks: one more try failed; one was released.
  virtual void spin(thread& self) = 0;
  virtual void spin_lock_released() = 0;
  // Makes every waiting thread look again at what it waits for.
  virtual void disturb_everybody() = 0;
  virtual uint64_t trace_hash() const { return 0; }
  // One line for each thread, with what it waits for.
  virtual std::string describe_threads() = 0;
};

std::unique_ptr<scheduler> make_simulated_clock(const machine_options& options);
std::unique_ptr<scheduler> make_wall_clock();

// The scheduler of the machine that is there now.
scheduler& the_scheduler();

// Waits in `list` until another thread takes the caller out of it (true), or until `end`. `guard`
// guards the list: held on entry, not on return. May return false early: look again at what you
// wait for. Services call leave_if_power_is_cut() after it, holding no lock.
bool wait_in(wait_list& list, std::mutex& guard, nanoseconds end, const wait_reason& reason,
             bool before_others = false);

// The first act of every service: lets others run, or leaves the stack for good. So whoever calls
// it holds no lock and owns nothing that needs a destructor.
thread& enter_service();
// The thread has no processor until `end`.
void hold_up(thread& self, nanoseconds end);
// Counts what the thread spends on a device: a stall or an access to a register.
void pass_device_time(thread& self, nanoseconds time);
// What a service does after every wait.
void leave_if_power_is_cut(thread& self);
// The last act of a service that let somebody else go on: he may come first, before the caller does
// anything more.
void let_others_go_on(thread& self);

// Ends the process with a message, the seed and a list of the threads.
[[noreturn, gnu::format(printf, 1, 2)]] void fail(const char* format, ...);

}  // namespace host
