// The drives of a unit: its members, and the spares that substitute for them.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h

// The drive that stands in for a member; the member itself when none does.
uint16_t raid_substitute(uint32_t member);
// The drive that has the member's data: its substitute, unless only the member is good.
uint16_t raid_effective_drive(const logical_cfg& unit, uint32_t member);
// The member, or its substitute, is in state OK.
bool raid_member_usable(const logical_cfg& unit, uint32_t member);

constexpr uint32_t no_position = 32;
// The index in drive_map of the member that the drive is or stands in for, else no_position.
uint32_t raid_member_position(const logical_cfg& unit, uint32_t drive);

constexpr uint8_t no_parity_group = 255;
// 0 for a unit of one group, whatever the drive.
uint8_t raid_parity_group_of_drive(uint32_t drive, const logical_cfg& unit);

// Orders the members of a new unit so that a box's loss takes as little redundancy as possible.
void reorder_drive_map(logical_cfg& unit);
