// What the pools of logical and physical requests have in common: one lock for all free requests
// and the tasks that wait for one, and in front of it a few free requests at each processor's hand,
// so that processors don't wait for each other while there is enough for everybody.
#pragma once

#include <atomic>
#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/resource/alloc_waiters.h"

// `push` and `pop` keep the free requests; they are called under the lock. `pop` gives null when
// there is none.
template <class Request, void (*push)(Request*), Request* (*pop)()>
class request_pool {
 public:
  void initialise(spin_lock& lock) {
    lock_ = &lock;
    OS_spin_lock_init(lock_);
    for (shelf& each : shelves_) {
      for (std::atomic<Request*>& place : each.places) place = nullptr;
    }
  }

  // Null when there is no free request.
  Request* take() {
    if (Request* request = own_shelf().take()) return request;
    spin_guard guard(*lock_);
    return pop_any();
  }

  // Waits until there is one. A task that is woken and finds none, because another was quicker,
  // waits behind the others.
  Request* take_or_wait(uint32_t& stalls) {
    if (Request* request = own_shelf().take()) return request;
    uint32_t waiting = task_external;
    while (true) {
      {
        spin_guard guard(*lock_);
        if (waiting != task_external) waiters_.remove(waiting);
        Request* request = pop();
        if (!request) {
          // Whoever releases a request from here on sees this, or we find the request.
          scarce_ = true;
          request = pop_any();
        }
        if (!request) {
          waiting = current_task();
          waiters_.add({waiting, 1});
          stalls++;
        }
        if (scarce_) scarce_ = !waiters_.empty();
        if (request) return request;
      }
      wait_for_release();
    }
  }

  // Wakes the oldest waiter.
  void give_back(Request* request) {
    shelf& at_hand = own_shelf();
    if (!scarce_ && at_hand.put(request)) {
      if (!scarce_) return;
      request = at_hand.take();
      if (!request) return;
    }
    uint32_t waiter;
    {
      spin_guard guard(*lock_);
      push(request);
      waiter = waiters_.take_oldest();
      if (scarce_) scarce_ = !waiters_.empty();
    }
    wake_suspended_task(waiter);
  }

  // Puts every free request where push and pop keep them. Under the lock.
  void gather() {
    for (shelf& each : shelves_) {
      while (Request* request = each.take()) push(request);
    }
  }

 private:
  struct alignas(64) shelf {
    std::atomic<Request*> places[8];

    Request* take() {
      for (std::atomic<Request*>& place : places) {
        if (!place.load(std::memory_order_relaxed)) continue;
        if (Request* request = place.exchange(nullptr)) return request;
      }
      return nullptr;
    }

    bool put(Request* request) {
      for (std::atomic<Request*>& place : places) {
        Request* none = nullptr;
        if (place.load(std::memory_order_relaxed)) continue;
        if (place.compare_exchange_strong(none, request)) return true;
      }
      return false;
    }
  };
  static constexpr uint32_t shelf_count = 16;

  shelf& own_shelf() { return shelves_[OS_current_processor() % shelf_count]; }

  Request* pop_any() {
    if (Request* request = pop()) return request;
    gather();
    return pop();
  }

  shelf shelves_[shelf_count];
  std::atomic<bool> scarce_;  // a task waits, or is about to: every release goes through the lock
  spin_lock* lock_;
  alloc_wait_ring waiters_;
};
