#include "src/drive/common/discovery.h"

#include <algorithm>
#include <array>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/hw/pci_link.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/bkgnd/pause.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/bypass.h"
#include "src/core/device_port.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/issue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/display/subcomponents.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/phy_settings.h"
#include "src/drive/common/setup/identify.h"
#include "src/drive/common/setup/sweep.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/hot_plug.h"
#include "src/hw/board/board.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/event_task.h"
#include "src/parse/error_task.h"
#include "src/parse/management_task.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/resource/xrram.h"
#include "src/ris/image/device_records.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/save.h"
#include "src/ris/load/late_disks.h"
#include "src/ris/load/load_config.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/volume_state.h"
#include "src/task_management/task_management.h"
#include "src/tasks/intake/put_off.h"
#include "src/tasks/intake/rest_limit.h"

interlocked<uint8_t> startup_discovery_done;
interlocked<uint8_t> discovery_in_progress;
interlocked<uint8_t> rescan_under_way;
uint8_t devices_enabled = 1;
uint8_t dual_domain_detected;
uint8_t swapped_cables;

namespace {

pal_manager_configuration device_table_configuration;  // as at the start
bool discovery_completed;                              // guarded by the stack lock

void reset_device_tables(entry_part part) {
  constexpr uint32_t acl_buffer_sectors = 8;
  stack_lock_guard lock;
  for (uint32_t device = 0; device < MAX_BMIC_DRIVES; device++) {
    if (device != controller_sep) drive_params[device].drive_present = 0;
  }
  PAL_MGR_Init(device_table_configuration);
  tmf_remove_device_records(tmf_every_device);
  encl_reset_boxes(part == entry_part::all ? boxes_to_reset::all_but_backplanes
                                           : boxes_to_reset::all);
  for (uint32_t device = 0; device < MAX_BMIC_DRIVES; device++) {
    if (device == controller_sep) continue;
    drive_params_clear_entry(device, part);
    // A counter without its control word would never count again.
    if (part == entry_part::all) mp_reset_drive(device, mp_reset::full);
    free_sub_component_info(device);
    void*& acl_buffer = drive_params[device].acl_buffer;
    xrram_node* kept_for_good;
    if (!acl_buffer) acl_buffer = XRRAM_Alloc(acl_buffer_sectors, &kept_for_good, 1);
  }
}

void set_discovery_in_progress(bool on) {
  stack_lock_guard lock;
  discovery_in_progress = on;
}

// What becomes of a tool's commands that drives still work on. One such as an erase may take hours.
enum class tool_commands : uint8_t { have_priority, are_aborted };

// A discovery gives the drives new handles, so they finish their commands first. No deferred work
// is done meanwhile: it could come to wait for memory that only the requests in the stopped queues
// can give back.
bool drives_come_to_rest(const rest_limit& limit, tool_commands long_ones) {
  constexpr uint32_t time_for_a_download = 10 * ticks_per_second;
  const uint32_t begun = OS_time_get();
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    for (bool was_reset = false; drive_queues[drive].outstanding != 0; sleep_ticks(1)) {
      if (limit.is_over()) return false;
      if (was_reset || !drive_runs_long_host_command(drive)) continue;
      if (long_ones == tool_commands::have_priority) return false;
      if (OS_time_get() - begun < time_for_a_download) continue;
      PAL_API_ResetDevice(drive, the_active_path);
      was_reset = true;
    }
  }
  return true;
}

void restart_drive_queues() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) restart_drive_queue(drive);
}

// Requests that wait for their drives keep their buffers until the discovery is over.
bool has_memory_for_discovery() {
  constexpr uint32_t most_bytes_at_once = 2 * ris_blank_test_bytes;
  return XRRAM_Largest_Free() >= most_bytes_at_once / block_size;
}

// The other tasks that work on drives by their indexes come to rest first, since an index may soon
// stand for another drive. From here on the events of devices wait.
bool try_to_stop_drives() {
  stack_lock_guard lock;
  if (!has_memory_for_discovery()) return false;
  // After the look at the memory, which leaves the lock for a moment: a removal that came between
  // these checks and the pause would hold our own commands for ever.
  const stack_lock_kept at_once;
  if (pal_events_are_pending() || error_tasks_are_busy() || ris_save_in_progress ||
      management_task_is_busy() || drive_leds_are_written()) {
    return false;
  }
  pause_event_task();
  set_discovery_in_progress(true);
  return true;
}

void let_others_go_on() {
  bkgnd_resume_after_config();
  rescan_under_way = 0;
}

// False: nothing has changed. A drive is busy for a tool, or something never ends.
bool take_drives_over(tool_commands long_ones) {
  const rest_limit limit;
  rescan_under_way = 1;
  // Needed even if the host has held events back: its pause of the background may be over, since
  // waking from sleep ends that, but not the hold.
  if (bkgnd_pause_for_config(limit) && limit.wait_until(try_to_stop_drives)) {
    if (drives_come_to_rest(limit, long_ones)) return true;
    set_discovery_in_progress(false);
    restart_drive_queues();
    resume_event_task();
  }
  let_others_go_on();
  log_error("The devices can't be scanned: a drive is busy\n");
  return false;
}

// What a discovery has to remember of a configured drive's index. While events were held back,
// nobody was told of drives that were pulled or plugged in.
struct bay_record {
  bool in_service;
  bool was_vacated;  // a drive that is found there is new to its units
  bool cache_was_on;
  uint8_t root_index;
  uint64_t handle;
  uint32_t fingerprint;
};
using bay_records = std::array<bay_record, MAX_BMIC_DRIVES>;

bay_records remember_configured_bays_locked() {
  REQUIRE_STACK_LOCK();
  bay_records bays = {};
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!ris_drive_is_configured(drive)) continue;
    const PAL_DEVICE_INFO& device = pal_device(drive);
    const PAL_DEVICE_PATH& path = device.Path[device.ActivePath % device_path_count];
    const bool vacated = device.DevPresStatus != 1 || device.DevState & DevState::HOT_REMOVED ||
                         device.Flags & device_awaits_event_task;
    bays[drive] = {.in_service = drive_params[drive].drive_present != 0,
                   .was_vacated = vacated,
                   .cache_was_on = drive_cache_is_on(drive),
                   .root_index = path.RootIndex,
                   .handle = path.Handle,
                   .fingerprint = drive_fingerprint(drive)};
  }
  return bays;
}

bay_records empty_tables_but_remember_bays() {
  stack_lock_guard lock;
  const bay_records bays = remember_configured_bays_locked();
  reset_device_tables(entry_part::all);
  return bays;
}

// A drive that is back has missed no write, since those have waited for it. A stranger at its index
// must not be taken for it, and is its replacement only if it was seen to leave.
void check_drive_found_again(uint32_t drive, bay_record& bay) {
  const drive_params_entry& entry = drive_params[drive];
  // A removal that found the table empty has left no other trace.
  if (PAL_API_DevHandleToIndex(bay.handle, bay.root_index) != drive) bay.was_vacated = true;
  if (entry.init_failure_reason) return;
  // One that was refused is set up like the others, and must be refused again.
  if (entry.drive_present && !valid_replacement_type(drive)) {
    return fail_device(drive, nullptr, failure_added_drive_wrong_type);
  }
  if (entry.drive_present && !valid_replacement_size(drive)) {
    return fail_device(drive, nullptr, failure_added_drive_too_small);
  }
  if (!bay.in_service) return;
  if (!drive_or_non_disk_present(drive)) return fail_device(drive, nullptr, failure_removed);
  if (entry.drive_present) {
    const bool lost_writes = bay.was_vacated && bay.cache_was_on;
    if (drive_fingerprint(drive) == bay.fingerprint && !lost_writes) {
      bay.was_vacated = false;
      return;
    }
    if (bay.was_vacated) return fail_predecessor_of(drive);
  }
  fail_device(drive, nullptr, failure_wrong_replacement);
}

void fail_drives_not_found_again(bay_records& bays) {
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (ris_drive_is_configured(drive)) check_drive_found_again(drive, bays[drive]);
    if (!drive_or_non_disk_present(drive)) fail_outstanding_drive_requests(drive);
  }
}

void let_units_use_the_drives() {
  {
    stack_lock_guard lock;
    set_discovery_in_progress(false);
    ris_evaluate_units_after_discovery();
  }
  restart_drive_queues();
}

// What the events would have brought about, and what setting the drives up has undone.
void finish_rescan(const bay_records& bays) {
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    ris_note_late_disk(drive);
    if (!bays[drive].was_vacated || !drive_params[drive].drive_present) continue;
    ris_update_device_record(drive);
    encl_reintegrate_drive(drive);
  }
  drive_set_write_cache_all();
  encl_init_needed = 1;
}

// An enclosure's processor sits behind an expander, even if that hasn't shown itself.
void note_expanders_of_enclosures() {
  stack_lock_guard lock;
  for (uint32_t device = 0; device < MAX_BMIC_DRIVES; device++) {
    const drive_params_entry& entry = drive_params[device];
    if (entry.non_disk_device_present && (pal_device(device).DeviceType == device_SES ||
                                          entry.inquiry.peripheral == peripheral_enclosure)) {
      PALMGR.AddnlFlags |= addnl_flag_expander_seen;
    }
  }
}

bool expander_was_seen() {
  stack_lock_guard lock;
  return PALMGR.AddnlFlags & addnl_flag_expander_seen;
}

bool belongs_to_io_module(uint32_t expander) {
  for (uint32_t box = 0; box < box_count; box++) {
    if (encl_get_io_module_of_expander(box, expander) != no_io_module) return true;
  }
  return false;
}

bool serves_bays(uint32_t expander) {
  const PAL_EXP_INFO& info = expander_info(expander);
  const uint32_t phys = std::min<uint32_t>(pal_device(expander).NumPhys, device_phy_limit);
  for (uint32_t phy = 0; phy < phys; phy++) {
    if (info.Conn_ID[phy].DeviceSlotNum && info.PhyRouteAttr[phy] != route_vacant) return true;
  }
  return false;
}

// Drives that can be reached in two ways, on a board that has too few connectors for that.
bool has_dual_domain() {
  if (hw_board.internal_connector_count > 1 || hw_board.external_connector_count > 1) return false;
  stack_lock_guard lock;
  for (uint32_t index = PALMGR.MgmtDevEndIndex; index <= last_management_device; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (device.DevPresStatus != 1 || device.DeviceType != device_EXP) continue;
    if (device.PathsPresent > 1) return true;
    if (find_expander_in_same_box(index) < device_not_found &&
        !(device.Flags & device_fan_out_expander) && belongs_to_io_module(index) &&
        serves_bays(index)) {
      return true;
    }
  }
  return false;
}

// False, with all devices disabled, for what this board can't serve.
bool accept_topology() {
  const auto refuse = [](const char* reason) {
    log_alert("Disabled all devices because %s\n\n", reason);
    disable_all_devices();
    return false;
  };
  note_expanders_of_enclosures();
  if (expander_was_seen()) return refuse("an expander was detected");
  if (!encl_validate_sas_cabling()) {
    swapped_cables |= 1;
    return refuse("SAS cabling is invalid");
  }
  debug_printf(0, "SAS cabling: OK\n\n");
  if (has_dual_domain()) {
    dual_domain_detected = 1;
    return refuse("dual domain was detected");
  }
  return true;
}

void show_bandwidths() {
  pci_show_link_if_changed();
  debug_printf(0, "SAS phy bandwidth (MB/s) = %u\n", phy_useful_bandwidth());
  debug_printf(0, "\n");
}

bool is_on_raid_connector(uint32_t drive) {
  if (IoPathVars.connectors_all_hba) return false;
  return IoPathVars.connectors_all_raid ||
         connector_mode_of(get_device_port(drive, the_active_path)) == connector_mode_raid;
}

// Such a drive may hold a configuration, so the host can't have it either.
void fail_unreadable_host_drives() {
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (entry.drive_present && !entry.disk_RIS_read_success && !is_on_raid_connector(drive) &&
        !ris_drive_is_configured(drive)) {
      fail_device(drive, nullptr, failure_start_up_sweep);
    }
  }
}

}  // namespace

void device_table_init() {
  device_table_configuration = {.root_count = host_adapter_count,
                                .drive_count = MAX_BMIC_DRIVES,
                                .direct_attached_count = hw_board.max_direct_attached,
                                .management_ratio_numerator = 7,
                                .management_ratio_denominator = 16};
  PAL_MGR_Init(device_table_configuration);
}

void startup_device_discovery() {
  if (hw_board.requires_host_to_configure_SAS_phys && pal_roots[0].PhyEnable == 0) return;
  if (!discover_devices()) {
    debug_printf(0, "Device discovery failed; aborting...\n");
    return;
  }
  if (!accept_topology()) return;
  startup_discovery_done = 1;
  check_phy_errors();
  show_bandwidths();
  mp_read_raid_drive_logs();

  while (!startup_complete) sleep_ticks(1);
  load_config();
  drive_set_write_cache_all();
  fail_unreadable_host_drives();
  if (!in_switch_mode()) check_phy_errors();
  discovery_complete();
}

bool discover_devices() {
  const bool is_rescan = startup_discovery_done;
  set_discovery_in_progress(true);
  bay_records bays = empty_tables_but_remember_bays();
  if (PAL_API_DiscoverDevices() != 0) {
    set_discovery_in_progress(false);
    disable_all_devices();
    return false;
  }
  identify_present_devices();
  discovery_spin_up_drives();
  fail_drives_not_found_again(bays);
  let_units_use_the_drives();

  check_phy_errors();
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    encl_read_subcomponent_info(device);
  }
  if (is_rescan) finish_rescan(bays);
  return true;
}

rescan_result rescan_devices() {
  // While events are missed, units may wait for members that are back.
  const bool is_urgent = disable_hotplug_events & hotplug_event_missed;
  if (!is_urgent && scan_would_take_long()) return rescan_result::refused;
  const bypass_pause no_new_commands;
  if (!take_drives_over(is_urgent ? tool_commands::are_aborted : tool_commands::have_priority)) {
    return rescan_result::refused;
  }
  {
    stack_lock_guard lock;
    disable_hotplug_events = 0;  // none is dropped any more
  }
  const bool found = discover_devices();
  if (found) mp_read_raid_drive_logs();
  resume_event_task();
  let_others_go_on();
  if (!found) return rescan_result::failed;
  show_devices();
  drive_led_request_update(every_drive);
  return rescan_result::done;
}

bool set_up_devices_again(void (*set_up)(uint32_t device), uint32_t device) {
  const bypass_pause no_new_commands;
  if (!take_drives_over(tool_commands::have_priority)) return false;
  bay_records bays;
  {
    stack_lock_guard lock;
    bays = remember_configured_bays_locked();
  }
  set_up(device);
  fail_drives_not_found_again(bays);
  let_units_use_the_drives();
  drive_set_write_cache_all();
  resume_event_task();
  let_others_go_on();
  return true;
}

void disable_all_devices() {
  const PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  if (root && root->ShutdownAdapter) root->ShutdownAdapter(root->RootIndex);
  {
    stack_lock_guard lock;
    disable_hotplug_events = hotplug_held_back;
    devices_enabled = 0;
    if (global_ris) ris_free_metadata();
  }
  reset_device_tables(entry_part::presence);
  startup_discovery_done = 0;
}

void discovery_complete() {
  {
    stack_lock_guard lock;
    if (discovery_completed || IoPathVars.connectors_all_hba) return;
    discovery_completed = true;
  }
  restart_cache(1);
  stack_lock_guard lock;
  cache.disable_flush_task = 0;
  open_drive_error_logs();
}
