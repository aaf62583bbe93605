#include "src/ris/state/substitutes.h"

#include <algorithm>

#include "src/base/set_bits.h"
#include "src/bkgnd/rebuild.h"
#include "src/drive/common/drive_params.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/spare_movement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"

namespace {

// The layout has data on the member's substitute, or is getting it there.
bool relies_on_substitute(const logical_cfg& layout, uint32_t member) {
  return layout.volume_state != volume_UNUSED && layout.volume_state != volume_FAILED &&
         std::ranges::count(layout.members(), member) &&
         layout.drive_state[ris_drive_for(member)] != drive_failed;
}

// There is one map of substitutes for all units, whether they share all their drives or only some:
// a spare that one of them releases is lost to all.
template <class Test>
bool all_served_layouts(uint32_t member, Test passes) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    for (const logical_cfg* layout : {&ris_unit(unit), &ris_previous_unit(unit)}) {
      if (relies_on_substitute(*layout, member) && !passes(*layout)) return false;
    }
  }
  return true;
}

bool serves_other_layout(const logical_cfg& layout, uint32_t member) {
  return !all_served_layouts(member, [&](const logical_cfg& each) { return &each == &layout; });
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

bool can_do_without(const logical_cfg& layout, uint32_t member, bool spare_wanted) {
  const auto is_everywhere = [member](uint32_t drive, drive_state state) {
    return all_served_layouts(
        member, [=](const logical_cfg& each) { return each.drive_state[drive] == state; });
  };
  const uint32_t substitute = ris_drive_for(member);
  if (is_everywhere(member, drive_good)) {
    // The spare may never have been built in some unit.
    if (!predicts_failure(member)) return true;
    const bool exchanges = layout.more_unit_flags & unit_exchanges_spares;
    return exchanges ? is_everywhere(substitute, drive_good) : spare_wanted;
  }
  // Neither has any data: the member is rebuilt rather than the spare.
  return is_everywhere(substitute, drive_rebuilding) && is_everywhere(member, drive_rebuilding) &&
         !predicts_failure(member);
}

// The drive may stand in again before its rebuild has noticed that it missed writes.
void dismiss_substitute_of(uint32_t member) {
  rebuild_forget_drive_locked(ris_drive_for(member));
  global_spare_map[member] = static_cast<uint16_t>(member);
}

void release(logical_cfg& layout, uint32_t member) {
  // From now on the spare misses writes, though the drives' image may call it good.
  hold_writes_to_units_of(member);
  const uint32_t substitute = ris_drive_for(member);
  auto& state = layout.drive_state[substitute];
  if (state != drive_failed) state = drive_rebuilding;
  dismiss_substitute_of(member);
  ris_group_arrays();
  request_spare_activation(any_unit);

  // A unit that was still to be copied there needs no rebuild any more.
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    const logical_cfg& other = ris_unit(unit);
    if (&other == &layout || !std::ranges::count(other.members(), member)) continue;
    if (other.drive_state[substitute] == drive_rebuilding) {
      ris_evaluate_unit(unit, host_paths::leave);
    }
  }
}

// The other units that serve have gone on without the spare since it was released.
void note_missed_writes(uint32_t spare, uint32_t member, uint32_t recalled_by) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (unit == recalled_by) continue;
    for (logical_cfg* layout : {&ris_unit(unit), &ris_previous_unit(unit)}) {
      auto& state = layout->drive_state[spare];
      if (relies_on_substitute(*layout, member) && state == drive_good) state = drive_rebuilding;
    }
  }
}

bool rebuild_is_in_vain(const logical_cfg& layout, uint32_t member) {
  return !(layout.more_unit_flags & unit_exchanges_spares) &&
         layout.drive_state[member] == drive_rebuilding && predicts_failure(member) &&
         ris_drive_has_no_good_role(member);
}

}  // namespace

void ris_review_substitutes(logical_cfg& layout) {
  bool spare_wanted = lacks_spare(layout);
  for (uint32_t position = 0; global_ris && position < layout.physical_drive_count; position++) {
    const uint32_t member = layout.drive_map[position];
    const uint32_t substitute = ris_drive_for(member);
    if (substitute == member) continue;

    const bool useless =
        layout.volume_state == volume_FAILED || layout.drive_state[substitute] == drive_failed;
    const bool works_for_others = useless && serves_other_layout(layout, member);
    if (works_for_others) layout.drive_state[substitute] = drive_failed;  // it has none of our data
    if ((useless && !works_for_others) || can_do_without(layout, member, spare_wanted)) {
      release(layout, member);
      spare_wanted = false;
    } else if (!works_for_others && rebuild_is_in_vain(layout, member)) {
      fail_device(member, nullptr, failure_predictive);
    }
  }
}

uint32_t ris_recall_substitutes(uint32_t unit) {
  logical_cfg& layout = ris_unit(unit);
  uint32_t recalled = 0;
  for (uint32_t position = 0; position < layout.physical_drive_count; position++) {
    const uint32_t member = layout.drive_map[position];
    const uint32_t spare = ris_data_source(unit, position).drive;
    if (spare == member) continue;
    if (ris_drive_for(member) != spare) {
      global_spare_map[member] = static_cast<uint16_t>(spare);
      note_missed_writes(spare, member, unit);
      recalled |= 1u << member;
    }
    layout.drive_state[spare] = drive_good;
  }
  return recalled;
}

void ris_dismiss_recalled(uint32_t unit, uint32_t members) {
  for (const uint32_t member : set_bits(members)) {
    if (ris_drive_for(member) == member) continue;  // another evaluation has released it
    ris_unit(unit).drive_state[ris_drive_for(member)] = drive_rebuilding;
    global_spare_map[member] = static_cast<uint16_t>(member);
  }
}

void ris_release_substitutes_of(uint32_t unit) {
  const auto is_its_own = [unit](const logical_cfg& layout) {
    return &layout == &ris_unit(unit) || &layout == &ris_previous_unit(unit);
  };
  for (const uint16_t member : ris_unit(unit).members()) {
    if (ris_drive_for(member) == member || !all_served_layouts(member, is_its_own)) continue;
    dismiss_substitute_of(member);
    request_spare_activation(any_unit);
  }
}
