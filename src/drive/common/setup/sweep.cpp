#include "src/drive/common/setup/sweep.h"

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/core/sense_data.h"
#include "src/core/spin_down.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expanders.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/parameters.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/runtime/task_table.h"

namespace {

using drive_set = uint32_t;  // a bit for each index

bool is_certification_rescan() { return in_hd_cert_mode() && current_task() == task_BKGND; }

// True when it is a device that answers commands.
bool enter_device(uint32_t index) {
  stack_lock_guard lock;
  PALMGR.POSTCompletedDevIndices++;
  const PAL_DEVICE_INFO& device = pal_device(index);
  if (device.DevPresStatus != 1 || device.PersistPosBusy) return false;
  if (device.Flags & device_awaits_event_task) return false;  // it came after the scan

  drive_params_entry& entry = drive_params[index];
  const bool takes_commands = device.DeviceType != device_EXP && device.DeviceType != device_SGPIO;
  if (takes_commands && device.DeviceType != device_SES) {
    entry.drive_present = 1;
  } else {
    entry.non_disk_device_present = 1;
  }
  drive_led_reset(index);
  entry.init_failure_reason = 0;
  return takes_commands;
}

// Takes whatever the device has to report from its power-on.
bool clear_sense(uint32_t device, lreq_struct& request, std::span<uint8_t> buffer) {
  constexpr uint32_t tries = 2, sense_length = 20;
  const preq_struct& physical = *request.physical;
  for (uint32_t i = 0; i < tries; i++) {
    const uint32_t status = run_internal_command({.opcode = SCSI_REQ_SENSE,
                                                  .drive = device,
                                                  .buffer = buffer.data(),
                                                  .length = sense_length,
                                                  .logical = &request});
    if (physical.iop_scsi_status == scsi_check_condition) {
      const decoded_sense sense = preq_decode_sense(physical);
      debug_printf(0, "D%03u Failed REQUEST SENSE with CHECK CONDITION KCQ:%02X:%02X:%02X\n",
                   device, sense.key, sense.asc, sense.ascq);
      if (!sense.key && !sense.asc && !sense.ascq) return true;
    }
    if (!command_failed(status) || physical.iop_error == SMGR_ERR_OVER_RUN ||
        physical.iop_error == SMGR_ERR_UNDERFLOW) {
      return true;
    }
    if (physical.iop_error == SMGR_ERR_SEL_TMO || drive_params[device].init_failure_reason) break;
  }
  return false;
}

void identify_one_device(uint32_t device, lreq_struct& request, drive_setup_buffer buffer) {
  stack_lock_guard lock;
  // All units wait for the end of a rescan: a drive that none of them uses gets no further tries.
  const bool may_retry = !startup_discovery_done || ris_drive_is_configured(device);
  const bool ready = !command_failed(test_unit_ready_with_retries(device, &request, may_retry));
  const uint8_t error = request.physical->iop_error;
  if (!ready && (error == SMGR_ERR_SEL_TMO || error == SMGR_ERR_CMD_TMO)) {
    fail_device(device, request.physical, failure_init_start_unit);
  } else if (error == SMGR_ERR_NOT_SENT) {
    fail_device(device, request.physical, failure_init_recovery);
  } else if (!clear_sense(device, request, buffer)) {
    fail_device(device, request.physical, failure_init_request_sense);
  } else {
    identify_device(device, request, buffer);
  }
}

struct resting_drives {
  drive_set not_ready = 0;
  drive_set to_start = 0;  // those of them that aren't starting by themselves
};

resting_drives find_resting_drives(lreq_struct& request) {
  resting_drives found;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!drive_params[drive].drive_present) continue;
    if (!command_failed(internal_test_unit_ready(drive, &request))) continue;
    const decoded_sense sense = preq_decode_sense(*request.physical);
    if (sense.key != sense_not_ready || sense.asc != asc_not_ready) continue;
    found.not_ready |= 1u << drive;
    if (sense.ascq != ascq_becoming_ready) found.to_start |= 1u << drive;
  }
  return found;
}

// A few at a time: a motor that starts draws much current.
void start_motors(drive_set drives, lreq_struct& request) {
  constexpr uint32_t at_a_time = 2;
  uint32_t started = 0;
  for (const uint32_t drive : set_bits(drives)) {
    if (!drive_params[drive].drive_present) continue;
    if (started && started % at_a_time == 0) sleep_ticks(2 * ticks_per_second);
    started++;
    const uint32_t status = run_internal_command({.opcode = SCSI_START_UNIT,
                                                  .drive = drive,
                                                  .options = option_start | option_immediate,
                                                  .logical = &request});
    if (command_failed(status)) fail_device(drive, request.physical, failure_init_start_unit);
  }
}

// Some expanders forget to let a drive spin up.
void release_held_spin_up(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer) {
  const PAL_DEVICE_PATH& path = device_path(drive);
  if (!drive_params[drive].drive_present || path.NumHops < 2 ||
      path.ParentDevIndex > last_management_device ||
      !(expander_info(path.ParentDevIndex).Flags & EIF_CHK_NOTIFY_ENABLE_SPINUP)) {
    return;
  }
  bool stuck = false;
  const uint32_t status =
      ChkExpndrNotifyEnableSpinupFailure(drive, &request, buffer.data(), smp_buffer_size, stuck);
  if (!command_failed(status) && !stuck) return;
  debug_printf(0, "Sending LINK Reset to drive that has NOTIFY ENABLE SPINUP stuck. D%03u\n",
               drive);
  send_smp_phy_control_link_reset(drive, &request, buffer.first(smp_buffer_size));
}

void await_readiness(drive_set waiting, lreq_struct& request) {
  constexpr uint32_t limit = 45 * ticks_per_second, between_polls = 10;
  const uint32_t start = OS_time_get();
  while (waiting && OS_time_get() - start < limit) {
    for (const uint32_t drive : set_bits(waiting)) {
      if (!drive_params[drive].drive_present ||
          !command_failed(internal_test_unit_ready(drive, &request))) {
        waiting &= ~(1u << drive);
      }
    }
    if (waiting) sleep_ticks(between_polls);
  }
  debug_printf(0, "Total TUR time taken = %ums\n",
               (OS_time_get() - start) * (1000 / ticks_per_second));
  for (const uint32_t drive : set_bits(waiting)) {
    fail_device(drive, nullptr, failure_init_start_unit);
  }
}

}  // namespace

void identify_present_devices() {
  const transfer_buffer memory(drive_setup_buffer_size);
  const drive_setup_buffer buffer(memory.bytes());
  lreq_struct& request = *get_thread_logical();

  drive_set to_identify = 0;
  for (uint32_t device = 0; device < MAX_BMIC_DRIVES; device++) {
    if (!enter_device(device)) continue;
    if (switch_mode_skips_device(device)) {
      drive_params[device].disk_RIS_read_success = 1;
    } else if (is_certification_rescan()) {
      identify_device(device, request, buffer);
    } else {
      to_identify |= 1u << device;
    }
  }
  smp_expander_setup(every_expander);
  for (const uint32_t device : set_bits(to_identify)) {
    identify_one_device(device, request, buffer);
  }
}

void discovery_spin_up_drives() {
  if (in_switch_mode() || is_certification_rescan()) return;
  const transfer_buffer memory(drive_setup_buffer_size);
  const drive_setup_buffer buffer(memory.bytes());
  lreq_struct& request = *get_thread_logical();

  stack_lock_guard lock;
  const resting_drives resting = find_resting_drives(request);
  start_motors(resting.to_start, request);
  for (const uint32_t drive : set_bits(resting.not_ready)) {
    release_held_spin_up(drive, request, buffer);
  }
  await_readiness(resting.not_ready, request);

  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_params[drive].drive_present || drive_is_held_secured(drive)) {
      drive_get_parameters(drive, request, buffer);
    }
  }
}
