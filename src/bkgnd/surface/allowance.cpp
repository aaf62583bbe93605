// How large the operations of the running units may be, so that together they stay within the
// background's transfer memory.
#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/surface/steps.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/memory.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

constexpr uint32_t smallest_worthwhile_size = 64;

struct share {
  uint32_t unit;
  uint32_t strip_size;
  uint32_t buffers;  // of `size` blocks each, that one check takes
  uint32_t size;

  uint32_t smallest() const { return std::min(strip_size, smallest_worthwhile_size); }
  void shrink(uint32_t shift) { size = std::max(size >> shift, smallest()); }
};

share whole_strip_of(uint32_t number) {
  const logical_cfg& unit = ris_unit(number);
  uint32_t buffers = 1, sub_operations = 1;
  if (const auto count = raid_methods_of(unit).check_sub_operations) {
    sub_operations = count(unit, &buffers);
  }
  return {number, unit.strip_size, sub_operations * buffers, unit.strip_size};
}

// The largest strip first.
std::span<share> list_running_units(std::span<share> room) {
  size_t count = 0;
  for (const uint32_t number : set_bits(running_units_locked())) {
    const share added = whole_strip_of(number);
    size_t at = count++;
    for (; at > 0 && room[at - 1].strip_size < added.strip_size; at--) room[at] = room[at - 1];
    room[at] = added;
  }
  return room.first(count);
}

uint64_t total_blocks(std::span<const share> shares) {
  uint64_t total = 0;
  for (const share& each : shares) total += uint64_t{each.buffers} * each.size;
  return total;
}

// Wide units may not fit even at their smallest size: their operations then wait for each other.
void shrink_to_fit(std::span<share> shares, uint32_t allowance) {
  const uint32_t excess = sa.current_max_mem_usage / allowance;
  for (share& each : shares) {
    if (excess == 0) each.size = each.smallest();
    if (excess != 0) each.shrink(static_cast<uint32_t>(std::bit_width(excess)) - 1);
  }
  const auto can_shrink = [](const share& each) { return each.size > each.smallest(); };
  while (total_blocks(shares) > allowance && std::ranges::any_of(shares, can_shrink)) {
    for (share& each : shares) each.shrink(1);
  }
}

void hand_out(std::span<share> shares, uint32_t allowance) {
  for (share& each : shares) {
    const bool double_fits = total_blocks(shares) + uint64_t{each.buffers} * each.size <= allowance;
    if (each.size < each.strip_size && double_fits) {
      each.size = std::min(2 * each.size, each.strip_size);
    }
    surface_unit_record& scan = sa.vol[each.unit];
    scan.next_operation_size = each.size;
    scan.check_operation_size = each.size != scan.iteration_block_count;
    sa.current_mem_deficit += (each.strip_size - each.size) * each.buffers;
  }
}

}  // namespace

uint32_t largest_iteration_size(const logical_cfg& unit) {
  uint32_t size = std::min<uint32_t>(unit.strip_size, max_bkgnd_transfer_blocks());
  while (unit.strip_size % size != 0) size--;
  return size;
}

void surface_balance_iteration_sizes_locked() {
  REQUIRE_STACK_LOCK();
  // Summed anew each time: a unit's layout may have changed since it started.
  sa.current_max_mem_usage = 0;
  for (const uint32_t number : set_bits(running_units_locked())) {
    sa.current_max_mem_usage += ris_unit(number).strip_size * ris_unit(number).physical_drive_count;
  }
  const uint32_t allowance = max_bkgnd_transfer_blocks();
  if (sa.current_max_mem_usage <= allowance && sa.current_mem_deficit == 0) return;

  sa.current_mem_deficit = 0;
  share room[most_parallel_scans];
  const std::span<share> shares = list_running_units(room);
  shrink_to_fit(shares, allowance);
  hand_out(shares, allowance);
}

void surface_apply_iteration_size_locked(surface_unit_record& scan) {
  REQUIRE_STACK_LOCK();
  if (std::exchange(scan.check_operation_size, 0)) {
    scan.iteration_block_count = scan.next_operation_size;
  }
}

uint32_t surface_pieces_at_once_locked() {
  REQUIRE_STACK_LOCK();
  constexpr uint32_t most_requests = 128;
  share room[most_parallel_scans];
  const std::span<share> shares = list_running_units(room);
  uint32_t requests = 0;  // each has a buffer of its own
  for (const share& each : shares) requests += each.buffers;
  const uint64_t in_memory = max_bkgnd_transfer_blocks() / total_blocks(shares);
  return static_cast<uint32_t>(
      std::max<uint64_t>(std::min<uint64_t>(in_memory, most_requests / requests), 1));
}
