// What the states of a mirror's drives mean for the unit.
#include <algorithm>

#include "src/drive/common/drive_params.h"
#include "src/raid/common/members.h"
#include "src/raid/common/mirror/operations.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"

namespace {

struct copy_states {
  uint32_t without_data = 0;
  uint32_t to_rebuild = 0;  // the member or its substitute
  uint32_t moving_to_spare = 0;
};

copy_states raid1_count_copy_states(const logical_cfg& unit, uint32_t column) {
  copy_states counts;
  for (const uint16_t member : column_copies(unit, column)) {
    const member_service service = service_of(unit, member);
    const uint8_t own = service.member_state();
    const uint8_t spare = service.substitute_state();
    counts.without_data += !service.has_data();
    counts.to_rebuild +=
        own == drive_rebuilding || (own == drive_failed && spare == drive_rebuilding);
    counts.moving_to_spare += own == drive_good && spare == drive_rebuilding &&
                              drive_params[member].predictive_failure_logged;
  }
  return counts;
}

uint8_t column_status(const logical_cfg& unit, uint32_t column) {
  const copy_states counts = raid1_count_copy_states(unit, column);
  if (counts.without_data == copy_count(unit)) return volume_FAILED;
  if (counts.to_rebuild) return volume_NEEDS_REBUILD;
  if (counts.moving_to_spare) return volume_NEEDS_PS_REBUILD;
  return counts.without_data ? volume_DEGRADED : volume_OK;
}

uint8_t unit_status(const logical_cfg& unit) {
  uint8_t state = volume_OK;
  for (uint32_t column = 0; column < unit.primary_drive_count; column++) {
    state = raid_more_severe(state, column_status(unit, column));
  }
  return state;
}

// True: there was a replaced member.
bool raid1_mark_replaced_ok(logical_cfg& unit) {
  bool marked = false;
  for (const uint16_t member : unit.members()) {
    if (unit.drive_state[member] != drive_rebuilding) continue;
    if (!valid_replacement_type(member) || !valid_replacement_size(member)) continue;
    raid_accept_without_rebuild(unit, member);
    marked = true;
  }
  return marked;
}

}  // namespace

uint8_t raid1_volume_status(logical_cfg& unit, bool& data_lost, bool apply) {
  if (!apply) return unit_status(unit);
  // Once a column is lost there is nothing to rebuild from: the unit can only start anew.
  if (unit.volume_state == volume_FAILED) {
    raid1_mark_replaced_ok(unit);
    data_lost = true;
  }
  if (unit_status(unit) == volume_FAILED) {
    data_lost |= raid1_mark_replaced_ok(unit);
    if (data_lost) unit.surface.waiting_for_first_write = 1;
  }
  return unit_status(unit);
}

bool raid1_drive_loss_tolerated(uint32_t drive, const logical_cfg& unit) {
  const uint32_t position = raid_member_position(unit, drive);
  if (position == no_position) return true;
  return std::ranges::any_of(column_copies(unit, position), [&](uint16_t member) {
    return member != unit.drive_map[position] && service_of(unit, member).has_data();
  });
}
