#include "src/cli/statistics_line.h"

#include <algorithm>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bmic/performance_counts.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/io_path.h"

bump_settings cli_bump;

namespace {

// The values at the latest line. All guarded by the stack lock.
uint32_t line_time;
uint32_t completed_then;
uint64_t latency_then;
pms_counts statistics;  // too large for a stack

struct host_latency {
  uint32_t average;
  uint32_t max_read;
  uint32_t max_write;
};

host_latency latency_since_line(uint32_t completed) {
  const uint64_t latency = statistics.sums.command_latency;
  const uint64_t passed = latency - std::exchange(latency_then, latency);
  if (completed == 0 || !IoPathVars.pms_running) return {};
  const auto worst = [](uint32_t pms_volume_record::*latency_of_unit) {
    return std::ranges::max(statistics.record.volumes, {}, latency_of_unit).*latency_of_unit;
  };
  return {static_cast<uint32_t>(passed / completed), worst(&pms_volume_record::max_read_latency),
          worst(&pms_volume_record::max_write_latency)};
}

}  // namespace

void cli_bump_stats() {
  if (cli_bump.interval == 0) return;
  stack_lock_guard lock;
  const uint32_t now = OS_timestamp();
  if (now - line_time < cli_bump.interval * timestamps_per_second) return;
  line_time = now;
  if (!cli_bump.counter) return;
  pms_copy_counts(statistics);
  const uint32_t all_completed = IoPathVars.logical_io_completed;
  const uint32_t completed = all_completed - std::exchange(completed_then, all_completed);
  const host_latency latency = latency_since_line(completed);
  debug_printf(0,
               "$$bump$$ [%s]=0x%X: Cmds:max=%u,outst=%u,cmpl=%u, Lat:avg=%u,maxR=%u,maxW=%u; "
               "[%s]++\n",
               cli_bump.name, *cli_bump.counter,
               IoPathVars.pms_running ? statistics.record.max_outstanding_comm_lists : 0,
               IoPathVars.cmds + IoPathVars.oob_cmds, completed, latency.average, latency.max_read,
               latency.max_write, cli_bump.name);
  ++*cli_bump.counter;
}
