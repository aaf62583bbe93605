// Members that are gone, and the drives that have taken their places.
#include <algorithm>

#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/history.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/reconcile.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/volume_state.h"

namespace {

uint8_t& global_state_of(uint32_t drive) { return global_ris->array.global_drive_state[drive]; }

bool some_member_is_known_failed() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (global_state_of(drive) == drive_failed && ris_drive_is_member(drive, any_unit)) return true;
  }
  return false;
}

// It is there, but nothing says that it holds the data of its index.
bool is_newcomer(const config_load& load, uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  return entry.drive_present && !load.has_units_data(drive) && !drive_is_on_hba_connector(drive);
}

// A drive that has brought units along holds the data of those only. And a unit that has come back
// may have gone on without a member that the image knows. If that was put aside there, the next
// start looks at it.
bool has_data_of_unit(const config_load& load, uint32_t drive, uint32_t unit) {
  const bool has_come_back = has_bit(load.merged_units, unit);
  const bool was_left_behind =
      has_come_back && ris_unit(unit).drive_state[drive] != drive_good &&
      global_ris->array.last_failure_reason[drive] != failure_wrong_replacement;
  const bool brings_unit = load.standing[drive] == drive_standing::brings_units && has_come_back;
  return (load.holds_data(drive) || brings_unit) && !was_left_behind;
}

void take_as_replacement(config_load& load, uint32_t drive) {
  global_ris->array.remap.remapped_blocks[drive] = 0;
  global_state_of(drive) = drive_rebuilding;
  for (const uint32_t unit : existing_units()) {
    const bool member = ris_drive_is_member(drive, unit);
    if (!member && !ris_drive_is_spare(drive, unit)) continue;
    if (ris_drive_serves_only_others(drive, unit)) continue;
    if (member ? has_data_of_unit(load, drive, unit) : load.holds_data(drive)) continue;
    ris_unit(unit).drive_state[drive] = drive_rebuilding;
    load.units_to_evaluate |= uint64_t{1} << unit;
    load.ris_update_needed |= member;
  }
}

bool is_new_to_some_unit(const config_load& load, uint32_t drive) {
  if (!load.has_units_data(drive)) return false;
  for (const uint32_t unit : existing_units()) {
    if (ris_drive_is_member(drive, unit) && !has_data_of_unit(load, drive, unit)) return true;
  }
  return false;
}

// The user has probably pulled a good drive instead of the failed one. Nothing is saved, so putting
// it back undoes everything.
void refuse_as_wrong_replacement(config_load& load, uint32_t drive) {
  load.ris_load_aborted = true;
  log_warning(
      "%s was exchanged while the power was off, although another disk had failed. All units wait: "
      "switch off and put the old disk back. If you can't, start without this one, and insert it "
      "then.\n",
      drive_and_bay(drive).text);
  for (const uint32_t unit : existing_units()) {
    if (!ris_drive_is_member(drive, unit)) continue;
    ris_set_volume_state(unit, volume_WRONG_REPLACE);
    ris_unit(unit).drive_state[drive] = drive_wrong_replacement;
  }
  enter_abnormal_volume_state(wrong_replacement);
  global_state_of(drive) = drive_wrong_replacement;
}

bool belongs_to_working_unit(uint32_t drive) {
  for (const uint32_t unit : existing_units()) {
    if (ris_unit(unit).volume_state != volume_FAILED && ris_drive_is_member(drive, unit)) {
      return true;
    }
  }
  return false;
}

void examine_newcomer(config_load& load, uint32_t drive, bool another_has_failed) {
  if (ris_drive_is_member(drive, any_unit) || ris_drive_is_spare(drive, any_unit)) {
    rebuild_forget_drive_locked(drive);
    const bool is_exchanged =
        load.index_in_image[drive] == no_such_drive && belongs_to_working_unit(drive);
    if (another_has_failed && global_state_of(drive) == drive_good && is_exchanged) {
      refuse_as_wrong_replacement(load, drive);
    } else {
      take_as_replacement(load, drive);
    }
  }
  for (const uint32_t unit : existing_units()) {
    if (ris_drive_is_old_member(drive, unit)) {
      ris_previous_unit(unit).drive_state[drive] = drive_rebuilding;
    }
  }
}

bool some_unit_counts_on(uint32_t drive) {
  for (const uint32_t unit : existing_units()) {
    if ((ris_drive_is_member(drive, unit) && ris_unit(unit).drive_state[drive] != drive_failed) ||
        (ris_drive_is_old_member(drive, unit) &&
         ris_previous_unit(unit).drive_state[drive] != drive_failed)) {
      return true;
    }
  }
  return false;
}

// This must be on the drives before the first write that the member misses: else it would come back
// at a later start with a valid copy and stale data.
void note_sudden_absence(config_load& load, uint32_t drive) {
  global_state_of(drive) = drive_failed;
  if (!drive_params[drive].init_failure_reason) {
    global_ris->array.last_failure_reason[drive] = failure_removed;
  }
  load.ris_update_needed = true;
  for (const uint32_t unit : existing_units()) {
    if (!ris_drive_is_new_or_old_member(drive, unit)) continue;
    debug_printf(0, "Detected sudden missing drive %u in unit %u\n", drive, unit);
    ris_unit(unit).drive_state[drive] = drive_failed;
    ris_previous_unit(unit).drive_state[drive] = drive_failed;
    load.units_to_evaluate |= uint64_t{1} << unit;
  }
}

failure_reason objection_to(const config_load& load, uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (!entry.drive_present) {
    return entry.non_disk_device_present && ris_drive_is_configured(drive)
               ? failure_replacement_wrong_type
               : failure_none;
  }
  if (global_state_of(drive) != drive_rebuilding || drive_is_on_hba_connector(drive)) {
    return failure_none;
  }
  // A drive to keep is never called unfit: an unfit one is taken back, and wiped, when the unit of
  // its bay is deleted.
  if (load.standing[drive] == drive_standing::to_keep) {
    return ris_drive_is_configured(drive) ? failure_wrong_replacement : failure_none;
  }
  if (!valid_replacement_type(drive)) return failure_replacement_wrong_type;
  return valid_replacement_size(drive) ? failure_none : failure_replacement_too_small;
}

}  // namespace

void handle_missing_drives(config_load& load) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (!entry.drive_present && entry.init_failure_reason) {
      global_ris->array.last_failure_reason[drive] = entry.init_failure_reason;
    }
  }
  const bool another_has_failed = some_member_is_known_failed();
  for (uint32_t drive = 0; drive < load.drives.size(); drive++) {
    if (is_newcomer(load, drive)) examine_newcomer(load, drive, another_has_failed);
    if (!is_new_to_some_unit(load, drive)) continue;
    rebuild_forget_drive_locked(drive);
    take_as_replacement(load, drive);
  }
  if (load.ris_load_aborted) return;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!drive_params[drive].drive_present && some_unit_counts_on(drive))
      note_sudden_absence(load, drive);
  }
}

void fail_unfit_replacements(config_load& load) {
  // Failing one drive evaluates units, which rewrites the global states of the others.
  failure_reason objections[MAX_BMIC_DRIVES];
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    objections[drive] = objection_to(load, drive);
    if (drive_params[drive].drive_present) continue;
    for (const uint32_t unit : existing_units()) {
      map_remove(ris_unit(unit).replaced_marked_ok_map, drive);
    }
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (objections[drive] == failure_none) continue;
    if (objections[drive] == failure_wrong_replacement) {
      ris_keep_drive(drive, kept_for::its_data);
    } else {
      fail_device(drive, nullptr, objections[drive]);
    }
    load.ris_update_needed = true;
  }
}
