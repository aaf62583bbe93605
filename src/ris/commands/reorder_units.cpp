// REORDER_UNITS: gives the units other numbers.
#include <algorithm>
#include <array>
#include <numeric>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/core/scatter_gather.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/ris/commands/change_unit.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/spare_activation.h"

namespace {

struct reorder_parameters {
  uint8_t old_unit[32];  // by the new number
  le16 offset_to_list;   // of two-byte numbers, which takes the place of old_unit
  le16 list_length;
  uint8_t reserved[4];
};
static_assert(sizeof(reorder_parameters) == 40);

// For each new number, the old one.
using unit_order = std::array<uint8_t, unit_count>;

// False: the command has been answered.
bool fetch_order(lreq_struct& request, unit_order& order) {
  reorder_parameters parameters;
  uint32_t fetched;
  if (!fetch_available(request, &parameters, sizeof parameters, fetched)) return false;
  std::iota(order.begin(), order.end(), uint8_t{0});

  const uint32_t count = parameters.list_length;
  const uint32_t list_bytes = count * uint32_t{sizeof(le16)};
  const uint64_t length = sg_data_length(request);
  if (!parameters.offset_to_list || length <= sizeof parameters || count > unit_count ||
      length < parameters.offset_to_list + list_bytes) {
    std::ranges::copy(parameters.old_unit, order.begin());
    return true;
  }
  le16 list[unit_count];
  if (copy_sg_data(request, list, list_bytes, parameters.offset_to_list,
                   copy_from_list | copy_by_processor)) {
    refuse(request, sense_transfer_failed);
    return false;
  }
  for (uint32_t unit = 0; unit < count; unit++) order[unit] = static_cast<uint8_t>(list[unit]);
  return true;
}

// Every number once, and no unit where the load would not count it.
bool is_valid(const unit_order& order) {
  uint64_t named = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const uint32_t old = order[unit];
    if (old >= unit_count || has_bit(named, old)) return false;
    if (unit >= max_configured_units && ris_unit(old).volume_state != volume_UNUSED) return false;
    named |= uint64_t{1} << old;
  }
  return true;
}

// In place, a cycle of the order at a time.
template <class Entry>
void reorder(Entry* entries, const unit_order& order, Entry& scratch) {
  uint64_t placed = 0;
  for (uint32_t first = 0; first < unit_count; first++) {
    if (has_bit(placed, first)) continue;
    scratch = entries[first];
    uint32_t unit = first;
    for (; order[unit] != first; unit = order[unit]) {
      entries[unit] = entries[order[unit]];
      placed |= uint64_t{1} << order[unit];
    }
    entries[unit] = scratch;
  }
}

void reorder_bits(uint32_t (&map)[8], const unit_order& order) {
  const uint32_t before[] = {map[0], map[1]};
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    map_assign(map, unit, map_has(before, order[unit]));
  }
}

void renumber(uint8_t& unit, const unit_order& order) {
  if (unit < unit_count)
    unit = static_cast<uint8_t>(std::ranges::find(order, unit) - order.begin());
}

void reorder_data_holders(const unit_order& order) {
  auto& holders = global_ris->disk.data_holders;
  const auto before = std::to_array(holders);
  for (uint32_t unit = 0; unit < max_configured_units; unit++) {
    holders[unit] = order[unit] < before.size() ? before[order[unit]] : ris_data_holders{};
  }
}

void reorder_image(const unit_order& order, ris_logical& scratch) {
  ris_array& array = global_ris->array;
  reorder(array.logical, order, scratch);
  reorder_data_holders(order);
  reorder_bits(global_ris->ctlr.cache.cache_failure_map, order);
  reorder_bits(global_ris->ctlr.cache.logical_drive_disable_map, order);
  reorder_bits(array.expand_failure_map, order);
  renumber(array.remap.remap_interrupted_unit, order);
  for (rebuild_record& checkpoint : array.rebuild) {
    if (checkpoint.big_blocks_left_to_rebuild) renumber(checkpoint.rebuild_unit, order);
  }
  for (uint8_t& unit : std::span(array.expand_unit_queue).first(array.expand_unit_count)) {
    renumber(unit, order);
  }
  ris_update_last_unit_in_use();
  ris_group_arrays();
}

void follow_with_running_work(const unit_order& order) {
  unit_pending scratch;
  reorder(unit_pending_flags, order, scratch);
  renumber(xp.unit, order);
  renumber(rebuild_state.rebuild_unit, order);
  if (const uint32_t unit = rebuild_state.rebuild_unit; unit < unit_count) {
    rebuild_cfg = IoPathVars.expand_needed ? &ris_previous_unit(unit) : &ris_unit(unit);
  }
  // A unit that waits for its rebuild may have got a number that the search has passed.
  if (rebuild_units_to_check != 0) rebuild_units_to_check = unit_count;
  if (!IoPathVars.rebuild_running) return;
  IoPathVars.background_stripe_lock_unit = rebuild_state.rebuild_unit;
  rebuild_needed = 1;
}

void tell_of_new_numbers(const unit_order& order) {
  std::array<uint8_t, unit_count> states;  // by the new number; events may leave the lock
  for (uint32_t unit = 0; unit < unit_count; unit++) states[unit] = ris_unit(unit).volume_state;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const auto now = std::ranges::find(order, unit) - order.begin();
    const uint8_t state_before = states[now];
    const bool exists = state_before != volume_UNUSED || states[unit] != volume_UNUSED;
    if (order[unit] != unit && exists) tell_of_other_unit_at(unit, state_before);
  }
}

// The lock is held while the numbers change: a drive that failed meanwhile would be noted under the
// old ones.
bool apply(const unit_order& order, ris_logical& scratch) {
  stack_lock_guard lock;
  if (cache_holds_posted_data()) return false;
  reorder_image(order, scratch);
  follow_with_running_work(order);
  surface_init();
  clear_abnormal_volume_state();
  configure_cache_from_image();
  tell_of_new_numbers(order);
  return ris_save_change_for_host();
}

}  // namespace

handler_result bmic_reorder_units(lreq_struct& request) {
  if (!global_ris) return refuse(request, sense_invalid_parameter, command_invalid);
  unit_order order;
  if (!fetch_order(request, order)) return handler_result::done;
  if (stack_lock_guard lock; !is_valid(order)) return refuse(request, sense_invalid_parameter);
  auto* scratch = static_cast<ris_logical*>(__mem_alloc(LPRAM, true, sizeof(ris_logical)));
  if (!scratch) return refuse(request, sense_medium_failed);

  // Commands and cache lines name their units by the old numbers.
  bool applied;
  {
    const units_at_rest rest(&request, any_unit);
    applied = rest.is_reached() && rest.cache_is_written() && apply(order, *scratch);
  }
  __mem_free(LPRAM, scratch);
  return applied ? good(request) : refuse(request, sense_invalid_parameter);
}
