#include "src/tasks/intake/host_io_drain.h"

#include "project_ostrel/locks.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/parse_task.h"

host_io_drain::host_io_drain(const lreq_struct* own, cached_writes cached,
                             const rest_limit& limit) {
  stack_lock_pause outside;
  const bool bypass_rests = limit.wait_until([] { return bypass_is_idle(any_unit); });
  complete_ = bypass_rests && quiesce_logical_io(own, cached == cached_writes::flush, limit);
  at_rest_ = bypass_rests && host_io_rests(own);
}
