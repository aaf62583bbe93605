// Prints pages element by element for the debug line. Declared in ses_pages.h.
#include <algorithm>
#include <array>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/encl/ses/ses_pages.h"

namespace {

struct bit_range {
  const char* name = nullptr;
  uint8_t last = 0, first = 0;
  const char* (*name_of)(uint8_t value) = nullptr;
};
using bit_ranges = std::array<bit_range, 8>;

void print_ranges(const bit_ranges& ranges, uint32_t value, uint32_t depth) {
  for (const bit_range& range : ranges) {
    if (!range.name) return;
    char label[40];
    if (range.first == range.last) {
      bounded_snprintf(label, sizeof label, "%s (%u)", range.name, range.first);
    } else {
      bounded_snprintf(label, sizeof label, "%s (%u-%u)", range.name, range.last, range.first);
    }
    const auto part =
        static_cast<uint16_t>(value >> range.first & ((2u << (range.last - range.first)) - 1));
    const char* const text = range.name_of ? range.name_of(static_cast<uint8_t>(part)) : nullptr;
    cli_print_field_label(0, label, 1, depth);
    cli_print_number(&part, range.last < 8 ? 1 : 2, false, false, text, false);
  }
}

// Elements: a header and three bytes, which mean something else for each type.

struct element_field {
  const char* name = nullptr;
  bit_ranges bits = {};  // none: a plain number
  uint8_t size = 1;
};
struct element_format {
  uint8_t type;
  std::array<element_field, 3> fields;
};

constexpr bit_ranges status_header = {{{"status_code", 3, 0, ses_element_status_name},
                                       {"rstswap", 4, 4},
                                       {"reserved1", 5, 5},
                                       {"prdfail", 6, 6},
                                       {"reserved", 7, 7}}};
constexpr bit_ranges control_header = {{{"reserved", 3, 0},
                                        {"rstswap", 4, 4},
                                        {"disable", 5, 5},
                                        {"prdfail", 6, 6},
                                        {"select", 7, 7}}};
constexpr bit_ranges identify_only = {{{"rqst_ident", 7, 7}}};
constexpr bit_ranges rest_and_identify = {{{"rsvd", 6, 0}, {"rqst_ident", 7, 7}}};

constexpr element_format status_formats[] = {
    {ses_power_supply,
     {{{"byte0", rest_and_identify},
       {"byte1",
        {{{"rsvd2", 0, 0},
          {"dc_over_current", 1, 1},
          {"dc_under_voltage", 2, 2},
          {"dc_over_voltage", 3, 3},
          {"rsvd1", 7, 4}}}},
       {"byte2",
        {{{"dc_fail", 0, 0},
          {"ac_fail", 1, 1},
          {"temp_warning", 2, 2},
          {"ovrtmp_fail", 3, 3},
          {"power_off", 4, 4},
          {"rqsted_on", 5, 5},
          {"fail", 6, 6},
          {"rsvd3", 7, 7}}}}}}},
    {ses_cooling,
     {{{"hword0", {{{"fan_speed", 9, 0}, {"rsvd", 14, 10}, {"ident", 15, 15}}}, 2},
       {"byte2",
        {{{"speed_code", 2, 0},
          {"rsvd2", 3, 3},
          {"fan_off", 4, 4},
          {"rqsted_on", 5, 5},
          {"fail_indicator", 6, 6},
          {"rsvd1", 7, 7}}}}}}},
    {ses_temperature_sensor,
     {{{"byte0", identify_only},
       {"temperature"},
       {"byte2",
        {{{"ut_warning", 0, 0},
          {"ut_failure", 1, 1},
          {"ot_warning", 2, 2},
          {"ot_failure", 3, 3},
          {"rsvd1", 7, 4}}}}}}},
    {ses_services_controller,
     {{{"byte0", identify_only}, {"byte1", {{{"report", 0, 0}, {"rsvd1", 7, 1}}}}, {"rsvd2"}}}},
    {ses_enclosure,
     {{{"byte0", identify_only},
       {"byte1", {{{"warn_ind", 0, 0}, {"fail_ind", 1, 1}, {"rsvd1", 7, 2}}}},
       {"byte2", {{{"warn_rqstd", 0, 0}, {"fail_rqstd", 1, 1}, {"rsvd2", 7, 2}}}}}}},
    {ses_array_device,
     {{{"byte0",
        {{{"abort", 0, 0},
          {"rebuild", 1, 1},
          {"failed_array", 2, 2},
          {"crit_array", 3, 3},
          {"cnscheck", 4, 4},
          {"hotspare", 5, 5},
          {"rsvd_device", 6, 6},
          {"ok_indicator", 7, 7}}}},
       {"byte1",
        {{{"report", 0, 0},
          {"identify", 1, 1},
          {"rmv", 2, 2},
          {"ready_insert", 3, 3},
          {"encl_bypassed_b", 4, 4},
          {"encl_bypassed_a", 5, 5},
          {"do_not_remove", 6, 6},
          {"app_bypassed_a", 7, 7}}}},
       {"byte2",
        {{{"device_bypassed_b", 0, 0},
          {"device_bypassed_a", 1, 1},
          {"bypassed_b", 2, 2},
          {"bypassed_a", 3, 3},
          {"device_off", 4, 4},
          {"fault_reqstd", 5, 5},
          {"fault_sensed", 6, 6},
          {"app_bypassed_b", 7, 7}}}}}}},
};

constexpr element_format control_formats[] = {
    {ses_power_supply,
     {{{"byte0", rest_and_identify},
       {"byte1"},
       {"byte2", {{{"rsvd3", 4, 0}, {"rqst_on", 5, 5}, {"rqst_fail", 6, 6}, {"rsvd2", 7, 7}}}}}}},
    {ses_cooling,
     {{{"byte0", identify_only},
       {"byte1"},
       {"byte2",
        {{{"rqst_speed_code", 2, 0},
          {"rsvd3", 4, 3},
          {"rqst_on", 5, 5},
          {"rqst_fail", 6, 6},
          {"rsvd2", 7, 7}}}}}}},
    {ses_temperature_sensor, {{{"byte0", identify_only}, {"byte1"}, {"byte2"}}}},
    {ses_display, {{{"rsvd1"}, {"ascii_char"}, {"rsvd2"}}}},
    {ses_enclosure,
     {{{"byte0", identify_only},
       {"byte1"},
       {"byte2", {{{"rqst_warn", 0, 0}, {"rqst_fail", 1, 1}, {"rsvd2", 7, 2}}}}}}},
    {ses_array_device,
     {{{"byte0",
        {{{"rqst_abort", 0, 0},
          {"rqst_rebuild", 1, 1},
          {"rqst_failed_array", 2, 2},
          {"rqst_crit_array", 3, 3},
          {"rqst_cnscheck", 4, 4},
          {"rqst_hotspare", 5, 5},
          {"rqst_rsvd_device", 6, 6},
          {"rqst_ok", 7, 7}}}},
       {"byte1",
        {{{"rsvd1", 0, 0},
          {"rqst_ident", 1, 1},
          {"rqst_remove", 2, 2},
          {"rqst_insert", 3, 3},
          {"rsvd", 5, 4},
          {"do_not_remove", 6, 6},
          {"active", 7, 7}}}},
       {"byte2",
        {{{"rsvd3", 1, 0},
          {"enable_bypb", 2, 2},
          {"enable_bypa", 3, 3},
          {"device_off", 4, 4},
          {"rqst_fault", 5, 5},
          {"rsvd2", 7, 6}}}}}}},
    {ses_vendor_display,
     {{{"byte0", {{{"dv", 0, 0}, {"rsvd", 4, 1}, {"down", 5, 5}, {"up", 6, 6}, {"reset", 7, 7}}}},
       {"byte1", {{{"value_seg_1", 6, 0}, {"direct_seg_1", 7, 7}}}},
       {"byte2", {{{"value_seg_2", 6, 0}, {"direct_seg_2", 7, 7}}}}}}},
    {ses_vendor_drive_temperature, {{{"temperature"}, {"threshold"}, {"max_temperature"}}}},
};

constexpr uint32_t element_depth = 1;

void dump_element(std::span<const element_format> formats, const bit_ranges& header, uint8_t type,
                  const uint8_t* element) {
  const auto format = std::ranges::find(formats, type, &element_format::type);
  if (!element || format == formats.end()) {
    return cli_hex_dump(element, ses_element_size, 0);  // it says so when there is none
  }
  print_ranges(header, element[0], element_depth);
  const uint8_t* at = element + 1;
  for (const element_field& field : format->fields) {
    if (!field.name) return;
    if (field.bits[0].name) {
      print_ranges(field.bits, field.size == 2 ? at[0] | at[1] << 8 : at[0], element_depth);
    } else {
      cli_print_part(field.name, at[0], element_depth);
    }
    at += field.size;
  }
}

void ses_dump_status_element(uint8_t type, const uint8_t* element) {
  dump_element(status_formats, status_header, type, element);
}

constexpr bool is_vendor_type(uint8_t type) {
  return type == ses_vendor_display || type == ses_vendor_drive_temperature;
}

void ses_dump_control_element_by_type(uint8_t type, const uint8_t* element, bool vendor_types) {
  if (element && is_vendor_type(type) && !vendor_types) {
    debug_printf(0, "non-KRV expander is using type %u\n", type);
    return cli_hex_dump(element, ses_element_size, 0);
  }
  dump_element(control_formats, control_header, type, element);
}

// The parts of pages that are no elements.

struct page_header {
  uint8_t page_code;
  uint8_t flags;
  uint16_t page_length;
  uint32_t doz_code;
};
static_assert(sizeof(page_header) == ses_header_size);

struct whole_enclosure_descriptor {
  uint8_t enclosure;
  uint8_t sub_encl_indentifier;
  uint8_t elements_type_supported;
  uint8_t encl_desc_length;
  uint8_t encl_logical_id[8];
  char encl_vendor_id[8];
  char encl_product_id[16];
  uint8_t encl_revision[4];
  uint8_t reserved[216];
};
static_assert(sizeof(whole_enclosure_descriptor) == 256);

struct type_descriptor {
  uint8_t elem_type;
  uint8_t num_elem;
  uint8_t sub_encl_id;
  uint8_t type_desc_len;
};

struct additional_status_header {
  uint8_t page_code;
  uint8_t misc;
  uint16_t page_length;
  uint32_t doz_code;
};

struct additional_status_descriptor {
  uint8_t protocol_identifier;
  uint8_t descript_length;
  uint8_t eiioe;
  uint8_t element_index;
  uint8_t num_phy_descriptors;
  uint8_t descriptor_type;
  uint8_t reserved_2;
  uint8_t device_slot_number;
  uint8_t device_type;
  uint8_t reserved_3;
  uint8_t initiator_info;
  uint8_t target_info;
  uint8_t attached_sas_address[8];
  uint8_t sas_address[8];
  uint8_t phy_identifier;
  uint8_t reserved_4[7];
};
static_assert(sizeof(additional_status_descriptor) == 36);

const char* print_page_flags(const void* flags, uint32_t, uint32_t depth) {
  constexpr bit_ranges names = {{{"unrecov", 0, 0},
                                 {"crit", 1, 1},
                                 {"non_crit", 2, 2},
                                 {"info", 3, 3},
                                 {"invop", 4, 4},
                                 {"rsvd", 7, 5}}};
  print_ranges(names, *static_cast<const uint8_t*>(flags), depth);
  return nullptr;
}

const char* print_processes(const void* processes, uint32_t, uint32_t depth) {
  constexpr bit_ranges names = {
      {{"enclosure_processes", 2, 0}, {"rsvd2", 3, 3}, {"enclosure_id", 6, 4}, {"rsvd1", 7, 7}}};
  print_ranges(names, *static_cast<const uint8_t*>(processes), depth);
  return nullptr;
}

const char* print_eiioe(const void* flags, uint32_t, uint32_t depth) {
  constexpr bit_ranges names = {{{"eiioe", 0, 0}, {"rsvd", 7, 1}}};
  print_ranges(names, *static_cast<const uint8_t*>(flags), depth);
  return nullptr;
}

const char* ses_element_type_fmt(const void* type, uint32_t, uint32_t) {
  return ses_element_type_name(*static_cast<const uint8_t*>(type));
}

}  // namespace

FIELD_TABLE(page_header, FIELD(page_code), FIELD(flags).printed_by(print_page_flags),
            FIELD(page_length), FIELD(doz_code));
FIELD_TABLE(whole_enclosure_descriptor, FIELD(enclosure).printed_by(print_processes),
            FIELD(sub_encl_indentifier), FIELD(elements_type_supported), FIELD(encl_desc_length),
            FIELD(encl_logical_id).as_block(), FIELD(encl_vendor_id), FIELD(encl_product_id),
            FIELD(encl_revision).as_block(), FIELD(reserved).as_block());
FIELD_TABLE(type_descriptor, FIELD(elem_type).suffix(ses_element_type_fmt), FIELD(num_elem),
            FIELD(sub_encl_id), FIELD(type_desc_len));
FIELD_TABLE(additional_status_header, FIELD(page_code), FIELD(misc), FIELD(page_length),
            FIELD(doz_code));
FIELD_TABLE(additional_status_descriptor, FIELD(protocol_identifier), FIELD(descript_length),
            FIELD(eiioe).printed_by(print_eiioe), FIELD(element_index), FIELD(num_phy_descriptors),
            FIELD(descriptor_type), FIELD(reserved_2), FIELD(device_slot_number),
            FIELD(device_type), FIELD(reserved_3), FIELD(initiator_info), FIELD(target_info),
            FIELD(attached_sas_address).as_block(), FIELD(sas_address).as_block(),
            FIELD(phy_identifier), FIELD(reserved_4).as_block());

namespace {

// No further than `length`.
template <class Record>
void print_part(const uint8_t* record, size_t length) {
  const auto room = static_cast<uint32_t>(std::min(length, sizeof(Record)));
  cli_print_record(record, room, field_table<Record>::rows, element_depth, true);
}

void dump_header(const char* title, const uint8_t* page, uint32_t size) {
  debug_printf(0, "%s Page Header:\n", title);
  print_part<page_header>(page, size);
}

void dump_enclosure_descriptor(const ses_page_set& pages) {
  debug_printf(0, "Config Page Descriptor:\n");
  const uint32_t room = pages.ses_config_page_size - ses_header_size;
  const uint32_t size =
      std::min<uint32_t>(room, sizeof(ses_enclosure_descriptor) + ses_descriptor(pages)->length);
  print_part<whole_enclosure_descriptor>(pages.ses_encl_desc, size);
  constexpr uint32_t printed = sizeof(whole_enclosure_descriptor);
  if (size > printed) cli_hex_dump(pages.ses_encl_desc + printed, size - printed, 0);
}

}  // namespace

void ses_dump_page(const ses_page_set& pages, dumped_elements what, bool vendor_types) {
  if (!pages.ses_encl_desc) return;
  const bool status = what == dumped_elements::status;
  const uint8_t* const page = status ? pages.ses_status_page : pages.ses_control_page;
  const uint32_t size = status ? pages.ses_status_page_size : pages.ses_control_page_size;
  dump_header("Config", pages.ses_config_page, pages.ses_config_page_size);
  if (page) dump_header(status ? "Status" : "Control", page, size);
  dump_enclosure_descriptor(pages);

  uint32_t index = 0;
  for_each_ses_type(pages, [&](const ses_type_header& type, uint32_t first) {
    if (cli_abort_output) return;
    debug_printf(0, "%u (Config Element)\n", index++);
    print_part<type_descriptor>(&type.type, sizeof type);
    for (uint32_t i = 0; page && i <= type.element_count && !cli_abort_output; i++) {
      const uint8_t* const element = ses_element(page, size, first + i);
      if (!element) return;
      debug_printf(0, status ? "  %u (Status Element) \n" : "  %u (Control Element)\n", i);
      if (status) {
        ses_dump_status_element(type.type, element);
      } else {
        ses_dump_control_element_by_type(type.type, element, vendor_types);
      }
    }
  });
}

void ses_dump_additional_status_page(const ses_page_set& pages, uint32_t descriptor_count) {
  constexpr uint32_t length_at = 1, uncounted = 2;
  const std::span page(pages.ses_add_status_page, pages.ses_add_status_page_size);
  if (page.size() < ses_header_size) return;
  debug_printf(0, "Additional Status Page Header:\n");
  print_part<additional_status_header>(page.data(), page.size());
  auto rest = page.subspan(ses_header_size);
  for (uint32_t i = 0; i < descriptor_count && rest.size() > length_at && !cli_abort_output; i++) {
    if (rest[length_at] == 0) {
      debug_printf(0, "Additional page's %u element description length is 0\n", i);
      return;
    }
    const size_t size = std::min<size_t>(rest[length_at] + uncounted, rest.size());
    debug_printf(0, "%u (Additional Status Element)\n", i);
    print_part<additional_status_descriptor>(rest.data(), size);
    constexpr uint32_t printed = sizeof(additional_status_descriptor);
    if (size > printed) cli_hex_dump(&rest[printed], static_cast<uint32_t>(size - printed), 0);
    rest = rest.subspan(size);
  }
}

void ses_dump_slot_control(uint32_t number, const uint8_t* element) {
  debug_printf(0, "Element %u (Control Type=%s)\n", number,
               ses_element_type_name(ses_array_device));
  ses_dump_control_element_by_type(ses_array_device, element, false);
}
