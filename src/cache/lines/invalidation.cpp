#include "src/cache/lines/invalidation.h"

#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cache/io/waits.h"
#include "src/cache/lines/hash_sets.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

// A fill in flight would validate its lines after we have gone.
bool may_hold_data() {
  return cache_lines_exist() && (cache_has(cache_valid) || cache.read_ahead_requests_pending ||
                                 cache.dma_requests_pending);
}

void free_lines_of(uint64_t units) {
  bool frees_space = false;
  bool any_valid = false;
  bool any_dirty = false;
  for (uint32_t line = cache.num_status_lines; line < cache.total_cache_lines; line++) {
    const cache_line_entry& entry = cache.line_table[line];
    if (tag_holds_data(entry.tag) && units >> tag_unit(entry.tag) & 1) {
      frees_space |= free_cache_line(line);
    }
    any_valid |= entry.V_bits != 0;
    any_dirty |= (cache.line_usage[line] & (Dirty_ | Stuck_)) != 0;
  }
  if (frees_space) wake_cache_waiters(1u << wait_for_space);
  if (!any_valid) clear_cache_flags(cache_valid);
  if (any_dirty) return;
  clear_cache_flags(cache_flushing_after_power_up);
  cache_disarm_data_preservation();
}

void invalidate_units(uint64_t units, uint32_t awaited_unit) {
  const uint8_t was_disabled = std::exchange(cache.disable_flush_task, 1);
  wait_cache_activity(awaited_unit);
  for (const uint32_t unit : set_bits(units)) dirtyq_drop_unit(unit);
  cache.cache_has_been_invalidated = 1;
  free_lines_of(units);
  cache.disable_flush_task = was_disabled;
}

}  // namespace

bool state_is_out_of_service(uint8_t state) {
  return state == volume_FAILED || state == volume_UNUSED || state == volume_EJECTED ||
         state == volume_ERASING || state == volume_RPI_ONGOING || state == volume_RPI_PENDING;
}

bool state_allows_flushing(uint8_t state) {
  return !state_is_out_of_service(state) && state != volume_WRONG_REPLACE &&
         state != volume_LOOSE_CABLE && state != volume_SCSI_ID_CONFLICT;
}

bool free_cache_line(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  uint8_t& usage = cache.line_usage[line];
  if (usage & Dirty_) dirtyq_remove(line);
  if (usage & Stuck_) cache.lines_perm_locked--;
  if (usage & (Dirty_ | Stuck_)) available_lines_beside(line)++;
  usage &= ECCErr;
  entry.V_bits = entry.D_bits = entry.ND_bits = entry.I_bits = 0;
  entry.flags = 0;
  cache_move_line_to_set(line, no_set);
  entry.tag = free_tag;
  // The flush that they wait for will never come.
  cache_wake_up wake_up(wait_for_flush);
  wake_up.add_line(line);
  wake_up.wake();
  if (!is_write_line(line)) return false;
  cache_status_lines[line] = {};
  return cache.retries_queued[wait_for_space] != 0;
}

void invalidate_unit_cache(uint32_t unit) {
  stack_lock_guard lock;
  cache_give_up_withheld_data(unit);
  if (may_hold_data()) invalidate_units(uint64_t{1} << unit, unit);
}

void invalidate_failed_units_cache() {
  stack_lock_guard lock;
  if (!global_ris || !may_hold_data()) return;
  uint64_t units = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (state_is_out_of_service(ris_unit(unit).volume_state)) units |= uint64_t{1} << unit;
  }
  invalidate_units(units, any_unit);
}

void release_stuck_cache_lines() {
  stack_lock_guard lock;
  if (!cache_lines_exist() || !global_ris) return;
  for (uint32_t line = 0; line < cache.num_real_cache_lines && cache.lines_perm_locked; line++) {
    uint8_t& usage = cache.line_usage[line];
    const cache_line_entry& entry = cache.line_table[line];
    if (!(usage & Stuck_) || !state_allows_flushing(ris_unit(tag_unit(entry.tag)).volume_state)) {
      continue;
    }
    usage &= ~Stuck_;
    cache.lines_perm_locked--;
    if (entry.D_bits == 0) {
      available_lines_beside(line)++;
      continue;
    }
    usage |= Dirty_;
    dirtyq_insert(line);
    wake_idle_flush_task();
  }
  cache.dont_post_bits &= ~dont_post_unable_to_flush;
}
