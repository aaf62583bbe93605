#include "src/ris/state/drive_failure.h"

#include <algorithm>
#include <span>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/sense_data.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/self_test.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/common/failure_notes.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/raid/common/raid_methods.h"
#include "src/resource/shram.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_flush.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint8_t> verbose_failure;

namespace {

// The drive doesn't answer, or isn't worth asking: no record is left on it.
constexpr uint8_t quiet_reasons[] = {failure_timeout,
                                     failure_removed,
                                     failure_init_request_sense,
                                     failure_init_start_unit,
                                     failure_inquiry,
                                     failure_read_capacity,
                                     failure_invalid_capacity,
                                     failure_added_drive_request_sense,
                                     failure_added_drive_start_unit,
                                     failure_init_recovery,
                                     failure_identification,
                                     failure_mode_pages,
                                     failure_missing_phy_link,
                                     failure_inquiry_identification,
                                     failure_too_many_handle_swaps,
                                     failure_metadata_unreadable};
// The drive is sound; it only doesn't fit where it was put.
constexpr uint8_t replacement_reasons[] = {
    failure_replacement_too_small, failure_added_drive_too_small, failure_added_drive_wrong_type,
    failure_replacement_wrong_type};
bool is_among(std::span<const uint8_t> reasons, uint8_t reason) {
  return std::ranges::count(reasons, reason) != 0;
}

// What the log says of a disk that is in its bay, and isn't used. Of one that is kept for its data
// it has said so already.
struct explanation {
  const char* text;
  uint8_t reasons[9];
};
constexpr explanation explanations[] = {
    {"it is too small for its units",
     {failure_replacement_too_small, failure_added_drive_too_small}},
    {"it is of another kind than its units need",
     {failure_replacement_wrong_type, failure_added_drive_wrong_type}},
    {"it doesn't start",
     {failure_init_request_sense, failure_init_start_unit, failure_init_recovery,
      failure_added_drive_request_sense, failure_added_drive_start_unit,
      failure_spin_up_in_recovery, failure_not_ready, failure_not_ready_bad_sense}},
    {"it can't be identified",
     {failure_inquiry, failure_inquiry_identification, failure_not_a_disk, failure_read_capacity,
      failure_invalid_capacity, failure_identification, failure_mode_pages}},
    {"it doesn't answer",
     {failure_timeout, failure_missing_in_save, failure_missing_phy_link, failure_start_up_sweep,
      failure_too_many_handle_swaps, failure_io_freeze_timeout, failure_request_sense_in_recovery,
      failure_reported_by_device_layer, failure_metadata_unreadable}},
    {"it doesn't take what is written",
     {failure_write_protected, failure_writing_configuration, failure_rebuild_write,
      failure_write_after_remap, failure_deferred_write, failure_media_error_repair}},
    {"it has too many errors",
     {failure_error_task_gave_up, failure_medium_error_1, failure_medium_error_2,
      failure_hardware_error, failure_aborted_command, failure_too_many_errors,
      failure_protocol_error, failure_resuming_remap}},
    {"it says that it will fail soon", {failure_predictive}},
    {"a command has failed it", {failure_fail_drive_command, failure_debug_command}},
};

void explain_failure(uint32_t drive, uint8_t reason) {
  for (const explanation& each : explanations) {
    if (!is_among(each.reasons, reason)) continue;
    log_warning("%s isn't used: %s.\n", drive_and_bay(drive).text, each.text);
  }
}

void print_failed_request(uint32_t drive, const preq_struct& request) {
  char serial[sizeof(drive_params_entry::serial_number) + 1] = {};
  std::ranges::copy(drive_params[drive].serial_number, serial);
  debug_printf(0, "Drive serial number .. : %16s\n", serial);
  debug_printf(0, "Drive CDB ............ :");
  for (const uint8_t byte : request.scsi_cdb) debug_printf(0, " 0x%X", byte);
  debug_printf(0, "\n");

  const auto print = [](const char* label, uint8_t value) {
    debug_printf(0, "%s : 0x%X - %u\n", label, value, value);
  };
  const decoded_sense sense = preq_decode_sense(request);
  print("Sense code ...........", sense.asc);
  print("Sense key ............", sense.key);
  print("Sense fru code .......", request.iop_sense_fru_code);
  print("Sense qualifier ......", sense.ascq);
  print("Sense product unique .", request.iop_sense_product_unique);
}

void log_drive_event(event_code event, uint32_t drive, uint8_t reason) {
  _log_event(event, {drive, reason, ris_drive_is_configured(drive),
                     ris_drive_is_spare(drive, any_unit), drive_location(drive)});
}

void report_failure(uint32_t drive, const preq_struct* request, uint8_t reason) {
  log_alert("Fail device: D%03u PR=0x%08p - reason code 0x%X %s\n", drive, request, reason, "");
  explain_failure(drive, reason);
  const drive_params_entry& params = drive_params[drive];
  if (encl_boxes_are_known && (params.drive_present || params.drive_installed)) {
    log_drive_failure(drive, reason);
  }
}

void forget_enclosure_processor(uint32_t device, uint8_t reason) {
  const uint32_t box = drive_params[device].box_index;
  if (box < box_count) {
    if (sas_enclosure[box].protocol == box_SES && reason != failure_removed) {
      encl_note_failed_sep(device);
    }
    return;
  }
  const uint32_t parent = pal_device(device).ActivePath < device_path_count
                              ? device_path(device).ParentDevIndex
                              : device_count;
  if (parent < device_count && pal_device(parent).Flags & device_fan_out_expander) return;
  log_warning("Fail device: SEP box number exceeded maximum box=%u\n", box);
}

void forget_non_disk_device(uint32_t device, uint8_t reason) {
  drive_params_entry& params = drive_params[device];
  if (!params.non_disk_device_present.exchange(0)) return;
  if (params.inquiry.peripheral == peripheral_tape) {
    params.addnl_inq_len = 0;
    if (uint8_t* inquiry = std::exchange(params.addnl_inq_ptr, nullptr)) SHRAM_Free(inquiry);
  } else if (pal_device(device).DeviceType == device_SES) {
    forget_enclosure_processor(device, reason);
  }
}

void take_out_of_service(uint32_t drive, uint8_t reason) {
  drive_params_entry& params = drive_params[drive];
  if (params.drive_present.exchange(0)) params.offline = 0;
  if (reason == failure_removed) params.drive_installed = 0;
  params.init_failure_reason = reason;
  if (!global_ris) return;
  global_ris->disk.device[drive].flags &= ~(ris_device_disk_present | ris_device_other_present);
}

void request_spares_for(uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_member(drive, unit)) request_spare_activation(unit);
  }
}

void update_configuration(uint32_t drive) {
  if (!ris_drive_is_configured(drive)) return;
  ris_evaluate_units_of_drive(drive, host_paths::leave);
  request_spares_for(drive);
  aio_reevaluate_paths();
  // Reads wait for the ERROR task, but only writes for the save. So that task leaves the save to
  // others. If one is under way, save_ris() only has it begin anew, and doesn't wait.
  if (is_error_task(current_task()) && !ris_save_in_progress) {
    ris_save_pending = 1;
  } else {
    save_ris();
  }
}

bool loses_data_without(uint32_t unit, uint32_t drive) {
  const bool serves = ris_drive_is_member(drive, unit) || ris_drive_is_spare(drive, unit);
  return (serves && unit_needs_drive(ris_unit(unit), drive)) ||
         (ris_drive_is_old_member(drive, unit) && unit_needs_drive(ris_previous_unit(unit), drive));
}

void note_lost_cache(uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (loses_data_without(unit, drive)) set_unit_has_lost_data(unit, true);
  }
}

// The lock isn't left until the states have changed, so that no write skips the drive before it is
// held, and no save comes in between.
void take_out_of_units(uint32_t drive, uint8_t reason) {
  if (global_ris) {
    const stack_lock_kept at_once;
    hold_writes_to_units_of(drive);
    if (drive_cache_is_on(drive)) note_lost_cache(drive);
    global_ris->array.last_failure_reason[drive] = reason;
    ris_mark_drive_failed_everywhere(drive);
    have_flushes_do_without(drive);
    ris_update_global_drive_state();
  }
  fail_outstanding_drive_requests(drive);
  media_error_clear_drive(drive);
  update_configuration(drive);
}

// The host that certifies a drive wants to see it whatever it does.
void override_for_certification(uint32_t drive, uint8_t reason) {
  if (!in_hd_cert_mode() || pal_device(drive).DevState & DevState::HOT_REMOVED) return;
  if (drive >= PALMGR.MaxDrivesOnCtlr || reason == failure_removed) return;
  debug_printf(0, "HD_CERT: D%03u overriding failure reason 0x%02X\n", drive, reason);
  drive_params[drive].drive_present = 1;
  drive_params[drive].init_failure_reason = failure_none;
}

bool can_be_examined(uint32_t drive) {
  const PAL_DEVICE_INFO& device = pal_device(drive);
  const uint8_t reason = drive_params[drive].init_failure_reason;
  const bool is_drive = device.DeviceType == device_SATA || device.DeviceType == device_SAS ||
                        device.DeviceType == device_NVMe;
  // The entry of a member that was missing at the start has a type, too, but no path.
  return is_drive && device.PathsPresent && !(device.DevState & DevState::blocked) &&
         !is_among(quiet_reasons, reason) && !is_among(replacement_reasons, reason) &&
         reason != failure_wrong_replacement &&  // it is left as it is
         !in_switch_mode() && task_may_wait_for_drives();
}

void stop_device(uint32_t drive) {
  PAL_API_ClearDeviceState(drive, DevState::UNDER_HANDLE_SWAP);
  if (can_be_examined(drive)) {
    save_failed_drive_acl_data_and_run_dst(drive, drive_params[drive].init_failure_reason);
  } else {
    PAL_API_SetDeviceState(drive, DevState::FAILED);
    restart_drive_queue(drive);  // for requests that came since its queue was emptied: they end now
  }
}

void tell_direct_path(uint32_t drive) {
  const bool hosts_drive = drive_params[drive].drive_present && IoPathVars.connectors_all_hba;
  if ((IoPathVars.connectors_all_raid && !hosts_drive) || in_switch_mode()) return;
  aio_notify_host(aio_change::other);
}

}  // namespace

void hold_writes_to_units_of(uint32_t drive) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_new_or_old_member(drive, unit)) {
      ris_hold_writes_until_saved(unit);
    }
  }
}

bool unit_needs_drive(const logical_cfg& layout, uint32_t drive) {
  const auto tolerated = raid_methods_of(layout).drive_loss_tolerated;
  return layout.drive_state[drive] == drive_good && tolerated && !tolerated(drive, layout);
}

bool removal_loses_data(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    if (loses_data_without(unit, drive)) return true;
  }
  return false;
}

bool has_copies_elsewhere(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    if (ris_drive_is_new_or_old_member(drive, unit) &&
        is_parity_level(ris_unit(unit).fault_tolerance_mode)) {
      return false;
    }
  }
  return !removal_loses_data(drive);
}

void note_block_lost_in_flush(const preq_struct& flush) {
  const uint32_t drive = flush.actual_drive;
  stack_lock_guard lock;
  if (removal_loses_data(drive)) return fail_next_flush_of_units_of(drive);
  const bool is_in_use =
      drive_params[drive].drive_present && ris_drive_is_new_or_old_member(drive, any_unit);
  if (is_in_use && error_task_may_help(flush)) drive_queues[drive].has_stale_block = 1;
}

void fail_next_flush_of_units_of(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_new_or_old_member(drive, unit)) set_unit_has_lost_data(unit, true);
  }
}

bool flush_spoils_copy(const preq_struct& request) {
  const uint32_t drive = request.actual_drive;
  return flush_has_lost_data(request) && !removal_loses_data(drive) &&
         ris_drive_is_new_or_old_member(drive, any_unit);
}

void log_drive_failure(uint32_t drive, uint8_t reason) {
  log_drive_event(event_drive_failed, drive, reason);
}

void log_failures_of_start() {
  stack_lock_guard lock;
  encl_boxes_are_known = 1;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    const uint8_t reason = drive_params[drive].init_failure_reason;
    if (reason && pal_device(drive).DevPresStatus == 1) log_drive_failure(drive, reason);
  }
}

void fail_device(uint32_t drive, const preq_struct* request, uint8_t reason) {
  stack_lock_guard lock;
  if (drive >= MAX_BMIC_DRIVES) {
    log_alert("Fail device: Invalid drive D%03u\n", drive);
    return;
  }
  if (verbose_failure && request) print_failed_request(drive, *request);
  if (reason == failure_none) {
    log_alert("Fail device: Caller did not specify failure reason!\n");
    reason = failure_no_reason_given;
  }
  if (IoPathVars.diags_options & diags_never_fail_drives) return;
  if (new_drive_is_left_for_later(drive)) return;

  report_failure(drive, request, reason);
  if (reason == failure_removed) {
    encl_drop_notes(drive);
  } else if (drive_params[drive].drive_present) {
    encl_note_for_carrier(drive, reason, tray_data_drive_failed);
  }
  forget_non_disk_device(drive, reason);

  rebuild_forget_drive_locked(drive);
  take_out_of_service(drive, reason);
  const uint32_t arrival = pal_device(drive).UpdateCntr;
  take_out_of_units(drive, reason);

  override_for_certification(drive, reason);
  // The save may have waited for another drive, and a new one may have come in place of this one.
  if (pal_device(drive).UpdateCntr == arrival) stop_device(drive);
  drive_led_request_update(drive);
  tell_direct_path(drive);
}

void fail_predecessor_of(uint32_t drive) {
  stack_lock_guard lock;
  report_failure(drive, nullptr, failure_removed);
  rebuild_forget_drive_locked(drive);
  take_out_of_units(drive, failure_removed);
}

void predictive_fail_device(uint32_t drive) {
  stack_lock_guard lock;
  if (drive >= MAX_BMIC_DRIVES) {
    log_alert("Predictive fail device: Invalid drive number D%03u\n", drive);
    return;
  }
  if (ris_drive_cfg_flags() & drive_cfg_predictive_failure_fails_drive) {
    return fail_device(drive, nullptr, failure_predictive);
  }
  drive_params_entry& params = drive_params[drive];
  if (!params.drive_present || std::exchange(params.predictive_failure_logged, 1)) return;

  log_alert("Predictive fail device: D%03u\n", drive);
  log_drive_event(event_drive_failure_imminent, drive, failure_predictive);
  request_spares_for(drive);
  save_ris();
  drive_led_request_update(every_drive);
  if (std::exchange(params.predictive_failure_save_tray_data, 0)) {
    encl_note_for_carrier(drive, failure_none, tray_data_failure_predicted);
  }
}

bool drive_failed_as_unfit(uint32_t drive) {
  return is_among(replacement_reasons, drive_params[drive].init_failure_reason);
}

bool ris_set_unit_drive_state(uint32_t unit, uint32_t drive, uint8_t state, uint8_t layouts) {
  stack_lock_guard lock;
  if (!global_ris || unit >= unit_count || drive >= image_drive_slots) return false;
  if (layouts & current_layout) ris_unit(unit).drive_state[drive] = state;
  if (layouts & layout_before_expansion && expand_unit_is_queued(unit)) {
    ris_previous_unit(unit).drive_state[drive] = state;
  }
  return true;
}

bool ris_mark_drive_failed_everywhere(uint32_t drive) {
  stack_lock_guard lock;
  constexpr uint8_t both = current_layout | layout_before_expansion;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!ris_set_unit_drive_state(unit, drive, drive_failed, both)) return false;
  }
  return true;
}
