// Which layout serves a request while its unit waits for a transformation or goes through one.
#include <algorithm>
#include <span>

#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/bkgnd/expand/steps.h"
#include "src/resource/lreq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

interlocked<uint8_t> expand_step_forced;

namespace {

// The requests with req_listed. Guarded by the stack lock.
constinit intrusive_list<lreq_struct, &lreq_struct::next_outst, &lreq_struct::prev_outst>
    using_old_cfg_expand = {};

uint64_t last_block_of(const lreq_struct& request) {
  return request.block + std::max(request.block_count, 1u) - 1;
}

logical_cfg* use_old_layout_locked(lreq_struct& request) {
  REQUIRE_STACK_LOCK();
  using_old_cfg_expand.push_front(request);
  request.request_type |= req_listed;
  return &ris_previous_unit(request.unit);
}

enum class position : uint8_t { not_moved, moved, being_moved };

position position_locked(const lreq_struct& request) {
  REQUIRE_STACK_LOCK();
  // The blocks that a unit gains are nobody's until the end: the old layout refuses them.
  if (last_block_of(request) >= ris_previous_unit(request.unit).blocks_on_volume) {
    return position::not_moved;
  }
  if (xp.blocks_left_to_expand == 0) return position::moved;
  const bool above = request.block > xp.current_ending_block;
  const bool below = last_block_of(request) < xp.current_block;
  if (!above && !below) return position::being_moved;
  return below == (xp.direction_up != 0) ? position::moved : position::not_moved;
}

}  // namespace

uint8_t expand_first_queued_unit() { return global_ris->array.expand_unit_queue[0]; }

bool expand_unit_is_queued(uint32_t unit) {
  if (!global_ris) return false;
  const ris_array& array = global_ris->array;
  const auto queue = std::span(array.expand_unit_queue).first(array.expand_unit_count);
  return std::ranges::find(queue, unit) != queue.end();
}

bool expand_unit_is_half_moved(uint32_t unit) {
  return expand_unit_is_queued(unit) && global_ris->array.expand_running &&
         expand_first_queued_unit() == unit;
}

bool expand_needs_old_layout(uint32_t unit) {
  const uint32_t in_buffer = xp.step == expand_to_read ? 0 : xp.count;
  return expand_unit_is_half_moved(unit) && xp.blocks_left_to_expand > in_buffer;
}

logical_cfg* logical_request_to_logical_data(lreq_struct& request) {
  require(request.unit < unit_count, LOCKUP_REQ_INVALID_UNIT);
  stack_lock_guard lock;
  if (request.request_type & req_listed) expand_request_done(request);  // it was parked
  const uint32_t unit = request.unit;
  const uint32_t type = request.request_type;

  while (expand_unit_is_queued(unit)) {
    // The cache's fills go where the request went that they were made for.
    if ((type & (req_foreground | req_flush)) == req_foreground && request.volume_data) {
      return request.volume_data;
    }
    if (!IoPathVars.expand_running || xp.unit != unit) return use_old_layout_locked(request);
    if (type & req_transformation) return request.volume_data;
    if (expand_waits_for_drives()) break;  // its state refuses the request

    const position where = position_locked(request);
    if (where == position::not_moved) return use_old_layout_locked(request);
    if (where == position::moved) break;
    if (expand_is_blocked()) return nullptr;
    expand_step_forced = 1;
    sleep_ticks(1);
    expand_step_forced = 0;
  }
  return &ris_unit(unit);
}

void expand_request_done(lreq_struct& request) {
  stack_lock_guard lock;
  using_old_cfg_expand.remove(request);
  request.request_type &= ~req_listed;
}

bool expand_old_request_overlaps_locked() {
  REQUIRE_STACK_LOCK();
  for (const lreq_struct& request : using_old_cfg_expand) {
    if (request.unit == xp.unit && request.block <= xp.current_ending_block &&
        last_block_of(request) >= xp.current_block) {
      return true;
    }
  }
  return false;
}
