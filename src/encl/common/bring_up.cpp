// From an identified drive to one that serves its units again. Declared in hot_plug.h.
#include "project_ostrel/locks.h"
#include "src/base/scsi_codes.h"
#include "src/bkgnd/rebuild.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/setup/parameters.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/hot_plug.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/image/save.h"
#include "src/ris/load/kept_drives.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/runtime/task_table.h"

namespace {

bool is_given_up(uint32_t drive) {
  return pal_device(drive).DevState & DevState::HOT_REMOVED ||
         drive_params[drive].init_failure_reason || new_drive_is_left_for_later(drive);
}

// The motor turns, or soon will, although the command failed.
bool has_started_anyway(uint32_t drive, const preq_struct& physical) {
  constexpr uint8_t read_error = 0x11, record_not_found = 0x14;
  const decoded_sense sense = preq_decode_sense(physical);
  if (sense.key == sense_not_ready)
    return sense.asc == asc_not_ready && sense.ascq == ascq_becoming_ready;
  // A SATA drive is started by having it verify a block, which may be a bad one.
  return sense.key == sense_medium_error && pal_device(drive).DeviceType == device_SATA &&
         (sense.asc == read_error || sense.asc == record_not_found);
}

uint32_t send_start(uint32_t drive, lreq_struct& request, uint32_t timeout_seconds) {
  preq_struct& physical = *lreq_take_embedded_preq(request);
  physical.timeout_seconds = timeout_seconds;
  request.physical_count = 1;
  internal_command_desc command = {.opcode = SCSI_START_UNIT,
                                   .drive = drive,
                                   .options = option_start,
                                   .wait = 1,
                                   .logical = &request,
                                   .physical = &physical};
  const uint32_t status = internal_command(command);
  physical.timeout_seconds = 0;
  request.lreq_flags &= static_cast<uint8_t>(~lreq_physical_used);
  return status;
}

bool start_motor(uint32_t drive, lreq_struct& request) {
  constexpr uint32_t tries = 3, between_tries = 50;
  constexpr uint32_t patient_seconds = 45, seconds_after_timeout = 8;
  uint32_t timeout = patient_seconds;
  for (uint32_t i = 0; i < tries; i++) {
    if (i) sleep_ticks(between_tries);
    if (!command_failed(send_start(drive, request, timeout))) return true;
    if (has_started_anyway(drive, *request.physical)) return true;
    if (is_given_up(drive)) break;
    timeout =
        request.physical->iop_error == SMGR_ERR_CMD_TMO ? seconds_after_timeout : patient_seconds;
  }
  return false;
}

bool await_ready(uint32_t drive, lreq_struct& request) {
  constexpr uint32_t seconds = 45;
  for (uint32_t i = 0; i < seconds; i++) {
    if (i) sleep_ticks(ticks_per_second);
    if (!command_failed(internal_test_unit_ready(drive, &request))) return true;
    if (is_given_up(drive)) break;
  }
  return false;
}

failure_reason make_ready(uint32_t drive, lreq_struct& request) {
  const bool sensed = !command_failed(internal_request_sense(drive, &request));
  const uint8_t error = request.physical->iop_error;
  if (drive_params[drive].non_disk_device_present) {
    if (!sensed) return failure_added_drive_request_sense;
  } else {
    if (!sensed && error != SMGR_ERR_OVER_RUN && error != SMGR_ERR_UNDERFLOW)
      return failure_added_drive_request_sense;
    if (!start_motor(drive, request)) return failure_added_drive_start_unit;
  }
  return await_ready(drive, request) ? failure_none : failure_added_drive_start_unit;
}

void put_in_service(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer) {
  drive_params_entry& entry = drive_params[drive];
  entry.disk_has_RIS_present = 0;
  // A failure ends the hold on a drive, but not its reason.
  if (entry.support_flags & support_security_hold) drive_hold_as_non_disk(drive);
  if (!entry.non_disk_device_present || drive_is_held_secured(drive)) {
    entry.disk_has_RIS_present = 1;  // until the drive has been searched, the host can't have it
    entry.drive_present = !entry.non_disk_device_present;
    entry.init_failure_reason = 0;
    drive_get_parameters(drive, request, buffer);
  }
  aio_reevaluate_paths();
}

// The arrival of the whole box will be told instead.
bool comes_with_its_box(uint32_t drive) {
  const uint32_t box = drive_params[drive].box_index;
  return device_path(drive).NumHops > 1 &&
         !(pal_device(drive).Flags & device_on_board_expander_phy) && box < box_count &&
         !sas_enclosure[box].present && sas_enclosure[box].flags & box_expanders_complete;
}

void log_insertion(uint32_t drive) {
  if (!drive_or_non_disk_present(drive)) return;
  if (!drive_counts_as_present(drive)) {
    _log_event(event_non_disk_inserted, {drive, 0, 0, drive_params[drive].phys_bay_in_box});
  } else if (!comes_with_its_box(drive)) {
    _log_event(event_drive_inserted, hot_plug_event_data(drive));
  }
}

// A spare's state across the units follows its presence, so any evaluation during its set-up has
// made it good already.
bool is_out_of_its_units(uint32_t drive) {
  return global_ris->array.global_drive_state[drive] == drive_failed ||
         (ris_drive_is_spare(drive, any_unit) && !ris_drive_is_member(drive, any_unit));
}

void return_to_unit(uint32_t drive, uint32_t number) {
  logical_cfg& unit = ris_unit(number);
  // What has been rebuilt so far went to the drive that was here before.
  if (IoPathVars.rebuild_running && rebuild_state.drive_rebuilding == drive) {
    unit.volume_state = volume_NEEDS_REBUILD;
  }
  ris_set_unit_drive_state(number, drive, drive_rebuilding,
                           current_layout | layout_before_expansion);
  ris_evaluate_unit(number, host_paths::leave);
  if (!ris_drive_is_spare(drive, number)) return;
  if (unit.more_unit_flags & unit_exchanges_spares) {
    activate_spares_by_exchange(number);
  } else {
    activate_spares_by_substitution(number);
  }
}

}  // namespace

void encl_bring_up_drive(uint32_t drive, drive_setup_buffer buffer) {
  if (drive >= MAX_BMIC_DRIVES) {
    log_error("Invalid Drive ID. D%03u is greater than NUM_DRIVE_PARAMS %u\n", drive,
              MAX_BMIC_DRIVES);
    return;
  }
  lreq_struct& request = current_task() == task_PAL_EVENT ? *pal_event_lreq : *get_thread_logical();
  stack_lock_guard lock;
  drive_led& led = drive_params[drive].led;
  const uint8_t blinks = led.overrides.byte1 & led_override_identify;
  drive_led_reset(drive);
  led.overrides.byte1 = blinks;

  const failure_reason failure = make_ready(drive, request);
  if (failure == failure_none) {
    put_in_service(drive, request, buffer);
  } else if (!drive_params[drive].init_failure_reason) {
    fail_device(drive, request.physical, failure);
  }
  if (!new_drive_is_left_for_later(drive)) log_insertion(drive);
}

void encl_reintegrate_drive(uint32_t drive) {
  if (drive >= MAX_BMIC_DRIVES) return;
  stack_lock_guard lock;
  if (!valid_replacement_type(drive))
    return fail_device(drive, nullptr, failure_added_drive_wrong_type);
  if (!valid_replacement_size(drive))
    return fail_device(drive, nullptr, failure_added_drive_too_small);
  const bool is_to_keep = ris_may_have_data_of_its_own(drive);
  if (!drive_params[drive].drive_present || !global_ris || !is_out_of_its_units(drive)) return;
  if (is_to_keep) return ris_keep_drive(drive, kept_for::its_data);
  fail_outstanding_drive_requests(drive);
  global_ris->array.remap.remapped_blocks[drive] = 0;
  if (pal_device(drive).PathsPresent == 1) PALMGR.Flags |= manager_check_redundant_paths;

  if (drive == hot_plug_drive) hot_plug_drive = MAX_BMIC_DRIVES;  // set up: its units may use it
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_configured(drive, unit) && !ris_drive_serves_only_others(drive, unit)) {
      return_to_unit(drive, unit);
    }
  }
  aio_reevaluate_paths();
  drive_led_request_update(every_drive);
  save_ris();
  rebuild_needed = 1;
}
