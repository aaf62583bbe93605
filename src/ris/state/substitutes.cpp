#include "src/ris/state/substitutes.h"

#include <algorithm>

#include "src/drive/common/drive_params.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"

namespace {

bool is_alive(const logical_cfg& unit) {
  return unit.volume_state != volume_UNUSED && unit.volume_state != volume_FAILED;
}

// In every unit of the array that still has data.
bool state_throughout_array(uint32_t unit, uint32_t drive, drive_state state) {
  for (uint32_t each = 0; each < unit_count; each++) {
    const logical_cfg& layout = ris_unit(each);
    if (unit_array_map[each] != unit_array_map[unit] || !is_alive(layout)) continue;
    if (layout.drive_state[drive] != state) return false;
  }
  return true;
}

// There is one map of substitutes for all units. A RAID 0 unit that fails with a drive must not
// take the spare away from the mirror that shares the drive.
bool serves_other_unit(uint32_t unit, uint32_t member, uint32_t substitute) {
  for (uint32_t each = 0; each < unit_count; each++) {
    const logical_cfg& layout = ris_unit(each);
    if (each != unit && is_alive(layout) && std::ranges::count(layout.members(), member) &&
        layout.drive_state[substitute] != drive_failed) {
      return true;
    }
  }
  return false;
}

bool predicts_failure(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  return ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures &&
         (params.predictive_failure_logged || params.predictive_failure_detected);
}

bool lacks_spare(const logical_cfg& layout) {
  return !(layout.spare_status & spare_available) &&
         std::ranges::any_of(layout.members(), [&](uint32_t member) {
           return layout.drive_state[member] == drive_failed && ris_drive_for(member) == member;
         });
}

bool can_do_without(uint32_t unit, const logical_cfg& layout, uint32_t member, bool spare_wanted) {
  const bool substitute_is_good = state_throughout_array(unit, ris_drive_for(member), drive_good);
  if (state_throughout_array(unit, member, drive_good)) {
    if (layout.more_unit_flags & unit_exchanges_spares) return substitute_is_good;
    return spare_wanted || (substitute_is_good && !predicts_failure(member));
  }
  // Neither has the data: the member is rebuilt rather than the spare.
  return !substitute_is_good && state_throughout_array(unit, member, drive_rebuilding) &&
         !predicts_failure(member);
}

void release(logical_cfg& layout, uint32_t member) {
  // From now on the spare misses writes, though the drives' image may call it good.
  ris_hold_writes_until_saved(any_unit);
  auto& state = layout.drive_state[ris_drive_for(member)];
  if (state != drive_failed) state = drive_rebuilding;
  global_spare_map[member] = static_cast<uint16_t>(member);
  ris_group_arrays();
  request_spare_activation(any_unit);
}

bool rebuild_is_in_vain(const logical_cfg& layout, uint32_t member) {
  return !(layout.more_unit_flags & unit_exchanges_spares) &&
         layout.drive_state[member] == drive_rebuilding && predicts_failure(member) &&
         ris_drive_has_no_good_role(member);
}

}  // namespace

void ris_review_substitutes(uint32_t unit, logical_cfg& layout) {
  bool spare_wanted = lacks_spare(layout);
  for (uint32_t position = 0; global_ris && position < layout.physical_drive_count; position++) {
    const uint32_t member = layout.drive_map[position];
    const uint32_t substitute = ris_drive_for(member);
    if (substitute == member) continue;

    const bool useless =
        layout.volume_state == volume_FAILED || layout.drive_state[substitute] == drive_failed;
    if (useless && serves_other_unit(unit, member, substitute)) {
      layout.drive_state[substitute] = drive_failed;  // it has none of this unit's data
    } else if (useless || can_do_without(unit, layout, member, spare_wanted)) {
      release(layout, member);
      spare_wanted = false;
    } else if (rebuild_is_in_vain(layout, member)) {
      fail_device(member, nullptr, failure_predictive);
    }
  }
}
