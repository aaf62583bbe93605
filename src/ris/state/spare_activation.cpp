#include "src/ris/state/spare_activation.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/hot_plug.h"
#include "src/pal/device_table.h"
#include "src/parse/dispatch.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/spare_movement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/runtime/task_table.h"

unit_pending unit_pending_flags[unit_count] = {};

namespace {

bool takes_spares(uint32_t unit) {
  if (!global_ris) return false;
  const uint8_t state = ris_unit(unit).volume_state;
  return state != volume_FAILED && state != volume_UNUSED;
}

bool serves_other_than(uint32_t spare, uint32_t member) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive != spare && drive != member && ris_drive_for(drive) == spare) return true;
  }
  return false;
}

enum class box_rule : uint8_t { members_box, any_box };

uint32_t first_free_spare(uint32_t unit, uint32_t member, ailing_spares ailing, box_rule box) {
  const bool same_box =
      box == box_rule::members_box && member < MAX_BMIC_DRIVES && pal_device(member).External;
  for (uint32_t spare = 0; spare < MAX_BMIC_DRIVES; spare++) {
    const drive_params_entry& params = drive_params[spare];
    if (!ris_drive_is_spare(spare, unit) || !params.drive_present) continue;
    if (drive_is_being_set_up(spare)) continue;
    if (params.predictive_failure_logged && ailing == ailing_spares::refused) continue;
    if (same_box && params.box_index != drive_params[member].box_index) continue;
    if (serves_other_than(spare, member)) continue;
    if (ris_unit_that_awaits(spare) == unit_count) return spare;
  }
  return no_such_drive;
}

uint32_t nearest_free_spare(uint32_t unit, uint32_t member, ailing_spares ailing) {
  const uint32_t near = first_free_spare(unit, member, ailing, box_rule::members_box);
  return near != no_such_drive ? near : first_free_spare(unit, member, ailing, box_rule::any_box);
}

bool is_failed(const logical_cfg& unit, uint32_t member) {
  return unit.drive_state[member] == drive_failed;
}

bool is_ailing(const logical_cfg& unit, uint32_t member) {
  return ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures &&
         unit.drive_state[member] == drive_good && drive_params[member].predictive_failure_logged;
}

using member_need = bool(const logical_cfg& unit, uint32_t member);

bool wants_spare(uint32_t unit, uint32_t member, member_need has_need) {
  return takes_spares(unit) && has_need(ris_unit(unit), member) && ris_drive_for(member) == member;
}

// The owner of the one unit may know nothing of the other.
void say_who_keeps_spares_of(uint32_t unit, uint32_t member) {
  for (const uint32_t spare : set_bits(spare_bitmap(ris_unit(unit)))) {
    const uint32_t awaiting = ris_unit_that_awaits(spare);
    if (awaiting == unit_count) continue;
    log_warning(
        "U%02u needs its spare %s, but that has the newest data of U%02u. Keep it in, and exchange "
        "%s yourself.\n",
        unit, drive_and_bay(spare).text, awaiting, drive_and_bay(member).text);
  }
}

// Calls `replace` for each member that has the need and no substitute. That may leave the stack
// lock, so nothing is kept from one member to the next.
template <class Replace>
void replace_members(uint32_t unit, member_need has_need, Replace replace) {
  for (uint32_t position = 0; takes_spares(unit) && position < ris_unit(unit).physical_drive_count;
       position++) {
    const uint32_t member = ris_unit(unit).drive_map[position];
    if (!wants_spare(unit, member, has_need)) continue;
    if (replace(member)) {
      rebuild_needed = 1;
    } else if (takes_spares(unit)) {
      say_who_keeps_spares_of(unit, member);
    }
  }
}

// The member serves no I/O any more, but whoever is looking up a request's drives has to find the
// same ones throughout. A write that took the lost member for its drive would never reach the
// spare.
bool exchange_failed_member(uint32_t unit, uint32_t member) {
  if (select_spare_for_member(unit, member, ailing_spares::allowed) == no_such_drive) return false;
  await_dispatches_beside_parse_task();
  return wants_spare(unit, member, is_failed) &&
         exchange_spare_into_unit(unit, member, ailing_spares::allowed, rebuild_source::redundancy);
}

// The member still serves I/O, so none may be under way when the drive map changes.
bool exchange_ailing_member(uint32_t unit, uint32_t member) {
  if (select_spare_for_member(unit, member, ailing_spares::refused) == no_such_drive) return false;
  const units_at_rest rest(nullptr, unit);
  return rest.is_reached() && wants_spare(unit, member, is_ailing) &&
         exchange_spare_into_unit(unit, member, ailing_spares::refused, rebuild_source::old_member);
}

void swap_roles(uint32_t unit, uint32_t member, uint32_t spare, rebuild_source source) {
  logical_cfg& layout = ris_unit(unit);
  const auto position = std::ranges::find(layout.members(), member);
  if (position != layout.members().end()) {
    // From now on the member misses writes, though the drives' image may call it good.
    ris_hold_writes_until_saved(unit);
    // In this order: the rebuild of another member reads the map without the lock.
    layout.drive_state[spare] = drive_rebuilding;
    *position = static_cast<uint16_t>(spare);
    if (source == rebuild_source::old_member && ris_drive_for(spare) == spare) {
      global_spare_map[spare] = static_cast<uint16_t>(member);
    }
  }
  map_remove(layout.spare_assignment_map, spare);
  map_add(layout.spare_assignment_map, member);
}

// Returns a bit for each unit that the spare serves from now on.
uint64_t have_spare_stand_in(uint32_t member, uint32_t spare) {
  const stack_lock_kept at_once;
  uint64_t served = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!takes_spares(unit) || !ris_drive_is_member(member, unit)) continue;
    if (!ris_drive_is_spare(spare, unit)) continue;
    logical_cfg& layout = ris_unit(unit);
    if (!is_failed(layout, member)) {
      if (!is_ailing(layout, member)) {
        log_alert("Warning, assigning a spare D%03u for good drive D%03u on unit U%02u\n", spare,
                  member, unit);
      }
      ris_hold_writes_until_saved(unit);  // the member is about to miss writes
    }
    layout.drive_state[spare] = drive_rebuilding;
    served |= uint64_t{1} << unit;
  }
  if (!served) return 0;
  ris_give_up_data_on(spare);

  // The map is one for all units, but the spare has no data of those that it doesn't serve. One
  // that has just exchanged the member may still have requests for it.
  for (const uint32_t unit : existing_units()) {
    if (served >> unit & 1 || std::ranges::count(ris_unit(unit).members(), spare)) continue;
    ris_unit(unit).drive_state[spare] = drive_failed;
  }
  if (ris_drive_for(member) == member) global_spare_map[member] = static_cast<uint16_t>(spare);
  return served;
}

// Call it when all these units have changed: the evaluation of one looks at its whole array.
void evaluate_units(uint64_t units, host_paths paths) {
  ris_group_arrays();
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (units >> unit & 1) ris_evaluate_unit(unit, paths);
  }
}

uint8_t substitute_status(const logical_cfg& unit, uint32_t member) {
  const uint32_t substitute = ris_drive_for(member);
  if (substitute == member) return 0;
  if (is_failed(unit, substitute)) return spare_activated | spare_failed;
  if (unit.drive_state[substitute] != drive_good) return spare_activated;

  const drive_params_entry& params = drive_params[member];
  const bool predicted =
      params.predictive_failure_logged &&
      (params.init_failure_reason == failure_predictive || unit.drive_state[member] == drive_good);
  return spare_activated | spare_in_service | (predicted ? spare_serves_predictive_failure : 0);
}

void update_spare_status(uint32_t unit) {
  logical_cfg& layout = ris_unit(unit);
  uint8_t status = layout.spare_status &
                   (spare_assigned | spare_being_built | spare_being_built_for_predictive_failure);
  for (const uint32_t member : layout.members()) status |= substitute_status(layout, member);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (map_has(layout.spare_assignment_map, drive) &&
        global_ris->array.global_drive_state[drive] == drive_failed) {
      status |= spare_failed;
    }
  }
  if (select_spare_for_member(unit, no_such_drive, ailing_spares::allowed) != no_such_drive) {
    status |= spare_available;
  }
  layout.spare_status = status;
}

}  // namespace

void request_spare_activation(uint32_t unit) {
  if (unit > any_unit) return;
  stack_lock_guard lock;
  for (uint32_t each = 0; each < unit_count; each++) {
    if (unit == each || unit == any_unit) unit_pending_flags[each].spare_activation_requested = 1;
  }
  IoPathVars.spare_activation_state = spare_activation_wanted;
}

void run_spare_activation() {
  if (IoPathVars.spare_activation_state != spare_activation_ready) return;
  stack_lock_guard lock;
  if (IoPathVars.spare_activation_state != spare_activation_ready) return;
  // The host may have disabled the adapters since: the save would wait for them for ever.
  if (background_pause_requested_by_host) return;
  IoPathVars.spare_activation_state = spare_activation_idle;

  bool handled = false;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!unit_pending_flags[unit].spare_activation.exchange(0) || !global_ris) continue;
    handled = true;
    if (ris_unit(unit).more_unit_flags & unit_exchanges_spares) {
      activate_spares_by_exchange(unit);
    } else {
      activate_spares_by_substitution(unit);
    }
  }
  drive_led_request_update(every_drive);
  if (handled) ris_save_pending = 1;
}

void activate_spares_by_exchange(uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris) return;
  if (current_task() != task_PARSE) {
    unit_pending_flags[unit].spare_activation = 1;
    if (IoPathVars.spare_activation_state != spare_activation_idle) return;
    IoPathVars.spare_activation_state = spare_activation_ready;
    return wake_parse_task();
  }
  replace_members(unit, is_failed,
                  [unit](uint32_t member) { return exchange_failed_member(unit, member); });
  replace_members(unit, is_ailing,
                  [unit](uint32_t member) { return exchange_ailing_member(unit, member); });
}

void activate_spares_by_substitution(uint32_t unit) {
  stack_lock_guard lock;
  const auto substitute = [unit](ailing_spares ailing) {
    return [=](uint32_t member) {
      return substitute_spare_for_member(member, select_spare_for_member(unit, member, ailing));
    };
  };
  replace_members(unit, is_failed, substitute(ailing_spares::allowed));
  replace_members(unit, is_ailing, substitute(ailing_spares::refused));
}

uint32_t select_spare_for_member(uint32_t unit, uint32_t member, ailing_spares ailing) {
  if (!global_ris || ris_unit(unit).volume_state == volume_UNUSED) return no_such_drive;
  if (member < MAX_BMIC_DRIVES) {
    const uint32_t substitute = ris_drive_for(member);
    if (substitute != member && ris_drive_is_spare(substitute, unit)) return substitute;
  }
  const uint32_t healthy = nearest_free_spare(unit, member, ailing_spares::refused);
  return healthy != no_such_drive ? healthy : nearest_free_spare(unit, member, ailing);
}

bool exchange_spare_into_unit(uint32_t unit, uint32_t member, ailing_spares ailing,
                              rebuild_source source) {
  stack_lock_guard lock;
  const uint32_t spare = select_spare_for_member(unit, member, ailing);
  if (spare == no_such_drive) return false;
  ris_give_up_data_on(spare);

  uint64_t changed = 0;
  {
    const stack_lock_kept at_once;
    for (uint32_t each = 0; each < unit_count; each++) {
      // One that has failed keeps its members: the spare has none of its data, and gets none.
      if (!ris_drive_is_spare(spare, each) || !takes_spares(each)) continue;
      swap_roles(each, member, spare, source);
      changed |= uint64_t{1} << each;
    }
    // The member may stay in a unit that does not have this spare.
    remove_spares_that_are_members(serving_spares::remove);
  }
  evaluate_units(changed, host_paths::leave);
  aio_reevaluate_paths();
  return true;
}

bool substitute_spare_for_member(uint32_t member, uint32_t spare) {
  stack_lock_guard lock;
  const uint64_t served = have_spare_stand_in(member, spare);
  if (served) evaluate_units(served, host_paths::reevaluate);
  return served != 0;
}

uint32_t ris_find_member_for_spare(const logical_cfg& unit, uint32_t drive) {
  for (const uint32_t member : unit.members()) {
    if (member != drive && ris_drive_for(member) == drive) return member;
  }
  return no_such_drive;
}

bool ris_drive_is_idle_spare(uint32_t drive) {
  return ris_drive_is_spare(drive, any_unit) && !ris_drive_is_member(drive, any_unit) &&
         !ris_drive_is_old_member(drive, any_unit) && !serves_other_than(drive, drive);
}

void ris_update_spare_status(uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris) return;
  for (uint32_t each = 0; each < unit_count; each++) {
    if ((unit == each || unit == any_unit) && ris_unit(each).volume_state != volume_UNUSED) {
      update_spare_status(each);
    }
  }
}
