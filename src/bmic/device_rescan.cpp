#include "src/bmic/device_rescan.h"

#include "project_ostrel/locks.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/identify.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/device_table.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/tasks/intake/put_off.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t identify_again = 0x1;

constexpr bool can_be_identified(uint8_t type) {
  switch (type) {
    case device_PSCSI:
    case device_SATA:
    case device_SAS:
    case device_SES:
    case device_CNTRL:
    case device_NVMe:
      return true;
    default:
      return false;
  }
}

// A disk that was kept out of arrays. It may have become fit for them.
bool may_be_a_disk_again(uint32_t device) {
  const drive_params_entry& entry = drive_params[device];
  if (!entry.non_disk_device_present) return false;
  return drive_is_held_4k(device) ||
         (entry.support_flags & support_zoned && entry.non_disk_device_present == 1) ||
         (device < PALMGR.MaxDrivesOnCtlr && entry.support_flags & support_security_hold);
}

enum class box_refresh : uint8_t { none, of_device };

void perform_device_rescan_one(uint32_t device, lreq_struct& request, drive_setup_buffer buffer,
                               box_refresh refresh) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[device];
  if (device >= device_not_found || pal_device(device).DevPresStatus != 1 ||
      !drive_or_non_disk_present(device) || !can_be_identified(pal_device(device).DeviceType)) {
    return;
  }
  if (may_be_a_disk_again(device)) entry.drive_present = 1;
  identify_device(device, request, buffer);
  if (!entry.drive_present && !may_be_a_disk_again(device)) return;
  encl_bring_up_drive(device, buffer);
  if (refresh == box_refresh::of_device && entry.box_index < box_count) {
    encl_update_drive_bay_info(entry.box_index);
  }
}

void rescan(uint32_t device) {
  const transfer_buffer memory(drive_setup_buffer_size);
  const drive_setup_buffer buffer(memory.bytes());
  lreq_struct& request = current_task() == task_PAL_EVENT ? *pal_event_lreq : *get_thread_logical();
  if (device != rescan_every_device) {
    if (device >= device_count) return;
    return perform_device_rescan_one(device, request, buffer, box_refresh::of_device);
  }
  for (uint32_t each = 0; each < device_count; each++) {
    perform_device_rescan_one(each, request, buffer, box_refresh::none);
  }
  for (uint32_t box = 0; box < box_count; box++) encl_update_drive_bay_info(box);
}

}  // namespace

bool perform_device_rescan(uint32_t device) {
  if (current_task() != task_PAL_EVENT) {
    return !scan_would_take_long() && set_up_devices_again(rescan, device);
  }
  rescan(device);  // only enclosure processors, which serve no unit
  return true;
}

handler_result bmic_perform_device_management(lreq_struct& request) {
  device_management_parameters parameters;
  if (!fetch(request, parameters, sense_medium_failed)) return handler_result::done;
  const bool done =
      !(parameters.detail & identify_again) || perform_device_rescan(parameters.device);
  return done ? good(request) : refuse(request, sense_busy);
}
