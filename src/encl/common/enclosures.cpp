#include "src/encl/common/enclosures.h"

#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/setup/identify.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/device_table.h"

interlocked<uint8_t> encl_boxes_are_known;
interlocked<uint8_t> encl_init_needed;

namespace {

// The enclosures whose expanders keep a copy of their backplanes' EEPROMs.
constexpr std::string_view expander_card_product = "VT Expander Card";
constexpr std::string_view server_enclosure_product = "VT Server BP";

void place_drives_without_box() {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (pal_device(drive).DevPresStatus == 1 &&
        drive_params[drive].box_index == box_not_yet_known) {
      encl_set_direct_attached_bay(drive, bay_occupancy::installed);
    }
  }
}

// The drive's element in the latest status page of its box, or null.
const uint8_t* status_element(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (drive_is_direct_attached(drive) || entry.box_index >= box_count ||
      entry.ses_array_elem_index_1based == no_ses_element) {
    return nullptr;
  }
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
  if (box.active_io_module >= no_io_module) return nullptr;
  const ses_page_set& pages = box.io_module[box.active_io_module].ses_pages;
  return ses_element(pages.ses_current_status_page, pages.ses_current_status_page_size,
                     entry.ses_array_elem_index_1based);
}

void look_at_carrier(uint32_t drive) {
  if (const uint8_t* const element = status_element(drive)) {
    update_yarrow_carrier_authentication_based_on_ses_status(drive, ses_status_of(element),
                                                             carrier_report::log);
  } else if (!drive_is_direct_attached(drive)) {
    drive_params[drive].authentic_kr_yarrow_carrier = carrier_untested;
  }
  if (!drive_carrier_is_suspect(drive))
    save_yarrow_carrier_tray_data(drive, 0, tray_data_drive_found);
}

void read_backplane_copies() {
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    const drive_params_entry& entry = drive_params[device];
    if (!entry.non_disk_device_present || pal_device(device).DeviceType != device_SES) continue;
    if (is_expander_card(entry.inquiry)) {
      encl_read_expander_bp_nvram(entry.box_index, device, expander_backplane::on_expander_card);
    } else if (text_starts_with(entry.inquiry.product_id, server_enclosure_product)) {
      encl_read_expander_bp_nvram(entry.box_index, device, expander_backplane::in_server);
    }
  }
}

}  // namespace

bool is_expander_card(const drive_inquiry& inquiry) {
  return text_starts_with(inquiry.product_id, expander_card_product);
}

void encl_init() {
  stack_lock_guard lock;
  encl_reset_boxes(boxes_to_reset::all_but_backplanes);
  init_ses_enclosures();
  init_i2c_enclosure();
  place_drives_without_box();
  encl_check_redundant_cabling();
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_params[drive].drive_installed) look_at_carrier(drive);
  }
  read_backplane_copies();
  if (encl_validate_sas_cabling()) debug_printf(0, "SAS cabling: OK\n\n");
}
