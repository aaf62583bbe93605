// Drives that come to a slot of an expander's box or leave it, and slots whose drive has no link.
// Declared in ses_boxes.h.
#include <algorithm>
#include <cstring>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/device_table.h"
#include "src/resource/shram.h"
#include "src/ris/state/drive_failure.h"

namespace {

// The element that stands for all slots together. That of slot n is n places behind it.
std::optional<uint32_t> overall_slot_element(const ses_page_set& pages) {
  std::optional<uint32_t> found;
  for_each_ses_type(pages, [&](const ses_type_header& type, uint32_t number) {
    if (type.type == ses_array_device && !found) found = number;
  });
  return found;
}

// A slot's element in a page of the box's active module; null outside of the box or the page.
uint8_t* slot_element(uint32_t index, uint32_t slot, held_page page) {
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages || slot == 0 || slot > sas_enclosure[index].bay_count) return nullptr;
  const std::optional<uint32_t> overall = overall_slot_element(*pages);
  return overall ? ses_element(pages->*page.bytes, pages->*page.size, *overall + slot) : nullptr;
}

constexpr held_page held_control = {&ses_page_set::ses_control_page,
                                    &ses_page_set::ses_control_page_size};

void forget_firmware_of_carrier(drive_params_entry& entry) {
  entry.yc_fw_version = 0;
  entry.yc_bootloader_fw_version = 0;
  entry.yc_type = 0;
}

void take_slot_of_arrival(uint32_t drive, uint32_t index, uint32_t slot, const uint8_t* status) {
  const uint8_t code = ses_status_of(status);
  const bool shows_ok = slot_ok.in(status);
  forget_firmware_of_carrier(drive_params[drive]);
  update_yarrow_carrier_authentication_based_on_ses_status(drive, code, carrier_report::event);
  if (uint8_t* const control = slot_element(index, slot, held_control))
    slot_ok.set(control, shows_ok);
}

void take_slot_of_removal(uint32_t drive, uint8_t status) {
  drive_params_entry& entry = drive_params[drive];
  if (status == ses_status_not_installed) {
    entry.drive_installed = 0;
  } else if (entry.init_failure_reason == failure_removed) {
    entry.drive_installed = 1;  // it was only its link that went
  } else {
    return;
  }
  drive_led_request_update(drive);
}

// The scan.

uint32_t drive_in_slot(uint32_t index, uint32_t slot) {
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (entry.box_index == index && entry.ses_array_elem_index_1based == slot) return drive;
  }
  return device_not_found;
}

// The slot's bit among those whose drive is missing; null without memory for them.
struct missing_bit {
  uint8_t* byte;
  uint8_t mask;
};
missing_bit missing_bit_of(uint32_t index, uint32_t slot) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.drive_missing_map) {
    const uint32_t size = (box.bay_count + 8u) / 8;
    void* const map = SHRAM_Alloc_No_Wait(size);
    if (map) box.drive_missing_map = static_cast<uint8_t*>(memset(map, 0, size));
  }
  uint8_t* const map = box.drive_missing_map;
  return {map ? map + (slot - 1) / 8 : nullptr, static_cast<uint8_t>(1 << (slot - 1) % 8)};
}

void tell_missing_drive(uint32_t drive, uint32_t index, uint32_t slot) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (uint8_t* const control = slot_element(index, slot, held_control))
    slot_fault.set(control, true);
  box.control_page_update_needed = 1;
  if (drive_params[drive].drive_installed) return;
  const uint8_t bay = drive_params[drive].phys_bay_in_box;
  if (encl_sep_offering(index, sep_has_carriers) != device_not_found)
    save_yc_tray_data_inst_not_found(index, bay);
  // The drive may have come while its carrier was written.
  if (pal_device(drive).DevPresStatus != 1) encl_report_missing_phy_link(index, drive, bay);
}

void look_for_missing_drive(uint32_t drive, uint32_t index, uint32_t slot, uint8_t status) {
  constexpr uint32_t time_for_a_link = 30 * ticks_per_second;
  const missing_bit missing = missing_bit_of(index, slot);
  if (!missing.byte) return;
  uint32_t& first_seen = drive_params[drive].bay_first_seen_time;
  if (pal_device(drive).DevPresStatus == 1 || status != ses_status_ok) {
    *missing.byte &= static_cast<uint8_t>(~missing.mask);
    first_seen = 0;
  } else if (!(*missing.byte & missing.mask)) {
    const uint32_t now = std::max(OS_time_get(), 1u);
    if (first_seen == 0) first_seen = now;
    if (now - first_seen <= time_for_a_link) return;
    *missing.byte |= missing.mask;
    tell_missing_drive(drive, index, slot);
  }
}

void look_at_carrier(uint32_t drive, uint8_t status) {
  const bool known_as_genuine =
      status == ses_status_ok && drive_params[drive].authentic_kr_yarrow_carrier == carrier_genuine;
  if (known_as_genuine) return;
  update_yarrow_carrier_authentication_based_on_ses_status(drive, status, carrier_report::nowhere,
                                                           carrier_check::until_genuine);
}

void look_at_slot(uint32_t drive, uint32_t index, uint32_t slot, uint8_t status) {
  look_for_missing_drive(drive, index, slot, status);
  drive_params_entry& entry = drive_params[drive];
  if (!entry.drive_installed) return;
  look_at_carrier(drive, status);
  if (status != ses_status_not_installed || pal_device(drive).DevPresStatus == 1) return;
  entry.drive_installed = 0;
  drive_led_request_update(drive);
  sas_enclosure[index].control_page_update_needed = 1;
}

}  // namespace

void encl_drive_slot_hotplug(uint32_t drive, hotplug_action action) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  const uint32_t index = entry.box_index;
  if (index >= box_count) return;
  const uint32_t protocol = sas_enclosure[index].protocol;
  if (action == hotplug_removal) {
    if (protocol == box_SES) encl_ses_slot_hotplug(hotplug_removal, drive);
    if (protocol == box_unmanaged) entry.drive_installed = 0;
    return;
  }
  if (protocol == box_SGPIO || pal_device(drive).DevPresStatus != 1 ||
      (entry.non_disk_device_present && !drive_counts_as_present(drive)))
    return;
  encl_update_drive_bay_info(index);
  entry.drive_installed = 1;
  if (protocol == box_SES) encl_ses_slot_hotplug(hotplug_arrival, drive);
}

void encl_ses_slot_hotplug(hotplug_action action, uint32_t drive) {
  stack_lock_guard lock;
  const uint32_t index = drive_params[drive].box_index;
  const uint8_t slot = drive_params[drive].ses_array_elem_index_1based;
  if (index >= box_count || slot == no_ses_element) return;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.present || box.protocol != box_SES) return;
  if (box.active_io_module >= no_io_module) {
    return SetEnclError(std::source_location::current(), index, encl_error_no_active_module, "");
  }
  if (command_failed(ses_read_status_into(index, box.active_io_module, held_hotplug_status)))
    return;
  const uint8_t* const status = slot_element(index, slot, held_hotplug_status);
  if (!status) return;
  if (action == hotplug_arrival) {
    take_slot_of_arrival(drive, index, slot, status);
  } else {
    take_slot_of_removal(drive, ses_status_of(status));
  }
}

// A slot may take many commands, so the page is looked up anew for each.
void encl_ses_scan_array_slots(uint32_t index) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.flags = static_cast<uint16_t>(box.flags & ~box_missing_phy_link);
  for (uint32_t slot = 1; slot <= box.bay_count && slot < no_ses_element; slot++) {
    const uint8_t* const status = slot_element(index, slot, held_current_status);
    if (!status) return;
    const uint32_t drive = drive_in_slot(index, slot);
    if (drive < MAX_BMIC_DRIVES && drive != device_not_found)
      look_at_slot(drive, index, slot, ses_status_of(status));
  }
}
