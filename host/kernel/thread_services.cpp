// The stack's threads: creation, sleep, stop and the release of resources.
#include <algorithm>

#include "host/kernel/kernel.h"

namespace host {
namespace {

constexpr nanoseconds patience_with_threads = std::chrono::minutes(2);

uint32_t initialize() {
  enter_service();
  return 0;
}

uint32_t thread_create(thread_block* block, const char* name, thread_entry entry,
                       uintptr_t argument, uint32_t, uint32_t, uint32_t auto_start) {
  enter_waiting_service("creates a thread");
  kernel& kernel = the_kernel();
  if (kernel.creation_fails("thread")) return 1;
  auto& made = kernel.make<stack_thread>(block->host);
  made.name = std::string(name).substr(0, sizeof block->name - 1);
  made.name.copy(block->name, sizeof block->name);
  block->name[made.name.size()] = 0;
  made.block = block;
  made.entry = entry;
  made.argument = argument;
  {
    std::lock_guard hold(kernel.guard);
    kernel.threads.push_back(&made);
  }
  if (auto_start || kernel.stopping) kernel.start_thread(made);
  return 0;
}

uint32_t thread_resume(thread_block* block) {
  enter_service();
  the_kernel().start_thread(record_of<stack_thread>(block->host, "thread"));
  return 0;
}

thread_block* thread_identify() { return enter_service().block; }

void thread_sleep(uint32_t ticks) {
  thread& self = enter_waiting_service("sleeps");
  self.reason = {.what = "its sleep to end"};
  const nanoseconds end = end_at_tick(now() + ticks * tick);
  do {
    the_scheduler().park(self, end);
    leave_if_power_is_cut(self);
  } while (now() < end);
  self.reason = {};
}

void thread_relinquish() {
  thread& self = enter_waiting_service("lets others run");
  the_scheduler().yield(self);
  leave_if_power_is_cut(self);
}

void thread_exit_notify() { enter_service(); }

void stop_all_threads() {
  enter_service();
  kernel& kernel = the_kernel();
  kernel.stopping = true;
  std::vector<stack_thread*> threads;
  {
    std::lock_guard hold(kernel.guard);
    threads = kernel.threads;
  }
  for (stack_thread* each : threads) kernel.start_thread(*each);
  kernel.clock->disturb_everybody();
}

uint64_t free_resources() {
  enter_service();
  kernel& kernel = the_kernel();
  if (!wait_until(
          kernel.left, [&] { return kernel.stack_threads_ended(); }, patience_with_threads))
    fail("OS_free_resources: threads of the stack are still there.");
  kernel.timers.clear();
  kernel.deferred_calls.clear();
  free_pools();
  return 0;
}

}  // namespace

void kernel::start_thread(stack_thread& started) {
  {
    std::lock_guard hold(guard);
    if (started.state != stack_thread::suspended) return;
    started.state = stack_thread::running;
  }
  clock->start(
      started.name,
      [this, &started] {
        owner.call_stack([&started] { started.entry(started.argument); });
        races::publish(&races::the_host);
        std::lock_guard hold(guard);
        started.state = stack_thread::ended;
        left.notify_all();
      },
      started.block);
}

bool kernel::stack_threads_ended() {
  std::lock_guard hold(guard);
  return std::ranges::none_of(
      threads, [](const stack_thread* each) { return each->state == stack_thread::running; });
}

void fill_thread_services(os_services& table) {
  table.OS_initialize = initialize;
  table.OS_thread_create = thread_create;
  table.OS_thread_resume = thread_resume;
  table.OS_thread_identify = thread_identify;
  table.OS_thread_sleep = thread_sleep;
  table.OS_thread_relinquish = thread_relinquish;
  table.OS_thread_exit_notify = thread_exit_notify;
  table.OS_stop_all_threads = stop_all_threads;
  table.OS_free_resources = free_resources;
}

}  // namespace host
