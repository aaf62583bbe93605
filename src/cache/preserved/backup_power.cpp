// Backup power is engaged while the write region holds what the drives lack.
#include <utility>

#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/host_requests.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/header.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t backend_needs_release = 2;  // as dp_type
constexpr uint32_t backend_power_failed = 5;   // from dp_backend_status

bool disarmed_before;  // guarded by the stack lock

// A hardware layer may leave this hook null; the request is then dropped without a report.
void set_backup(uint32_t on) {
  if (data_preservation_ops.dp_set_backup) data_preservation_ops.dp_set_backup(on);
}

// Gives up the power that the backend still keeps. Nothing happens while the power-up flush runs,
// since the data being flushed still depends on that power, or before cache_module_init has filled
// the record.
void release_backend() {
  if (!cache_module_info.initialised || !hw_board.data_preservation_type || !backend_keeps_power ||
      cache_power_up_flush() || data_preservation_ops.dp_type != backend_needs_release) {
    return;
  }
  // Cleared before the lock is let go: whoever takes the lock during the pause finds false and
  // returns above, so dp_release isn't called twice for one release.
  backend_keeps_power = false;
  stack_lock_pause outside;
  if (data_preservation_ops.dp_release) data_preservation_ops.dp_release();
}

bool nothing_to_preserve() {
  return dirtyq_length() == 0 && cache.flush_requests_pending == 0 &&
         cache.lines_perm_locked == 0 && !cache_has(cache_suspended) &&
         !cache.wrong_configuration_signature;
}

}  // namespace

// A second call returns at once. Without a good power source it still arms if the backend keeps
// power or dp_ready() agrees, but then set_backup is left out.
void cache_arm_data_preservation() {
  stack_lock_guard lock;
  if (data_preservation_armed) return;
  const bool has_source = backup_power_state == backup_power_good;
  if (!has_source && !backend_keeps_power && !dp_ready()) return;
  if (cache.initialized && !diags_retention_test_active) write_armed_signature();
  if (has_source && good_battery_count >= required_backup_count) set_backup(1);
  data_preservation_armed = 1;
}

void cache_disarm_data_preservation() {
  stack_lock_guard lock;
  const bool has_power =
      backup_power_state == backup_power_good || backup_power_status_five || backend_keeps_power;
  // This return comes before disarmed_before is touched, so a call without power doesn't use up
  // the one unconditional pass.
  if (!has_power || diags_retention_test_active) return;
  // The first time, the power may still be engaged from the previous life.
  if (std::exchange(disarmed_before, true) && !data_preservation_armed) return;
  set_backup(0);
  data_preservation_armed = 0;
  // Last, because it lets go of the lock: by then the power is off and the flag says so.
  release_backend();
}

void count_backup_power() {
  if (!hw_board.data_preservation_type) return;
  stack_lock_guard lock;
  const bool assumed =
      cache_write_through_forced() || IoPathVars.diags_options & diags_cache_without_backup_power;
  // The bool becomes a count: 1 when backup power is assumed, otherwise 0, for both fields.
  battery_count = good_battery_count = assumed;
  if (assumed || backup_power_status_five || !data_preservation_ops.dp_backend_status) return;
  // Once true it stays so here, as the line above returns before the backend is asked again.
  backup_power_status_five = data_preservation_ops.dp_backend_status() == backend_power_failed;
}

bool cache_writes_preserved_data() {
  return cache_power_up_flush() && (dirtyq_length() != 0 || cache.flush_requests_pending != 0);
}

void check_power_up_flush_complete() {
  stack_lock_guard lock;
  const bool after_power_up = cache_power_up_flush();
  if (!(data_preservation_armed || after_power_up) || !nothing_to_preserve()) return;
  // The flag has to go before the disarm, because release_backend refuses while
  // cache_power_up_flush() is true. The answer from before is kept in after_power_up for the
  // message.
  clear_cache_flags(cache_flushing_after_power_up);
  cache_disarm_data_preservation();
  if (cache.shutdown_occurred) wake_parse_task();
  if (after_power_up) {
    debug_printf(
        0, "Power-up-flush complete: Valid data found in write cache has been flushed to disk\n");
  }
}
