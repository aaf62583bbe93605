#include "src/cache/preserved/lending.h"

#include "project_ostrel/locks.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/preserved/header.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/tasks/io_path.h"

namespace {

bool is_lent;  // guarded by the stack lock

// A write that was posted just before the cache went off makes a line dirty only at its end.
bool transfers_run() { return cache.dma_requests_pending || cache.read_ahead_requests_pending; }

bool is_needed() {
  return cache.enabled || cache.shutdown_occurred || transfers_run() || dirtyq_length() != 0 ||
         cache.flush_requests_pending != 0 || cache.lines_perm_locked != 0 ||
         cache.valid_data_found_at_reset || cache.wrong_configuration_signature ||
         diags_retention_test_active ||
         cache_has(cache_suspended | cache_flushing_after_power_up) || IoPathVars.expand_running ||
         (status_lines_are_inherited && preserved_data_found);
}

}  // namespace

borrowed_write_region::borrowed_write_region() {
  stack_lock_guard lock;
  is_free_ = wcxc_size != 0 && !is_needed();
  if (!is_free_) return;
  // First: a power loss from here on must not find data, of which the test makes rubbish.
  cache_disarm_data_preservation();
  diags_retention_test_active = 1;  // so commands leave the cache alone
  is_lent = true;                   // and nothing enables it, whoever is setting it up just now
}

borrowed_write_region::~borrowed_write_region() {
  if (!is_free_) return;
  {
    stack_lock_guard lock;
    for (uint32_t unit = 0; unit < unit_count; unit++) invalidate_unit_cache(unit);
    clear_cache_status_lines();
    diags_retention_test_active = 0;
    cache_disarm_data_preservation();
    write_cache_preserved_header();
    is_lent = false;
  }
  evaluate_cache_state();
}

bool write_region_is_lent() { return is_lent; }
