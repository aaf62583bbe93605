#include "src/ris/state/drive_return.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bkgnd/rebuild.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/self_test.h"
#include "src/encl/common/hot_plug.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/shram.h"
#include "src/ris/image/device_records.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/drive_failure.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

// The drive was never identified, is gone, or hasn't failed.
constexpr uint8_t lasting_reasons[] = {failure_none,
                                       failure_removed,
                                       failure_init_request_sense,
                                       failure_init_start_unit,
                                       failure_inquiry,
                                       failure_not_a_disk,
                                       failure_read_capacity,
                                       failure_invalid_capacity,
                                       failure_added_drive_request_sense,
                                       failure_added_drive_start_unit,
                                       failure_identification,
                                       failure_mode_pages};

bool may_unfail(uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) {
    debug_printf(0, "D%03u invalid\n", drive);
    return false;
  }
  if (current_task() == task_CMPLT || current_task() == task_external) {
    debug_printf(0, "Cannot unfail D%03u from current thread\n", drive);
    return false;
  }
  if (dst_running[drive]) {
    debug_printf(0, "Controller is still waiting for D%03u self-test results\n", drive);
    return false;
  }
  const drive_params_entry& params = drive_params[drive];
  const uint32_t presence = pal_device(drive).DevPresStatus;
  const bool in_service = params.drive_present || params.non_disk_device_present;
  if (!std::ranges::count(lasting_reasons, params.init_failure_reason) && presence == 1 &&
      !in_service) {
    return true;
  }
  debug_printf(0,
               "D%03u Not a valid device to unfail last_failure_reason=%02X, Presence_status=%04X, "
               "currently_present=%u\n",
               drive, params.init_failure_reason, presence, in_service);
  return false;
}

bool bring_up(uint32_t drive) {
  const uint8_t peripheral = drive_params[drive].inquiry.peripheral;
  if (peripheral != peripheral_disk && peripheral != peripheral_zoned_disk) {
    debug_printf(0, "Cannot handle Non-disk devices yet (D%03u)\n", drive);
    return false;
  }
  auto* buffer = static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(drive_setup_buffer_size));
  if (!buffer) {
    debug_printf(0, "Unable to allocate memory. Couldn't unfail D%03u\n", drive);
    return false;
  }
  drive_params[drive].drive_spin_state = drive_spinning;
  pal_device(drive).DevState = 0;
  debug_printf(0, "Spinning up failed D%03u...\n", drive);
  encl_bring_up_drive(drive, drive_setup_buffer(buffer, drive_setup_buffer_size));
  SHRAM_Free(buffer);

  const bool is_back = drive_counts_as_present(drive);
  if (!is_back) PAL_API_SetDeviceState(drive, DevState::FAILED);
  log_pass_fail(!is_back, "D%03u spin up\n", drive);
  return is_back;
}

}  // namespace

bool unfail_device(uint32_t drive) {
  stack_lock_guard lock;
  if (!may_unfail(drive) || !bring_up(drive)) return false;

  ris_update_device_record(drive);
  mp_drive_inserted(drive,
                    current_task() == task_PAL_EVENT ? pal_event_lreq : get_thread_logical());
  if (ris_drive_is_configured(drive)) {
    encl_reintegrate_drive(drive);
  } else if (drive_failed_as_unfit(drive)) {
    drive_params[drive].init_failure_reason = failure_none;
  }
  drive_led_request_update(drive);
  aio_reevaluate_paths();
  debug_printf(0, "\nFinished adding D%03u.\n", drive);
  return true;
}

bool force_rebuild_of_drive(uint32_t drive) {
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!ris_drive_is_member(drive, unit)) continue;
    const logical_cfg& layout = ris_unit(unit);
    if (!ris_volume_is_online(layout) && layout.volume_state != volume_FAILED) return false;
  }
  hold_writes_to_units_of(drive);
  rebuild_forget_drive_locked(drive);
  ris_mark_drive_failed_everywhere(drive);
  ris_evaluate_units_of_drive(drive, host_paths::reevaluate);
  encl_reintegrate_drive(drive);
  return true;
}
