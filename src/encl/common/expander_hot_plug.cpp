// Expanders that arrive and go. Declared in hot_plug.h.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/expanders.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/hot_plug.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"

uint32_t last_expander_arrival_time;

namespace {

// A fan-out expander, or one without routable phys, has no drives of its own.
void give_up_drive_indexes(uint32_t expander) {
  const uint32_t flags = pal_device(expander).Flags;
  if (!(flags & (device_fan_out_expander | device_no_routable_phys))) return;
  PAL_EXP_INFO& info = expander_info(expander);
  if (!info.PersistentEntries_not_updated && !(flags & device_no_routable_phys)) {
    PALMGR.PersistentEntries -=
        std::min<uint16_t>(info.NumPersistEntries, PALMGR.PersistentEntries);
  }
  info.NumPersistEntries = 0;
  std::ranges::fill(info.AssignedPhytoIndex, attached_nothing);
}

// Zoning has opened a phy that was vacant when the parent was asked.
void refresh_zoned_parent(uint32_t expander) {
  const PAL_DEVICE_PATH& path = device_path(expander);
  const uint32_t parent = path.ParentDevIndex;
  if (!(PALMGR.Flags & manager_zoning_reported) || parent > last_management_device) return;
  for (uint32_t phy = 0; phy < device_phy_limit; phy++) {
    if (has_phy(path.ParentPhyMap, phy) &&
        expander_info(parent).PhyRouteAttr[phy] == route_vacant) {
      return smp_expander_discover_phys(parent);
    }
  }
}

// Returns the module that the expander has created, or no_io_module.
uint32_t fail_io_module_of(uint32_t expander, SAS_ENCLOSURE_DATA& box) {
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (box.io_module_failed_map >> module & 1 ||
        box.io_module[module].parent_dev_index != expander)
      continue;
    box.io_module_failed_map |= static_cast<uint8_t>(1 << module);
    return module;
  }
  return no_io_module;
}

// The box has a module that another device has created.
bool has_module_beside(uint32_t expander, const SAS_ENCLOSURE_DATA& box) {
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (box.io_module_present_map >> module & 1 &&
        box.io_module[module].parent_dev_index != expander)
      return true;
  }
  return false;
}

}  // namespace

void encl_expander_added(uint32_t expander) {
  stack_lock_guard lock;
  drive_params_clear_entry(expander, entry_part::presence);
  smp_expander_setup(expander);
  PAL_EXP_INFO& info = expander_info(expander);
  info.Flags |= expander_just_added;
  give_up_drive_indexes(expander);
  refresh_zoned_parent(expander);
  last_expander_arrival_time = OS_time_get();
  if (pal_device(expander).DevPresStatus != 1) return;

  drive_params_entry& entry = drive_params[expander];
  entry.non_disk_device_present = 1;
  PAL_API_AssignExpanderBoxIndex(expander);
  if (!(pal_device(expander).Flags & device_fan_out_expander)) {
    add_expander_to_enclosure_list(expander, expander_set::check_complete);
    return;
  }
  info.DefaultBoxIndex = entry.box_index = no_box;
  entry.phys_bay_in_box = no_bay;
  if (in_switch_mode()) _log_event(event_non_disk_inserted, {expander, 0, 0, no_box});
}

void encl_expander_removed(uint32_t expander, uint32_t path) {
  stack_lock_guard lock;
  PAL_API_SaveFailedExpanderInfo(expander);
  const uint32_t index = drive_params[expander].box_index;
  if (index >= box_count) return;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  uint16_t* const listed = std::ranges::find(box.exp_dev_index, expander);
  const auto position = static_cast<uint32_t>(listed - box.exp_dev_index);
  if (position < expanders_per_box) {
    *listed = 0;
    box.num_expanders--;
  }
  const uint32_t module = fail_io_module_of(expander, box);
  if (module != no_io_module && box.io_module[module].sep_index == device_not_found) {
    free_io_module(index, module);
    if (box.active_io_module == no_io_module) encl_clear_box(index);
  }
  if (box.flags & box_removal_logged) return;
  const bool module_remains = has_module_beside(expander, box);
  if (!module_remains) box.flags |= box_removal_logged;
  _log_event(module_remains ? event_io_module_removed : event_box_removed,
             {expander, position, module, path});
}
