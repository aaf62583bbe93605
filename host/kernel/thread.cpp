#include "host/kernel/thread.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <deque>

#include "host/kernel/kernel.h"

namespace host {

void wait_list::add(thread& waiting) {
  waiting.next_in_list = nullptr;
  waiting.waiting.store(true, std::memory_order_relaxed);
  (last_ ? last_->next_in_list : first_) = &waiting;
  last_ = &waiting;
}

void wait_list::add_first(thread& waiting) {
  waiting.next_in_list = first_;
  waiting.waiting.store(true, std::memory_order_relaxed);
  first_ = &waiting;
  if (!last_) last_ = &waiting;
}

void wait_list::remove(thread& waiting) {
  thread* before = nullptr;
  for (thread* each = first_; each != &waiting; each = each->next_in_list) before = each;
  (before ? before->next_in_list : first_) = waiting.next_in_list;
  if (last_ == &waiting) last_ = before;
}

thread* wait_list::take() {
  thread* oldest = first_;
  if (oldest) remove(*oldest);
  return oldest;
}

thread* wait_list::take(int number) {
  for (thread* each = first_; each; each = each->next_in_list) {
    if (each->reason.number != number) continue;
    remove(*each);
    return each;
  }
  return nullptr;
}

void let_go(thread& taken) {
  taken.waiting.store(false, std::memory_order_release);
  the_scheduler().wake(taken);
}

namespace {
std::mutex records_guard;
std::deque<thread> records;
std::vector<thread*> free_records;
}  // namespace

thread& take_thread(const std::string& name, uint32_t number, thread_block* block) {
  std::lock_guard hold(records_guard);
  if (free_records.empty()) free_records.push_back(&records.emplace_back());
  thread& taken = *free_records.back();
  free_records.pop_back();
  taken.name = name;
  taken.number = number;
  taken.block = block;
  taken.way_out = nullptr;
  taken.spawned = false;
  taken.deferred_sections = taken.spin_locks = taken.raised = 0;
  taken.in_stack_lock = false;
  taken.runs_in = context::thread;
  taken.disturbed = false;
  taken.reason = {};
  taken.woken = 0;
  taken.next_stall = {};
  taken.ended = false;
  taken.parked = false;
  return taken;
}

void release_thread(thread& ended) {
  std::lock_guard hold(records_guard);
  ended.body = nullptr;
  free_records.push_back(&ended);
}

std::string describe(const std::vector<thread*>& threads) {
  std::string text;
  for (const thread* each : threads) {
    text += "  \"" + each->name + "\" ";
    if (!each->reason.what) {
      text += "is running\n";
      continue;
    }
    text += std::string("waits for ") + each->reason.what;
    if (each->reason.number >= 0) text += " " + std::to_string(each->reason.number);
    if (*each->reason.name) text += std::string(" of ") + each->reason.name;
    if (each->reason.holder) text += ", held by \"" + each->reason.holder->name + "\"";
    text += "\n";
  }
  return text;
}

bool wait_in(wait_list& list, std::mutex& guard, nanoseconds end, const wait_reason& reason,
             bool before_others) {
  thread& self = the_scheduler().current();
  self.reason = reason;
  before_others ? list.add_first(self) : list.add(self);
  guard.unlock();
  bool taken = true;
  while (self.waiting.load(std::memory_order_acquire)) {
    const bool in_time = the_scheduler().park(self, end);
    if (in_time && !self.disturbed.exchange(false)) continue;
    std::lock_guard hold(guard);
    if (!self.waiting) break;
    list.remove(self);
    self.waiting = false;
    taken = false;
  }
  self.reason = {};
  return taken;
}

void fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  const machine_options& options = the_kernel().options;
  if (options.clock == clock_kind::simulated)
    std::fprintf(stderr, "\nSeed: %llu", static_cast<unsigned long long>(options.seed));
  std::fprintf(stderr, "\nThreads:\n%s", the_scheduler().describe_threads().c_str());
  std::abort();
}

}  // namespace host
