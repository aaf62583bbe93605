#include "src/cache/cli_cache.h"

#include "project_ostrel/locks.h"
#include "src/tasks/runtime/lockup.h"

uint32_t cache_watch_interval;
bool cache_watch_locks_up;

void cli_cache_watch() {
  static uint32_t last_watch;
  if (cache_watch_interval == 0) return;
  stack_lock_guard lock;
  if (OS_timestamp() - last_watch <= cache_watch_interval) return;
  if (cache_integrity_check(false) && cache_watch_locks_up) {
    constexpr lockup_place reported_place = {"cli_cache_watch", "cli_cache", 1289};
    lock_up(LOCKUP_CLI_FORCED_LOCKUP, reported_place);
  }
  last_watch = OS_timestamp();
}
