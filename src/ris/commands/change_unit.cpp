#include "src/ris/commands/change_unit.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/members.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/redundant_paths.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/substitutes.h"
#include "src/ris/state/volume_state.h"

namespace {

struct label_parameters {
  le32 volume_identifier;
  char volume_label[64];
};
static_assert(sizeof(label_parameters) == 68);

// A cable can be plugged in again; once its unit has been evaluated without it, that is too late.
bool loose_cable_would_fail_a_unit() {
  for (const uint32_t unit : existing_units()) {
    if (ris_unit(unit).volume_state != volume_LOOSE_CABLE) continue;
    if (ris_volume_would_fail(ris_unit(unit)) || ris_volume_would_fail(ris_previous_unit(unit)))
      return true;
  }
  return false;
}

bool is_in_state(uint32_t unit, uint8_t state) {
  return unit < unit_count && ris_unit(unit).volume_state == state;
}

// The disks may come from another server, which has written where our image knows of no write.
void distrust_image_of(logical_cfg& cfg) {
  cfg.no_access_yet_zones = cfg.no_write_yet_zones = 0;
  if (is_parity_level(cfg.fault_tolerance_mode)) surface_initialise_anew(cfg);
}

// Neither the member nor a substitute has its data, and the others aren't enough.
bool lacks_data_of(logical_cfg& cfg, uint32_t member) {
  if (service_of(cfg, member).has_data()) return false;
  const uint8_t state = cfg.drive_state[member];
  cfg.drive_state[member] = drive_good;
  const bool is_needed = unit_needs_drive(cfg, member);
  cfg.drive_state[member] = state;
  return is_needed;
}

// Members that had missed writes, or waited for their data, when the unit failed, and disks that
// are new to it. They count as failed now. If the others aren't enough, some have to help out:
// first those that spares have replaced for good, which are added to `recalled`, then former
// members.
uint32_t set_outdated_members_aside(uint32_t unit, uint32_t& recalled) {
  if (!ris_knows_data_holders(unit)) return 0;
  logical_cfg& cfg = ris_unit(unit);
  const auto data_of = [&](uint32_t member) {
    const auto [drive, data] = ris_data_source(unit, raid_member_position(cfg, member));
    return drive == member ? data : held_data::none;
  };
  uint32_t outdated = drives_where(member_bitmap(cfg), [&](uint32_t drive) {
    return cfg.drive_state[drive] == drive_good && !may_be_newest(data_of(drive));
  });
  for (const uint32_t drive : set_bits(outdated)) cfg.drive_state[drive] = drive_failed;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    if (lacks_data_of(cfg, cfg.drive_map[position]) &&
        ris_settle_for_replaced_member(unit, position)) {
      recalled |= ris_recall_substitutes(unit);
    }
  }
  for (const held_data next_best :
       {held_data::earlier, held_data::perhaps_earlier, held_data::none}) {
    for (const uint32_t drive : set_bits(outdated)) {
      if (data_of(drive) != next_best || service_of(cfg, drive).has_data()) continue;
      cfg.drive_state[drive] = drive_good;
      if (unit_needs_drive(cfg, drive)) {
        outdated &= ~(1u << drive);
      } else {
        cfg.drive_state[drive] = drive_failed;
      }
    }
  }
  return outdated;
}

// With an exchanged medium there may be nothing left to rebuild from.
void take_data_as_it_is(uint32_t unit) {
  logical_cfg& cfg = ris_unit(unit);
  uint32_t recalled = ris_recall_substitutes(unit);
  for (const uint32_t member : cfg.members()) {
    auto& state = cfg.drive_state[member];
    const bool is_new = state == drive_rebuilding || state == drive_wrong_replacement;
    if (unit_pending_flags[unit].media_exchanged && is_new) state = drive_good;
  }
  std::ranges::fill(cfg.replaced_marked_ok_map, 0);
  distrust_image_of(cfg);
  drop_clean_lines_of_unit(unit);  // they may be of a moment that the drives don't know
  const uint32_t outdated = set_outdated_members_aside(unit, recalled);
  ris_dismiss_recalled(unit, recalled);  // until the evaluation recalls them
  evaluate_unit_without_checks(unit, host_paths::reevaluate);
  if (!outdated) return;
  for (const uint32_t drive : set_bits(outdated)) {  // now there is something to rebuild them from
    ris_set_unit_drive_state(unit, drive, drive_rebuilding, current_layout);
  }
  evaluate_unit_without_checks(unit, host_paths::reevaluate);
}

void accept_data(uint32_t unit) {
  const data_outlook expected = ris_data_outlook(unit);
  if (expected.when_accepted != outlook::old_data) return take_data_as_it_is(unit);
  const ris_data_holders before = global_ris->disk.data_holders[unit];
  take_data_as_it_is(unit);
  if (is_in_state(unit, volume_FAILED)) {  // it still waits for its newest data
    global_ris->disk.data_holders[unit] = before;
    return;
  }
  log_warning(
      "U%02u was accepted without the newest data of D%03u. What was written after another "
      "disk had failed may be lost: check its data, or restore its backup.\n",
      unit, expected.missing);
}

void revive_failed_unit(uint32_t unit) {
  map_remove(global_ris->ctlr.cache.cache_failure_map, unit);
  map_remove(global_ris->array.expand_failure_map, unit);
  accept_data(unit);
  ris_update_redundant_paths(path_check::now, unit);
}

void acknowledge_lost_paths(uint32_t unit) {
  logical_cfg& cfg = ris_unit(unit);
  const uint8_t state = cfg.volume_state;
  if (state == volume_FAILED || state == volume_WRONG_REPLACE || state == volume_LOOSE_CABLE ||
      state == volume_NOT_AVAILABLE) {
    return;
  }
  if (cfg.redundant_path_flags & paths_redundancy_lost) {
    cfg.redundant_path_flags &= ~paths_redundancy_lost;
    cfg.redundant_path_flags |= paths_redundancy_lost_before;
  } else {
    ris_update_redundant_paths(path_check::now, unit);
  }
}

// A failed unit goes on waiting for the host to accept what is on its drives.
void evaluate_all_units_afresh() {
  for (const uint32_t unit : existing_units()) {
    ris_evaluate_unit(unit, host_paths::leave);
    if (ris_unit(unit).volume_state == volume_NEEDS_REBUILD) rebuild_needed = 1;
    acknowledge_lost_paths(unit);
  }
  aio_reevaluate_paths();
  request_spare_activation(any_unit);
}

void show_new_state(uint32_t unit) {
  if (is_in_state(unit, volume_OK)) surface_update_unit_scan_period(unit);
  drive_led_request_update(every_drive);
}

bool label_unit(uint32_t unit, const label_parameters& label) {
  stack_lock_guard lock;
  if (!global_ris) return false;
  ris_logical& entry = global_ris->array.logical[unit];
  entry.volume_identifier = label.volume_identifier;
  memcpy(entry.volume_label, label.volume_label, sizeof entry.volume_label);
  return true;
}

// False: there is nothing to save.
bool bypass_unit_state(uint32_t unit) {
  stack_lock_guard lock;
  if (global_ris && loose_cable_would_fail_a_unit()) return false;
  clear_abnormal_volume_state();
  if (!global_ris) return false;
  cache_give_up_withheld_data(unit);
  if (is_in_state(unit, volume_FAILED)) {
    revive_failed_unit(unit);
  } else {
    evaluate_all_units_afresh();
  }
  show_new_state(unit);
  return true;
}

// One more disk with the newest data has died while the command waited. The host doesn't know that.
bool has_lost_data_meanwhile(uint32_t unit) {
  const unit_pending& flags = unit_pending_flags[unit];
  const data_outlook now = ris_data_outlook(unit);
  if (now.when_accepted != outlook::old_data || now == flags.accepted_outlook) return false;
  if (now != flags.reported_outlook) ris_say_how_to_bring_back(unit);
  return true;
}

// A disk that has come isn't in service yet. A repeated request was meant for the one before it.
bool is_being_taken_in(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const auto& device = pal_device(drive);
  return !entry.drive_present && !entry.non_disk_device_present && device.DevPresStatus == 1 &&
         !(device.DevState & (DevState::FAILED | DevState::HOT_REMOVED));
}

bool accept_media(const lreq_struct& request) {
  stack_lock_guard lock;
  const uint32_t unit = request.unit;
  if (!global_ris || unit >= unit_count || !unit_pending_flags[unit].media_exchanged) return false;
  // A command from the debug command line hasn't waited.
  if (request.request_type & req_host && has_lost_data_meanwhile(unit)) return false;
  clear_abnormal_volume_state();
  accept_data(unit);
  request_spare_activation(unit);

  debug_printf(0, "Accept media exchange for U%02u\n", unit);
  ris_print_units(unit);
  ris_update_redundant_paths(path_check::now, unit);
  show_new_state(unit);
  ris_save_pending = 1;  // also if the unit stays failed
  return !is_in_state(unit, volume_FAILED) && !is_in_state(unit, volume_UNUSED);
}

}  // namespace

handler_result bmic_label_unit(lreq_struct& request) {
  if (!global_ris || request.unit >= unit_count) return refuse(request, sense_invalid_field);
  label_parameters label;
  if (!fetch(request, label)) return handler_result::done;
  return label_unit(request.unit, label) ? good_when_saved(request)
                                         : refuse(request, sense_invalid_field);
}

// FAIL_DRIVE is for drives that are of no use anyway: a disk that is in service is refused.
handler_result bmic_fail_drive(lreq_struct& request) {
  uint32_t drive = management_cdb_of(request).drive();
  if (sg_data_length(request)) {
    uint8_t number;
    if (!fetch(request, number)) return handler_result::done;
    drive = number;
  }
  stack_lock_guard lock;
  if (drive >= MAX_BMIC_DRIVES || is_being_taken_in(drive) ||
      (drive_params[drive].drive_present && !drive_is_held(drive))) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  clear_abnormal_volume_state();
  fail_device(drive, nullptr, failure_fail_drive_command);
  return good_when_saved(request);
}

handler_result bmic_bypass_unit_state(lreq_struct& request) {
  return bypass_unit_state(request.unit) ? good_when_saved(request) : good(request);
}

handler_result bmic_accept_media(lreq_struct& request) {
  return accept_media(request) ? good_when_saved(request) : refuse(request, sense_invalid_field);
}
