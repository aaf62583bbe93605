#include "src/tasks/intake/host_io_drain.h"

#include "project_ostrel/locks.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/intake/parse_task.h"

host_io_drain::host_io_drain(const lreq_struct* own, cached_writes cached) {
  stack_lock_pause outside;
  no_new_commands_.wait_for_commands_of(any_unit);
  dispatch_second_tries();
  complete_ = quiesce_logical_io(own, cached == cached_writes::flush);
}
