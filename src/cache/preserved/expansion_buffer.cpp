// A transformation keeps the blocks that it is moving in the write region, where they survive a
// power loss.
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/preserved/header.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/disable_code.h"
#include "src/cache/state/memory_map.h"
#include "src/hw/board/board.h"

namespace {

// The drain needs a cache that isn't suspended: until it is over, requests must still mind the
// dirty lines.
void drain_and_suspend() {
  cache.trying_to_config = 1;
  evaluate_cache_state();
  if (vacate_cache(true)) set_cache_flags(cache_suspended);
  cache.trying_to_config = 0;
  evaluate_cache_state();
}

uint32_t buffer_offset() { return cache.num_status_lines * line_size; }

}  // namespace

bool cache_may_hold_expansion_data() {
  stack_lock_guard lock;
  return dp_query(2) || dp_query(3) || preserved_data_found || cache_write_through_forced() ||
         cache_data_matches_config();
}

bool cache_ready_for_transformation() {
  stack_lock_guard lock;
  return backup_power_state == backup_power_good && preserved_memory_is_usable() &&
         battery_count != 0 &&
         (good_battery_count >= required_backup_count || cache_write_through_forced());
}

uint32_t cache_expansion_buffer_blocks() {
  if (!hw_board.data_preservation_type || wcxc_size <= buffer_offset()) return 0;
  return (wcxc_size - buffer_offset()) / block_size;
}

uint64_t expand_reserve_buffer(uint32_t blocks) {
  if (blocks == 0 || blocks > cache_expansion_buffer_blocks()) return no_expand_buffer;
  stack_lock_guard lock;
  // The background asks again and again: a failed unit's data must not cost the cache each time.
  release_stuck_cache_lines();
  if (cache.lines_perm_locked) return no_expand_buffer;
  if (!cache_has(cache_suspended)) drain_and_suspend();
  return cache_has(cache_suspended) ? buffer_offset() : no_expand_buffer;
}
