#include "src/drive/common/drive_leds.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/controller_features.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/device_table.h"
#include "src/resource/preq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/task_table.h"

event_group led_events;
blink_record blink_request;  // guarded by the stack lock

namespace {

uint32_t blink_start_time;  // guarded by the stack lock, as the next
bool leds_are_written;

enum class led_request : uint8_t { none, some_drives, all_drives };

spin_lock led_update_lock;  // guards the request and every drive's `update_needed`
led_request led_update_request;

constexpr uint32_t ticks_per_tenth = ticks_per_second / 10;
constexpr uint16_t blink_fixed_length = offsetof(blink_record, drive);

enum class fault_led : uint8_t { off, fault, predictive };
enum class activity_led : uint8_t { inactive, normal, rebuild };

bool has_global_state(uint32_t drive, drive_state state) {
  return global_ris && global_ris->array.global_drive_state[drive] == state;
}

// The bay holds something to show the state of.
bool has_leds_to_show(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  return drive_counts_as_present(drive) || pal_device(drive).DevState & DevState::FAILED ||
         (entry.drive_installed && !entry.non_disk_device_present);
}

fault_led decide_fault(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const bool failed = has_global_state(drive, drive_failed);
  const bool out_of_service =
      !entry.drive_present || (!entry.offline && failed && ris_drive_is_configured(drive));
  if (!entry.non_disk_device_present && out_of_service) {
    const bool empty_bay_shows = ctlr_feature_record.fault_led_of_missing_member && failed &&
                                 ris_drive_is_new_or_old_member(drive, any_unit);
    const bool lit = (entry.drive_installed || empty_bay_shows) && drive != hot_plug_drive;
    return lit ? fault_led::fault : fault_led::off;
  }
  if (IoPathVars.abnormal_volume_state) return fault_led::off;
  switch (drive_predictive_led(drive)) {
    case predictive_led::lit_in_carrier:
    case predictive_led::lit_redundant:
    case predictive_led::lit_unconfigured:
      return fault_led::predictive;
    default:
      return fault_led::off;
  }
}

activity_led decide_activity(uint32_t drive, fault_led fault) {
  if (!ris_drive_is_new_or_old_member(drive, any_unit) || fault == fault_led::fault ||
      !drive_params[drive].drive_installed) {
    return activity_led::inactive;
  }
  const bool expanding = IoPathVars.expand_running && !expand_suspend_code &&
                         ris_drive_is_new_or_old_member(drive, xp.unit) &&
                         ris_unit(xp.unit).volume_state != volume_FAILED;
  const bool rebuilding = IoPathVars.rebuild_running && rebuild_state.big_blocks_left_to_rebuild &&
                          rebuild_state.drive_rebuilding == drive;
  if (expanding || rebuilding) return activity_led::rebuild;
  return has_global_state(drive, drive_good) ? activity_led::normal : activity_led::inactive;
}

uint8_t decide_leds(uint32_t drive) {
  static constexpr uint8_t activity_bits[] = {drive_led_initialize | drive_led_inactive,
                                              drive_led_initialize | drive_led_configured,
                                              drive_led_rebuild | drive_led_configured};
  static constexpr uint8_t fault_bits[] = {0, drive_led_fault, drive_led_predictive};
  const fault_led fault = decide_fault(drive);
  const bool keep_in = drive_params[drive].authentic_kr_yarrow_carrier == carrier_genuine &&
                       removal_loses_data(drive);
  return activity_bits[static_cast<uint8_t>(decide_activity(drive, fault))] |
         fault_bits[static_cast<uint8_t>(fault)] | (keep_in ? uint8_t{drive_led_do_not_remove} : 0);
}

bool take_update_needed(uint32_t drive) {
  spin_guard guard(led_update_lock);
  return std::exchange(drive_params[drive].led.update_needed, 0);
}

void update_drive(uint32_t drive) {
  const bool direct = drive_is_direct_attached(drive);
  if (direct && !encl_is_sideband_box(drive_params[drive].box_index)) return;
  if (!has_leds_to_show(drive)) return;
  drive_params[drive].led.DriveControlLed = decide_leds(drive);
  encl_ses_set_drive_slot_leds(drive);
  if (direct) i2c_set_drive_led_state(drive);
}

void send_control_page(uint32_t index) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.present || box.protocol != box_SES || !box.control_page_update_needed) return;
  if (box.active_io_module >= no_io_module) {
    return SetEnclError(std::source_location::current(), index,
                        encl_error_no_active_module | encl_error_once, "");
  }
  box.control_page_update_needed = 0;
  if (in_hd_cert_mode()) return;
  const io_module_record& module = box.io_module[box.active_io_module];
  if (PALMGR.Flags & manager_zoning_reported) {
    for (const uint16_t expander : module.module_exp_dev_index) {
      if (expander) smp_expander_discover_phys(expander);
    }
  }
  encl_ses_select_present_slots(index);
  const uint32_t status =
      encl_ses_send_diagnostic(box.active_sep_index, module.ses_pages.ses_control_page,
                               module.ses_pages.ses_control_page_size);
  if (command_failed(status)) box.control_page_update_needed = 1;  // the next poll sends it again
}

// Newer tools send a map of their own behind the fixed part.
bool fetch_blink_map(lreq_struct& request, blink_record& blink) {
  const uint64_t length = sg_data_length(request);
  const uint32_t offset = blink.offset_to_ebse_array, count = blink.max_devices_supported;
  if (length > blink_fixed_length && count <= sizeof blink.drive && length >= offset + count) {
    return count == 0 || copy_sg_data(request, blink.drive, count, offset, copy_by_processor) == 0;
  }
  blink.offset_to_ebse_array = 0;
  memcpy(blink.drive, blink.legacy, sizeof blink.drive);
  return true;
}

// Whoever pauses the background has the units or the drives to himself.
bool leds_must_wait() {
  return bkgnd_is_asked_to_pause() || rescan_under_way || discovery_in_progress;
}

void update_leds(led_request request) {
  bool ses_boxes_concerned = request == led_request::all_drives;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (leds_must_wait()) return drive_led_request_update(every_drive);
    if (!take_update_needed(drive) && request == led_request::some_drives) continue;
    ses_boxes_concerned |= !drive_is_direct_attached(drive);
    update_drive(drive);
  }
  for (uint32_t box = 0; ses_boxes_concerned && box < box_count; box++) send_control_page(box);
}

void end_blinking() {
  blink_request.duration = 0;
  seek_test_active = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!(blink_request.drive[drive] & blink_led)) continue;
    drive_params[drive].led.overrides.byte1 &= static_cast<uint8_t>(~led_override_identify);
    drive_led_request_update(drive);
  }
}

void time_blinking() {
  stack_lock_guard lock;
  if (!blink_request.duration) return;
  blink_request.elapsed = OS_time_get() - blink_start_time;
  if (blink_request.elapsed >= blink_request.duration) end_blinking();
}

}  // namespace

void drive_leds_task(uintptr_t) {
  constexpr uint32_t ticks_between_looks = ticks_per_second / 5;
  while (!task_should_exit()) {
    time_blinking();
    update_drive_leds();
    uint32_t seen;
    OS_event_flags_get(&led_events, event_leds, event_wait_main, &seen, ticks_between_looks);
  }
}

bool drive_leds_are_written() {
  stack_lock_guard lock;
  return leds_are_written;
}

void drive_leds_initialize() { OS_spin_lock_init(&led_update_lock); }

void drive_led_request_update(uint32_t drive) {
  spin_guard guard(led_update_lock);
  if (drive == every_drive) {
    led_update_request = led_request::all_drives;
  } else if (drive < MAX_BMIC_DRIVES) {
    drive_params[drive].led.update_needed = 1;
    led_update_request = std::max(led_update_request, led_request::some_drives);
  }
}

void update_drive_leds() {
  if (current_task() != task_LEDS) return drive_led_request_update(every_drive);
  stack_lock_guard lock;
  if (leds_must_wait()) return;
  led_request request;
  {
    spin_guard guard(led_update_lock);
    request = std::exchange(led_update_request, led_request::none);
  }
  if (request == led_request::none) return;
  leds_are_written = true;
  update_leds(request);
  leds_are_written = false;
}

void drive_led_reset(uint32_t drive) {
  drive_led& led = drive_params[drive].led;
  led.DriveControlLed = drive_led_initialize | drive_led_inactive;
  led.overrides = {};
}

bool drive_led_use_overrides(uint32_t drive) {
  return drive_is_host_side(drive) && drive_params[drive].disk_RIS_read_success &&
         drive_params[drive].drive_installed;
}

predictive_led drive_predictive_led(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (!entry.predictive_failure_logged) return predictive_led::not_predicted;
  if (entry.authentic_kr_yarrow_carrier == carrier_genuine) return predictive_led::lit_in_carrier;
  for (uint32_t unit = 0; global_ris && unit < unit_count; unit++) {
    if (!ris_drive_is_member(drive, unit)) continue;
    const logical_cfg& layout = ris_unit(unit);
    if (layout.volume_state != volume_OK || layout.fault_tolerance_mode == raid_0 ||
        expand_unit_is_queued(unit)) {
      return predictive_led::dark_unit_needs_it;
    }
  }
  if (ris_drive_is_old_member(drive, any_unit)) return predictive_led::dark_old_unit_needs_it;
  return ris_drive_is_member(drive, any_unit) ? predictive_led::lit_redundant
                                              : predictive_led::lit_unconfigured;
}

handler_result bmic_blink_drive_leds(lreq_struct& request) {
  blink_record blink = {};
  uint32_t fetched;
  if (!fetch_available(request, &blink, blink_fixed_length, fetched)) return handler_result::done;
  if (!fetch_blink_map(request, blink)) return refuse(request, sense_transfer_failed);
  blink.elapsed = 0;
  blink.duration = std::min(blink.duration, UINT32_MAX / ticks_per_tenth) * ticks_per_tenth;
  {
    stack_lock_guard lock;
    blink_request = blink;
    blink_start_time = OS_time_get();
    // Nothing would end a seek test without a duration, and it goes before rebuilds.
    seek_test_active =
        blink.duration != 0 &&
        std::any_of(blink.drive, blink.drive + PALMGR.MaxDrivesOnCtlr,
                    [](uint8_t flags) { return flags & (blink_full_stroke | blink_sweep); });
  }
  drive_led_request_update(every_drive);
  return good(request);
}

handler_result bmic_sense_blinking(lreq_struct& request) {
  blink_record blink = {.offset_to_ebse_array = blink_fixed_length,
                        .max_devices_supported = MAX_BMIC_DRIVES,
                        .total_structure_length = sizeof(blink_record),
                        .fixed_fields_length = blink_fixed_length};
  {
    stack_lock_guard lock;
    blink.duration = blink_request.duration / ticks_per_tenth;
    blink.elapsed = blink_request.elapsed / ticks_per_tenth;
    memcpy(blink.drive, blink_request.drive, sizeof blink.drive);
  }
  memcpy(blink.legacy, blink.drive, sizeof blink.drive);
  return reply(request, blink);
}
