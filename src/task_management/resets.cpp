// The resets that the host may ask for, and who may get them.
#include "project_ostrel/start.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/bypass.h"
#include "src/core/direct_path.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_notifier.h"
#include "src/pal/device_control.h"
#include "src/pal/device_table.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/task_management/tmf_list.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/intake/host_io_drain.h"
#include "src/tasks/intake/intake.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"

using namespace DevState;

namespace {

struct reset_device_parameters {
  uint8_t reserved_0;
  le16 drive;
  uint8_t reserved_3;
};
static_assert(sizeof(reset_device_parameters) == 4);
constexpr uint16_t all_ports = 0xFFFF;

constexpr sense_code sense_ports_not_reset = {sense_medium_error, 0x11};
constexpr sense_code sense_device_not_reset = {sense_medium_error, 0x40};

bool is_reachable(uint32_t device, uint32_t path) {
  return device <= last_management_device && tmf_drive_present(device) &&
         has_path(pal_device(device), path);
}

// Indexes outside the table have no active path.
uint32_t resolve_path(uint32_t device, uint32_t path) {
  return device < device_count ? path_number(pal_device(device), path) : path;
}

bool tmf_lun_reset_valid(uint32_t device, uint32_t path, uint32_t lun) {
  if (!is_reachable(device, path)) return false;
  const drive_params_entry& drive = drive_params[device];
  const bool is_disk = drive.drive_present || drive_is_held(device);
  return lun == 0 || (!is_disk && lun < drive.lun_cnt);
}

// In place of a sending, for a function that is not to be sent.
constexpr uint32_t status_without_sending(tmf_storage storage) {
  return storage == tmf_storage::merged ? pal_reset_busy : pal_failed;
}
constexpr bool is_to_be_sent(tmf_storage storage) {
  return storage == tmf_storage::stored || storage == tmf_storage::not_stored;
}

uint32_t try_lun_reset(uint32_t device, uint32_t number, uint32_t lun) {
  bool marked = false;
  PAL_DEVICE_PATH path;
  {
    stack_lock_guard lock;
    if (!device_is(device, FAILED)) {
      marked = !device_is(device, UNDER_RESET);
      if (!marked && pal_device(device).DeviceType != device_CNTRL) return pal_reset_busy;
      PAL_API_SetDeviceState(device, UNDER_RESET);
    }
    path = device_path(device, number);
  }
  const uint32_t status =
      PALMGR.PALRootPtr[path.RootIndex]->ResetLU(path.RootIndex, path.Handle, lun);
  if (marked && status != pal_success && status != pal_reset_busy) {
    // Nothing will be reported, and the next try would take the mark for somebody else's reset.
    PAL_API_ClearDeviceState(device, UNDER_RESET);
    restart_drive_queue(device);
  }
  return status;
}

bool unit_exists(uint32_t unit) {
  return unit < unit_count && global_ris && global_ris->array.logical_drive_count != 0 &&
         ris_unit(unit).volume_state != volume_UNUSED;
}

// In this order: the bypass hands back what it can't do.
bool has_older_commands(const lreq_struct& reset, uint32_t unit) {
  return !bypass_is_idle(unit) || ciss_holds_older_command(*reset.host_object.transport.data);
}

// A slow drive may hold up the unit's commands for minutes, and nobody else has to wait for them.
// So this is called again every tick. Nobody waits for the reset either: some of those commands may
// themselves wait until everybody else's have ended. While all units rest, the reset only waits.
tmf_result reset_unit(lreq_struct* request, uint32_t unit) {
  const bool exists = request && unit_exists(unit);
  const bool has_begun = unit < unit_count && bypass_hold_unit(unit, exists);
  if (!has_begun) {
    debug_printf(0, "LUN Reset from host for unit U%02u (cmds=%u, logical_io_count=%u)\n", unit,
                 IoPathVars.cmds + IoPathVars.oob_cmds, outstanding_logical_io());
  }
  if (!exists) return tmf_result::rejected;
  request->unit = static_cast<uint8_t>(unit);
  if (!has_begun) event_notifiers_release(unit);  // no drive would ever end those commands
  if ((bypass_is_paused() || has_older_commands(*request, unit)) && !threads_stop_requested) {
    exclude_from_outstanding(*request);
    dispatch_a_tick_later(*request);
    return tmf_result::sent;
  }
  aio_quiesce_unit(unit);
  set_unit_attention(unit, attention_reset);
  bypass_hold_unit(unit, false);
  return tmf_result::done;
}

tmf_result reset_controller(lreq_struct* request) {
  debug_printf(0, "LUN Reset from host for D%03u\n", controller_lun_index);
  return end_host_commands(request) ? tmf_result::done : tmf_result::failed;
}

handler_result bmic_reset_all_ports(lreq_struct& request) {
  constexpr uint32_t root = 0;
  debug_printf(0, "%s: Adapter %u bus reset on SCSI_RESET\n", __func__, root);
  if (PAL_API_ResetAllPorts(root) == pal_success) return handler_result::done;
  debug_printf(0, "FAILED: %s: PAL_API_ResetAllPorts for bus=%u\n", __func__, root);
  return refuse(request, sense_ports_not_reset);
}

// The other paths lead to the same drive, and the host may not expect a reset there.
void warn_of_other_paths(uint32_t drive) {
  const PAL_DEVICE_INFO& device = pal_device(drive);
  if (!drive_is_hba_exposed(drive) || device.PathsPresent <= 1) return;
  log_error("%s: Host sent device reset to HBA D%03u p=%u which has more than one path 0x%x\n",
            "bmic_reset_device", drive, device.ActivePath, device.PathPresentMap);
}

handler_result refuse_reset(lreq_struct& request, sense_code sense, command_status status) {
  if (IoPathVars.validate_command_list && request.host_object.type == transport_ciss) {
    request.host_object.transport.data->bad_request = bad_request_refused;
  }
  return refuse(request, sense, status);
}

}  // namespace

handler_result bmic_reset_device(lreq_struct& request) {
  good(request);
  reset_device_parameters parameters;
  if (!fetch(request, parameters)) return handler_result::done;
  const uint32_t drive = parameters.drive;
  if (drive == all_ports) return bmic_reset_all_ports(request);
  if (drive >= MAX_BMIC_DRIVES) {
    debug_printf(0, "%s: Invalid D%03u\n", __func__, drive);
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  const tmf_result result = host_device_reset(&request, drive, the_active_path);
  if (result == tmf_result::rejected) {
    return refuse_reset(request, sense_invalid_field, command_invalid);
  }
  warn_of_other_paths(drive);
  if (result == tmf_result::failed) {
    return refuse_reset(request, sense_device_not_reset, command_tmf_failed);
  }
  return result == tmf_result::sent ? handler_result::kept : handler_result::done;
}

tmf_result host_device_reset(lreq_struct* request, uint32_t device, uint32_t path) {
  sleep_ticks(1);
  path = resolve_path(device, path);
  if (!is_reachable(device, path) || !drive_is_hba_exposed(device)) return tmf_result::rejected;
  log_alert("Device Reset sent to HBA: D%03u p=%u\n", device, path);
  tmf_entry* entry;
  const tmf_storage storage =
      tmf_store_request(request, device, tmf_whole_device, path, tmf_device_reset, &entry);
  const uint32_t status =
      is_to_be_sent(storage) ? PAL_API_ResetDevice(device, path) : status_without_sending(storage);
  return tmf_send_result(status, device, tmf_whole_device, tmf_device_reset, entry);
}

tmf_result host_passthru_lun_reset(lreq_struct* request, uint32_t device, uint32_t path,
                                   uint32_t lun) {
  constexpr uint32_t attempts = 9;
  constexpr uint32_t ticks_between_attempts = 5;
  sleep_ticks(1);
  path = resolve_path(device, path);
  if (!tmf_lun_reset_valid(device, path, lun)) {
    debug_printf(0, "Invalid Lun Reset from host for D%03u U%02u p=%u\n", device, lun, path);
    return tmf_result::rejected;
  }
  tmf_entry* entry;
  const tmf_storage storage = tmf_store_request(request, device, lun, path, tmf_lun_reset, &entry);
  if (!is_to_be_sent(storage)) {
    return tmf_send_result(status_without_sending(storage), device, lun, tmf_lun_reset, entry);
  }
  debug_printf(0, "Host sent LUN Reset for D%03u U%02u p=%u\n", device, lun, path);
  uint32_t status = pal_failed;
  for (uint32_t attempt = 0; attempt < attempts; attempt++) {
    if (!tmf_drive_present(device)) {
      return tmf_withdraw(entry, device, tmf_lun_reset) ? tmf_result::rejected : tmf_result::sent;
    }
    status = try_lun_reset(device, path, lun);
    if (status == pal_success || status == pal_reset_busy) break;
    sleep_ticks(ticks_between_attempts);
  }
  return tmf_send_result(status, device, lun, tmf_lun_reset, entry);
}

tmf_result host_lun_reset(lreq_struct* request, lun_addressing addressing, uint32_t device,
                          uint32_t path, uint32_t unit) {
  if (addressing == lun_addressing::logical_unit) return reset_unit(request, unit);
  if (device == controller_lun_index) return reset_controller(request);
  if (!drive_is_hba_exposed(device)) return tmf_result::rejected;
  return host_passthru_lun_reset(request, device, path, unit);
}

void send_initiator_target_reset(uint32_t device) {
  if (device_is(device, UNDER_RESET)) return;
  const bool nexus = drive_is_hba_exposed(device) || pal_device(device).DeviceType == device_SES;
  const uint32_t status = nexus ? PAL_API_DeviceITNexusReset(device, the_active_path)
                                : PAL_API_ResetDevice(device, the_active_path);
  if (status == pal_success || status == pal_reset_busy) return;
  if (nexus) {
    debug_printf(0, "D%03u DeviceITNexusReset failure\n", device);
    lock_up(LOCKUP_SMGR_ABORT_ERROR);
  }
  debug_printf(0, "D%03u PAL_API ResetDev failure\n", device);
  lock_up(LOCKUP_SMGR_RESET_TARGET_ERROR_OUTSTANDING);
}

bool tmf_drive_present(uint32_t device) {
  return device < device_not_found && drive_or_non_disk_present(device);
}

bool tmf_device_valid(uint32_t device, uint32_t path) {
  if (!is_reachable(device, path)) return false;
  const drive_params_entry& drive = drive_params[device];
  if (drive.drive_present) return drive_is_hba_exposed(device);
  const uint8_t peripheral = drive.inquiry.peripheral & peripheral_type_mask;
  return peripheral == peripheral_tape || peripheral == peripheral_optical ||
         drive_is_held(device) || pal_device(device).DeviceType == device_SES;
}
