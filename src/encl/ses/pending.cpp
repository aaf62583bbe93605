// Answers for what isn't built yet.
#include "src/encl/ses/ses_boxes.h"
#include "src/encl/ses/ses_elements.h"
#include "src/encl/ses/ses_pages.h"

// Leaves the length unwritten, so a caller needs a start value of its own. read_page starts with 0
// and uses the length only when the status is not a failure.
uint32_t encl_ses_get_page_length(uint8_t, uint32_t, uint32_t*) { return 4; }
// The buffer stays as the caller made it; only the status says that nothing was read.
uint32_t encl_ses_receive_diagnostic(uint8_t, uint32_t, uint8_t*, uint32_t) { return 4; }
uint32_t encl_ses_send_diagnostic(uint32_t, uint8_t*, uint32_t) { return 4; }
// Null here stands for no element, so a caller has to test the pointer before it writes through
// it.
uint8_t* encl_ses_get_drive_control_element(uint32_t) { return nullptr; }
void ses_dump_element_by_type(uint8_t, const uint8_t*, uint8_t) {}
void encl_ses_collect_component_versions(uint32_t) {}
void init_ses_enclosures() {}
void ses_handle_sep_enclosure_hotplug(uint32_t, hotplug_action) {}
void encl_ses_refresh_box_of_sep(uint32_t) {}
void encl_ses_remove_sep(uint32_t, uint32_t) {}
void set_new_active_iomodule(uint32_t, uint32_t) {}
void encl_compute_box_drive_range(uint32_t) {}
void encl_update_drive_bay_info(uint32_t) {}
void encl_drive_slot_hotplug(uint32_t, hotplug_action) {}
void encl_ses_slot_hotplug(hotplug_action, uint32_t) {}
void encl_ses_set_drive_slot_leds(uint32_t) {}
void encl_ses_select_present_slots(uint32_t) {}
void encl_ses_fill_drive_temperatures(uint32_t, uint8_t*) {}
void encl_ses_process_status_changes(uint32_t, status_pass) {}
void encl_ses_scan_array_slots(uint32_t) {}

uint32_t ses_count_elements(uint32_t, uint8_t) { return 0; }
// False comes with a span that is left untouched, so its contents count only after true.
bool ses_read_statuses(uint32_t, uint8_t, std::span<ses_status>) { return false; }
bool ses_set_controls(uint32_t, uint8_t, std::span<const ses_control>, const ses_control&) {
  return false;
}
bool ses_set_all_controls(uint32_t, uint8_t, const ses_control&, const ses_control&) {
  return false;
}
