#include "src/encl/common/failure_notes.h"

#include <utility>

#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/hot_plug.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/ses_boxes.h"

namespace {

bool any_notes;  // guarded by the stack lock

}  // namespace

void encl_note_for_carrier(uint32_t drive, uint8_t reason, uint8_t type) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  if (entry.authentic_kr_yarrow_carrier != carrier_genuine) return;
  entry.tray_data_due = type;
  entry.tray_data_reason = reason;
  any_notes = true;
}

void encl_note_failed_sep(uint32_t sep) {
  stack_lock_guard lock;
  drive_params[sep].sep_failover_due = 1;
  any_notes = true;
}

void encl_drop_notes(uint32_t device) {
  stack_lock_guard lock;
  drive_params[device].tray_data_due = 0;
  drive_params[device].sep_failover_due = 0;
}

void encl_pass_on_notes() {
  stack_lock_guard lock;
  if (!std::exchange(any_notes, false)) return;
  for (uint32_t device = 0; device < MAX_BMIC_DRIVES; device++) {
    drive_params_entry& entry = drive_params[device];
    if (std::exchange(entry.sep_failover_due, 0)) {
      ses_handle_sep_enclosure_hotplug(device, hotplug_failure);
    }
    if (const uint8_t type = std::exchange(entry.tray_data_due, 0)) {
      save_yarrow_carrier_tray_data(device, entry.tray_data_reason, type);
    }
  }
}
