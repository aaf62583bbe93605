// What the control page asks of drive slots. Declared in ses_boxes.h and ses_pages.h.
#include <algorithm>
#include <bit>

#include "project_ostrel/locks.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/pal/device_table.h"
#include "src/ris/ris.h"

namespace {

struct slot_element {
  uint8_t bytes[ses_element_size];

  void set(slot_bit bit, bool on) { bit.set(bytes, on); }
  bool has(slot_bit bit) const { return bit.in(bytes); }
};

// What the LEDs of a drive are to show, by the host's wish or by the drive's own state.
slot_element wanted_leds(uint32_t drive) {
  const drive_led& led = drive_params[drive].led;
  slot_element wanted = {};
  if (drive_led_use_overrides(drive)) {
    wanted = std::bit_cast<slot_element>(led.overrides);
  } else {
    const uint8_t state = led.DriveControlLed;
    wanted.set(slot_rebuilding, state & drive_led_rebuild);
    wanted.set(slot_ok, state & drive_led_configured);
    wanted.set(slot_fault, state & drive_led_fault);
    wanted.set(slot_predicted_failure, state & drive_led_predictive);
    wanted.set(slot_do_not_remove, state & drive_led_do_not_remove);
    wanted.set(slot_active, drive_or_non_disk_present(drive));
  }
  if (blink_request.duration && blink_request.drive[drive] & blink_led)
    wanted.set(slot_identify, true);
  return wanted;
}

// In a box with drive carriers, only genuine ones show more than activity.
bool slot_shows_state(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  return entry.authentic_kr_yarrow_carrier == carrier_genuine ||
         encl_sep_offering(entry.box_index, sep_has_carriers) == device_not_found;
}

void light_state(uint32_t drive, const slot_element& wanted, slot_element& slot) {
  slot.set(slot_rebuilding, wanted.has(slot_rebuilding));
  slot.set(slot_ok, !wanted.has(slot_rebuilding) && wanted.has(slot_ok));
  slot.set(slot_fault, wanted.has(slot_fault));
  slot.set(slot_predicted_failure, !wanted.has(slot_fault) && wanted.has(slot_predicted_failure));
  slot.set(slot_identify, wanted.has(slot_identify));
  slot.set(slot_do_not_remove, wanted.has(slot_do_not_remove));
  slot.set(slot_off, wanted.has(slot_off));

  // The expander card shows an unused drive, too.
  const bool is_dark = !slot.has(slot_ok) && !slot.has(slot_fault) &&
                       !slot.has(slot_predicted_failure) && !slot.has(slot_identify);
  if (sas_enclosure[drive_params[drive].box_index].flags & box_is_expander_card && is_dark &&
      drive_or_non_disk_present(drive) && !ris_drive_is_configured(drive))
    slot.set(slot_ok, true);
}

}  // namespace

uint8_t* encl_ses_get_drive_control_element(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  if (entry.box_index >= box_count) return nullptr;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[entry.box_index];
  if (box.protocol != box_SES) return nullptr;
  const auto refuse = [&](enclosure_error error, const char* text) {
    SetEnclError(std::source_location::current(), entry.box_index, error | encl_error_once, "%s",
                 text);
    return nullptr;
  };
  if (box.active_io_module >= no_io_module) return refuse(encl_error_no_active_module, "");
  const uint8_t slot = entry.ses_array_elem_index_1based;
  if (slot == no_ses_element) return nullptr;
  if (slot == 0 || slot > box.bay_count) {
    char text[64];
    bounded_snprintf(text, sizeof text, "D%03u SES array element number %u (> %u)", drive, slot,
                     box.bay_count);
    return refuse(encl_error_element_number, text);
  }
  const ses_page_set& pages = box.io_module[box.active_io_module].ses_pages;
  return ses_element(pages.ses_control_page, pages.ses_control_page_size, slot);
}

void encl_ses_set_drive_slot_leds(uint32_t drive) {
  stack_lock_guard lock;
  uint8_t* const element = encl_ses_get_drive_control_element(drive);
  if (!element) return;
  slot_element slot;
  std::copy_n(element, ses_element_size, slot.bytes);
  const slot_element before = slot;
  constexpr uint8_t kept_of_header = 0xB0;
  slot.bytes[0] &= kept_of_header;
  for (const slot_bit owned : {slot_ok, slot_rebuilding, slot_active, slot_do_not_remove,
                               slot_identify, slot_fault, slot_off})
    slot.set(owned, false);

  const slot_element wanted = wanted_leds(drive);
  const bool shows_state = slot_shows_state(drive);
  if (shows_state) light_state(drive, wanted, slot);
  if (!shows_state || (!wanted.has(slot_rebuilding) && !wanted.has(slot_ok)))
    slot.set(slot_active, wanted.has(slot_active));

  std::copy_n(slot.bytes, ses_element_size, element);
  const bool changed = !std::equal(slot.bytes + 1, std::end(slot.bytes), before.bytes + 1) ||
                       slot.has(slot_predicted_failure) != before.has(slot_predicted_failure);
  if (changed) sas_enclosure[drive_params[drive].box_index].control_page_update_needed = 1;
}

void encl_ses_fill_drive_temperatures(uint32_t index) {
  constexpr uint8_t selected = 0x80, unknown = 0x40, no_temperature = 255;
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages) {
    return SetEnclError(std::source_location::current(), index, encl_error_no_active_module, "");
  }
  const uint32_t first = pages->drive_temperature_offset / ses_element_size;
  const auto element_of = [&](uint32_t slot) {
    return ses_element(pages->ses_control_page, pages->ses_control_page_size, first + slot);
  };
  for (uint32_t slot = 1; slot <= box.bay_count; slot++)
    if (uint8_t* const element = element_of(slot)) std::fill_n(element, ses_element_size, 0);

  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    const drive_params_entry& entry = drive_params[drive];
    const uint8_t slot = entry.ses_array_elem_index_1based;
    if (entry.box_index != index || !drive_or_non_disk_present(drive) || slot == 0 ||
        slot > box.bay_count)
      continue;
    uint8_t* const element = element_of(slot);
    if (!element) continue;
    element[0] = selected;
    if (entry.current_temp == no_temperature) {
      element[0] |= unknown;
    } else {
      element[1] = entry.current_temp;
      element[2] = entry.threshold_temp;
      element[3] = entry.max_temp;
    }
  }
}
