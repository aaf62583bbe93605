// The debug commands that show and check boxes. Declared in enclosures.h.
#include <algorithm>
#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/encl/common/bay_checks.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/resource/lpram_record.h"

namespace {

constexpr uint32_t record_count = box_count + 1;  // the last one stands for "not in a box"

// `show` runs under the stack lock.
void for_chosen_boxes(uint32_t argc, char** argv, const char* command, void (*show)(uint32_t box)) {
  if (argc != 1) {
    debug_printf(0, "   Usage: show %s <encl>\n", command);
    return;
  }
  const bool all = std::string_view(argv[0]) == "all";
  const std::optional<uint64_t> chosen = all ? 0 : cli_try_parse_number(argv[0]);
  if (!chosen) return;
  stack_lock_guard lock;
  if (*chosen >= record_count) {
    debug_printf(0, "Invalid enclosure specified E%03u (MAX E%03u)\n", *chosen, record_count);
    return;
  }
  if (!all) return show(static_cast<uint32_t>(*chosen));
  for (uint32_t box = 0; box < record_count && !cli_abort_output; box++)
    if (sas_enclosure[box].present) show(box);
}

// An array that hangs on the box's record, as if it were one of its fields.
template <class Element>
void print_array(const char* name, const Element* elements, uint32_t count) {
  const field_desc row = describe_element<Element>(name, 0, static_cast<uint16_t>(count));
  for (uint32_t i = 0; elements && i < count && !cli_abort_output; i++)
    cli_print_field(elements + i, i, &row, 0, false, false);
}

void encl_show_box_info(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  debug_printf(0, "E%03u:\n", index);
  cli_print_record(box);
  print_array("bay_hotplug_cnt", box.bay_hotplug_cnt, box.bay_count);
  uint8_t present[(UINT8_MAX + 8) / 8];
  const uint32_t map_size = (box.bay_count + 8u) / 8;
  get_enclosure_drive_present_map(index, std::span(present, map_size));
  print_array("drive_present_map", present, map_size);
  print_array("drive_missing_map", box.drive_missing_map, map_size);
}

void print_module_header(uint32_t index, uint32_t module) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  debug_printf(0, "E%03u IO:%u\n", index, module);
  debug_printf(0, "bay_count:%u, present:%u\n", box.bay_count, box.present);
}

void encl_show_ses_pages(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (!(box.io_module_present_map >> module & 1)) continue;
    const ses_page_set& pages = box.io_module[module].ses_pages;
    print_module_header(index, module);
    cli_print_record(pages);
    ses_dump_page(pages, dumped_elements::status, box.is_krv_branded);
    ses_dump_additional_status_page(pages, box.bay_count);
  }
}

void encl_show_ses_control_page(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.active_io_module >= io_modules_per_box) return;
  print_module_header(index, box.active_io_module);
  ses_dump_page(box.io_module[box.active_io_module].ses_pages, dumped_elements::control,
                box.is_krv_branded);
}

void cli_encl_bay_enumeration(uint32_t, char**) {
  const lpram_record<bay_enumeration_record> record;
  encl_get_bay_enumeration(*record);
  cli_print_record(*record);
}

void cli_check_expanders(uint32_t, char**) {
  uint8_t results[box_count] = {};
  const bool good = encl_expander_check(results, check_output::printed);
  log_pass_fail(!good, "Enclosure-Expander check\n");
  if (good) return;
  debug_printf(0, "Result by Box:\n");
  for (uint32_t box = 0; box < box_count; box++)
    debug_printf(0, box + 1 < box_count ? "%02X " : "%02X\n", results[box]);
}

constexpr cli_cmd_entry commands[] = {
    {"show", nullptr, "box_info",
     [](uint32_t argc, char** argv) {
       for_chosen_boxes(argc, argv, "box_info", encl_show_box_info);
     },
     "Show SAS_ENCLOSURE_DATA sas_enclosure"},
    {"show", nullptr, "ses_pages",
     [](uint32_t argc, char** argv) {
       for_chosen_boxes(argc, argv, "ses_pages", encl_show_ses_pages);
     },
     "Show ses_pages"},
    {"show", nullptr, "ses_control_page",
     [](uint32_t argc, char** argv) {
       for_chosen_boxes(argc, argv, "ses_control_page", encl_show_ses_control_page);
     },
     "Show SES control page"},
    {"test", nullptr, "ses_index",
     [](uint32_t, char**) {
       encl_report_index_check(encl_ses_index_check_all(check_output::printed));
     },
     "Check the SES indexes and bays are unique and valid"},
    {"show", nullptr, "bay_enumeration", cli_encl_bay_enumeration,
     "Show whether the bays are 0 or 1 based"},
    {"test", nullptr, "encl_exp", cli_check_expanders, "Check the expanders in an enclosure"},
    {"test", nullptr, "ses_led", cli_test_ses_led, "Light a SES drive LED using the host command"},
};

}  // namespace

void encl_cli_register() { cli_register_commands(commands); }
