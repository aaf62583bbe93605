// Time, timers and deferred calls; the log's way out; processors.
#include <sched.h>

#include <cstdio>

#include "hal_ostrel/hw/processor_info.h"
#include "host/kernel/kernel.h"

namespace host {
namespace {

using namespace std::chrono;

constexpr nanoseconds timestamp_unit = microseconds(10);
constexpr uint32_t processors = 8;

// Unless a test has the counts begin later, they wrap 5 seconds after the server was made.
uint32_t ticks_since_start(nanoseconds unit, nanoseconds time) {
  constexpr nanoseconds left_until_wrap = seconds(5);
  return the_kernel().options.first_timestamp + static_cast<uint32_t>(time / unit) -
         static_cast<uint32_t>(left_until_wrap / unit);
}

uint32_t time_get() {
  enter_service();
  return ticks_since_start(tick, last_tick());
}

uint32_t timestamp() {
  enter_service();
  return ticks_since_start(timestamp_unit, now());
}

uint32_t get_local_time(date_and_time* result) {
  enter_service();
  const local_seconds time(floor<seconds>(the_kernel().date_at_start.load() + now()));
  const auto day = floor<days>(time);
  const year_month_day date(day);
  const hh_mm_ss clock(time - day);
  *result = {static_cast<uint16_t>(static_cast<int>(date.year())),
             static_cast<uint16_t>(static_cast<unsigned>(date.month())),
             static_cast<uint16_t>(static_cast<unsigned>(date.day())),
             static_cast<uint16_t>(clock.hours().count()),
             static_cast<uint16_t>(clock.minutes().count()),
             static_cast<uint16_t>(clock.seconds().count())};
  return 0;
}

void stall_us(uint32_t time) {
  thread& self = enter_service();
  pass_device_time(self, microseconds(time));
  self.reason = {.what = "a stall to end"};
  for (const nanoseconds end = now() + microseconds(time); now() < end;) {
    the_scheduler().stall(self, end);
    leave_if_power_is_cut(self);
  }
  self.reason = {};
}

void run_deferred(const std::function<void()>& routine) {
  the_scheduler().current().runs_in = context::deferred;
  current_machine().call_stack(routine);
}

struct timer_record : kernel_object {
  std::string name;
  timer_routine routine;
  uintptr_t argument;
  std::mutex guard;
  event_id pending = 0;
  uint32_t armed = 0;  // counts, so that an expiry under way knows when it was overtaken
};

// `period` 0: one shot. Call it with the guard held.
void arm(timer_record& timer, nanoseconds due, nanoseconds period);

void expire(timer_record& timer, uint32_t armed, nanoseconds due, nanoseconds period) {
  {
    std::lock_guard hold(timer.guard);
    if (timer.armed != armed) return;
    // What a slow routine missed is left out.
    if (period > nanoseconds::zero())
      arm(timer, std::max(end_at_tick(due + period), now()), period);
  }
  races::observe(&timer);
  run_deferred([&timer] { timer.routine(timer.argument); });
}

void disarm(timer_record& timer) {
  the_kernel().timers.cancel(timer.pending);
  ++timer.armed;
}

void arm(timer_record& timer, nanoseconds due, nanoseconds period) {
  const uint32_t armed = ++timer.armed;
  timer.pending = the_kernel().timers.add(due, [=, &timer] { expire(timer, armed, due, period); });
}

uint32_t timer_create(timer_object* timer, const char* name, timer_routine routine,
                      uintptr_t argument, uint32_t initial_ticks, uint32_t reschedule_ticks,
                      uint32_t activate) {
  enter_service();
  if (the_kernel().creation_fails("timer")) return 1;
  auto& record = the_kernel().make<timer_record>(timer->host);
  record.name = name;
  record.routine = routine;
  record.argument = argument;
  races::publish(&record);
  const uint32_t first = initial_ticks || !activate ? initial_ticks : reschedule_ticks;
  std::lock_guard hold(record.guard);
  if (first) arm(record, end_at_tick(now() + first * tick), reschedule_ticks * tick);
  return 0;
}

uint32_t timer_activate(timer_object* timer, uint32_t time) {
  enter_service();
  auto& record = record_of<timer_record>(timer->host, "timer");
  races::publish(&record);
  std::lock_guard hold(record.guard);
  disarm(record);
  arm(record, end_at_tick(now() + microseconds(time)), nanoseconds::zero());
  return 0;
}

uint32_t timer_delete(timer_object* timer) {
  enter_service();
  if (timer->host[0] == 0) return 1;
  auto& record = record_of<timer_record>(timer->host, "timer");
  std::lock_guard hold(record.guard);
  disarm(record);
  *timer = {};
  return 0;
}

struct deferred_record : kernel_object {
  dpc_routine routine;
  uintptr_t context;
};

uint32_t dpc_create(dpc_object* dpc, dpc_routine routine, uintptr_t context, uintptr_t) {
  enter_service();
  if (the_kernel().creation_fails("deferred call")) return 1;
  auto& record = the_kernel().make<deferred_record>(dpc->host);
  record.routine = routine;
  record.context = context;
  return 0;
}

uint32_t dpc_queue(dpc_object* dpc, uintptr_t a, uintptr_t b) {
  enter_service();
  auto& record = record_of<deferred_record>(dpc->host, "deferred call");
  races::publish(&record);
  the_kernel().deferred_calls.add(now(), [=, &record] {
    races::observe(&record);
    run_deferred([=, &record] { record.routine(record.context, a, b); });
  });
  return 0;
}

void print(std::string_view text) {
  if (const auto& receive = current_machine().on_print)
    receive(text);
  else
    std::fwrite(text.data(), 1, text.size(), stdout);
}

void debug_print(const char*, const char* text) {
  enter_service();
  print(text);
}

void debug_vprint(uint32_t, const char* format, va_list arguments) {
  enter_service();
  char text[1024];
  std::vsnprintf(text, sizeof text, format, arguments);
  print(text);
}

uint64_t passthrough(uint64_t, uint64_t, uint64_t, uint64_t) {
  enter_service();
  return 0;
}

uint32_t current_processor() {
  thread& self = enter_service();
  // Threads that run side by side must not seem to be on one processor.
  const bool side_by_side = the_kernel().options.clock == clock_kind::wall;
  return (side_by_side ? static_cast<uint32_t>(sched_getcpu()) : self.number) % processors;
}

void get_processor_info(processor_info* info) {
  enter_service();
  constexpr uint64_t mask = (1 << processors) - 1;
  *info = {};
  info->active_groups = info->maximum_groups = 1;
  info->active_processors = info->maximum_processors = processors;
  info->group_active_processors[0] = info->group_maximum_processors[0] = processors;
  info->node_active_processors[0] = info->node_maximum_processors[0] = processors;
  info->active_mask = info->group_affinity[0] = info->node[0].mask = mask;
}

}  // namespace

nanoseconds last_tick() {
  const nanoseconds period = the_kernel().options.clock_period;
  return period > 0ns ? now() / period * period : now();
}

nanoseconds end_at_tick(nanoseconds due) {
  const nanoseconds period = the_kernel().options.clock_period;
  return period > 0ns ? (due + period - 1ns) / period * period : due;
}

nanoseconds end_of_wait(int32_t ticks) {
  if (ticks == no_time_limit) return for_ever;
  // A wait without patience only looks.
  return ticks == 0 ? now() : end_at_tick(now() + static_cast<uint32_t>(ticks) * tick);
}

void fill_time_services(os_services& table) {
  table.OS_time_get = time_get;
  table.OS_timestamp = timestamp;
  table.OS_get_local_time = get_local_time;
  table.OS_stall_us = stall_us;
  table.OS_timer_create = timer_create;
  table.OS_timer_activate = timer_activate;
  table.OS_timer_delete = timer_delete;
  table.OS_dpc_create = dpc_create;
  table.OS_dpc_queue = dpc_queue;
  table.OS_debug_print = debug_print;
  table.OS_debug_vprint = debug_vprint;
  table.OS_adapter_passthrough = passthrough;
  table.OS_interface_passthrough = passthrough;
  table.OS_current_processor = current_processor;
  table.OS_get_processor_info = get_processor_info;
}

}  // namespace host
