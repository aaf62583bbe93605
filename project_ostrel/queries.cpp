// How the host follows start-up.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/intake/cfg_table.h"

interlocked<uint8_t> startup_complete;
interlocked<uint8_t> stack_ready;

namespace {

void wait_for_flag(const interlocked<uint8_t>& flag, const char* name) {
  uint32_t sleeps_left = 60;
  for (; sleeps_left > 0 && !flag; sleeps_left--) OS_thread_sleep(ticks_per_second);
  debug_printf(0, "%s: i= %d.\n", name, sleeps_left);
}

}  // namespace

void wait_for_ts_init() { wait_for_flag(startup_complete, "wait_for_ts_init"); }
void wait_for_ts_start() { wait_for_flag(stack_ready, "wait_for_ts_start"); }
uint8_t ts_is_init_done() { return startup_complete; }
uint8_t ts_is_started() { return stack_ready; }

void ts_get_cfg_table(void* buffer, uint32_t length) {
  if (cfg_table) memcpy(buffer, cfg_table, std::min<size_t>(length, sizeof *cfg_table));
}
