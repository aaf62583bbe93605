#include "src/raid/common/members.h"

#include "src/ris/ris.h"

void raid_accept_without_rebuild(logical_cfg& unit, uint32_t drive) {
  unit.drive_state[drive] = drive_good;
  map_add(unit.replaced_marked_ok_map, drive);
}

uint8_t raid_more_severe(uint8_t state, uint8_t other) {
  for (const uint8_t severe :
       {volume_FAILED, volume_NEEDS_REBUILD, volume_NEEDS_PS_REBUILD, volume_DEGRADED}) {
    if (state == severe || other == severe) return severe;
  }
  return volume_OK;
}

uint32_t raid_member_position(const logical_cfg& unit, uint32_t drive) {
  for (uint32_t position = 0; position < unit.physical_drive_count; position++) {
    const uint16_t member = unit.drive_map[position];
    if (member == drive || ris_drive_for(member) == drive) return position;
  }
  return no_position;
}

position_list other_group_positions(const logical_cfg& unit, uint32_t position) {
  position_list others;
  const uint32_t first = position - position % unit.drives_per_parity_group;
  for (uint32_t other = first; other < first + unit.drives_per_parity_group; other++) {
    if (other != position) others.positions[others.count++] = static_cast<uint8_t>(other);
  }
  return others;
}

uint8_t raid_parity_group_of_drive(uint32_t drive, const logical_cfg& unit) {
  if (unit.num_parity_groups < 2) return 0;
  const uint32_t position = raid_member_position(unit, drive);
  if (position == no_position) return no_parity_group;
  return static_cast<uint8_t>(position / unit.drives_per_parity_group);
}
