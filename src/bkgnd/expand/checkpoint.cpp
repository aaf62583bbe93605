// What carries a transformation over a power loss: its buffer and its record, both in the cache's
// preserved memory. Without them none may start.
#include <algorithm>
#include <numeric>
#include <span>

#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/bkgnd/expand/steps.h"
#include "src/cache/cache.h"
#include "src/cache/cache_regions.h"
#include "src/cache/config_changes.h"
#include "src/cache/data_preservation.h"
#include "src/cache/preserved/preserved_data.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/command_line.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

constinit expand_record xp = {};
uint8_t expand_disable_code;
uint8_t expand_suspend_code;

namespace {

constexpr uint8_t codes_without_buffer =
    expand_nothing_queued | expand_memory_invalid | expand_cache_blocks | expand_buffer_too_small;

bool has_cache_memory() { return wcxc_size != 0; }

// Either the backup power is known to be good, or the hardware that keeps the memory says so
// itself.
bool memory_is_backed() { return backup_power_state == backup_power_good || dp_ready(); }

uint8_t cache_disable_bits() {
  if (!memory_is_backed()) return expand_backup_not_ready;
  uint8_t code = 0;
  if (cache_error_status & uncorrectable_ecc_error) code |= expand_memory_invalid;
  if (expand_cache_blockers()) code |= expand_cache_blocks;
  if (backup_power_state != backup_power_good && !dp_power_ok()) code |= expand_backup_unconfirmed;
  return code;
}

uint64_t buffer_need(uint32_t unit) {
  const logical_cfg& old_layout = ris_previous_unit(unit);
  return expand_iteration_size(old_layout, ris_unit(unit))
         << (old_layout.blk_size_shift_factor & 0xF);
}

// The drives of a unit that was moving may only be late, or the module away from its server for a
// while: what it holds stays for the start that finds them.
bool memory_is_anothers() {
  return !global_ris || cache.wrong_configuration_signature || cache.not_enough_memory;
}

// The record goes first: one that names a buffer makes the next start discard what the cache holds.
void expand_release_buffer() {
  if (xp.buffer_size_in_512_blocks == 0 && !cache_has(cache_suspended)) return;
  expand_forget_buffer();
  expand_checkpoint();
  if (memory_is_backed()) reapply_cache_config();
}

// One buffer serves all queued units. The record names it only after the cache has written its
// data.
void reserve_buffer() {
  const ris_array& array = global_ris->array;
  uint64_t largest = 0;
  for (const uint8_t unit : std::span(array.expand_unit_queue).first(array.expand_unit_count)) {
    largest = std::max(largest, buffer_need(unit));
  }
  const auto blocks =
      static_cast<uint32_t>(std::min<uint64_t>(largest, cache_expansion_buffer_blocks()));
  xp.buffer = expand_reserve_buffer(blocks);
  xp.buffer_size_in_512_blocks = xp.buffer == no_expand_buffer ? 0 : blocks;
  expand_checkpoint();
}

}  // namespace

uint64_t expand_iteration_size(const logical_cfg& old_layout, const logical_cfg& new_layout) {
  constexpr uint32_t least_blocks = 2048;
  const uint64_t old_row = uint64_t{old_layout.num_parity_groups} * old_layout.blocks_per_row;
  const uint64_t new_row = uint64_t{new_layout.num_parity_groups} * new_layout.blocks_per_row;
  constexpr uint64_t none = UINT32_MAX;
  if (old_row == 0 || new_row == 0 || std::max(old_row, new_row) > none) return none;
  if (old_layout.strip_size != new_layout.strip_size) {
    return std::min(std::lcm(old_row, new_row), none);
  }
  const uint32_t least = std::max(least_blocks >> (old_layout.blk_size_shift_factor & 0xF), 1u);
  return (least + new_row - 1) / new_row * new_row;
}

bool expand_cache_blockers() {
  constexpr uint32_t blocking_conditions[] = {2, 3, 1, 17};  // in the backend's own numbers
  return cache.dual_parity_error || cache.parity_write_error || cache.ecc_error_limit_reached ||
         std::ranges::any_of(blocking_conditions, dp_query);
}

void expand_update_disable_code() {
  stack_lock_guard lock;
  const bool queued = global_ris && global_ris->array.expand_unit_count != 0;
  IoPathVars.expand_needed = queued;
  expand_disable_code = queued ? 0 : uint8_t{expand_nothing_queued};
  if (!queued || !has_cache_memory()) return;

  expand_disable_code = memory_is_anothers() ? uint8_t{expand_cache_blocks} : cache_disable_bits();
  if (expand_disable_code != expand_backup_not_ready) return;
  // Data that exists only in the buffer has to reach the drives while there is power.
  if (xp.step != expand_to_read) {
    expand_disable_code = 0;
  } else if (!IoPathVars.expand_running) {
    expand_forget_buffer();
    reapply_cache_config();
  }
}

void expand_check_buffer() {
  stack_lock_guard lock;
  if (IoPathVars.expand_running || memory_is_anothers()) return;
  if (!(expand_disable_code & codes_without_buffer) &&
      buffer_need(expand_first_queued_unit()) > cache_expansion_buffer_blocks()) {
    expand_disable_code |= expand_buffer_too_small;
  }
  if (expand_disable_code & codes_without_buffer) return expand_release_buffer();
  // The cache has to be emptied first, and only the background can wait for that.
  if (expand_disable_code == 0 && current_task() == task_BKGND && !expand_buffer_is_ready()) {
    reserve_buffer();
  }
}

bool expand_buffer_is_ready() {
  return cache_has(cache_suspended) &&
         xp.buffer_size_in_512_blocks >= buffer_need(expand_first_queued_unit());
}

bool expand_buffer_was_preserved() {
  return has_cache_memory() && cache_has(cache_suspended) && xp.buffer <= wcxc_size &&
         xp.buffer_size_in_512_blocks <= (wcxc_size - xp.buffer) / block_size;
}

void expand_forget_buffer() {
  xp.buffer_size_in_512_blocks = 0;
  xp.buffer = no_expand_buffer;
}

uint8_t* expand_buffer_memory() { return config_start + xp.buffer; }

bool expand_is_blocked() {
  // During a debug command the background task moves nothing, and may wait for the PARSE task.
  return expand_disable_code || !data_preservation_armed || IoPathVars.driver_disabled ||
         threads_stop_requested || cli_command_running;
}

void expand_checkpoint() {
  stack_lock_guard lock;
  if (memory_is_anothers()) return;
  xp.running = IoPathVars.expand_running;
  if (global_ris) {
    xp.global_config_sig = global_ris->array.configuration_signature;
    xp.update_counter = global_ris->array.updates_since_set_config;
  }
  xp.checksum = 0;
  xp.checksum = expand_record_sum - sum_dwords32(&xp);
  if (has_cache_memory() && memory_is_backed()) cache_store_expand_checkpoint(xp);
}
