#include "src/tasks/intake/rest_limit.h"

#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/resource/lreq.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/runtime/task_table.h"

rest_limit::rest_limit() : began_(OS_time_get()) {}

bool rest_limit::is_over() const {
  constexpr uint32_t minutes = 5;
  if (OS_time_get() - began_ < minutes * ticks_per_minute) return false;
  log_alert(
      "Gave up after all units have rested for %u minutes (logical_io_count=%u, flagged=%u)\n",
      minutes, outstanding_logical_io(), lreq_count_in_use_flagged());
  return true;
}
