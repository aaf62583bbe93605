#include "src/raid/common/raid0.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/rebuild.h"
#include "src/raid/common/members.h"
#include "src/raid/common/row_copy.h"
#include "src/raid/common/striping.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

bool attach_data(const striped_request& io, const raid_stripe_map_entry& entry,
                 preq_struct& physical) {
  raid_set_physical_buffer(physical, entry, io.unit);
  return true;
}

void raid0_submit(lreq_struct& request, logical_cfg& unit) {
  submit_striped({.request = request,
                  .unit = unit,
                  .order = raid0_stripe_order(request),
                  .first_chunk = std::min(request.block_count, first_chunk_limit),
                  .requests_per_entry = 1,
                  .finish = attach_data});
}

// The only rebuild is a copy between a member and its substitute.
uint8_t substituted_member_status(uint8_t own, uint8_t spare) {
  if (own != drive_rebuilding && spare != drive_rebuilding) return volume_OK;
  return own == drive_good || spare == drive_good ? volume_NEEDS_PS_REBUILD : volume_FAILED;
}

uint8_t raid0_volume_status(logical_cfg& unit, bool& data_lost, bool apply) {
  for (const uint16_t member : unit.members()) {
    if (service_of(unit, member).is_lost()) return volume_FAILED;
  }
  uint8_t state = volume_OK;
  for (const uint16_t member : unit.members()) {
    const member_service service = service_of(unit, member);
    // A failed substitute serves only the units that share the member with this one.
    if (service.substitute != member && service.substitute_state() != drive_failed) {
      state = raid_more_severe(
          state, substituted_member_status(service.member_state(), service.substitute_state()));
    } else if (apply && service.member_state() == drive_rebuilding) {
      raid_accept_without_rebuild(unit, member);
      data_lost = true;
    }
  }
  return state;
}

void raid0_recover_read(preq_struct& failed, uint32_t, logical_cfg&, bool&) {
  failed.driver_status = FATAL_ERROR;
}

uint8_t raid0_regenerate_sector(uint32_t, uint64_t, uint8_t, logical_cfg&, preq_struct*) {
  return FATAL_ERROR;
}

void raid0_choose_rebuild_drives(logical_cfg& unit) {
  for (const uint16_t member : unit.members()) {
    const uint32_t spare = ris_drive_for(member);
    if (spare == member) continue;
    rebuild_consider(member);
    if (rebuild_may_choose(unit, member) && unit.drive_state[spare] == drive_good) {
      return rebuild_choose(member, member, spare);
    }
    if (rebuild_may_choose(unit, spare) && unit.drive_state[member] == drive_good) {
      return rebuild_choose(spare, member, member);
    }
  }
  rebuild_state.drive_rebuilding = no_rebuild_drive;
}

uint32_t raid0_rebuild_step() { return run_row_operation(rebuild_row(rebuild_state.source_drive)); }

uint32_t raid0_check_sub_operations(const logical_cfg&, uint32_t* buffers) {
  if (buffers) *buffers = 1;
  return 1;
}

}  // namespace

stripe_order raid0_stripe_order(const lreq_struct& request) {
  if (request.command == BMIC_WRITE) return order_for(request, stripe_order::hold_lock);
  const bool shared = IoPathVars.background_stripe_lock_unit == request.unit;
  return shared ? read_order(request) : stripe_order::ignore_locks;
}

constexpr raid_methods raid0_methods = {
    .map_range = raid_map_range,
    .submit = raid0_submit,
    .volume_status = raid0_volume_status,
    .recover_read = raid0_recover_read,
    .regenerate_sector = raid0_regenerate_sector,
    .choose_rebuild_drives = raid0_choose_rebuild_drives,
    .rebuild_step = raid0_rebuild_step,
    .check_range = [](uint32_t, uint64_t, uint32_t, check_timing) { return range_check_failed; },
    .drive_loss_tolerated = [](uint32_t, const logical_cfg&) { return false; },
    .reverse_map = raid_reverse_map,
    .check_sub_operations = raid0_check_sub_operations,
    .has_redundancy = [] { return false; },
};
