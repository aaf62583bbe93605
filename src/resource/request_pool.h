// What the pools of logical and physical requests have in common: one lock for the free requests
// and the tasks that wait for one. Each processor keeps one free request at hand, so that
// processors don't queue for the lock while there is enough for everybody.
//
// The last free requests are for the tasks that others wait for.
#pragma once

#include <cstdint>
#include <span>

#include "project_ostrel/locks.h"
#include "src/resource/alloc_waiters.h"
#include "src/tasks/runtime/lockup.h"

// `List` keeps the free requests, by static functions: lock(), and under that lock push(request),
// count(), and pop() of a list that isn't empty.
template <class Request, class List>
class request_pool {
 public:
  void initialise(std::span<Request> records) {
    OS_spin_lock_init(&List::lock());
    records_ = records;
    for (place& each : places_) each.request = 0;
    gathered_ = false;
    kept_ = records.size() > 16 * most_requests_left_to_others ? most_requests_left_to_others : 0;
  }

  std::span<Request> records() const { return records_; }

  // Null when there is no free request, but for those that are kept.
  Request* take() {
    if (!gathered_) {
      if (Request* request = take_from(own_place())) return request;
    }
    spin_guard guard(List::lock());
    return pop_leaving(kept_);
  }

  // Waits until a request is free. A task that is woken and finds none, because another was
  // quicker, queues again behind the other waiters.
  Request* take_or_wait(uint32_t& stalls) {
    Request* const request = take();
    return request ? request : wait_for_request(stalls);
  }

  // Wakes the oldest waiter that can have one.
  void give_back(Request* request) {
    if (!gathered_) {
      place& own = own_place();
      if (put_at(own, request)) {
        if (!gathered_) return;
        // The gathering may have passed this place before the request was there.
        request = take_from(own);
      }
    }
    uint32_t waiter;
    {
      spin_guard guard(List::lock());
      if (request) List::push(request);
      waiter = waiters_.take_oldest(List::count());
      if (List::count() > plenty && waiters_.empty()) gathered_ = false;
    }
    if (waiter != task_external) wake_suspended_task(waiter);
  }

  // Puts every free request on the list. Under the display guard, which is no lock after a lock-up,
  // when other tasks may still use the list: then nothing moves, and `visit` gets the numbers of
  // the free requests that aren't on it.
  template <class Visit>
  void gather_for_display(Visit visit) {
    if (!lockup_code) return gather();
    for (const place& each : places_) {
      if (const uint32_t number = each.request) visit(number - 1);
    }
  }

 private:
  static constexpr uint32_t place_count = 16;
  static constexpr uint32_t plenty = 2 * place_count + most_requests_left_to_others;

  struct alignas(64) place {
    interlocked<uint32_t> request;  // its number in the records, from 1; 0: none
  };

  place& own_place() { return places_[OS_current_processor() % place_count]; }

  Request* take_from(place& from) {
    const uint32_t number = OS_atomic_exchange(&from.request, 0);
    return number ? &records_[number - 1] : nullptr;
  }

  // False when this processor already keeps a request.
  bool put_at(place& there, Request* request) {
    const auto number = static_cast<uint32_t>(request - records_.data()) + 1;
    return OS_atomic_compare_exchange(&there.request, number, 0) == 0;
  }

  // Under the lock.
  void gather() {
    if (!gathered_) empty_places();
  }

  [[gnu::noinline]] void empty_places() {
    // Releases from now on see the flag; the search finds the requests kept before.
    gathered_ = true;
    for (place& each : places_) {
      if (Request* request = take_from(each)) List::push(request);
    }
  }

  Request* pop_leaving(uint32_t left) {
    if (List::count() <= left) gather();
    return List::count() > left ? List::pop() : nullptr;
  }

  [[gnu::noinline]] Request* wait_for_request(uint32_t& stalls) {
    const uint32_t task = current_task();
    const uint32_t left = kept_ ? requests_left_to_others(task) : 0;
    while (true) {
      prepare_to_wait(task);
      {
        spin_guard guard(List::lock());
        if (Request* request = pop_leaving(left)) return request;
        waiters_.add({task, left + 1});
        stalls++;
      }
      suspend_until_complete();
      spin_guard guard(List::lock());
      waiters_.remove(task);  // something else may have woken it
      if (Request* request = pop_leaving(left)) return request;
    }
  }

  place places_[place_count] = {};
  std::span<Request> records_;
  // The places are empty, and every release goes through the lock until there is plenty again and
  // nobody waits. So a shortage costs one search of the places, however long it lasts.
  interlocked<bool> gathered_{false};
  uint32_t kept_ = 0;  // of the free requests, for the tasks that others wait for
  alloc_wait_ring waiters_ = {};
};
