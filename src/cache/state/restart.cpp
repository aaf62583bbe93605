// The cache's start, once the configuration is loaded or the hardware has been initialised again.
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/bmic/performance_statistics.h"
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/preserved/cache_module.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/cache_commands.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

void exclude_all_units() { cache_set_unit_disable_map({UINT32_MAX, UINT32_MAX}); }

// Only a cache that could post can have lost anything.
void forget_impossible_losses(const ris_ctlr_cache& settings) {
  if (settings.posted_write_memory != 0 && settings.cache_status & cache_status_configured &&
      !(settings.cache_status & cache_status_lacks_backup_power)) {
    return;
  }
  cache.data_loss_not_batteries = cache.data_loss_dead_batteries = 0;
}

// What the backend is told again, in its own numbers.
constexpr struct {
  cache_disable_code cause;
  uint32_t code;
  uint32_t value;
} backend_reports[] = {{disable_backend_1, 1, 1},  {disable_backend_2, 2, 1},
                       {disable_backend_2, 4, 8},  {disable_backend_3, 3, 2},
                       {disable_backend_3, 5, 16}, {disable_last_permanent, 6, 2}};
constexpr uint32_t backend_failed_before = 8;  // for dp_notify

void restore_cause_of(int32_t code) {
  for (const auto& report : backend_reports) {
    if (report.cause == code) dp_report(report.code, report.value);
  }
  switch (code) {
    case disable_read_error:
      cache.dual_parity_error = 1;
      break;
    case disable_write_error:
      cache.parity_write_error = 1;
      break;
    case disable_set_config_issued:
      cache.set_config_was_issued = 1;
      break;
    case disable_ecc_limit:
      cache.ecc_error_limit_reached = 1;
      break;
    case disable_backend_6:
      if (data_preservation_ops.dp_notify) data_preservation_ops.dp_notify(backend_failed_before);
      break;
    case disable_none:
    case disable_backend_1:
    case disable_backend_2:
    case disable_backend_3:
    case disable_last_permanent:
    case disable_first_permanent:
    case disable_backup_power_failed:
    case disable_backup_power_missing:
    case disable_reserved_24:
    case disable_reserved_25:
    case disable_backup_power_26:
    case disable_incompatible_module:
    case disable_backup_power_33:
      break;
    default:
      log_error("Cache disable code is unknown 0x%X\n", code);
      cache.unknown_disable = 1;
  }
}

// True when the cache stays disabled. The module's own NVRAM has to agree with the image.
bool restore_permanent_code(ris_ctlr_cache& settings) {
  if (!is_permanent(cache_nvram.perm_disabled)) {
    settings.cache_status &= ~cache_status_permanently_disabled;
  }
  if (!(settings.cache_status & cache_status_permanently_disabled)) return false;
  const int32_t code = filter_cache_disable_code(settings.perm_disable_code);
  restore_cause_of(code);
  return code != disable_none;
}

void adopt_memory_sizes(ris_ctlr_cache& settings) {
  if (settings.posted_write_memory != write_region_mib()) cache.cache_size_changed = 1;
  if (settings.total_memory != 0 && cache_size == 0) {
    settings.cache_status &= ~cache_status_configured;
  }
  settings.posted_write_memory = static_cast<uint16_t>(write_region_mib());
  settings.read_cache_memory = static_cast<uint16_t>(read_region_mib());
  settings.non_battery_backed_memory = settings.read_cache_memory;
  settings.total_memory = static_cast<uint16_t>(cache_size);
  cache.first_snapshot_with_sizes = ris_next_snapshot();
  if (!IoPathVars.abnormal_volume_state) ris_save_pending = 1;
  pms_clear_cache_stats();
  pms_store_cache_stats();
}

// Writes on the direct path pass the cache unseen.
void exclude_direct_path_units(ris_ctlr_cache& settings) {
  for (uint32_t number = 0; number < unit_count; number++) {
    if (aio_unit_configured(number)) map_add(settings.logical_drive_disable_map, number);
  }
}

void update_sizes(ris_ctlr_cache& settings) {
  if (cache.not_enough_memory) return;
  const bool read_region_changed = settings.non_battery_backed_memory != read_region_mib();
  // Retained data lies where the stored write size has put it.
  if (cache.valid_data_found_at_reset) {
    if (!read_region_changed) return;
    settings.read_cache_memory = static_cast<uint16_t>(read_region_mib());
    settings.non_battery_backed_memory = settings.read_cache_memory;
    return;
  }
  if (settings.total_memory == 0 && cache_size != 0) {
    settings.cache_status |= cache_status_configured;
    exclude_direct_path_units(settings);
  }
  if (!(settings.cache_status & cache_status_configured)) {
    settings.posted_write_memory = settings.read_cache_memory = 0;
  } else if (settings.total_memory != cache_size || read_region_changed) {
    adopt_memory_sizes(settings);
  }
}

bool configure_at_start(const ris_ctlr_cache& settings) {
  if (settings.read_cache_memory != 0 || settings.posted_write_memory != 0) {
    return configure_cache_as_stored();
  }
  return configure_cache(read_region_mib(), write_region_mib(), settings.logical_drive_disable_map);
}

void start_from_image(bool permanently_disabled) {
  if (!global_ris || !(global_ris->ctlr.cache.cache_status & cache_status_configured) ||
      cache_size == 0 || cache.not_enough_memory) {
    cache.valid_data_found_at_reset = 0;
    return;
  }
  ris_ctlr_cache& settings = global_ris->ctlr.cache;
  pms_store_cache_stats();
  if (cache_has(cache_suspended)) cache.valid_data_found_at_reset = 0;
  if (!permanently_disabled || settings.cache_status & cache_status_configure_while_disabled) {
    if (configure_at_start(settings)) {
      restore_preserved_data();
    } else {
      settings.cache_status = 0;
    }
  }
  if (permanently_disabled) exclude_all_units();
}

void leave_memory_to_retention_test() {
  exclude_all_units();
  cache.disable_flush_task = 0;
  cache.initialized = 1;
  evaluate_cache_state();
}

}  // namespace

void restart_cache(bool memory_test) {
  stack_lock_guard lock;
  if (diags_retention_test_active) return leave_memory_to_retention_test();
  cache.disable_flush_task = 1;
  if (write_region_present) examine_preserved_data(memory_test);
  bool permanently_disabled = false;
  if (global_ris) {
    ris_ctlr_cache& settings = global_ris->ctlr.cache;
    forget_impossible_losses(settings);
    permanently_disabled = restore_permanent_code(settings);
    update_sizes(settings);
  }
  evaluate_cache_state();
  start_from_image(permanently_disabled);
  evaluate_cache_state();
  cache.disable_flush_task = 0;
  const uint32_t bypass_limit = local_nvram_image.big_block_bypass_limit;
  stack_lock_pause outside;
  set_big_block_bypass_limit(bypass_limit);
}
