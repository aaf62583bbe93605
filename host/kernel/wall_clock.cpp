// Threads side by side in real time.
#include <linux/futex.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "host/kernel/thread.h"

namespace host {
namespace {

// The threads that are there: ours and those that came by themselves.
std::mutex present_guard;
std::vector<thread*> present;
uint32_t thread_count;

thread& enter_thread(const std::string& name, thread_block* block) {
  std::lock_guard hold(present_guard);
  thread& entered = take_thread(name, ++thread_count, block);
  present.push_back(&entered);
  return entered;
}

void forget_thread(thread& ended) {
  std::lock_guard hold(present_guard);
  std::erase(present, &ended);
  release_thread(ended);
}

thread_local thread* self_;

struct foreign_thread {
  thread& record = enter_thread("a thread of the test", nullptr);
  foreign_thread() { self_ = &record; }
  ~foreign_thread() { forget_thread(record); }
};

constexpr nanoseconds longest_busy_stall = std::chrono::microseconds(200);
// Under load the next piece of work comes sooner than a thread could fall asleep and wake up.
constexpr nanoseconds longest_poll = std::chrono::microseconds(50);

enum : uint32_t { awake, woken, asleep };

class wall_clock final : public scheduler {
 public:
  ~wall_clock() override {
    for (thread* each : started_) join(*each);
  }

  nanoseconds now() override { return std::chrono::steady_clock::now() - start_; }

  thread& current() override {
    if (!self_) static thread_local foreign_thread foreign;
    return *self_;
  }

  thread& start(const std::string& name, std::function<void()> body, thread_block* block) override {
    std::lock_guard hold(guard_);
    std::erase_if(started_, [](thread* each) {
      if (!each->ended) return false;
      join(*each);
      return true;
    });
    thread& started = enter_thread(name, block);
    started_.push_back(&started);
    started.running = std::thread([&started, body = std::move(body)] {
      self_ = &started;
      prctl(PR_SET_NAME, started.name.c_str());  // for debuggers and the bench
      body();
      started.ended = true;
    });
    return started;
  }

  void service_call(thread&) override {}
  void yield(thread&) override { sched_yield(); }

  // Going to sleep takes longer than most stalls.
  void stall(thread& self, nanoseconds end) override {
    if (end - now() > longest_busy_stall) park(self, end);
    __builtin_ia32_pause();
  }

  bool park(thread& self, nanoseconds end) override {
    poll_for_wake_up(self, std::min(end, now() + longest_poll));
    const nanoseconds due = end == for_ever ? end : end + start_.time_since_epoch();
    const timespec limit{due / std::chrono::seconds(1), due.count() % 1'000'000'000};
    while (self.woken.exchange(awake, std::memory_order_acquire) != woken) {
      uint32_t expected = awake;
      if (!self.woken.compare_exchange_strong(expected, asleep)) continue;
      const long result =
          syscall(SYS_futex, &self.woken, FUTEX_WAIT_BITSET_PRIVATE, asleep,
                  end == for_ever ? nullptr : &limit, nullptr, FUTEX_BITSET_MATCH_ANY);
      if (result == -1 && errno == ETIMEDOUT)
        return self.woken.exchange(awake, std::memory_order_acquire) == woken;
    }
    return true;
  }

  void wake(thread& sleeper) override {
    if (sleeper.woken.exchange(woken, std::memory_order_release) == asleep)
      syscall(SYS_futex, &sleeper.woken, FUTEX_WAKE_PRIVATE, 1);
  }

  void spin(thread&) override { sched_yield(); }
  void spin_lock_released() override {}

  void disturb_everybody() override {
    std::lock_guard hold(present_guard);
    for (thread* each : present) {
      each->disturbed = true;
      wake(*each);
    }
  }

  std::string describe_threads() override {
    std::lock_guard hold(present_guard);
    return describe(present);
  }

 private:
  void poll_for_wake_up(const thread& self, nanoseconds end) {
    while (self.woken.load(std::memory_order_relaxed) != woken && now() < end)
      __builtin_ia32_pause();
  }

  static void join(thread& ended) {
    ended.running.join();
    forget_thread(ended);
  }

  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  std::mutex guard_;
  std::vector<thread*> started_;
};

}  // namespace

std::unique_ptr<scheduler> make_wall_clock() { return std::make_unique<wall_clock>(); }

}  // namespace host
