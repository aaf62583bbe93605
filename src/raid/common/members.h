// The drives of a unit: its members, and the spares that substitute for them.
#pragma once

#include <cstdint>

#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

// Who does a member's work in a unit: the member, or the spare that substitutes for it. Without a
// substitute both are the member.
struct member_service {
  const logical_cfg& unit;
  uint16_t member;
  uint16_t substitute;

  uint8_t member_state() const { return unit.drive_state[member]; }  // drive_state values
  uint8_t substitute_state() const { return unit.drive_state[substitute]; }
  bool has_substitute() const { return substitute != member; }

  // The one that is good; the substitute if both are, or neither.
  uint16_t reader() const {
    return member_state() == drive_good && substitute_state() != drive_good ? member : substitute;
  }
  // The substitute as long as it works: a copy that is being made stays current. A member that
  // works gets the write afterwards.
  uint16_t first_writer() const {
    return substitute_state() != drive_failed ? substitute : reader();
  }
  // The member has its data back, but its substitute stays, since another unit needs it.
  bool both_serve() const {
    return has_substitute() && member_state() == drive_good && substitute_state() == drive_good;
  }
  bool has_data() const { return member_state() == drive_good || substitute_state() == drive_good; }
  bool is_lost() const {
    return member_state() == drive_failed && substitute_state() == drive_failed;
  }
};

inline member_service service_of(const logical_cfg& unit, uint32_t member) {
  return {unit, static_cast<uint16_t>(member), static_cast<uint16_t>(ris_drive_for(member))};
}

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
