#include "src/tasks/intake/host_io_drain.h"

#include "project_ostrel/locks.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"

host_io_drain::host_io_drain(const lreq_struct* own, cached_writes cached,
                             const rest_limit& limit) {
  stack_lock_pause outside;
  const bool bypass_rests = limit.wait_until([] { return bypass_is_idle(any_unit); });
  complete_ = bypass_rests && quiesce_logical_io(own, cached == cached_writes::flush, limit);
  at_rest_ = bypass_rests && limit.wait_until([own] { return host_io_rests(own); });
}

bool end_host_commands(const lreq_struct* own) {
  const rest_limit limit;
  abort_put_off_commands();
  if (!host_io_drain(own, cached_writes::keep, limit).is_at_rest()) return false;
  // No drain waits for the resets of units, and they do nothing during one.
  return limit.wait_until([] { return !some_wait_for_next_tick(); });
}
