// One thread at a time, chosen by the seed.
#include <pthread.h>

#include <condition_variable>
#include <csignal>
#include <vector>

#include "host/kernel/machine.h"
#include "host/kernel/thread.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr nanoseconds longest_unlimited_wait = 24h;

// Reports a thread that is inside the stack and makes no service call for several seconds of its
// work. One for the process: machines come and go by the thousand.
class watchdog {
 public:
  ~watchdog() {
    if (!watching_.joinable()) return;
    {
      std::lock_guard hold(guard_);
      ending_ = true;
    }
    end_.notify_one();
    watching_.join();
  }

  void watch(int patience) {
    patience_ = patience;
    if (watching_.joinable()) return;
    watched_ = pthread_self();
    watching_ = std::thread([this] { run(); });
  }

  std::atomic<thread*> running = nullptr;
  std::atomic<uint64_t> progress = 0;

 private:
  // What the machine's own thread has used: on a busy host, or in a debugger, real time says
  // little.
  nanoseconds processor_time() const {
    clockid_t clock;
    timespec used{};
    if (pthread_getcpuclockid(watched_, &clock) == 0) clock_gettime(clock, &used);
    return std::chrono::seconds(used.tv_sec) + nanoseconds(used.tv_nsec);
  }

  void run() {
    std::unique_lock hold(guard_);
    uint64_t seen = 0;
    nanoseconds since{};
    while (!end_.wait_for(hold, 1s, [this] { return ending_; })) {
      const uint64_t now = progress.load(std::memory_order_relaxed);
      const thread* busy = running.load(std::memory_order_relaxed);
      if (!busy || !busy->way_out || now != seen) since = processor_time();
      seen = now;
      if (processor_time() - since < patience_.load() * 1s) continue;
      std::fprintf(stderr, "\"%s\" has made no service call for %d seconds of processor time.\n",
                   busy->name.c_str(), patience_.load());
      pthread_kill(watched_, SIGABRT);  // so that a back trace shows where it is
      return;
    }
  }

  std::mutex guard_;
  std::condition_variable end_;
  bool ending_ = false;
  std::atomic<int> patience_;
  std::thread watching_;
  pthread_t watched_{};
};
watchdog dog;

class simulated_clock;
simulated_clock* simulation;

class simulated_clock final : public scheduler {
 public:
  explicit simulated_clock(const machine_options& options)
      : time_of_a_call_(options.time_of_a_call), random_(options.seed) {
    // Some seeds switch at nearly every call, others let a thread run on for long.
    switch_mask_ = (uint64_t{1} << (random() % 5)) - 1;
    simulation = this;
    races::begin_machine(options.seed);
    thread& main = new_thread("main", nullptr);
    run(main);
    runnable_.push_back(&main);
    dog.watch(options.patience);
  }
  ~simulated_clock() override {
    thread& main = *threads_.front();
    while (threads_.size() > 1) switch_to(choose(), main);  // the others are about to end
    release_thread(main);
    dog.running = nullptr;
    races::now_running(nullptr);
    simulation = nullptr;
  }

  nanoseconds now() override { return time_; }
  thread& current() override {
    if (pthread_self() != home_) {
      std::fputs("A thread that the simulated clock doesn't know: use machine::spawn().\n", stderr);
      std::abort();
    }
    return *running_;
  }
  uint64_t trace_hash() const override { return trace_; }

  thread& start(const std::string& name, std::function<void()> body, thread_block* block) override {
    thread& started = new_thread(name, block);
    started.body = std::move(body);
    make_fiber(started.stack, run_fiber);
    races::thread_starts(started);
    runnable_.push_back(&started);
    return started;
  }

  void service_call(thread& self) override {
    races::at_service();
    pass_time();
    if ((random() & switch_mask_) == 0) switch_to(choose(), self);
  }

  void yield(thread& self) override {
    pass_time();
    switch_to(choose(), self);
  }

  void stall(thread& self, nanoseconds end) override { park(self, end); }

  bool park(thread& self, nanoseconds end) override {
    if (self.woken.exchange(0, std::memory_order_relaxed)) return true;
    if (end <= time_) return false;
    self.parked = true;
    self.parked_at = time_;
    self.parked_until = end;
    next_due_ = std::min(next_due_, end);
    std::erase(runnable_, &self);
    switch_to(choose(), self);
    return self.woken.exchange(0, std::memory_order_relaxed) != 0;
  }

  void wake(thread& sleeper) override {
    sleeper.woken.store(1, std::memory_order_relaxed);
    if (sleeper.parked) make_runnable(sleeper);
  }

  void spin(thread& self) override {
    spinning_.push_back(&self);
    park(self, for_ever);
    std::erase(spinning_, &self);
  }
  void spin_lock_released() override {
    for (thread* each : spinning_) wake(*each);
  }

  void disturb_everybody() override {
    for (thread* each : threads_) {
      each->disturbed = true;
      wake(*each);
    }
  }

  std::string describe_threads() override { return describe(threads_); }

 private:
  static void run_fiber() {
    arrive_in_fiber();
    simulation->arrived();
    thread& self = *simulation->running_;
    self.body();
    self.body = nullptr;
    simulation->end(self);
  }

  thread& new_thread(const std::string& name, thread_block* block) {
    thread& made = take_thread(name, ++thread_count_, block);
    threads_.push_back(&made);
    return made;
  }

  void end(thread& self) {
    std::erase(threads_, &self);
    std::erase(runnable_, &self);
    ended_ = &self;
    thread& next = choose();
    run(next);
    leave_fiber(self.stack, next.stack);
  }

  void run(thread& next) {
    running_ = &next;
    races::now_running(&next);
    dog.running.store(&next, std::memory_order_relaxed);
  }

  // On the new stack, after every switch.
  void arrived() {
    if (!ended_) return;
    free_fiber(ended_->stack);
    release_thread(*ended_);
    ended_ = nullptr;
  }

  void switch_to(thread& next, thread& self) {
    if (&next == &self) return;
    run(next);
    switch_fiber(self.stack, next.stack);
    arrived();
  }

  thread& choose() {
    while (runnable_.empty()) jump_to_next_event();
    thread& chosen = *runnable_[runnable_.size() == 1 ? 0 : random() % runnable_.size()];
    trace_ = (trace_ ^ chosen.number ^ static_cast<uint64_t>(time_.count())) * 0x100000001B3u;
    return chosen;
  }

  void pass_time() {
    dog.progress.store(++calls_, std::memory_order_relaxed);
    time_ += time_of_a_call_;
    if (time_ >= next_due_) wake_due_threads();
  }

  void jump_to_next_event() {
    dog.progress.store(++calls_, std::memory_order_relaxed);
    if (next_due_ == for_ever) fail("Every thread waits, and nothing is due.");
    time_ = std::max(time_, next_due_);
    wake_due_threads();
    const thread& main = *threads_.front();
    if (main.parked && main.parked_until == for_ever &&
        time_ - main.parked_at > longest_unlimited_wait)
      fail("The test has been waiting for a day of simulated time.");
  }

  // next_due_ may be too early, when a thread was woken before its time; then this finds nobody.
  void wake_due_threads() {
    next_due_ = for_ever;
    for (thread* each : threads_) {
      if (!each->parked) continue;
      if (each->parked_until <= time_)
        make_runnable(*each);
      else
        next_due_ = std::min(next_due_, each->parked_until);
    }
  }

  void make_runnable(thread& woken) {
    woken.parked = false;
    runnable_.push_back(&woken);
  }

  uint64_t random() {
    random_ += 0x9E3779B97F4A7C15u;
    uint64_t mixed = (random_ ^ random_ >> 30) * 0xBF58476D1CE4E5B9u;
    mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EBu;
    return mixed ^ mixed >> 31;
  }

  const pthread_t home_ = pthread_self();
  const nanoseconds time_of_a_call_;
  uint64_t random_;
  uint64_t switch_mask_;
  uint64_t trace_ = 0xCBF29CE484222325u;
  uint64_t calls_ = 0;
  nanoseconds time_{};
  nanoseconds next_due_ = for_ever;
  uint32_t thread_count_ = 0;
  thread* running_ = nullptr;
  thread* ended_ = nullptr;  // its stack can be freed once we are off it
  std::vector<thread*> threads_;
  std::vector<thread*> runnable_;
  std::vector<thread*> spinning_;
};

}  // namespace

std::unique_ptr<scheduler> make_simulated_clock(const machine_options& options) {
  return std::make_unique<simulated_clock>(options);
}

}  // namespace host
