// Locks with scope. Tasks run outside the host's stack lock and bracket their work on shared state
// with it; a function that does so works whether or not its caller holds the lock.
#pragma once

#include "project_ostrel/services.h"
#include "src/base/interlocked.h"
#include "src/base/require.h"

// 0 after a lock-up, and during the dump of LOCKUP_DROP_DEAD: then nobody leaves the stack lock.
extern interlocked<uint8_t> stack_lock_enabled;

// Enters the stack lock if the caller is outside it, and leaves it again at the end of the scope.
class stack_lock_guard {
 public:
  stack_lock_guard() : entered_(OS_stack_lock_not_held() != 0) {
    if (entered_) OS_stack_lock_control(0, OS_stack_lock_handle());
  }
  ~stack_lock_guard() {
    if (entered_) OS_stack_lock_control(1, OS_stack_lock_handle());
  }
  stack_lock_guard(const stack_lock_guard&) = delete;
  stack_lock_guard& operator=(const stack_lock_guard&) = delete;

 private:
  bool entered_;
};

#define REQUIRE_STACK_LOCK() REQUIRE_IN_TESTS(OS_stack_lock_not_held() == 0, LOCKUP_ASSERTION_ERROR)

// For changes that others must see as one: nothing that is called in its scope may leave the stack
// lock, which the caller holds. Only the builds for tests check it.
class stack_lock_kept {
 public:
  stack_lock_kept() {
    REQUIRE_STACK_LOCK();
    depth++;
  }
  ~stack_lock_kept() { depth--; }
  stack_lock_kept(const stack_lock_kept&) = delete;
  static uint32_t depth;  // guarded by the stack lock
};

// Leaves the stack lock around a wait if the caller holds it, and enters it again afterwards. After
// a lock-up the lock stays held for good.
class stack_lock_pause {
 public:
  stack_lock_pause() : left_(stack_lock_enabled && OS_stack_lock_not_held() == 0) {
    if (!left_) return;
    REQUIRE_IN_TESTS(stack_lock_kept::depth == 0, LOCKUP_ASSERTION_ERROR);
    OS_stack_lock_control(1, OS_stack_lock_handle());
  }
  ~stack_lock_pause() {
    if (left_) OS_stack_lock_control(0, OS_stack_lock_handle());
  }
  stack_lock_pause(const stack_lock_pause&) = delete;
  stack_lock_pause& operator=(const stack_lock_pause&) = delete;

 private:
  bool left_;
};

// Sleeps outside the stack lock; a tick is 10 ms.
inline void sleep_ticks(uint32_t ticks) {
  stack_lock_pause outside;
  OS_thread_sleep(ticks);
}

// Guards lists and counters shared with deferred calls. Never hold one across a wait, a wake
// or a call into the device layer.
class spin_guard {
 public:
  explicit spin_guard(spin_lock& lock) : spin_guard(&lock) {}
  // Null: there is nothing to guard.
  explicit spin_guard(spin_lock* lock) : lock_(lock) {
    if (lock_) OS_spin_lock_acquire(lock_);
  }
  ~spin_guard() {
    if (lock_) OS_spin_lock_release(lock_);
  }
  spin_guard(const spin_guard&) = delete;
  spin_guard& operator=(const spin_guard&) = delete;

 private:
  spin_lock* lock_;
};

// Serialises tasks over waits. Waits without limit, and polls after a lock-up (halted.h); false
// when the host refused the mutex.
class mutex_guard {
 public:
  explicit mutex_guard(mutex_object& mutex);
  ~mutex_guard() {
    if (held_) OS_mutex_put(&mutex_);
  }
  mutex_guard(const mutex_guard&) = delete;
  mutex_guard& operator=(const mutex_guard&) = delete;
  explicit operator bool() const { return held_; }

 private:
  mutex_object& mutex_;
  bool held_;
};

// Counters that several threads change. The exchanges return the old value, the others the new one.
inline uint32_t OS_atomic_increment(interlocked<uint32_t>* word) {
  return OS_atomic_increment(word->word());
}
// Callers that lock up by themselves when a count falls below 0 pass its word() instead.
[[gnu::always_inline]] inline uint32_t OS_atomic_decrement(interlocked<uint32_t>* word) {
  const uint32_t left = OS_atomic_decrement(word->word());
  REQUIRE_IN_TESTS(left != UINT32_MAX, LOCKUP_REQ_NEGATIVE_CURRENT_COUNT);
  return left;
}
inline uint32_t OS_atomic_add(interlocked<uint32_t>* word, uint32_t addend) {
  return OS_atomic_add(word->word(), addend);
}
inline uint32_t OS_atomic_exchange(interlocked<uint32_t>* word, uint32_t value) {
  return OS_atomic_exchange(word->word(), value);
}
inline uint32_t OS_atomic_compare_exchange(interlocked<uint32_t>* word, uint32_t exchange,
                                           uint32_t comparand) {
  return OS_atomic_compare_exchange(word->word(), exchange, comparand);
}

// For pointers, and for words of records whose type others decide. An `interlocked` word does this
// by itself.
template <class Word>
Word read_interlocked(const Word& word) {
  return __atomic_load_n(&word, __ATOMIC_ACQUIRE);
}
template <class Word>
void write_interlocked(Word& word, Word value) {
  __atomic_store_n(&word, value, __ATOMIC_RELEASE);
}
