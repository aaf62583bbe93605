#include "src/ris/state/redundant_paths.h"

#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

bool has_single_path(uint32_t drive) {
  return drive_params[drive].drive_present && pal_device(drive).PathsPresent < 2;
}

bool keeps_path_flags(const logical_cfg& unit) {
  const uint8_t state = unit.volume_state;
  return state == volume_FAILED || state == volume_UNUSED || state == volume_WRONG_REPLACE ||
         state == volume_LOOSE_CABLE || state == volume_NOT_AVAILABLE;
}

bool update_flags(logical_cfg& unit, path_check when) {
  uint8_t& flags = unit.redundant_path_flags;
  if (unit_has_redundant_paths(unit)) {
    if (flags && !(flags & (paths_redundancy_lost | paths_redundancy_lost_before))) return false;
    flags = paths_redundant;
    return true;
  }
  if (!(flags & paths_redundant)) return false;
  flags = paths_redundancy_lost;  // the load needn't save that: the next one finds it again
  return when == path_check::when_asked_for;
}

}  // namespace

bool unit_has_redundant_paths(const logical_cfg& unit) {
  for (const uint32_t member : unit.members()) {
    if (has_single_path(ris_drive_for(member))) return false;
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (map_has(unit.spare_assignment_map, drive) && has_single_path(drive)) return false;
  }
  return true;
}

bool ris_update_redundant_paths(path_check when, uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris) return false;
  if (when == path_check::when_asked_for && !(PALMGR.Flags & manager_check_redundant_paths)) {
    return false;
  }
  PALMGR.Flags &= ~manager_check_redundant_paths;

  bool changed = false;
  for (uint32_t each = 0; each < unit_count; each++) {
    if ((unit != any_unit && unit != each) || keeps_path_flags(ris_unit(each))) continue;
    changed |= update_flags(ris_unit(each), when);
  }
  if (changed && when == path_check::when_asked_for) ris_save_pending = 1;
  return changed;
}
