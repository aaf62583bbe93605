// Enables and disables the cache. One that holds dirty data stops posting and stays enabled until
// that has drained; then PARSE empties it (process_cache_state_change).
#include "project_ostrel/start.h"
#include "project_ostrel/start_steps.h"
#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/io/waits.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/event/event_codes.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint8_t> cache_state_changed;

namespace {

constexpr uint32_t drain_report_ticks = 1000;
uint32_t last_drain_report;  // guarded by the stack lock

// What is left to do once the state is settled.
struct follow_up {
  bool save;
  bool reconfigure;
};

ris_ctlr_cache& settings() { return global_ris->ctlr.cache; }
bool marked_as_permanent() { return settings().cache_status & cache_status_permanently_disabled; }
void set_enabled(bool enabled) { cache.enabled = enabled; }
void note_state_change() { cache_state_changed = 1; }

void log_state(event_code event, cache_status_report report) {
  _log_event(event, {report.code, report.status});
}

void stay_unconfigured() {
  set_enabled(false);
  cache_nvram.perm_disabled = 0;
  if (!cache_module_preserves_data() || !dp_query(1)) return;
  cache.disable_code = cache_nvram.perm_disabled = disable_backend_1;
}

void record_permanent_code(uint8_t code, follow_up& next) {
  if (marked_as_permanent() && settings().perm_disable_code == code) return;
  settings().cache_status |= cache_status_permanently_disabled;
  settings().perm_disable_code = code;
  note_state_change();
  log_state(event_cache_disabled, cache_status_when_disabled());
  next.save = true;
}

void clear_permanent_code(follow_up& next) {
  settings().cache_status &= ~cache_status_permanently_disabled;
  settings().perm_disable_code = 0;
  note_state_change();
  next.save = true;
}

void shut_down() {
  const uint32_t dirty = dirtyq_length();
  if (!cache.shutdown_occurred) {
    log_info("DDR Cache starting shutdown! %u lines remaining\n", dirty);
    cache.shutdown_occurred = 1;
    last_drain_report = OS_time_get() - drain_report_ticks;
  }
  cache.dont_post_bits |= dont_post_backup_power_offline;
  if (dirty == 0) {
    debug_printf(0, "DDR Cache has no dirty data - Invalidate\n");
    return;
  }
  wake_idle_flush_task();
  if (OS_time_get() - last_drain_report < drain_report_ticks) return;
  last_drain_report = OS_time_get();
  debug_printf(0, "DDR Cache in shutdown - %u lines remaining\n", dirty);
}

void disable(int32_t code, follow_up& next) {
  cache.disable_code = static_cast<uint16_t>(code);
  cache.cache_failed_lite = 1;
  if (cache.enabled) shut_down();
  const bool drains = cache.enabled && dirtyq_length() != 0;
  if (!drains) set_enabled(false);
  if (!is_permanent(code)) return;
  record_permanent_code(static_cast<uint8_t>(code), next);
  if (next.save && !backend_keeps_power) cache_disarm_data_preservation();
}

void enable() {
  cache.disable_code = 0;
  const bool was_enabled = cache.enabled;
  set_enabled(true);
  if (!was_enabled && startup_complete && marked_as_permanent()) {
    log_state(event_cache_enabled, cache_status_flags(false));
  }
  if (cache.shutdown_occurred && current_task() == task_PARSE) {
    debug_printf(0, "DDR Cache has gotten better - Resume\n");
    cache.dont_post_bits &= ~dont_post_backup_power_offline;
    cache.shutdown_occurred = 0;
  }
  if (!(settings().cache_status & cache_status_lacks_backup_power)) return;
  settings().cache_status &= ~cache_status_lacks_backup_power;
  note_state_change();
}

// A permanent code that was about backup power ends when the backend has power again.
void recover_with_backup_power(bool enabled, follow_up& next) {
  constexpr uint8_t type_without_recovery = 3;
  const int32_t code = filter_cache_disable_code(settings().perm_disable_code);
  const bool about_power = code == disable_backup_power_failed || code == disable_backup_power_26 ||
                           code == disable_backup_power_33;
  if (hw_board.data_preservation_type != type_without_recovery && dp_power_ok() &&
      marked_as_permanent() && about_power) {
    clear_permanent_code(next);
    if (!cache_has(cache_suspended)) {
      next.reconfigure = true;
    } else if (!dp_query(11) && !dp_query(10)) {
      cache_arm_data_preservation();
    }
  }
  if (!enabled) return;
  if (!dp_power_ok() && code == disable_backup_power_26 && marked_as_permanent()) {
    clear_permanent_code(next);
  }
  const auto alt_ready = data_preservation_ops.dp_alt_ready;
  if (alt_ready && alt_ready() && code == disable_backend_6 && marked_as_permanent()) {
    clear_permanent_code(next);
    next.reconfigure = true;
    alt_ready();
  }
}

// True when the image is to be saved.
bool settle_state() {
  stack_lock_guard lock;
  cache.cache_failed_lite = 0;
  count_backup_power();
  const bool enough = required_backup_count != 0 && battery_count >= required_backup_count;
  backup_power_state = enough ? backup_power_good : backup_power_short;
  if (!global_ris || !(settings().cache_status & cache_status_configured) || reinit_in_progress) {
    stay_unconfigured();
    return false;
  }
  follow_up next = {};
  const int32_t code = current_cache_disable_code();
  code == disable_none ? enable() : disable(code, next);
  recover_with_backup_power(code == disable_none, next);
  if (next.reconfigure && !cache.shutdown_occurred) configure_cache_as_stored();
  cache_nvram.perm_disabled = is_permanent(code) ? static_cast<uint8_t>(code) : 0;
  return next.save;
}

uint64_t units_with_dirty_blocks() {
  uint64_t units = 0;
  for (uint32_t line = 0; line < cache.num_real_cache_lines; line++) {
    const cache_line_entry& entry = cache.line_table[line];
    if (entry.D_bits != 0) units |= uint64_t{1} << tag_unit(entry.tag);
  }
  return units;
}

}  // namespace

bool configure_cache_as_stored() {
  return configure_cache(settings().read_cache_memory, settings().posted_write_memory,
                         settings().logical_drive_disable_map);
}

void evaluate_cache_state() {
  if (settle_state()) save_ris();
  stack_lock_guard lock;
  if (cache.shutdown_occurred && cache.disable_code == disable_for_configuration) wake_parse_task();
}

void cache_catastrophic_failure() {
  stack_lock_guard lock;
  set_cache_flags(cache_failed_catastrophically);
  if (cache_memory_failed()) cache.dual_parity_error = 1;
  dma_ecc_error_flag &= ~uncorrectable_ecc_error;
  // First of all: what follows leaves the lock, and the FLUSH task would write the damaged data.
  if (cache_lines_exist() && global_ris) {
    for (const uint32_t unit : set_bits(units_with_dirty_blocks())) {
      map_add(settings().cache_failure_map, unit);
      ris_set_volume_state(unit, volume_FAILED);
      ris_save_pending = 1;
    }
  }
  cache_disarm_data_preservation();
  evaluate_cache_state();
}

void reapply_cache_config() {
  stack_lock_guard lock;
  cache_disarm_data_preservation();
  if (global_ris && settings().cache_status & cache_status_configured &&
      !(marked_as_permanent() &&
        filter_cache_disable_code(settings().perm_disable_code) != disable_none)) {
    if (configure_cache_as_stored()) clear_cache_status_lines();
    if (cache_memory_failed()) cache_catastrophic_failure();
  }
  clear_cache_flags(cache_suspended);
  evaluate_cache_state();
}
