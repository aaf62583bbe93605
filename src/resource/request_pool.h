// What the pools of logical and physical requests have in common: one lock for the free requests
// and the tasks that wait for one. Each processor keeps one free request at hand, so that
// processors don't queue for the lock while there is enough for everybody.
#pragma once

#include <cstdint>
#include <span>

#include "project_ostrel/locks.h"
#include "src/resource/alloc_waiters.h"

// `push` and `pop` keep the free requests; they are called under the lock. `pop` gives null when
// there is none.
template <class Request, void (*push)(Request*), Request* (*pop)()>
class request_pool {
 public:
  void initialise(spin_lock& lock, std::span<Request> records) {
    lock_ = &lock;
    OS_spin_lock_init(lock_);
    records_ = records;
    for (place& each : places_) each.request = 0;
  }

  std::span<Request> records() const { return records_; }

  // Null when there is no free request.
  Request* take() {
    if (Request* request = take_from(own_place())) return request;
    spin_guard guard(*lock_);
    return pop_any();
  }

  // Waits until a request is free. A task that is woken and finds none, because another was
  // quicker, queues again behind the other waiters.
  Request* take_or_wait(uint32_t& stalls) {
    Request* request = take();
    while (!request) {
      prepare_to_wait();
      {
        spin_guard guard(*lock_);
        // Releases from now on see this flag; the search finds the requests kept before.
        write_interlocked(tasks_wait_, true);
        request = pop_any();
        if (!request) {
          waiters_.add({current_task(), 1});
          stalls++;
        }
        write_interlocked(tasks_wait_, !waiters_.empty());
      }
      if (request) break;
      suspend_until_complete();
      spin_guard guard(*lock_);
      waiters_.remove(current_task());  // something else may have woken it
      request = pop_any();
      write_interlocked(tasks_wait_, !waiters_.empty());
    }
    return request;
  }

  // Wakes the oldest waiter.
  void give_back(Request* request) {
    const bool at_hand = !read_interlocked(tasks_wait_) && put_at(own_place(), request);
    // A task that began to wait meanwhile may have searched before the request was kept.
    if (at_hand && !read_interlocked(tasks_wait_)) return;
    uint32_t waiter;
    {
      spin_guard guard(*lock_);
      if (!at_hand) push(request);
      waiter = waiters_.take_oldest();
      write_interlocked(tasks_wait_, !waiters_.empty());
    }
    wake_suspended_task(waiter);
  }

  // Puts every free request where push and pop keep them. Under the lock.
  void gather() {
    for (place& each : places_) {
      if (Request* request = take_from(each)) push(request);
    }
  }

 private:
  struct alignas(64) place {
    volatile uint32_t request;  // its number in the records, from 1; 0: none
  };

  place& own_place() { return places_[OS_current_processor() % std::size(places_)]; }

  Request* take_from(place& from) {
    const uint32_t number = OS_atomic_exchange(&from.request, 0);
    return number ? &records_[number - 1] : nullptr;
  }

  // False when this processor already keeps a request.
  bool put_at(place& there, Request* request) {
    const auto number = static_cast<uint32_t>(request - records_.data()) + 1;
    return OS_atomic_compare_exchange(&there.request, number, 0) == 0;
  }

  Request* pop_any() {
    if (Request* request = pop()) return request;
    gather();
    return pop();
  }

  place places_[16] = {};
  std::span<Request> records_;
  spin_lock* lock_ = nullptr;
  bool tasks_wait_ = false;  // every release goes through the lock
  alloc_wait_ring waiters_ = {};
};
