// Enclosure processors (SEPs) that come, go and fail, and the IO module that takes over. Declared
// in ses_boxes.h.
#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/sep_setup.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/event/enclosure_events.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/shram.h"

namespace {

// The pointer is taken out of the entry before the memory is freed, so a second call finds null
// and frees nothing. A number past the table is let through quietly because encl_ses_remove_sep
// also accepts one, meaning all modules of a box.
void release_inquiry(uint32_t sep) {
  if (sep >= MAX_BMIC_DRIVES) return;
  drive_params_entry& entry = drive_params[sep];
  entry.addnl_inq_len = 0;
  if (uint8_t* const inquiry = std::exchange(entry.addnl_inq_ptr, nullptr)) SHRAM_Free(inquiry);
}

// Arrival.

bool take_failure(SAS_ENCLOSURE_DATA& box, uint32_t module) {
  // One bit for each module: module 1 has 0x02, and clearing it keeps the other module's mark. The
  // old value is returned because it decides between a repaired and an added module in the log.
  const auto bit = static_cast<uint8_t>(1 << module);
  const bool had_failed = box.io_module_failed_map & bit;
  box.io_module_failed_map &= static_cast<uint8_t>(~bit);
  return had_failed;
}

// Reads and clears in one step, so whatever hangs on the flag happens once until something sets it
// again.
bool take_flag(SAS_ENCLOSURE_DATA& box, box_flag flag) {
  const bool was_set = box.flags & flag;
  box.flags = static_cast<uint16_t>(box.flags & ~flag);
  return was_set;
}

// Logs an insertion for each present drive of the box. Called after the event of the box itself,
// so that the log has the box before its drives.
void tell_drives_of(uint32_t index) {
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    if (drive_params[drive].box_index == index && drive_or_non_disk_present(drive))
      _log_event(event_drive_inserted, hot_plug_event_data(drive));
  }
}

// Tells apart two cases by the number of modules. With all modules there, the box was known
// already and just this module is reported. Otherwise the box itself is new or has come back, and
// its drives are reported too.
void tell_arrival(uint32_t index, uint32_t module, uint32_t sep) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint32_t parent = box.io_module[module].parent_dev_index;
  // The place of the parent among the box's expanders. A parent that isn't listed gives the size
  // of the array.
  const auto position = std::ranges::find(box.exp_dev_index, parent) - box.exp_dev_index;
  const event_data data = {parent, static_cast<uint64_t>(position), module,
                           pal_device(sep).ActivePath};
  if (box.num_io_module == io_modules_per_box) {
    return _log_event(take_failure(box, module) ? event_io_module_repaired : event_io_module_added,
                      data);
  }
  take_flag(box, box_missing_phy_link);
  // A box whose removal was logged is reported as repaired, any other as added. The flag is
  // cleared here, so the next arrival counts as an addition unless another removal is logged
  // first.
  const bool repaired = take_flag(box, box_removal_logged);
  if (repaired) take_failure(box, module);
  encl_update_box_connections();
  _log_event(repaired ? event_box_repaired : event_box_added, data);
  tell_drives_of(index);
}

// The caller has checked that the SEP's box index is in range. A standby module needs no status
// pass, since the active one speaks for the box. Without an active or a claimed module, the box is
// set up from the expander alone.
void sep_arrived(uint32_t sep) {
  const uint32_t index = drive_params[sep].box_index;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint32_t module = ses_set_up_sep(sep);
  if (module == no_io_module)
    debug_printf(0, "Enclosure %u has non operational SEP D%03u\n", index, sep);
  if (box.active_io_module != no_io_module) {
    if (box.active_io_module == module)
      encl_ses_process_status_changes(index, status_pass::initial);
  } else if (!box.io_module_present_map && is_expander(parent_of(sep))) {
    encl_init_expander_box(parent_of(sep));
  }
  // The flag is tested last, so a SEP without a module doesn't use it up and a later arrival can
  // still be reported.
  if (module != no_io_module && take_flag(box, box_expanders_complete))
    tell_arrival(index, module, sep);
}

// Failure.

// One that failed before it was set up takes the module that its expander has brought.
uint32_t module_of_failed_sep(uint32_t index, uint32_t sep) {
  const uint32_t own = ses_module_of_sep(index, sep);
  if (own != no_io_module) return own;
  // A claimed module whose SEP index is still device_not_found. Writing the failed SEP into it
  // lets later lookups by SEP find the module.
  const uint32_t vacant = ses_module_of_sep(index, device_not_found);
  io_module_record* const modules = sas_enclosure[index].io_module;
  if (vacant == no_io_module || modules[vacant].state != module_in_service) return no_io_module;
  modules[vacant].sep_index = static_cast<uint16_t>(sep);
  return vacant;
}

// When the failed SEP was only the standby, set_new_active_iomodule returns at once and the box
// keeps its active module. The box is cleared only when no module is left to manage it.
void sep_failed(uint32_t sep) {
  const uint32_t index = drive_params[sep].box_index;
  const uint32_t module = module_of_failed_sep(index, sep);
  if (module == no_io_module) return;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  set_new_active_iomodule(index, module);
  if (box.active_io_module != no_io_module) {
    encl_update_box_connections();
  } else {
    debug_printf(0, "Enclosure %u has no SEP management\n", index);
    encl_clear_box(index);
    _log_event(event_sep_management_lost, {sep});
  }
  // Has to come after the failover, which gives up on a module that is no longer in service. The
  // comparison spares a record that no longer belongs to this SEP.
  if (box.io_module[module].sep_index == sep) box.io_module[module].state = module_failed;
}

// Failover.

// The LEDs stay as they were.
void carry_control_page_over(uint32_t index, uint32_t from, uint32_t to) {
  const io_module_record* const modules = sas_enclosure[index].io_module;
  const ses_page_set& old_pages = modules[from].ses_pages;
  const ses_page_set& new_pages = modules[to].ses_pages;
  if (!old_pages.ses_control_page || !new_pages.ses_control_page) {
    debug_printf(0, "%s:%u> null control page at sep %02u or next sep %02u\n",
                 "set_new_active_iomodule", __LINE__, modules[from].sep_index,
                 modules[to].sep_index);
    return;
  }
  const uint32_t old_size = old_pages.ses_control_page_size;
  const uint32_t new_size = new_pages.ses_control_page_size;
  if (old_size != new_size) {
    log_error("SES control pages are not the same size, B%02u, current IO:%u, Next IO:%u\n", index,
              from, to);
  }
  // Copies only what fits both pages: with 200 and 160 bytes, the first 160. A difference in size
  // is logged but doesn't stop the failover.
  memcpy(new_pages.ses_control_page, old_pages.ses_control_page, std::min(old_size, new_size));
  sas_enclosure[index].control_page_update_needed = 1;
  drive_led_request_update(every_drive);
}

}  // namespace

// Does nothing unless the given module is the active one. Then the box has no active module until
// the other one has answered and its configuration has been accepted; if either fails, it stays
// without.
void set_new_active_iomodule(uint32_t index, uint32_t module) {
  if (index >= box_count || module >= io_modules_per_box) return;
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.active_io_module != module) return;
  box.active_io_module = no_io_module;
  // Holds for two modules in a box: 0 gives 1, and 1 gives 0.
  const uint32_t other = 1 - module;
  const uint32_t sep = box.io_module[other].sep_index;
  if (box.protocol != box_SES || box.io_module[module].state != module_in_service ||
      !(box.io_module_present_map >> other & 1))
    return;

  // The read is the test of whether the other SEP works, and it also brings that module's status
  // page up to date.
  const bool answers = !command_failed(ses_read_status_into(index, other, held_status));
  if (box.active_io_module != no_io_module) return;  // another one came meanwhile
  if (answers) {
    // The selection comes first because encl_ses_take_configuration reads the pages of whichever
    // module is active. A refusal takes the selection back.
    encl_select_active_io_module(index, other);
    if (!encl_ses_take_configuration(index)) box.active_io_module = no_io_module;
  }
  if (box.active_io_module == no_io_module) {
    debug_printf(0, "Enclosure %u has non operational SEP D%03u\n", index, sep);
    return;
  }
  debug_printf(0, "SEP D%03u is primary for enclosure %u.\n", sep, index);
  carry_control_page_over(index, module, other);
}

// A SEP number of MAX_BMIC_DRIVES or more stands for every claimed module of the box.
void encl_ses_remove_sep(uint32_t index, uint32_t sep) {
  stack_lock_guard lock;
  release_inquiry(sep);
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    const bool concerned = box.io_module_present_map >> module & 1 &&
                           (box.io_module[module].sep_index == sep || sep >= MAX_BMIC_DRIVES);
    if (!concerned) continue;
    free_io_module(index, module);
    box.io_module[module].state = module_removed;
    // With no active module left after the release, the whole box goes and the loop ends.
    // Otherwise only the connections are renewed and the box lives on with its other module.
    if (box.active_io_module == no_io_module) {
      debug_printf(0, "Enclosure %u was removed\n", index);
      return encl_clear_box(index);
    }
    encl_update_box_connections();
  }
  encl_release_inventory(box);
}

void ses_handle_sep_enclosure_hotplug(uint32_t sep, hotplug_action action) {
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[sep];
  const uint32_t parent = parent_of(sep);
  // A SEP behind a fan-out expander is handled as a plain device: it is logged in switch mode and
  // otherwise ignored. Any action but an arrival is logged as a removal here, a failure too.
  if (parent <= last_management_device && pal_device(parent).Flags & device_fan_out_expander) {
    if (!in_switch_mode()) return;
    const bool arrives = action == hotplug_arrival;
    return _log_event(arrives ? event_non_disk_inserted : event_non_disk_removed,
                      {sep, 0, 0, entry.phys_bay_in_box});
  }
  // Without a box there is no module to set up or to release; only the inquiry memory has to go on
  // removal.
  if (entry.box_index >= box_count) {
    if (action == hotplug_removal) release_inquiry(sep);
    return;
  }
  switch (action) {
    case hotplug_removal:
      return encl_ses_remove_sep(entry.box_index, sep);
    case hotplug_arrival:
      return sep_arrived(sep);
    case hotplug_failure:
      return sep_failed(sep);
  }
  debug_printf(0, "%s: D%03u unknown device_hotplug_state 0x%X\n",
               "ses_handle_sep_enclosure_hotplug", sep, uint32_t{action});
}

void encl_ses_refresh_box_of_sep(uint32_t sep) {
  stack_lock_guard lock;
  // The range of the parent is tested before expander_info is asked for it, so the order of these
  // conditions matters. The box index is tested before the mapping for the same reason.
  const uint32_t parent = parent_of(sep);
  if (!startup_discovery_done || pal_device(sep).DeviceType != device_SES ||
      parent > last_management_device || !(expander_info(parent).Flags & expander_in_fan_out_box) ||
      drive_params[sep].box_index >= box_count)
    return;
  encl_ses_map_box(drive_params[sep].box_index);
}
