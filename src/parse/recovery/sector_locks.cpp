#include "src/parse/recovery/sector_locks.h"

#include <algorithm>
#include <span>

#include "src/core/sense_data.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/parse/error_task.h"
#include "src/parse/recovery/bad_blocks.h"
#include "src/parse/recovery/failed_request.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"

namespace {

// Each part of a host's command has a lock of its own, and may release it at any moment.
bool holds(const preq_struct& request, const stripe_conflict& lock) {
  return request.logical == lock.owner &&
         (!is_host_io(request) || request.stripe_index == lock.handle);
}

// A holder that has failed on the same drive writes its blocks there once more after the repair.
rest_of_sector judge_holder(const stripe_conflict& lock, uint32_t drive, const block_run& sector) {
  for (const preq_struct& failed : recover_q) {
    if (!holds(failed, lock)) continue;
    if (failed.actual_drive == drive && blocks_of(failed).overlaps(sector)) {
      return rest_of_sector::at_rest;
    }
    const decoded_sense sense = preq_decode_sense(failed);
    if (sense.key == sense_medium_error && sense.valid && sector.contains(sense.information)) {
      return rest_of_sector::damaged_elsewhere;
    }
  }
  return rest_of_sector::being_written;
}

}  // namespace

rest_of_sector sector_locks::take_block(const preq_struct& failed, const logical_cfg& unit,
                                        uint64_t block) {
  lreq_struct& owner = *failed.logical;
  const uint32_t position = raid_member_position(unit, failed.actual_drive);
  if (position == no_position || count_ == handles_.size()) return rest_of_sector::at_rest;
  const unit_range range = raid_member_lba_adjust(unit, position, block, 1);
  const std::optional<stripe_conflict> conflict =
      try_lock_stripe_range(range.start, range.length, owner.unit, owner, handles_[count_]);
  if (!conflict) {
    count_++;
    return rest_of_sector::at_rest;
  }
  if (holds(failed, *conflict) ||
      std::ranges::count(std::span(handles_).first(count_), conflict->handle)) {
    return rest_of_sector::at_rest;
  }
  return judge_holder(*conflict, failed.actual_drive,
                      physical_block_of(failed.actual_drive, block));
}

rest_of_sector sector_locks::take(const preq_struct& failed, const logical_cfg& unit,
                                  block_run blocks) {
  const block_run own = blocks_of(failed);
  unit_ = failed.logical->unit;
  blocks = without_blocks_behind(unit, blocks);
  for (uint64_t block = blocks.first; block < blocks.end(); block++) {
    const rest_of_sector state =
        own.contains(block) ? rest_of_sector::at_rest : take_block(failed, unit, block);
    if (state == rest_of_sector::at_rest) continue;
    release();
    return state;
  }
  return rest_of_sector::at_rest;
}

void sector_locks::release() {
  while (count_ != 0) unlock_stripe(unit_, handles_[--count_]);
}
