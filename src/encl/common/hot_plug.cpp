#include "src/encl/common/hot_plug.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/issue.h"
#include "src/core/spin_down.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/display/subcomponents.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/expanders.h"
#include "src/drive/common/self_test.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/entries.h"
#include "src/pal/event_buffers.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/load/late_disks.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/scsi_targets/controller/sequential_devices.h"
#include "src/tasks/io_path.h"

uint32_t hot_plug_drive = MAX_BMIC_DRIVES;

namespace {

bool may_be_left_for_later;  // the drive that is being added; guarded by the stack lock

void end_setup() {
  hot_plug_drive = drive_left_for_later = MAX_BMIC_DRIVES;
  may_be_left_for_later = false;
}

drive_setup_buffer event_task_buffer() {
  return drive_setup_buffer(pal_event_buffer.transfer, drive_setup_buffer_size);
}

bool has_drive_type(uint32_t device) { return is_drive_type(pal_device(device).DeviceType); }

bool is_disk(uint32_t device) {
  const uint8_t type = drive_params[device].inquiry.peripheral & peripheral_type_mask;
  return type == peripheral_disk || type == peripheral_zoned_disk;
}

// One that doesn't say what it is counts as a disk: somebody has to find it.
bool may_be_disk(uint32_t device) {
  const uint8_t type = drive_params[device].inquiry.peripheral & peripheral_type_mask;
  return has_drive_type(device) && (is_disk(device) || type == peripheral_unknown);
}

bool is_present_tape(uint32_t device) {
  return drive_params[device].non_disk_device_present &&
         (drive_params[device].inquiry.peripheral & peripheral_type_mask) == peripheral_tape;
}

bool is_on_own_phy(uint32_t device) {
  return pal_device(device).Flags & (device_on_controller_phy | device_on_board_expander_phy);
}

bool on_board_expander_manages_bays() {
  return hw_board.number_of_onboard_expander && hw_board.onboard_expanders[0].config & 1;
}

bool zoning_reported() { return PALMGR.Flags & manager_zoning_reported; }

void tell_backplane(uint32_t drive, hotplug_action action) {
  const uint32_t box = drive_params[drive].box_index;
  if (box < box_count && sas_enclosure[box].protocol == box_I2C_TARVO) {
    tarvo_update_enclosure_drive_info(drive, action);
  } else {
    yc_update_enclosure_drive_info(drive, action);
  }
}

// Contacts bounce, and the drive needs time to start. But a removal, for which the host waits,
// comes first.
void let_settle(uint32_t device) {
  constexpr uint32_t settling_time = 10 * ticks_per_second;
  while (OS_time_get() - pal_device(device).Time <= settling_time && !IoPathVars.driver_disabled) {
    sleep_ticks(1);
  }
}

void place_in_bay(uint32_t drive) {
  drive_params_entry& entry = drive_params[drive];
  if (!is_on_own_phy(drive)) {
    if (!zoning_reported()) encl_drive_slot_hotplug(drive, hotplug_arrival);
  } else if (entry.box_index == no_box) {
    entry.drive_installed = 1;
  } else if (on_board_expander_manages_bays()) {
    encl_drive_slot_hotplug(drive, hotplug_arrival);
  } else {
    tell_backplane(drive, hotplug_arrival);
  }
  if (entry.box_index >= box_not_yet_known)
    encl_set_direct_attached_bay(drive, bay_occupancy::installed);
}

// Returns the index under which it is known from now on.
uint32_t move_to_lasting_index(uint32_t device, uint8_t old_bay) {
  device = PAL_MGR_MoveToPersistentEntry(device);
  if (!zoning_reported()) return device;
  if (!hw_board.is_lorvik_mezz && device < PALMGR.MaxDrivesOnCtlr) {
    device = move_drive_to_missing_position(device, old_bay);
  }
  if (has_drive_type(device) && !is_present_tape(device)) {
    const uint32_t parent = device_path(device).ParentDevIndex;
    if (parent <= last_management_device) smp_expander_setup(parent);
    encl_drive_slot_hotplug(device, hotplug_arrival);
  }
  return device;
}

void bring_up_sequential_device(uint32_t device) {
  drive_params_entry& entry = drive_params[device];
  if (!drive_is_tape(device) && !drive_is_optical(device)) return;
  if (command_failed(internal_request_sense(device, pal_event_lreq))) {
    return fail_device(device, pal_event_lreq->physical, failure_added_drive_request_sense);
  }
  entry.non_disk_device_present = 1;
  _log_event(event_non_disk_inserted, {device, 0, 0, entry.phys_bay_in_box});
}

void count_in_bay(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (entry.phys_bay_in_box == no_bay) return;
  const uint32_t bay = is_on_own_phy(drive) || zoning_reported()
                           ? entry.phys_bay_in_box
                           : entry.ses_array_elem_index_1based;
  if (entry.box_index >= box_count) {
    if (is_on_own_phy(drive)) return;  // there is no backplane
    log_alert("invalid box index (%u) for D%03u added to bay %u\n", entry.box_index, drive, bay);
    return;
  }
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
  if (box.present && box.bay_hotplug_cnt && bay >= 1 && bay <= box.bay_count)
    box.bay_hotplug_cnt[bay - 1]++;
}

void take_in_disk(uint32_t drive) {
  // The image has to go on naming the drive that its unit looks for in this bay.
  if (ris_drive_belongs_elsewhere(drive)) return ris_keep_drive(drive, kept_for::its_own_bay);
  drive_params_entry& entry = drive_params[drive];
  if (drive_carrier_is_suspect(drive)) {
    log_suspect_carrier(drive);
  } else {
    save_yarrow_carrier_tray_data(drive, 0, tray_data_drive_found);
  }
  ris_update_device_record(drive);
  count_in_bay(drive);
  entry.hot_plugs++;
  mp_drive_inserted(drive, pal_event_lreq);
  ris_note_late_disk(drive);
  drive_check_model_quirks(drive);
  // Comes last: a unit that has been made during the set-up misses the drive, too.
  if (ris_drive_is_configured(drive)) encl_reintegrate_drive(drive);
}

void bring_up(uint32_t device) {
  if (drive_params[device].init_failure_reason) return;
  if (is_disk(device)) {
    encl_bring_up_drive(device, event_task_buffer());
  } else {
    bring_up_sequential_device(device);
  }
}

void take_in(uint32_t device) {
  drive_params_entry& entry = drive_params[device];
  if (entry.drive_present) return take_in_disk(device);
  if (!entry.non_disk_device_present) return;
  entry.hot_plugs++;
  if (ris_drive_is_configured(device)) fail_device(device, nullptr, failure_wrong_replacement);
}

// Has the drive added anew later. Until then its bay stays dark, and no event tells of the drive.
void add_later(uint32_t device) {
  drive_params_entry& entry = drive_params[device];
  entry.drive_present = entry.non_disk_device_present = entry.drive_installed = 0;
  end_setup();
  aio_reevaluate_paths();
  postpone_arrival(device);
}

void drive_added(uint32_t device) {
  stack_lock_guard lock;
  let_settle(device);
  // Pulled again. The host's requests wait for its removal, so no time is spent on retries.
  if (pal_device(device).DevState & DevState::HOT_REMOVED) return;
  if (IoPathVars.driver_disabled) return postpone_arrival(device);
  const uint8_t old_bay = drive_params[device].phys_bay_in_box;
  hot_plug_drive = device;
  may_be_left_for_later = true;
  test_unit_ready_with_retries(device, pal_event_lreq, true);
  identify_device(device, *pal_event_lreq, event_task_buffer());
  // If the background has found the drive in its bay meanwhile, a failure is reported already.
  const bool has_place = drive_params[device].drive_installed;
  if (new_drive_is_left_for_later(device)) return add_later(device);
  if (may_be_disk(device)) place_in_bay(device);
  const uint32_t first_index = device;
  hot_plug_drive = device = move_to_lasting_index(device, old_bay);
  if (new_drive_is_left_for_later(first_index)) return add_later(device);
  const uint8_t failure = drive_params[device].init_failure_reason;
  if (failure && !has_place) log_drive_failure(device, failure);  // only now is its bay known
  if (in_switch_mode()) {
    end_setup();
    return _log_event(event_drive_inserted, {device, 0, 0, drive_location(device)});
  }

  // Its counters are not the drive's own until the monitoring has taken it over.
  monitor_insert_countdown = UINT8_MAX;
  bring_up(device);
  if (new_drive_is_left_for_later(device)) return add_later(device);
  may_be_left_for_later = false;
  take_in(device);
  end_setup();
  // A member may have failed while this spare couldn't stand in yet.
  if (ris_drive_is_spare(device, any_unit)) request_spare_activation(any_unit);

  drive_params_entry& entry = drive_params[device];
  entry.hot_added = 1;
  if (entry.box_index < box_count && !drive_is_direct_attached(device)) {
    sas_enclosure[entry.box_index].control_page_update_needed = 1;
  }
  drive_led_request_update(device);
  if (entry.init_failure_reason) return;
  debug_printf(0, "New Device: ");
  show_device_row(device, columns_identity);
}

void sep_added(uint32_t device) {
  {
    stack_lock_guard lock;
    identify_device(device, *pal_event_lreq, event_task_buffer());
    device = PAL_MGR_MoveToPersistentEntry(device);
    ses_handle_sep_enclosure_hotplug(device, hotplug_arrival);
  }
  encl_read_subcomponent_info(device);
}

void log_drive_removal(uint32_t drive) {
  pal_device(drive).Flags &= ~uint32_t{device_path_hot_removed};
  _log_event(event_drive_removed, hot_plug_event_data(drive));
  if (const uint32_t slot = std::exchange(dot_drive_to_offset[drive], 0))
    dot_offset_to_drive[slot] = no_such_drive;
}

void vacate_bay(uint32_t device) {
  drive_params_entry& entry = drive_params[device];
  if (entry.box_index >= box_count) {
    if (is_on_own_phy(device)) entry.drive_installed = 0;
  } else if (is_on_own_phy(device) && !on_board_expander_manages_bays()) {
    tell_backplane(device, hotplug_removal);
  } else if (sas_enclosure[entry.box_index].protocol == box_SES) {
    encl_ses_slot_hotplug(hotplug_removal, device);
  } else if (sas_enclosure[entry.box_index].protocol == box_unmanaged) {
    entry.drive_installed = 0;
  }
}

}  // namespace

event_data hot_plug_event_data(uint32_t drive) {
  return {drive, ris_drive_is_configured(drive), ris_drive_is_spare(drive, any_unit),
          drive_location(drive)};
}

void leave_new_drive_for_later() {
  if (may_be_left_for_later) drive_left_for_later = hot_plug_drive;
}

bool new_drive_is_left_for_later(uint32_t drive) { return drive == drive_left_for_later; }

bool drive_is_being_set_up(uint32_t drive) { return drive == hot_plug_drive; }

void encl_device_added(uint32_t device) {
  uint8_t type;
  {
    stack_lock_guard lock;
    drive_params[device].drive_spin_state = drive_spinning;
    type = pal_device(device).DeviceType;
  }
  if (type == device_EXP) return encl_expander_added(device);
  if (type == device_SES) return sep_added(device);
  drive_added(device);
}

void encl_device_removed(uint32_t device, uint32_t path) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[device];
  const uint8_t type = pal_device(device).DeviceType;
  if (is_present_tape(device)) {
    _log_event(event_non_disk_removed, {device, 0, 0, entry.phys_bay_in_box});
  } else if (has_drive_type(device)) {
    log_drive_removal(device);
  } else if (type == device_EXP) {
    encl_expander_removed(device, path);
  }

  const bool has_counters = !entry.non_disk_device_present && type != device_SES;
  if (drive_or_non_disk_present(device)) {
    fail_device(device, nullptr, failure_removed);
    memset(entry.drive_key_name, 0, sizeof entry.drive_key_name);
    memset(entry.short_drive_key_name, 0, sizeof entry.short_drive_key_name);
  }
  drive_forget_self_test(device);
  if (has_counters) mp_increment_counter(device, mp_hot_plug_count);

  if (type == device_SES) {
    ses_handle_sep_enclosure_hotplug(device, hotplug_removal);
  } else if (type != device_EXP) {
    vacate_bay(device);
  }
  drive_led_request_update(device);
  free_sub_component_info(device);
}

void encl_report_missing_phy_link(uint32_t index, uint32_t drive, uint32_t bay) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  debug_printf(0, "Found missing PHY link for D%03u at [%02u]%.8s:%02u:%02u\n", drive, index,
               box.connector_name, box.box_on_port, bay);
  drive_params[drive].drive_installed = 1;
  auto& reason = drive_params[drive].init_failure_reason;
  if (!reason) {
    fail_device(drive, nullptr, failure_missing_phy_link);
  } else if (reason != failure_missing_phy_link) {
    reason = failure_missing_phy_link;  // the old one is of the drive that was here before
    log_drive_failure(drive, reason);
  }
  drive_led_request_update(drive);
  constexpr uint8_t only_module_1 = 2;
  if (box.protocol == box_SES && box.io_module_present_map == only_module_1)
    box.flags |= box_missing_phy_link;
}

void encl_fill_event_box_bay(PALMGR_EVT& event) {
  stack_lock_guard lock;
  uint32_t device = device_not_found;
  const uint32_t path = PAL_API_DevHandleToPath(event.handle, event.root_index, &device);
  constexpr uint32_t nowhere = no_box << 8 | no_bay;
  event.detail.path_lost = {device < device_not_found ? drive_location(device) : nowhere, device,
                            path};
  PALMGR.Flags |= manager_check_redundant_paths;
}
