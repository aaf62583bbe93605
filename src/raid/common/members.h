// The drives of a unit: its members, and the spares that substitute for them.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h

// The drive that has the member's data: its substitute, unless only the member is good.
uint16_t raid_effective_drive(const logical_cfg& unit, uint32_t member);
// The member, or its substitute, is in state OK.
bool raid_member_usable(const logical_cfg& unit, uint32_t member);
// The member has failed, and so has its substitute if it has one.
bool raid_member_failed(const logical_cfg& unit, uint32_t member);
// Declares a replaced drive good, whatever it holds.
void raid_accept_without_rebuild(logical_cfg& unit, uint32_t drive);
// The more severe of two volume_state values that members' states can amount to.
uint8_t raid_more_severe(uint8_t state, uint8_t other);

constexpr uint32_t no_position = 32;
// The index in drive_map of the member that the drive is or stands in for, else no_position.
uint32_t raid_member_position(const logical_cfg& unit, uint32_t drive);

// The other members of a position's parity group, in the order of the map.
struct position_list {
  const uint8_t* begin() const { return positions; }
  const uint8_t* end() const { return positions + count; }
  uint8_t positions[no_position];
  uint32_t count = 0;
};
position_list other_group_positions(const logical_cfg& unit, uint32_t position);

constexpr uint8_t no_parity_group = 255;
// 0 for a unit of one group, whatever the drive.
uint8_t raid_parity_group_of_drive(uint32_t drive, const logical_cfg& unit);

// Orders the members of a new unit so that a box's loss takes as little redundancy as possible.
void reorder_drive_map(logical_cfg& unit);
