// The running part of the server: its clock, its threads, and the operating-system services that
// the stack calls. One machine at a time per process.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "host/kernel/clock.h"
#include "project_ostrel/services.h"

namespace host {

struct machine_options {
  clock_kind clock = clock_kind::simulated;
  uint64_t seed = 1;
  uint32_t first_timestamp = 0;  // OS_timestamp and OS_time_get start so much above 5 s before 0
  date_and_time date{2024, 2, 28, 12, 0, 0};  // on the simulated clock; the wall clock has its own
  // On the simulated clock, a thread that is inside the stack for so many seconds of processor time
  // without a service call ends the test.
  int patience = 10;
  // What a service call or an access to a register takes on the simulated clock.
  nanoseconds time_of_a_call{500};
  // On the simulated clock, waits and timers end when the kernel's own clock next ticks, and
  // OS_time_get moves only then: every 1 or 15.6 ms in real kernels. 0: all of them are exact.
  nanoseconds clock_period{};
  // Now and then a thread inside the stack is without a processor, for 20 ms to so long. 0: never.
  nanoseconds longest_stall{};
};

class machine {
 public:
  explicit machine(const machine_options& options);
  ~machine();
  machine(const machine&) = delete;
  machine& operator=(const machine&) = delete;

  const machine_options& options() const;

  // Fills the table of services: the library's or a unit test's own.
  void fill(os_services& table);

  // A thread of the test's or the host's own. The machine joins it at its end.
  void spawn(const std::string& name, std::function<void()> body);
  // Waits for every thread of spawn() to end.
  void join_spawned();

  // Runs code of the stack on the calling thread. Returns false when the power is off or was cut
  // meanwhile: the code then never finished, and objects that it had on its stack were not
  // destroyed. So code that may lose power owns nothing and holds no lock while it calls a service.
  // Without power cuts, code may also call services outside call_stack().
  bool call_stack(const std::function<void()>& code);

  // Every thread leaves the stack at its next service call and never comes back; pending timers
  // and deferred calls are dropped; pools are freed. Returns when no thread is left inside.
  // A caller inside the stack leaves it, too, and somebody outside has to call this again.
  void cut_power();
  bool powered() const;
  // A new life: empty pools, no threads, the clock goes on.
  void power_on();
  // Cuts the power at the nth service call from now.
  void cut_power_at_call(uint64_t n);

  void set_date(const date_and_time& date);
  // The next n creations of this kind of object fail ("pool", "event", "queue", "thread", "timer",
  // "mutex", "deferred call"), or the next n allocations ("memory").
  void fail_creations(std::string_view kind, uint32_t n);

  // Runs at a power cut, once no thread is left in the stack: its memory is still there for what
  // devices were doing.
  std::function<void()> on_power_cut;
  // Receives the text of OS_debug_print and OS_debug_vprint, on the printing thread.
  std::function<void(std::string_view)> on_print;
  // Answers OS_map_command_buffer for live command tags; null means "no live tag".
  std::function<void*(uint64_t tag, uint32_t kind)> find_command_buffer;

  // What the stack did wrong to the services, one line each.
  std::string complaints() const;
  void forget_complaints();

  // How long threads inside the stack had no processor, all taken together.
  nanoseconds time_held_up() const;
  // The names of the stack's threads that are still there.
  std::string threads() const;
  // Scheduling decisions so far: two runs with the same seed and the same work have the same.
  uint64_t trace_hash() const;

 private:
  std::unique_ptr<struct kernel> kernel_;
};

// The machine that is there now.
machine& current_machine();

}  // namespace host
