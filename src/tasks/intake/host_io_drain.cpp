#include "src/tasks/intake/host_io_drain.h"

#include "project_ostrel/locks.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"

host_io_drain::host_io_drain(const lreq_struct* own, cached_writes cached,
                             const rest_limit& limit) {
  stack_lock_pause outside;
  const bool taken_in =
      limit.wait_until([] { return bypass_is_idle(any_unit); }) && dispatch_second_tries(limit);
  complete_ = taken_in && quiesce_logical_io(own, cached == cached_writes::flush, limit);
  at_rest_ = taken_in && host_io_rests(own);
}
