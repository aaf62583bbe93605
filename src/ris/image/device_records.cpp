#include "src/ris/image/device_records.h"

#include <bit>
#include <cstring>

#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"

namespace {

void update_device(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  const bool configured = ris_drive_is_configured(drive);
  if (configured && !params.drive_present) return;

  ris_device& record = global_ris->disk.device[drive];
  record = {.device_type = pal_device(drive).DeviceType,
            .box_index = params.box_index,
            .phys_bay_in_box = params.phys_bay_in_box};
  if (configured) record.flags |= ris_device_configured;
  if (ris_drive_is_spare(drive, any_unit)) record.flags |= ris_device_spare;
  if (params.drive_present) {
    record.flags |= ris_device_disk_present;
    std::memcpy(record.identity, params.serial_number, sizeof record.identity);
  } else if (params.non_disk_device_present) {
    record.flags |= ris_device_other_present;
    if (pal_device(drive).ActivePath < device_path_count) {
      std::memcpy(record.identity, &device_path(drive).WWN, sizeof(uint64_t));
    }
  }
}

void store_expander_address(const SAS_ENCLOSURE_DATA& box, ris_box& record) {
  for (const uint32_t expander : box.exp_dev_index) {
    if (expander == 0 || expander >= device_count) continue;
    const PAL_DEVICE_INFO& device = pal_device(expander);
    if (device.DeviceType != device_EXP || device.DevPresStatus != 1) continue;

    const PAL_EXP_INFO* report = PALMGR.ExpInfo[expander];
    if (report && report->BoxID) {
      const be64 address = report->BoxID;
      std::memcpy(record.sas_address, &address, sizeof record.sas_address);
      record.flags |= ris_box_address_reported;
    } else if (device.ActivePath < device_path_count) {
      std::memcpy(record.sas_address, &device_path(expander).WWN, sizeof record.sas_address);
    }
    return;
  }
}

void update_box(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  ris_box& record = global_ris->disk.box[index];
  record = {};
  if (!box.present) return;

  // Other brands put a separator into a connector's name.
  const bool own_brand = std::memcmp(ctlr_identity.brand, server_brand, 3) == 0;
  record = {.protocol = static_cast<uint8_t>(box.protocol),
            .connector_name = {box.connector_name[0], box.connector_name[own_brand ? 1 : 2]},
            .starting_drive_index = box.starting_drive_index,
            .box_on_port = box.box_on_port,
            .flags = ris_box_present,
            .num_drive_entries = box.num_drive_entries};
  if (box.external) record.flags |= ris_box_external;
  if (box.num_expanders) store_expander_address(box, record);
}

}  // namespace

void ris_update_device_record(uint32_t drive) {
  stack_lock_guard lock;
  if (!global_ris) return;
  for (uint32_t each = 0; each < MAX_BMIC_DRIVES; each++) {
    if (drive == each || drive == all_ris_devices) update_device(each);
  }
}

void ris_update_box_records(uint32_t box) {
  stack_lock_guard lock;
  if (!global_ris) return;
  for (uint32_t each = 0; each < ris_box_count; each++) {
    if (box == each || box == all_ris_boxes) update_box(each);
  }
}
