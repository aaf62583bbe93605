#include "src/bmic/fault_injection.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bmic/media_faults.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/resource/preq.h"
#include "src/task_management/task_management.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/timeout_list.h"

fault_injection_timer fault_timer;
fault_injection_parameters fault_parameters;

namespace {

enum class on_refusal : uint8_t { go_on, lock_up };

// What the adapter can't do at all is told, but is no defect; neither is a reset that is under way.
void check(uint32_t status, const char* function, uint32_t device, uint32_t code,
           on_refusal then = on_refusal::lock_up) {
  if (status == pal_success || status == pal_reset_busy) return;
  debug_printf(0, "FAILED: PAL_API %s D%03u (inject_fault)\n", function, device);
  if (then == on_refusal::lock_up) lock_up(code);
}

template <class Function>
void for_present_drives(Function function) {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_params[drive].drive_present) function(drive);
  }
}

template <class Function>
void for_selected_drives(Function function) {
  for_present_drives([&](uint32_t drive) {
    if (fault_parameters.selects(drive)) function(drive);
  });
}

// True: the root is being reset, and nothing else can be injected now.
bool reset_root() {
  constexpr uint32_t root = 0;
  if (!(fault_parameters.scsi_chip_bitmap & 1) || IoPathVars.bus_reset_occurred ||
      pal_roots[root].AdapterState == adapter_in_bus_reset) {
    return false;
  }
  if (PAL_API_ResetAllPorts(root) != pal_success) lock_up(LOCKUP_SMGR_RESET_BUS_ERROR);
  return true;
}

void reset_luns() {
  for_selected_drives([](uint32_t drive) {
    const tmf_result result =
        host_lun_reset(nullptr, lun_addressing::device, drive, the_active_path, 0);
    if (result == tmf_result::sent) return;
    debug_printf(0, "Reset status=%s for D%03u\n", tmf_result_name(result), drive);
    if (result != tmf_result::failed) return;
    debug_printf(0, "FAILED: PAL_API ResetLU D%03u U%02u (inject_fault - SAS)\n", drive, 0);
    lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_INJECT);
  });
}

// Null when no selected drive has one.
preq_struct* first_outstanding_request() {
  spin_guard lock(outstanding_physicals_lock);
  for (preq_struct& request : IoPathVars.outstanding_physicals) {
    const uint32_t drive = request.actual_drive;
    if (drive < MAX_BMIC_DRIVES && drive_params[drive].drive_present &&
        fault_parameters.selects(drive)) {
      return &request;
    }
  }
  return nullptr;
}

// Only one command at a time. It may have ended by now: its record stays what it is.
void inject_fault_tmf_task_single(uint32_t type) {
  preq_struct* const request = first_outstanding_request();
  if (!request) return;
  const uint32_t drive = request->actual_drive;
  if (type == inject_task_abort) {
    check(PAL_API_AbortTask(drive, request->path, request->scsi_lun, &request->PALPhyReq),
          "AbortTask", drive, LOCKUP_SMGR_ABORT_ERROR, on_refusal::go_on);
  } else {
    check(PAL_API_QueryTask(drive, request->path, &request->PALPhyReq, nullptr), "QueryTask", drive,
          LOCKUP_SMGR_ABORT_ERROR, on_refusal::go_on);
  }
}

void inject_fault_tmf_task_set(uint32_t type) {
  for_selected_drives([type](uint32_t drive) {
    if (device_is(drive, DevState::blocked)) return;
    if (type == inject_task_set_aborts) {
      check(PAL_API_AbortTaskSet(drive, the_active_path, whole_device_tag), "AbortTaskSet", drive,
            LOCKUP_SMGR_ABORT_ERROR);
    } else {
      check(PAL_API_ClearTaskSet(drive, the_active_path, whole_device_tag), "ClearTaskSet", drive,
            LOCKUP_SMGR_ABORT_ERROR, on_refusal::go_on);
    }
  });
}

}  // namespace

void inject_fault() {
  // A device that is being searched for must not look missing.
  if (rescan_under_way || discovery_in_progress) return;
  // A hang is a halt that leaves the debug command line alive.
  if (fault_parameters.fail_types & (inject_hang | inject_lockup)) lock_up(LOCKUP_FAULT_INJECTION);

  const uint32_t types = fault_parameters.error_types;
  if (types & inject_root_reset && reset_root()) return;
  if (types & inject_device_resets) {
    show_phy_link_rates();
    for_present_drives([](uint32_t drive) {
      check(PAL_API_ResetDevice(drive, the_active_path), "ResetDev", drive,
            LOCKUP_SMGR_RESET_TARGET_ERROR_INJECT);
    });
  }
  if (types & inject_nexus_resets) {
    for_present_drives([](uint32_t drive) {
      check(PAL_API_DeviceITNexusReset(drive, the_active_path), "DeviceITNexusReset", drive,
            LOCKUP_SMGR_RESET_TARGET_ERROR_INJECT);
    });
  }
  if (types & inject_lun_resets) reset_luns();
  for (const uint32_t type : {inject_task_abort, inject_task_query}) {
    if (types & type) inject_fault_tmf_task_single(type);
  }
  for (const uint32_t type : {inject_task_set_aborts, inject_task_set_clearing}) {
    if (types & type) inject_fault_tmf_task_set(type);
  }
  if (types & inject_media_errors) corrupt_background_media = 1;
}

handler_result bmic_inject_faults(lreq_struct& request) {
  constexpr uint32_t shortest_interval = 5;
  fault_injection_parameters wanted;
  if (!fetch(request, wanted, sense_medium_failed)) return handler_result::done;
  wanted.time_between_errors = std::max(wanted.time_between_errors, shortest_interval);
  {
    stack_lock_guard lock;
    fault_parameters = wanted;
    fault_timer = {.armed = wanted.time_to_first_error != 0,
                   .time_to_first_error = wanted.time_to_first_error,
                   .time_between_errors = wanted.time_between_errors};
    IoPathVars.error_types = wanted.error_types;
  }
  debug_printf(0,
               "bmic_inject_faults lreq=%p time_to_first=%u time_between=%u fail_types=0x%02X "
               "error_types=0x%02X chip_map=0x%02X\n",
               &request, wanted.time_to_first_error, wanted.time_between_errors, wanted.fail_types,
               wanted.error_types, wanted.scsi_chip_bitmap);
  return good(request);
}
