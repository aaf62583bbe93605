#include "host/kernel/machine.h"

#include <cstdio>
#include <ctime>

#include "host/kernel/kernel.h"

namespace host {
namespace {

kernel* present;

// Apart from its caller: what follows a setjmp must not use variables that changed since.
bool run_inside(thread& self, const std::function<void()>& code) {
  std::jmp_buf way_out;
  self.way_out = &way_out;
  if (setjmp(way_out) != 0) return false;
  code();
  return true;
}

nanoseconds since_1970(const date_and_time& date) {
  using namespace std::chrono;
  const year_month_day day(year(date.year), month(date.month), std::chrono::day(date.day));
  return local_days(day).time_since_epoch() + hours(date.hour) + minutes(date.minute) +
         seconds(date.second);
}

date_and_time wall_date() {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  localtime_r(&now, &local);
  const auto field = [](int value) { return static_cast<uint16_t>(value); };
  return {field(local.tm_year + 1900), field(local.tm_mon + 1), field(local.tm_mday),
          field(local.tm_hour),        field(local.tm_min),     field(local.tm_sec)};
}

void begin_power_cut(kernel& kernel) {
  if (kernel.powered.exchange(false)) kernel.clock->disturb_everybody();
}

// Sanitizers and the race watch enlarge every frame.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(WATCH_RACES)
void check_stack_depth(const thread&) {}
#else
// A thread of the real kernel has 24 KiB of stack, and the host driver's own calls are on it too.
void check_stack_depth(const thread& self) {
  constexpr uintptr_t limit = 12 * 1024;
  if (!self.way_out) return;
  const auto entered_at = reinterpret_cast<uintptr_t>(self.way_out);  // a local of run_inside()
  const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  if (entered_at - here > limit) complain_of_thread("uses more than 12 KiB of stack");
}
#endif

// Every half a minute or so, others need the thread's processor for long.
void maybe_lose_processor(kernel& kernel, thread& self) {
  using namespace std::chrono_literals;
  constexpr nanoseconds shortest = 20ms, usual_time_between = 30s;
  if (!self.way_out || self.raised > 0 || now() < self.next_stall) return;
  const auto up_to = [&](nanoseconds most) { return most / 1024 * (kernel.stall_dice() % 1024); };
  const bool is_first = self.next_stall == nanoseconds::zero();
  const nanoseconds end = now() + shortest + up_to(kernel.options.longest_stall - shortest);
  self.next_stall = end + up_to(2 * usual_time_between);
  if (!is_first) hold_up(self, end);
}

// Why nobody else gets the thread's processor.
const char* reason_of_raise(const thread& self) {
  if (self.spin_locks > 0) return " while it holds a spin lock";
  if (self.in_stack_lock) return " while it holds the stack lock";
  if (self.runs_in == context::interrupt) return " in an interrupt";
  return " in a deferred call";
}

void complain_of_long_raise(const thread& self) {
  constexpr nanoseconds limit = std::chrono::milliseconds(1);
  if (self.device_time - self.raised_since > limit)
    complain_of_thread(std::string("kept its processor for more than a millisecond") +
                       reason_of_raise(self));
}

}  // namespace

void raise(thread& self) {
  if (self.raised++ == 0) self.raised_since = self.device_time;
}

// A lock-up keeps the stack lock for good, so it never comes here.
void lower(thread& self) {
  if (self.raised == 1) complain_of_long_raise(self);
  --self.raised;
}

void pass_device_time(thread& self, nanoseconds time) { self.device_time += time; }

void hold_up(thread& self, nanoseconds end) {
  the_kernel().held_up += (end - now()).count();
  while (now() < end) {
    the_scheduler().stall(self, end);
    leave_if_power_is_cut(self);
  }
}

kernel& the_kernel() {
  if (!present) {
    std::fputs("There is no machine: make a host::machine first.\n", stderr);
    std::abort();
  }
  return *present;
}

machine& current_machine() { return the_kernel().owner; }
scheduler& the_scheduler() { return *the_kernel().clock; }

kernel::kernel(const machine_options& chosen, machine& machine)
    : owner(machine),
      options(chosen),
      clock(chosen.clock == clock_kind::simulated ? make_simulated_clock(chosen)
                                                  : make_wall_clock()),
      date_at_start(since_1970(chosen.clock == clock_kind::simulated ? chosen.date : wall_date())) {
}

machine::machine(const machine_options& options) {
  if (present) {
    std::fputs("There is a machine already: one at a time per process.\n", stderr);
    std::abort();
  }
  kernel_ = std::make_unique<kernel>(options, *this);
  present = kernel_.get();
}

machine::~machine() {
  kernel_->ending = true;
  wait_until(kernel_->left, [this] { return kernel_->outside == 0; });
  cut_power();
  join_spawned();
  kernel_.reset();
  present = nullptr;
}

const machine_options& machine::options() const { return kernel_->options; }

void machine::fill(os_services& table) {
  table = {};
  fill_event_services(table);
  fill_lock_services(table);
  fill_memory_services(table);
  fill_thread_services(table);
  fill_time_services(table);
}

void machine::spawn(const std::string& name, std::function<void()> body) {
  kernel& kernel = *kernel_;
  ++kernel.spawned;
  ++kernel.outside;
  kernel.clock->start(
      name,
      [&kernel, body = std::move(body)] {
        kernel.clock->current().spawned = true;
        body();
        --kernel.outside;
        // Under the guard: the machine may go as soon as the last thread is counted.
        std::lock_guard hold(kernel.guard);
        --kernel.spawned;
        kernel.left.notify_all();
      },
      nullptr);
}

void machine::join_spawned() {
  wait_until(kernel_->left, [this] {
    std::lock_guard hold(kernel_->guard);
    return kernel_->spawned == 0;
  });
}

bool machine::call_stack(const std::function<void()>& code) {
  kernel& kernel = *kernel_;
  thread& self = kernel.clock->current();
  if (self.way_out) {
    code();
    return true;
  }
  ++kernel.inside;
  if (self.spawned && --kernel.outside == 0 && kernel.ending) kernel.left.notify_all();
  if (self.runs_in != context::thread) raise(self);
  const bool finished = kernel.powered && run_inside(self, code);
  if (finished && self.raised > 0) lower(self);
  self.way_out = nullptr;
  races::leaves_stack();
  self.deferred_sections = self.spin_locks = self.raised = 0;
  self.in_stack_lock = false;
  if (self.spawned) ++kernel.outside;
  --kernel.inside;
  if (!kernel.powered) kernel.left.notify_all();
  return finished;
}

void machine::cut_power() {
  kernel& kernel = *kernel_;
  begin_power_cut(kernel);
  if (thread& self = kernel.clock->current(); self.way_out) leave_if_power_is_cut(self);
  const bool empty = wait_until(
      kernel.left, [&kernel] { return kernel.inside == 0 && kernel.stack_threads_ended(); },
      std::chrono::seconds(60));
  if (!empty) fail("The power was cut a minute ago, and there are still threads in the stack.");

  if (on_power_cut) on_power_cut();
  kernel.timers.clear();
  kernel.deferred_calls.clear();
  free_pools();
  reset_stack_lock();
  races::end_life();
  std::lock_guard hold(kernel.guard);
  kernel.threads.clear();
  kernel.stopping = false;
  kernel.calls_until_cut = 0;
}

bool machine::powered() const { return kernel_->powered; }

void machine::power_on() {
  cut_power();
  kernel_->objects.clear();
  kernel_->powered = true;
}

void machine::cut_power_at_call(uint64_t n) { kernel_->calls_until_cut = n; }

void machine::set_date(const date_and_time& date) {
  kernel_->date_at_start = since_1970(date) - now();
}

void machine::fail_creations(std::string_view kind, uint32_t n) {
  std::lock_guard hold(kernel_->guard);
  kernel_->failures.insert_or_assign(std::string(kind), n);
}

nanoseconds machine::time_held_up() const { return nanoseconds(kernel_->held_up); }

std::string machine::threads() const {
  std::lock_guard hold(kernel_->guard);
  std::string names;
  for (const stack_thread* each : kernel_->threads) {
    if (each->state != stack_thread::ended) names += (names.empty() ? "" : ", ") + each->name;
  }
  return names;
}

uint64_t machine::trace_hash() const { return kernel_->clock->trace_hash(); }

bool kernel::creation_fails(std::string_view kind) {
  std::lock_guard hold(guard);
  const auto found = failures.find(kind);
  return found != failures.end() && found->second > 0 && found->second-- > 0;
}

void leave_if_power_is_cut(thread& self) {
  if (the_kernel().powered) return;
  if (self.way_out) std::longjmp(*self.way_out, 1);
  fail("\"%s\" is in a service while the power is off, and outside call_stack().",
       self.name.c_str());
}

thread& enter_service() {
  kernel& kernel = the_kernel();
  thread& self = kernel.clock->current();
  if (kernel.calls_until_cut.load(std::memory_order_relaxed) != 0 && --kernel.calls_until_cut == 0)
    begin_power_cut(kernel);
  check_stack_depth(self);
  kernel.clock->service_call(self);
  leave_if_power_is_cut(self);
  if (kernel.options.longest_stall > nanoseconds::zero()) maybe_lose_processor(kernel, self);
  return self;
}

void complain_of_thread(std::string_view what) {
  constexpr size_t limit = 10'000;
  kernel& kernel = the_kernel();
  const std::string line = '"' + kernel.clock->current().name + "\" " + std::string(what) + '\n';
  const std::lock_guard hold(kernel.complaints_guard);
  std::string& all = kernel.complaints;
  if (all.size() < limit && all.find(line) == all.npos) all += line;
}

std::string machine::complaints() const {
  const std::lock_guard hold(kernel_->complaints_guard);
  return kernel_->complaints;
}

void machine::forget_complaints() {
  const std::lock_guard hold(kernel_->complaints_guard);
  kernel_->complaints.clear();
}

thread& enter_waiting_service(const char* what) {
  thread& self = enter_service();
  if (self.raised > 0) complain_of_thread(std::string(what) + reason_of_raise(self));
  return self;
}

void let_others_go_on(thread& self) {
  the_scheduler().service_call(self);
  leave_if_power_is_cut(self);
}

}  // namespace host
