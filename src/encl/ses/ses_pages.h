// The diagnostic pages of an enclosure processor.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"

// What an IO module holds of them; each page is a block of SHRAM.
struct ses_page_set {
  uint8_t* ses_config_page;
  uint32_t ses_config_page_size;
  uint8_t* ses_status_page;  // the last one that was processed
  uint32_t ses_status_page_size;
  uint8_t* ses_current_status_page;  // the last one that was read
  uint32_t ses_current_status_page_size;
  uint8_t* ses_arraydevice_hotplug;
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

// Status and control pages are a header and then elements.
constexpr uint32_t ses_header_size = 8;
constexpr uint32_t ses_element_size = 4;
enum ses_element_type : uint8_t {
  ses_display = 0x0C,
  ses_array_device = 0x17,
  ses_sas_expander = 0x19
};
// The low four bits of a status element.
enum ses_element_status : uint8_t {
  ses_status_ok = 1,
  ses_status_critical = 2,
  ses_status_non_critical = 3,
  ses_status_not_installed = 5,
};
const char* ses_element_status_name(uint8_t status);
enum ses_page_code : uint8_t { ses_configuration_page = 0x01, ses_status_page = 0x02 };

// These three return the status of the command.
uint32_t encl_ses_get_page_length(uint8_t code, uint32_t sep, uint32_t* length);
uint32_t encl_ses_receive_diagnostic(uint8_t code, uint32_t sep, uint8_t* page, uint32_t length);
uint32_t encl_ses_send_diagnostic(uint32_t sep, uint8_t* page, uint32_t length);
// In the control page of its box, or null.
uint8_t* encl_ses_get_drive_control_element(uint32_t drive);
void ses_dump_element_by_type(uint8_t type, const uint8_t* element, uint8_t index_format);
// Reports each through add_sub_component_info_message.
void encl_ses_collect_component_versions(uint32_t sep);
