#include "src/ris/state/volume_state.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/cache.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/image/listings.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/substitutes.h"
#include "src/scsi_targets/controller/unit_attention.h"

uint8_t ris_state_event_suppressed;
uint8_t controller_encryption_enabled;

namespace {

uint64_t waiting_for_discovery;  // units to evaluate; guarded by the stack lock

bool is_one_of(uint8_t state, std::initializer_list<volume_state> states) {
  return std::ranges::find(states, state) != states.end();
}

uint8_t state_across_units(uint32_t drive) {
  if (!drive_params[drive].drive_present) return drive_failed;
  uint32_t seen = 0;  // a bit for each drive_state
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_member(drive, unit)) seen |= 1u << ris_unit(unit).drive_state[drive] % 32;
  }
  if (seen == 1u << drive_failed) return drive_failed;
  if (seen & 1u << drive_rebuilding) return drive_rebuilding;
  return seen & 1u << drive_wrong_replacement ? drive_wrong_replacement : drive_good;
}

void refresh_member_states(uint32_t unit, logical_cfg& layout) {
  for (const uint32_t member : layout.members()) {
    auto& state = layout.drive_state[member];
    if (!drive_params[member].drive_present && state != drive_failed) {
      ris_hold_writes_until_saved(unit);
      state = drive_failed;
    }
    if (state != drive_good) map_remove(layout.replaced_marked_ok_map, member);

    const bool retired = state == drive_failed ||
                         (state == drive_good && drive_params[member].predictive_failure_logged);
    const uint32_t drive = retired ? ris_drive_for(member) : member;
    if (layout.drive_state[drive] != drive_good) map_remove(layout.replaced_marked_ok_map, drive);
    if (layout.drive_state[drive] == drive_wrong_replacement) {
      layout.drive_state[drive] = drive_rebuilding;
    }
  }
}

// A spare that is being built for a member that has come back is no reason to go on.
bool running_rebuild_is_needed() {
  const uint32_t replaced = rebuild_state.spare_replaced_drive;
  return !rebuild_state.spare_building || (rebuild_cfg && replaced < MAX_BMIC_DRIVES &&
                                           rebuild_cfg->drive_state[replaced] == drive_failed);
}

struct verdict {
  uint8_t state;
  bool data_lost = false;
};

verdict judge(logical_cfg& layout) {
  const uint8_t current = layout.volume_state;
  verdict result = {current};
  if (const auto volume_status = raid_methods_of(layout).volume_status) {
    result.state = volume_status(layout, result.data_lost, true);
  }

  if (current == volume_REBUILDING) {
    if (result.state == volume_NEEDS_PS_REBUILD ||
        (result.state == volume_NEEDS_REBUILD && running_rebuild_is_needed())) {
      result.state = volume_REBUILDING;
    }
  } else if (is_one_of(current, {volume_RPI_ONGOING, volume_RPI_PENDING})) {
    if (result.state != volume_FAILED) result.state = current;
  } else if (result.state == volume_NEEDS_PS_REBUILD) {
    result.state = volume_NEEDS_REBUILD;
  }
  return result;
}

// The host may be asked to accept the loss of the unit's data, and to go on with these drives.
bool present_members_can_serve(const logical_cfg& layout) {
  return std::ranges::none_of(layout.members(), [&](uint32_t member) {
    const drive_params_entry& params = drive_params[member];
    return params.drive_present && (params.offline || layout.drive_state[member] == drive_failed ||
                                    layout.miscellaneous_unit_flags & unit_not_served);
  });
}

// The events of a new state may have left the stack lock, and the image may be gone.
void say_if_new(uint32_t unit, bool is_news) {
  if (!global_ris) return;
  if (is_news || unit_pending_flags[unit].reported_outlook != ris_data_outlook(unit)) {
    ris_say_how_to_bring_back(unit);
  }
}

void fail_for_lost_data(uint32_t unit, uint8_t judged) {
  uint8_t& mark = unit_pending_flags[unit].media_exchanged;
  const bool is_news = !mark;
  if (judged == volume_DEGRADED || present_members_can_serve(ris_unit(unit))) mark = 1;
  ris_set_volume_state(unit, volume_FAILED);
  say_if_new(unit, is_news);
  if (is_news) _log_event(event_media_exchanged, {unit});
}

// Nobody can accept the unit until another disk is there.
void fail_for_missing_disks(uint32_t unit) {
  unit_pending_flags[unit].media_exchanged = 0;
  ris_set_volume_state(unit, volume_FAILED);
  if (global_ris && ris_data_outlook(unit).when_accepted == outlook::old_data) {
    say_if_new(unit, false);
  }
}

bool is_unreachable(uint8_t state) {
  return is_one_of(state,
                   {volume_WRONG_REPLACE, volume_NOT_AVAILABLE, volume_EJECTED, volume_ERASING});
}

void store_state(uint32_t unit, verdict judged) {
  uint8_t& media_exchanged = unit_pending_flags[unit].media_exchanged;
  const uint8_t current = ris_unit(unit).volume_state;
  if (judged.state == volume_FAILED) {
    fail_for_missing_disks(unit);
  } else if (judged.state == volume_UNUSED) {
    ris_set_volume_state(unit, judged.state);
  } else if (map_has(global_ris->ctlr.cache.cache_failure_map, unit) ||
             map_has(global_ris->array.expand_failure_map, unit)) {
    ris_set_volume_state(unit, volume_FAILED);
  } else if (has_bit(ris_state_checks_enabled, unit) && (judged.data_lost || media_exchanged)) {
    fail_for_lost_data(unit, judged.state);
  } else if (has_bit(cache_units_with_withheld_data(), unit)) {
    ris_set_volume_state(unit, volume_NOT_AVAILABLE);
  } else {
    const bool was_gone = media_exchanged || current == volume_FAILED || is_unreachable(current);
    if (was_gone && !is_unreachable(judged.state))
      set_unit_attention(unit, attention_drives_changed);
    media_exchanged = 0;
    // Of a failed unit that a start only tries, some drives may just have been declared good.
    if (state_serves_data(judged.state) && !ris_state_event_suppressed) {
      ris_note_data_holders(unit);
      unit_pending_flags[unit].reported_outlook = {};  // the next failure is news
    }
    ris_set_volume_state(unit, judged.state);
  }
}

uint8_t status_without_changes(logical_cfg& unit, bool& data_lost) {
  const auto volume_status = raid_methods_of(unit).volume_status;
  return volume_status ? volume_status(unit, data_lost, false) : uint8_t{volume_OK};
}

enum class layout_kind : uint8_t { before_expansion, current };

verdict with_old_layout(uint32_t unit, verdict judged, verdict old) {
  if (!expand_needs_old_layout(unit)) return judged;
  return {old.state == volume_FAILED ? old.state : judged.state, judged.data_lost || old.data_lost};
}

// Returns what the drives mean for this layout of the unit. `old` is the verdict on the layout from
// before an expansion, which is evaluated first. Failing a drive and logging an event leave the
// stack lock: the image may be gone afterwards.
verdict evaluate_layout(uint32_t unit, layout_kind kind, verdict old = {volume_OK}) {
  logical_cfg& layout = kind == layout_kind::current ? ris_unit(unit) : ris_previous_unit(unit);
  ris_review_substitutes(layout);
  if (!global_ris || layout.volume_state == volume_UNUSED) return old;

  refresh_member_states(unit, layout);
  const bool has_failed = layout.volume_state == volume_FAILED;
  uint32_t recalled = 0;  // members
  if (kind == layout_kind::current && (has_failed || ris_volume_lacks_data(layout))) {
    recalled = ris_recall_substitutes(unit);
  }
  verdict judged = judge(layout);
  judged.data_lost |= has_failed && recalled;
  if (kind == layout_kind::current) {
    ris_update_spare_status(any_unit);
    store_state(unit, with_old_layout(unit, judged, old));
  } else {
    const bool lost = has_bit(ris_state_checks_enabled, unit) && judged.data_lost;
    layout.volume_state = lost ? uint8_t{volume_FAILED} : judged.state;
  }

  if (!global_ris || layout.volume_state != volume_FAILED) return judged;
  layout.surface.status &= ~surface_cleared_on_failure;
  ris_dismiss_recalled(unit, recalled);
  ris_review_substitutes(layout);
  return judged;
}

// It has the unit's data, but perhaps newer data of another unit, too.
bool is_kept_member(uint32_t unit, uint32_t drive) {
  const uint32_t position = raid_member_position(ris_unit(unit), drive);
  return position != no_position && ris_drive_is_kept(drive) &&
         may_be_newest(ris_data_held_by(drive, unit, position));
}

}  // namespace

void ris_say_how_to_bring_back(uint32_t unit) {
  const data_outlook data = unit_pending_flags[unit].reported_outlook = ris_data_outlook(unit);
  if (data.when_accepted == outlook::old_data && is_kept_member(unit, data.missing)) {
    log_warning(
        "U%02u has failed. It needs %s, which is left as it is. Once your other units have their "
        "newest data without that disk, pull it and insert it again.\n",
        unit, drive_and_bay(data.missing).text);
  } else if (data.when_accepted == outlook::old_data) {
    const serial_number_text serial = ris_serial_number_of_holder(unit, data.missing);
    log_warning(
        "U%02u has failed. It needs the disk back that was %s%s%s: switch off, put it there, and "
        "start. If you can't, read docs/recovery.md.\n",
        unit, drive_and_bay(data.missing).text, serial.text[0] ? ", serial number " : "",
        serial.text);
  } else if (data.when_accepted != outlook::unknown) {
    log_warning("U%02u has failed. Its newest data is all there. Accept the unit now.\n", unit);
  } else if (ris_unit(unit).fault_tolerance_mode == raid_0) {
    log_warning("U%02u has failed. Accept it once all of its own disks are in.\n", unit);
  } else {
    log_warning(
        "U%02u has failed. Leave out all disks that were missing or being rebuilt before: `show "
        "events` names them. Then accept it.\n",
        unit);
  }
}

uint8_t ris_effective_volume_state(const logical_cfg& unit) {
  const uint8_t state = unit.volume_state;
  const uint8_t flags = unit.unit_encryption_flags;
  if (!flags || is_one_of(state, {volume_FAILED, volume_UNUSED, volume_WRONG_REPLACE,
                                  volume_LOOSE_CABLE, volume_ERASING})) {
    return state;
  }
  constexpr uint8_t has_ciphertext = unit_encrypted | unit_conversion_queued | unit_converting;
  if (flags & has_ciphertext && !controller_encryption_enabled) return volume_CIPHERTEXT_LOCKOUT;
  if (flags & unit_needs_key) return volume_NEED_CRYPTO_KEY;
  if (flags & unit_rekey_queued) return volume_DEK_REKEY_QUEUED;
  if (flags & unit_rekeying) return volume_DEK_REKEYING;
  if (flags & unit_conversion_queued) return volume_PLAINTEXT_CONVERSION_QUEUED;
  if (flags & unit_converting) return volume_PLAINTEXT_CONVERTING;
  return state;
}

bool ris_volume_is_online(const logical_cfg& unit) {
  return !(unit.miscellaneous_unit_flags & unit_not_served) &&
         state_serves_data(ris_effective_volume_state(unit));
}

bool ris_volume_would_fail(logical_cfg& unit) {
  bool data_lost = false;
  return status_without_changes(unit, data_lost) == volume_FAILED;
}

bool ris_volume_lacks_data(logical_cfg& unit) {
  bool data_lost = false;
  return status_without_changes(unit, data_lost) == volume_FAILED || data_lost;
}

bool ris_set_volume_state(uint32_t unit, uint8_t state) {
  stack_lock_guard lock;
  if (!global_ris || ris_unit(unit).volume_state == state) return false;

  // The event may leave the stack lock, so the state comes first.
  logical_cfg& layout = ris_unit(unit);
  const uint8_t old_state = layout.volume_state.exchange(state);
  if (!is_one_of(state, {volume_DEGRADED, volume_NEEDS_REBUILD})) {
    layout.unit_flags &= ~(unit_rebuild_read_error | unit_rebuild_write_error);
  }
  const bool logs = !ris_state_event_suppressed;
  if (logs) _log_event(event_unit_state_changed, {unit, old_state, state, layout.spare_status});
  if (state != volume_OK) ris_print_units(unit);
  return logs;
}

void ris_update_global_drive_state() {
  stack_lock_guard lock;
  if (!global_ris || discovery_in_progress) return;
  for (uint32_t drive = 0; drive < std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, MAX_BMIC_DRIVES);
       drive++) {
    global_ris->array.global_drive_state[drive] = state_across_units(drive);
  }
}

void ris_evaluate_unit(uint32_t unit, host_paths paths) {
  stack_lock_guard lock;
  if (!global_ris || unit >= unit_count || IoPathVars.abnormal_volume_state) return;
  if (discovery_in_progress) {
    waiting_for_discovery |= uint64_t{1} << unit;
    return;
  }
  const uint8_t state = ris_unit(unit).volume_state;
  if (state == volume_UNUSED) return;

  ris_update_global_drive_state();
  if (is_one_of(state, {volume_NOT_AVAILABLE, volume_RPI_PENDING}) &&
      ris_unit_overlaps_expanding_unit(unit)) {
    return;
  }
  verdict old = {volume_OK};
  if (expand_unit_is_queued(unit)) old = evaluate_layout(unit, layout_kind::before_expansion);
  if (global_ris) evaluate_layout(unit, layout_kind::current, old);
  ris_update_global_drive_state();

  if (paths == host_paths::reevaluate) aio_reevaluate_paths();
  if (global_ris && !is_one_of(ris_unit(unit).volume_state, {volume_FAILED, volume_UNUSED}) &&
      cache.cache_flags & cache_write_configured) {
    release_stuck_cache_lines();
  }
}

void ris_evaluate_units_of_drive(uint32_t drive, host_paths paths) {
  stack_lock_guard lock;
  // First the list: an evaluation may release the drive as a substitute for all units.
  uint64_t units = 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_configured(drive, unit) && ris_unit(unit).volume_state != volume_LOOSE_CABLE) {
      units |= uint64_t{1} << unit;
    }
  }
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (units >> unit & 1) ris_evaluate_unit(unit, paths);
  }
}

void ris_evaluate_units_after_discovery() {
  stack_lock_guard lock;
  ris_update_global_drive_state();
  const uint64_t units = std::exchange(waiting_for_discovery, 0);
  for (const uint32_t unit : set_bits(units)) ris_evaluate_unit(unit, host_paths::reevaluate);
  if (units) save_ris();
}
