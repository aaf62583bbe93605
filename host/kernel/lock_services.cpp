// The stack lock, mutexes, spin locks, deferred sections and interlocked words.
#include "host/kernel/kernel.h"

namespace host {
namespace {

// A thread that comes by while the lock is free may take it before those that are only waking up:
// always waiting for them would make each change of hands last as long as a wake-up. But nobody is
// overtaken for longer than this.
constexpr nanoseconds longest_overtaking = std::chrono::microseconds(100);

// Recursive: every acquire needs its release.
struct lock_record : kernel_object {
  const char* kind = "the stack lock";
  std::string name;
  std::mutex guard;
  std::atomic<thread*> owner = nullptr;
  uint32_t depth = 0;  // the owner's
  wait_list waiting;

  bool held_by(thread& self) const { return owner.load(std::memory_order_relaxed) == &self; }

  bool enter(thread& self, nanoseconds end) {
    if (held_by(self)) {
      ++depth;
      return true;
    }
    guard.lock();
    if (owner) self.waits_since = now();
    for (bool again = false; owner; again = true) {
      if (now() >= end) {
        guard.unlock();
        return false;
      }
      const wait_reason reason{kind, name.c_str(), -1, owner};
      const bool given = wait_in(waiting, guard, end, reason, again);
      leave_if_power_is_cut(self);
      if (given) {
        races::locked(this);
        return true;
      }
      guard.lock();
    }
    owner = &self;
    depth = 1;
    guard.unlock();
    races::locked(this);
    return true;
  }

  void leave() {
    if (--depth > 0) return;
    races::unlocked(this);
    std::lock_guard hold(guard);
    thread* next = waiting.first();
    if (!next) {
      owner = nullptr;
    } else if (now() - next->waits_since < longest_overtaking) {
      owner = nullptr;
      next->disturbed = true;
      the_scheduler().wake(*next);
    } else {
      owner = waiting.take();
      depth = 1;
      let_go(*next);
    }
  }
};

lock_record stack_lock;

void* stack_lock_handle() {
  enter_service();
  return &stack_lock;
}

uint32_t stack_lock_not_held() { return !stack_lock.held_by(enter_service()); }

// In a real kernel this lock spins, so deferred calls may take it, too.
void enter_stack_lock(thread& self) {
  if (!self.in_stack_lock) {
    if (self.spin_locks > 0) complain_of_thread("takes the stack lock while it holds a spin lock");
    if (self.runs_in == context::interrupt)
      complain_of_thread("takes the stack lock in an interrupt");
  }
  stack_lock.enter(self, for_ever);
  if (self.in_stack_lock) return;
  self.in_stack_lock = true;
  raise(self);
}

void leave_stack_lock(thread& self) {
  if (!stack_lock.held_by(self))
    fail("\"%s\" leaves the stack lock, which it doesn't hold.", self.name.c_str());
  stack_lock.leave();
  if (!stack_lock.held_by(self)) {
    lower(self);
    self.in_stack_lock = false;
  }
  let_others_go_on(self);
}

void stack_lock_control(uint32_t operation, void* handle) {
  thread& self = enter_service();
  if (handle != &stack_lock) fail("OS_stack_lock_control got another lock than the stack's.");
  operation == 0 ? enter_stack_lock(self) : leave_stack_lock(self);
}

uint32_t mutex_create(mutex_object* mutex, const char* name, uint32_t) {
  enter_service();
  if (the_kernel().creation_fails("mutex")) return 1;
  auto& record = the_kernel().make<lock_record>(mutex->host);
  record.kind = "mutex";
  record.name = name;
  return 0;
}

uint32_t mutex_get(mutex_object* mutex, int32_t ticks) {
  thread& self = ticks ? enter_waiting_service("waits for a mutex") : enter_service();
  auto& record = record_of<lock_record>(mutex->host, "mutex");
  return record.enter(self, end_of_wait(ticks)) ? 0 : host_timed_out;
}

uint32_t mutex_put(mutex_object* mutex) {
  thread& self = enter_service();
  auto& record = record_of<lock_record>(mutex->host, "mutex");
  if (!record.held_by(self)) return 1;
  record.leave();
  let_others_go_on(self);
  return 0;
}

// The lock's first word is its owner.
std::atomic_ref<uint64_t> owner_of(spin_lock* lock) { return std::atomic_ref(lock->host[0]); }

uint32_t spin_lock_init(spin_lock* lock) {
  enter_service();
  *lock = {};
  return 0;
}

void spin_lock_acquire(spin_lock* lock) {
  thread& self = enter_service();
  if (self.runs_in == context::interrupt) complain_of_thread("takes a spin lock in an interrupt");
  const auto me = reinterpret_cast<uint64_t>(&self);
  uint64_t owner = 0;
  while (!owner_of(lock).compare_exchange_weak(owner, me, std::memory_order_acquire)) {
    if (owner == me) fail("\"%s\" takes a spin lock that it holds.", self.name.c_str());
    if (owner != 0) {
      self.reason = {"a spin lock", "", -1, reinterpret_cast<thread*>(owner)};
      the_scheduler().spin(self);
      leave_if_power_is_cut(self);
    }
    owner = 0;
  }
  races::locked(lock);
  self.spin_locks++;
  raise(self);
  self.reason = {};
}

void spin_lock_release(spin_lock* lock) {
  thread& self = enter_service();
  if (owner_of(lock).load(std::memory_order_relaxed) != reinterpret_cast<uint64_t>(&self))
    fail("\"%s\" releases a spin lock that it doesn't hold.", self.name.c_str());
  races::unlocked(lock);
  lower(self);
  self.spin_locks--;
  owner_of(lock).store(0, std::memory_order_release);
  the_scheduler().spin_lock_released();
  let_others_go_on(self);
}

void deferred_enter() { ++enter_service().deferred_sections; }

void deferred_exit() {
  thread& self = enter_service();
  if (self.deferred_sections == 0)
    fail("\"%s\" leaves a deferred section that it never entered.", self.name.c_str());
  --self.deferred_sections;
}

std::atomic_ref<uint32_t> word_at(volatile uint32_t* word) {
  races::exchanged(word);
  return std::atomic_ref(*const_cast<uint32_t*>(word));
}

uint32_t atomic_increment(volatile uint32_t* word) {
  enter_service();
  return ++word_at(word);
}

uint32_t atomic_decrement(volatile uint32_t* word) {
  enter_service();
  return --word_at(word);
}

uint32_t atomic_add(volatile uint32_t* word, uint32_t addend) {
  enter_service();
  return word_at(word) += addend;
}

uint32_t atomic_exchange(volatile uint32_t* word, uint32_t value) {
  enter_service();
  return word_at(word).exchange(value);
}

uint32_t atomic_compare_exchange(volatile uint32_t* word, uint32_t exchange, uint32_t comparand) {
  enter_service();
  word_at(word).compare_exchange_strong(comparand, exchange);
  return comparand;  // the old value, whether it was equal or not
}

}  // namespace

void reset_stack_lock() {
  stack_lock.owner = nullptr;
  stack_lock.depth = 0;
}

void fill_lock_services(os_services& table) {
  table.OS_stack_lock_handle = stack_lock_handle;
  table.OS_stack_lock_not_held = stack_lock_not_held;
  table.OS_stack_lock_control = stack_lock_control;
  table.OS_mutex_create = mutex_create;
  table.OS_mutex_get = mutex_get;
  table.OS_mutex_put = mutex_put;
  table.OS_spin_lock_init = spin_lock_init;
  table.OS_spin_lock_acquire = spin_lock_acquire;
  table.OS_spin_lock_release = spin_lock_release;
  table.OS_deferred_enter = deferred_enter;
  table.OS_deferred_exit = deferred_exit;
  table.OS_atomic_increment = atomic_increment;
  table.OS_atomic_decrement = atomic_decrement;
  table.OS_atomic_add = atomic_add;
  table.OS_atomic_exchange = atomic_exchange;
  table.OS_atomic_compare_exchange = atomic_compare_exchange;
}

}  // namespace host
