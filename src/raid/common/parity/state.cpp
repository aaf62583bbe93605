// What the states of a RAID 5 unit's drives mean for the unit.
#include <algorithm>

#include "src/bkgnd/surface_analysis.h"
#include "src/raid/common/members.h"
#include "src/raid/common/parity/operations.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

using group_members = std::span<const uint16_t>;

group_members members_of_group(const logical_cfg& unit, uint32_t group) {
  return unit.members().subspan(group * unit.drives_per_parity_group, unit.drives_per_parity_group);
}

// The last three count as `rebuilding`, too.
struct group_states {
  uint32_t failed = 0;
  uint32_t rebuilding = 0;        // the member or its substitute
  uint32_t spare_for_failed = 0;  // the substitute of a failed member
  uint32_t copying_back = 0;      // the substitute has the data
  uint32_t moving_to_spare = 0;   // the member has the data

  uint32_t without_data() const { return failed + rebuilding - copying_back - moving_to_spare; }
};

group_states count_states(const logical_cfg& unit, group_members members) {
  group_states counts;
  for (const uint16_t member : members) {
    const member_service service = service_of(unit, member);
    const uint8_t own = service.member_state();
    const uint8_t spare = service.substitute_state();
    counts.failed += service.is_lost();
    counts.rebuilding += own == drive_rebuilding || spare == drive_rebuilding;
    counts.spare_for_failed += own == drive_failed && spare == drive_rebuilding;
    counts.copying_back += own == drive_rebuilding && spare == drive_good;
    counts.moving_to_spare += own == drive_good && spare == drive_rebuilding;
  }
  return counts;
}

void start_anew(logical_cfg& unit, group_members members) {
  for (const uint16_t member : members) {
    for (const uint32_t drive : {ris_drive_for(member), uint32_t{member}}) {
      if (unit.drive_state[drive] == drive_rebuilding) raid_accept_without_rebuild(unit, drive);
    }
  }
  unit.surface.block = unit.offset_to_data;
  unit.surface.status = 0;
  unit.surface.waiting_for_first_write = 1;
}

uint8_t group_status(logical_cfg& unit, group_members members, bool& data_lost, bool apply) {
  const group_states counts = count_states(unit, members);
  if (counts.failed + counts.rebuilding == 0) return volume_OK;
  // What a lost member held is from now on whatever the parity says, so the parity is right.
  if (apply && unit.num_parity_groups == 1 && counts.without_data() > 0) {
    unit.surface.status |= surface_initialised;
    unit.surface.waiting_for_first_write = 0;
  }
  if (counts.without_data() < 2) {
    if (counts.rebuilding == 0) return volume_DEGRADED;
    return counts.rebuilding == counts.moving_to_spare ? volume_NEEDS_PS_REBUILD
                                                       : volume_NEEDS_REBUILD;
  }
  if (counts.failed > 1) return volume_FAILED;
  if (counts.failed == 0 && counts.spare_for_failed) return volume_FAILED;
  data_lost = true;
  // Starting anew would take a member for good whose data only its spare has.
  if (counts.failed == 1 || counts.copying_back) return volume_DEGRADED;
  if (apply) start_anew(unit, members);
  return volume_OK;
}

}  // namespace

uint8_t raid5_volume_status(logical_cfg& unit, bool& data_lost, bool apply) {
  uint8_t state = volume_OK;
  for (uint32_t group = 0; group < unit.num_parity_groups; group++) {
    const uint8_t of_group = group_status(unit, members_of_group(unit, group), data_lost, apply);
    state = raid_more_severe(state, of_group);
  }
  return state;
}

bool raid5_drive_loss_tolerated(uint32_t drive, const logical_cfg& unit) {
  const uint8_t group = raid_parity_group_of_drive(drive, unit);
  if (group == no_parity_group) return true;
  const auto lost = [&unit](uint16_t member) { return !service_of(unit, member).has_data(); };
  return std::ranges::count_if(members_of_group(unit, group), lost) < unit.parity_drive_count;
}
