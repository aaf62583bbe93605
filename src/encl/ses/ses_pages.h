// The diagnostic pages of an enclosure processor (SEP), and what an IO module holds of them.
// A box has one or two modules; the other one takes over when the active one goes.
//
// A device may send anything, so nothing in a page is used unless it lies within the page. And
// every command leaves the stack lock: the box, its modules and their pages may have gone after it.
#pragma once

#include <cstdint>
#include <span>

#include "src/cli/print/field_desc.h"

// What an IO module holds; each page is a block of SHRAM.
struct ses_page_set {
  uint8_t* ses_config_page;
  uint32_t ses_config_page_size;
  uint8_t* ses_status_page;  // the poll compares with it
  uint32_t ses_status_page_size;
  uint8_t* ses_current_status_page;  // the last one that the poll has read
  uint32_t ses_current_status_page_size;
  uint8_t* ses_arraydevice_hotplug;  // read for a drive's slot, or for the diagnostics
  uint32_t ses_arraydevice_hotplug_size;
  uint8_t* ses_add_status_page;
  uint32_t ses_add_status_page_size;
  uint8_t* ses_control_page;
  uint32_t ses_control_page_size;
  uint8_t* ses_encl_desc;                                      // within the configuration page
  uint32_t non_standard_seven_segment_display_element_offset;  // from the first element; 0: none
  uint32_t standard_seven_segment_display;
  uint32_t drive_temperature_offset;
};
FIELD_TABLE(ses_page_set, FIELD(ses_config_page), FIELD(ses_config_page_size),
            FIELD(ses_status_page), FIELD(ses_status_page_size), FIELD(ses_current_status_page),
            FIELD(ses_current_status_page_size), FIELD(ses_arraydevice_hotplug),
            FIELD(ses_arraydevice_hotplug_size), FIELD(ses_add_status_page),
            FIELD(ses_add_status_page_size), FIELD(ses_control_page), FIELD(ses_control_page_size),
            FIELD(ses_encl_desc), FIELD(non_standard_seven_segment_display_element_offset),
            FIELD(standard_seven_segment_display), FIELD(drive_temperature_offset));
void encl_ses_free_pages(ses_page_set& pages);

enum ses_page_code : uint8_t {
  ses_supported_pages = 0x00,
  ses_configuration_page = 0x01,
  ses_status_page = 0x02,  // and, when it is sent, the control page
  ses_descriptor_page = 0x07,
  ses_additional_status_page = 0x0A,
  ses_host_mode_page = 0x10,  // the maker's own
};

// These three return the status of the command.
uint32_t encl_ses_get_page_length(uint8_t code, uint32_t sep, uint32_t* length);
// The buffer must be the caller's alone, and from SHRAM. Fails if the page is cut off, or isn't the
// one asked for.
uint32_t encl_ses_receive_diagnostic(uint8_t code, uint32_t sep, uint8_t* page, uint32_t length);
// Sends the page as it is now: it may change or go meanwhile.
uint32_t encl_ses_send_diagnostic(uint32_t sep, const uint8_t* page, uint32_t length);

// Elements.

// Status and control pages are a header and then elements: for each type that the configuration
// page lists, one for the whole and one for each part. Their numbers here count all of them.
constexpr uint32_t ses_header_size = 8;
constexpr uint32_t ses_element_size = 4;
enum ses_element_type : uint8_t {
  ses_power_supply = 0x02,
  ses_cooling = 0x03,
  ses_temperature_sensor = 0x04,
  ses_services_controller = 0x07,
  ses_display = 0x0C,
  ses_enclosure = 0x0E,
  ses_array_device = 0x17,
  ses_sas_expander = 0x19,
  // These are the maker's own.
  ses_vendor_display = 0x80,
  ses_vendor_partner_module = 0x87,
  ses_vendor_drive_temperature = 0x89,
};
const char* ses_element_type_name(uint8_t type);

// The low four bits of a status element.
enum ses_element_status : uint8_t {
  ses_status_ok = 1,
  ses_status_critical = 2,
  ses_status_non_critical = 3,
  ses_status_not_installed = 5,
  ses_status_not_yet_seen = 255,  // the stack's own
};
const char* ses_element_status_name(uint8_t status);
constexpr uint8_t ses_status_of(const uint8_t* element) { return element[0] & 0x0F; }

struct ses_enclosure_descriptor {
  uint8_t processes;
  uint8_t subenclosure;
  uint8_t type_count;
  uint8_t length;  // behind this byte
};
struct ses_type_header {
  uint8_t type;  // ses_element_type
  uint8_t element_count;
  uint8_t subenclosure;
  uint8_t text_length;
};

// Null without a configuration page.
const ses_enclosure_descriptor* ses_descriptor(const ses_page_set& pages);
std::span<const ses_type_header> ses_types(const ses_page_set& pages);
// `visit` gets each type, and the number of the element for the whole of it.
template <class Visit>
void for_each_ses_type(const ses_page_set& pages, Visit visit) {
  uint32_t number = 0;
  for (const ses_type_header& type : ses_types(pages)) {
    visit(type, number);
    number += type.element_count + 1u;
  }
}

// Null outside of the page.
template <class Byte>
Byte* ses_element(Byte* page, uint32_t page_size, uint32_t number) {
  const uint64_t offset = ses_header_size + uint64_t{number} * ses_element_size;
  return page && offset + ses_element_size <= page_size ? page + offset : nullptr;
}

// A bit of a drive slot's element in the control page; a drive's LED overrides have the same form.
struct slot_bit {
  uint8_t byte, mask;
  bool in(const uint8_t* element) const { return element[byte] & mask; }
  void set(uint8_t* element, bool on) const {
    element[byte] = static_cast<uint8_t>(on ? element[byte] | mask : element[byte] & ~mask);
  }
};
constexpr slot_bit slot_selected = {0, 0x80};  // the processor heeds no other elements
constexpr slot_bit slot_predicted_failure = {0, 0x40};
constexpr slot_bit slot_ok = {1, 0x80};
constexpr slot_bit slot_rebuilding = {1, 0x02};
constexpr slot_bit slot_active = {2, 0x80};
constexpr slot_bit slot_do_not_remove = {2, 0x40};
constexpr slot_bit slot_identify = {2, 0x02};
constexpr slot_bit slot_fault = {3, 0x20};
constexpr slot_bit slot_off = {3, 0x10};
// In the control page of its box, or null.
uint8_t* encl_ses_get_drive_control_element(uint32_t drive);

// Displays.

enum class dumped_elements : uint8_t { status, control };
// With the maker's own types of elements only if the box is the maker's.
void ses_dump_page(const ses_page_set& pages, dumped_elements what, bool vendor_types);
void ses_dump_additional_status_page(const ses_page_set& pages, uint32_t descriptor_count);
void ses_dump_slot_control(uint32_t number, const uint8_t* element);

// Reports each through add_sub_component_info_message.
void encl_ses_collect_component_versions(uint32_t sep);
