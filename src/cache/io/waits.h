// A request that meets a busy line is parked, and dispatched again by PARSE once the line is free.
// Everything here needs the stack lock, held since the line was found busy or since it was
// released: that is why no wake-up gets lost.
#pragma once

#include <cstdint>

#include "src/cache/lines/line.h"

struct lreq_struct;

// Unless it waits for space, the request's cache_line_waiting names the line.
void park_cache_request(lreq_struct& request, wait_reason reason);
// For PARSE alone. Leaves the stack lock, and may return early: look the lines up again.
void cache_wait_inline(wait_reason reason, uint32_t line);
// Has the dirty line that the request is about to wait for flushed ahead of others.
void hurry_line_flush(const lreq_struct& request, uint32_t line);
// Flushes have low priority at the drives: raises those in the request's rows, if it has any.
void boost_flushes_under(const lreq_struct& request);
// The FLUSH task sleeps long while nothing is dirty; this ends that sleep.
void wake_idle_flush_task();
// Ends any sleep of the FLUSH task, also its wait for completions.
void wake_flush_task();
// Parked and ready requests.
uint32_t cache_queued_retries();

// `reasons` has a bit for each wait_reason. Of those that name a line only the highest counts, for
// the lines in line_wake_up_list. Doesn't leave the lock.
void wake_cache_waiters(uint32_t reasons);

// Collects what one completion releases:
//
//   cache_wake_up wake_up(wait_for_flush);
//   for (each line) wake_up.add_line(line);
//   wake_up.wake();
class cache_wake_up {
 public:
  explicit cache_wake_up(wait_reason reason) : reason_(reason) {}
  // Both do nothing when nobody waits.
  void add_line(uint32_t line);
  void add_write_space();
  void wake();

 private:
  wait_reason reason_;
  uint32_t reasons_ = 0;
  uint32_t count_ = 0;
};
